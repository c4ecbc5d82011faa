import { hear, tell } from "../changes";
import { clock } from "../clock";
import { guideFollower } from "../lib/epg";
import { s } from "../lib/locale";
import { normName } from "../lib/names";
import { comingOcc } from "../lib/occur";
import { addTo, airings, callOff, followAirings, moveAlong, moveOff, planOf } from "../lib/recrules";
import { HOUR, MINUTE } from "../lib/units";
import { S, save, unasked } from "../store";
import type { CatalogItem, ItemId } from "../types/catalog";
import type { GuideOffset, Programme } from "../types/guide";
import type { RecordingPlan, RecordingSchedule } from "../types/recording";
import { ask, toast } from "../ui";
import {
  apart,
  complain,
  dualOk,
  isBusy,
  isRec,
  isTogether,
  isWatching,
  lastRecErr,
  makeRoom,
  RECS,
  relays,
  sayStopped,
  startRec,
  watchingLive,
  whyNot,
} from "./now";
import { recorder, shell } from "./shell";

/* Recordings to come. This page keeps them and starts them, so it has to be open then. */

const TICK = 15_000;

let made = 0;
const newId = (): string => `p${Date.now().toString(36)}${(made++).toString(36)}`;

function changed(): void {
  save();
  tell("recorder");
}

// When their time comes

/** A repeated recording hands its repetition on to the next one that isn't over. */
function repeat({ id: _, on: __, ...plan }: RecordingSchedule, now: number): void {
  if (!plan.rep) return;
  S.sch.push({ ...plan, ...comingOcc(plan, plan.rep, now), id: `${newId()}r`, on: 0 });
}

/** Those whose time has come while this page ran. */
const met = new Set<string>();
let starting = false;
/** A recording ended, or began, while another one was being started. */
let again = false;

const missed = ({ title, name }: RecordingSchedule): void =>
  complain(`« ${title || name} » n'a pas été enregistré : Vyn TV était fermé ou en veille.`);

/** Lets go of what is over, and starts what is due: one after the other, because each changes what is free. */
export async function tick(): Promise<void> {
  again = true;
  if (starting) return;
  starting = true;
  try {
    while (again) {
      again = false;
      await look();
    }
  } finally {
    starting = false;
  }
}

async function look(): Promise<void> {
  const now = clock.look();
  const over = S.sch.filter((p) => clock.over(p.e));
  S.sch = S.sch.filter((p) => !over.includes(p));
  for (const plan of over) {
    if (!plan.on && !met.has(plan.id)) missed(plan);
    repeat(plan, now);
  }
  // A clock that was put back has another time for what began too early.
  for (const plan of S.sch) if (plan.s > now) met.delete(plan.id);
  const due = S.sch.filter((p) => p.s <= now && p.e > now);
  for (const plan of due) {
    // What an earlier run couldn't start has another chance.
    if (!met.has(plan.id) && !RECS.has(plan.cid)) plan.on = 0;
    met.add(plan.id);
  }
  if (over.length) changed();
  for (const plan of due) {
    if (plan.on || clock.past(plan.e) || !S.sch.includes(plan)) continue;
    // Of two programmes in a row on one channel, the second waits for the first.
    if (isBusy(plan.cid)) {
      recorder()
        ?.share?.(plan.cid, plan.s)
        .catch(() => {});
      continue;
    }
    plan.on = 1;
    repeat(plan, now);
    delete plan.rep;
    changed();
    await start(plan);
  }
}

/** When there is one connection only, a planned recording has it. */
async function start({ cid, url, name, title, s, e, after }: RecordingSchedule): Promise<void> {
  const { player, cur } = shell;
  const { item } = player;
  const c = shell.byId.get(cid);
  const same = watchingLive() && !item?.relay && cur?.id === cid;
  const shares = same && relays();
  // A download gives way before a viewer does.
  const downloads = [...RECS.values()].filter((r) => r.dl && !r.waits).length;
  // Where nobody knows how many there are, the recorder says so when it gets none.
  const most = shell.limitOf(c);
  const free = !most || shell.activeConns() - downloads < most;
  const full = !apart(c) && !free && (same || !dualOk(c));
  const stops = shares || (full && isWatching());
  const pos = item?.live ? undefined : player.time();
  // The player lets go of the provider and keeps its place, until it is known whether it goes on there.
  const waits = stops && !!item && !item.relay;
  // What is paused doesn't start by itself.
  const paused = waits && player.v.paused && player.v.readyState > 0;
  if (waits) player.stop(true);
  else if (stops) makeRoom();
  // The account may have another password by now.
  const address = c ? shell.itemFor(c).url : url;
  const times = { from: s, ...(after && { after }) };
  const ok = await startRec(cid, address, title ? `${name} ${title}` : name, e - Date.now(), times);
  // The viewer may have chosen something else meanwhile.
  const stays = waits ? player.item === item : stops && !shell.cur;
  const next = stays && !paused && (ok ? shares && c : cur);
  if (next) await shell.play(next, { pos, stay: true });
  if (waits && player.item === item) makeRoom();
  if (!ok) return complain(`« ${title || name} » : ${whyNot(lastRecErr!)}`);
  if (c && next) {
    const msg = `Enregistrement programmé lancé : vous continuez à regarder « ${shell.name(c)} » par le même flux`;
    toast(msg, "ok", { ms: 5000 });
  } else if (stops) sayStopped(cid, name);
}

// One by one

type Wish = Omit<RecordingPlan, "cid" | "url" | "name">;

