import { author } from "../../common/people/viewer";
import { conflict, planner, type Wish } from "../../common/recorder/rules";
import { isBusy, isRecording, running } from "../../common/recorder/running";
import { dualOk } from "../../common/recorder/streams";
import { catalogue } from "../catalogue";
import { hear, tell } from "../changes";
import { clock } from "../clock";
import { s } from "../lib/locale";
import { normName } from "../lib/names";
import { comingOcc } from "../lib/occur";
import { callOff, goesWith } from "../lib/recrules";
import { HOUR, MINUTE } from "../lib/units";
import { connections, playing } from "../playing";
import { mayDo } from "../profiles";
import { S, save, unasked } from "../store";
import type { CatalogItem } from "../types/catalog";
import type { RecordingPlan, RecordingSchedule } from "../types/recording";
import { ask, toast } from "../ui";
import {
  apart,
  complain,
  isWatching,
  lastRecErr,
  makeRoom,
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

const missed = ({ title, name, cid }: RecordingSchedule): void =>
  complain(`« ${title || name} » n'a pas été enregistré : Vyn TV était fermé ou en veille.`, {
    cid,
    failed: true,
  });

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
  const due = S.sch.filter((p) => p.s <= now && p.e > now).sort((a, b) => a.s - b.s);
  for (const plan of due) {
    // What an earlier run couldn't start has another chance.
    if (!met.has(plan.id) && !isRecording(plan.cid)) plan.on = 0;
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
  const { player, cur } = playing;
  const { item } = player;
  const c = catalogue.get(cid);
  const same = watchingLive() && !item?.relay && cur?.id === cid;
  const shares = same && relays();
  // A download gives way before a viewer does.
  const downloads = [...running.values()].filter((r) => r.dl && !r.waits).length;
  // Where nobody knows how many there are, the recorder says so when it gets none.
  const most = connections.limitOf(c);
  const free = !most || connections.held(c) - downloads < most;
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
  const address = c ? playing.itemFor(c).url : url;
  const times = { from: s, ...(after && { after }) };
  const ok = await startRec(cid, address, title ? `${name} ${title}` : name, e - Date.now(), times);
  // The viewer may have chosen something else meanwhile.
  const stays = waits ? player.item === item : stops && !playing.cur;
  const next = stays && !paused && (ok ? shares && c : cur);
  if (next) await shell.play(next, { pos, stay: true });
  if (waits && player.item === item) makeRoom();
  if (!ok) return complain(`« ${title || name} » : ${whyNot(lastRecErr!)}`, { cid, failed: true });
  if (c && next) {
    const msg = `Enregistrement programmé lancé : vous continuez à regarder « ${catalogue.name(c)} » par le même flux`;
    toast(msg, "ok", { ms: 5000 });
  } else if (stops) sayStopped(cid, name);
}

// One by one

const { compare, planFor, withRule, countOf } = planner({
  keyOf: normName,
  pad: () => S.pad * MINUTE,
  programmes: (c) => catalogue.epgOf(c),
  address(c) {
    const item = playing.itemFor(c);
    // While the channel is recorded, the player's address is that of the recording.
    return item.relay ? (c.url ?? "") : item.url;
  },
  again: unasked(applyRules),
});

/** Plans a recording. False when the user rather doesn't, because it needs more connections than there are. */
export async function addPlan(c: CatalogItem, wish: Wish): Promise<boolean> {
  // Pressed twice.
  const same = (p: RecordingSchedule) =>
    p.cid === c.id && p.s === wish.s && p.e === wish.e && p.rep === wish.rep;
  const known = S.sch.find(same);
  if (known) {
    // It stands for both wishes now: a child doesn't call his father's off.
    if (known.by && known.by !== author()) {
      delete known.by;
      changed();
    }
    return true;
  }
  const msg = conflict(S.sch, c, wish, connections.limitOf(c));
  if (msg && !(await ask({ title: "Conflit de connexions", msg, ok: "Programmer" }))) return false;
  S.sch.push({ id: newId(), ...planFor(c, wish) });
  changed();
  void tick();
  return true;
}

/** Whether the user may take this back: a child needs an adult for what others have planned. */
const mayUndo = async ({ by }: Pick<RecordingPlan, "by">): Promise<boolean> =>
  by === author() || mayDo("remove");

/** Calls a planned recording off. A rule that made it doesn't plan it again. */
export async function cancelPlan(id: string): Promise<void> {
  const plan = S.sch.find((p) => p.id === id);
  if (!plan || !(await mayUndo(plan))) return;
  S.rules = callOff(S.rules, plan);
  S.sch = S.sch.filter((p) => p.id !== id);
  changed();
}

// Every broadcast of a programme

/** Brings the plans in line with the guide and the rules. Tells how many recordings are new. */
export function applyRules(): number {
  if (!recorder()) return 0;
  const { plans, wanted, rules } = compare(S.sch, S.rules);
  if (rules) S.rules = rules;
  S.sch = [...plans.values(), ...wanted.map((plan) => ({ id: newId(), ...plan }))].filter((plan) => !!plan);
  if (rules || wanted.length || [...plans].some(([was, plan]) => was !== plan)) changed();
  return wanted.length;
}

/** Records this and every later broadcast of a programme on a channel. `start`: when this one is shown. */
export function addRule(c: CatalogItem, title: string, start: number): void {
  if (!recorder()) return toast("Disponible dans l'application Windows", "warn");
  const rules = withRule(S.rules, c, title, start);
  if (!rules)
    return toast(`Les diffusions de « ${title} » ne peuvent pas être reconnues à leur titre`, "warn");
  S.rules = rules;
  changed();
  const before = S.sch;
  applyRules();
  const n = countOf(S.sch, before, c, title);
  const found = n ? `${n} diffusion${s(n)} programmée${s(n)}` : "aucune diffusion à venir pour le moment";
  toast(`Série « ${title} » : ${found}. Les prochaines seront ajoutées automatiquement.`, "ok", { ms: 6000 });
}

/** Forgets a rule, with everything that it has planned. */
export async function removeRule(id: string): Promise<void> {
  const rule = S.rules.find((r) => r.id === id);
  if (!rule || !(await mayUndo(rule))) return;
  S.rules = S.rules.filter((r) => r.id !== id);
  S.sch = S.sch.filter((p) => !goesWith(p, rule));
  changed();
}

/** Keeps the schedules and the rules from now on, until another window of this device does. */
export function keepPlans(): void {
  const look = unasked(tick);
  void look();
  const apply = unasked(applyRules);
  const clocks = [setInterval(look, TICK), setInterval(apply, HOUR)];
  // What waits for the end of another one begins at once: it lacks what is on meanwhile.
  const deaf = [hear("recording", () => void look()), hear("guide", apply)];
  hear("retired", () => {
    clocks.forEach(clearInterval);
    for (const stop of deaf) stop();
  });
}