function planFor(c: CatalogItem, wish: Wish): RecordingSchedule {
  const item = shell.itemFor(c);
  // While the channel is recorded, the player's address is that of the recording.
  const url = item.relay ? (c.url ?? "") : item.url;
  return { id: newId(), cid: c.id, url, name: shell.name(c), ...wish };
}

/** Plans a recording. False when the user rather doesn't, because it needs more connections than there are. */
export async function addPlan(c: CatalogItem, wish: Wish): Promise<boolean> {
  // Pressed twice.
  const same = (p: RecordingSchedule) =>
    p.cid === c.id && p.s === wish.s && p.e === wish.e && p.rep === wish.rep;
  if (S.sch.some(same)) return true;
  // Margins give way by themselves.
  const [from, to] = [wish.ps ?? wish.s, wish.e - (wish.after ?? 0)];
  const meets = (p: RecordingSchedule) => (p.ps ?? p.s) < to && p.e - (p.after ?? 0) > from;
  const count = 1 + S.sch.filter((p) => p.cid !== c.id && isTogether(p.cid, c.id) && meets(p)).length;
  const most = shell.limitOf(c);
  if (most && count > most) {
    const msg = `${count} enregistrements se chevauchent alors que votre abonnement autorise ${most} connexion${s(most)} simultanée${s(most)} : l'un d'eux échouera probablement. Programmer quand même ?`;
    if (!(await ask({ title: "Conflit de connexions", msg, ok: "Programmer" }))) return false;
  }
  S.sch.push(planFor(c, wish));
  changed();
  void tick();
  return true;
}

/** Calls a planned recording off. A rule that made it doesn't plan it again. */
export function cancelPlan(id: string): void {
  const plan = S.sch.find((p) => p.id === id);
  if (!plan) return;
  S.rules = callOff(S.rules, plan);
  S.sch = S.sch.filter((p) => p !== plan);
  changed();
}

/** The guide's offset that the plans go by. */
let offset: GuideOffset = 0;
const following = guideFollower();

/** Moves what was planned from the guide when a check or the user has moved the guide. */
function followGuide(): void {
  const [before, now] = [offset, shell.eo()];
  if (before === now) return;
  offset = now;
  const follow = following(before, now);
  S.sch = S.sch.map((p) => {
    const c = shell.byId.get(p.cid);
    return c && !p.on && p.ps ? follow(p, p.cid, p.ps, (by) => moveAlong(p, shell.epgOf(c), by)) : p;
  });
  const listOf = (cid: ItemId) => {
    const c = shell.byId.get(cid);
    return c && shell.epgOf(c);
  };
  S.rules = moveOff(S.rules, follow, listOf, normName);
  changed();
}

// Every broadcast of a programme

/** Plans what the rules want from the guide. Tells how many recordings that were. */
export function applyRules(): number {
  if (!S.rules.length || !recorder()) return 0;
  const now = Date.now();
  const pad = S.pad * MINUTE;
  const times = (p: Programme) => ({ title: p.t, s: p.s - pad, e: p.e + pad, ps: p.s, after: pad });
  let n = 0;
  let corrected = false;
  S.rules = S.rules.map((old) => {
    const c = shell.byId.get(old.cid);
    if (!c) return old;
    const list = shell.epgOf(c);
    const { moved, rule } = followAirings(old, S.sch, list, normName, pad, now);
    // What is being recorded goes on as it began.
    for (const [plan, p] of moved) Object.assign(plan, plan.on ? { ps: p.s } : times(p));
    corrected ||= moved.size > 0 || rule !== old;
    for (const p of airings(rule, list, normName, now)) {
      if (planOf(S.sch, c.id, p.s, pad) || (p.s <= now && isRec(c))) continue;
      S.sch.push(planFor(c, { ...times(p), rule: rule.id }));
      n++;
    }
    return rule;
  });
  if (n || corrected) changed();
  return n;
}

/** Records this and every later broadcast of a programme on a channel. `start`: when this one is shown. */
export function addRule(c: CatalogItem, title: string, start: number): void {
  if (!recorder()) return toast("Disponible dans l'application Windows", "warn");
  const key = normName(title);
  if (!key) return toast(`Les diffusions de « ${title} » ne peuvent pas être reconnues à leur titre`, "warn");
  const id = `u${Date.now().toString(36)}`;
  S.rules = addTo(S.rules, { id, cid: c.id, key, title, name: shell.name(c) }, start);
  changed();
  const n = applyRules();
  const found = n ? `${n} diffusion${s(n)} programmée${s(n)}` : "aucune diffusion à venir pour le moment";
  toast(`Série « ${title} » : ${found}. Les prochaines seront ajoutées automatiquement.`, "ok", { ms: 6000 });
}

/** Forgets a rule, with everything that it has planned. */
export function removeRule(id: string): void {
  S.rules = S.rules.filter((r) => r.id !== id);
  S.sch = S.sch.filter((p) => p.rule !== id);
  changed();
}

/** Keeps the schedules and the rules from now on, until another window of this device does. */
export function keepPlans(): void {
  const look = unasked(tick);
  void look();
  const clocks = [setInterval(look, TICK), setInterval(unasked(applyRules), HOUR)];
  // What waits for the end of another one begins at once: it lacks what is on meanwhile.
  const deaf = hear("recording", () => void look());
  hear("retired", () => {
    clocks.forEach(clearInterval);
    deaf();
  });
  offset = shell.eo();
  hear("guide", followGuide);
}
