import { isShared } from "../../common/people/account";
import { author } from "../../common/people/viewer";
import { conflict, planner, type Wish } from "../../common/recorder/rules";
import { isRecording } from "../../common/recorder/running";
import { midnight } from "../../js/lib/guidegrid";
import { dayName, fullDate, s } from "../../js/lib/locale";
import { two } from "../../js/lib/localtime";
import { callOff, planOf } from "../../js/lib/recrules";
import { titleKey } from "../../js/lib/title";
import { asIs } from "../../js/lib/translate";
import { MINUTE } from "../../js/lib/units";
import { mine } from "../../js/store";
import type { CatalogItem, ItemId } from "../../js/types/catalog";
import type { Programme } from "../../js/types/guide";
import type { RecordingPlan, RecordingSchedule, Repeat } from "../../js/types/recording";
import { hours } from "../../js/util";
import { hm } from "../cards";
import { C } from "../ctx";
import { connLimit, D, epgOf, favs, liveUrls, nameOf, opt, recentLive, setOpt, srcOf } from "../data";
import { asks, mayDo } from "../profiles";
import { hasReminder, remindOf } from "../remind";
import { say } from "../say";
import { type ChoiceItem, choose, confirm, toast } from "../ui";
import { mayStop, pad, REC, recOk, recRefresh, recToggle, stopRec } from "./now";

/** Programmes of a channel that are looked through. */
const AHEAD = 80;
/** A programme that begins so close to the chosen time is probably the one that is meant. */
const NEAR = 16 * MINUTE;

const { compare, planFor, airing, withRule, countOf } = planner({
  keyOf: titleKey,
  pad,
  programmes: (c, all) => epgOf(c, all ? Number.POSITIVE_INFINITY : AHEAD),
  address: (c) => liveUrls(c)[0],
  again: () => applyRules(),
});

const scheduleOf = (cid: ItemId, s: number): RecordingSchedule | undefined =>
  planOf(REC.sched, cid, s, pad());

/** It will be recorded, or is. The host also keeps a schedule whose recording was stopped or failed, until its end. */
export function isScheduled(cid: ItemId, p: Programme): boolean {
  const plan = scheduleOf(cid, p.s);
  return !!plan && (!plan.on || isRecording(cid));
}

/** Leaves a recording to the host, which starts it also while the application is closed. False when it refuses. */
async function add(plan: RecordingPlan): Promise<boolean> {
  const answer = await globalThis.rec!.schedAdd!(plan).catch(() => undefined);
  return !!answer?.ok;
}

/** Has a programme recorded, with its margins. */
export async function recProgram(c: CatalogItem, p: Programme): Promise<boolean> {
  const ok = await add(planFor(c, { ...airing(p), rule: "" }));
  await recRefresh();
  return ok;
}

/** Asks before more is planned than there are connections. Under a picture nobody could answer. */
async function agrees(c: CatalogItem, wish: Wish): Promise<boolean> {
  const text = C.isPlaying() ? "" : conflict(REC.sched, c, wish, connLimit([srcOf(c)]));
  return !text || !!(await confirm("Conflit de connexions", text, "Programmer", "Annuler"));
}

/** The same, and tells the viewer. */
export async function schedule(c: CatalogItem, p: Programme): Promise<void> {
  if (!(await agrees(c, airing(p)))) return;
  if (await recProgram(c, p)) say(`Enregistrement programmé : « ${p.t} » à ${hm(p.s)}`, "ok", 5000);
  else say("Programmation impossible", "err", 5000);
}

/** Whether the viewer may take back what was planned: a child needs an adult for what others have. */
export async function mayUndo({ by }: Pick<RecordingPlan, "by">): Promise<boolean> {
  if (by === author() || !asks("remove")) return true;
  // The code would be asked for behind the picture.
  if (!C.isPlaying()) return mayDo("remove");
  say("Un adulte peut annuler l'enregistrement, dans « Enregistrements »", "err");
  return false;
}

/** Calls a planned recording off. A rule that made it doesn't plan it again. */
export async function unschedule(plan: RecordingSchedule): Promise<void> {
  if (!(await mayUndo(plan))) return;
  // The margin before the programme may be running.
  const begun = REC.sched.some((p) => p.id === plan.id && p.on);
  if (begun && !(await mayStop(plan.cid))) return;
  void setOpt("recRules", callOff(opt("recRules"), plan));
  try {
    await globalThis.rec?.schedDel?.(plan.id);
  } catch (e) {
    return toast(`Échec : ${(e as Error).message}`, "err", 6000);
  }
  if (begun) await stopRec(plan.cid);
  await recRefresh(true);
  say("Programmation annulée");
}

// Every airing of a programme

/** One pass at a time: two would plan the same airings. */
let passing: Promise<unknown> = Promise.resolve();

/** Plans what the rules want from the guide. It answers how many recordings that were. */
export function applyRules(): Promise<number> {
  const pass = passing.then(planAirings);
  passing = pass.catch(() => {});
  return pass;
}

async function planAirings(): Promise<number> {
  if (!recOk() || !mine()) return 0;
  // The short list of a start has few channels.
  await D.fullP;
  await recRefresh();
  const { plans, wanted, rules } = compare(REC.sched, opt("recRules"));
  if (rules) void setOpt("recRules", rules);
  await follow(plans);
  let n = 0;
  for (const plan of wanted) if (await add(plan)) n++;
  if (n) await recRefresh();
  return n;
}

/**
 * The host keeps times and addresses as it was given them. By now the guide may have another offset, and an account
 * another password.
 */
async function follow(plans: Map<RecordingSchedule, RecordingSchedule | undefined>): Promise<void> {
  const { rec } = globalThis;
  const moved: RecordingSchedule[] = [];
  const later: RecordingSchedule[] = [];
  const over: RecordingSchedule[] = [];
  for (const [was, plan] of plans) {
    // What is being recorded goes on as it began.
    if (was.on) continue;
    const c = D.byId.get(was.cid);
    const url = (c && was.url && liveUrls(c)[0]) || was.url;
    if (!plan) over.push(was);
    else if (plan.s > was.s) later.unshift({ ...plan, url });
    else if (plan !== was || url !== was.url) moved.push({ ...plan, url });
  }
  for (const { id } of over) await rec?.schedDel?.(id).catch(() => {});
  // Each goes where none stands any more: of two with one start the host would keep one.
  for (const plan of [...moved, ...later]) {
    const gone = await rec?.schedDel?.(plan.id).catch(() => undefined);
    if (gone?.ok) await add(plan);
  }
  if (moved.length + later.length + over.length) await recRefresh();
}

/** Records this and every later broadcast of a programme on a channel. */
export async function recRule(c: CatalogItem, { t, s: start }: Programme): Promise<void> {
  const rules = withRule(opt("recRules"), c, t, start);
  if (!rules)
    return say(`Les diffusions de « ${t} » ne peuvent pas être reconnues à leur titre`, "warn", 6000);
  void setOpt("recRules", rules);
  const before = REC.sched;
  await applyRules();
  const n = countOf(REC.sched, before, c, t);
  say(
    `« ${t} » : ${n} diffusion${s(n)} programmée${s(n)}. Les suivantes seront ajoutées automatiquement.`,
    "ok",
    6000,
  );
}

// The planner

const text = <V>(l: string, v: V, more: Partial<ChoiceItem<V>> = {}): ChoiceItem<V> => ({ l, v, ...more });

/** One of the user's own channels. */
async function chooseChannel(): Promise<CatalogItem | undefined> {
  const own = [...new Set([...favs("live"), ...recentLive()])].slice(0, 30);
  if (!own.length) {
    toast(
      "Choisissez une chaîne dans Direct, maintenez OK, puis « Programmer un enregistrement »",
      "warn",
      6000,
    );
    return undefined;
  }
  const c = await choose<CatalogItem | null>(
    "Quelle chaîne ?",
    [
      ...own.map((c) =>
        text<CatalogItem | null>(nameOf(c), c, { own: true, icon: "tv", d: c._n ? `N° ${c._n}` : "" }),
      ),
      text("Une autre chaîne…", null, { icon: "list", d: "Direct › maintenez OK sur la chaîne" }),
    ],
    undefined,
    { wide: true },
  );
  if (c === null) {
    C.go("live");
    toast("Maintenez OK sur la chaîne, puis « Programmer un enregistrement »", "", 6000);
  }
  return c ?? undefined;
}

/** A moment of the next 7 days, by the clock on the wall. */
async function chooseStart(c: CatalogItem): Promise<number | undefined> {
  const now = Date.now();
  const label = (i: number) => ["Aujourd'hui", "Demain"][i] ?? fullDate(new Date(midnight(now, i)));
  const day = await choose(
    `Enregistrer ${asIs(nameOf(c))} – quel jour ?`,
    Array.from({ length: 7 }, (_, i) => text(label(i), i)),
  );
  if (day === undefined) return undefined;
  const hours = Array.from({ length: 24 }, (_, h) => text(`${two(h)} h`, h));
  const at = day ? 21 : Math.min(23, new Date(now).getHours() + 1);
  const hour = await choose("À quelle heure ?", hours, undefined, { at });
  if (hour === undefined) return undefined;
  const minutes = Array.from({ length: 12 }, (_, i) => text(two(5 * i), 5 * i));
  const minute = await choose("Minutes", minutes);
  return minute === undefined ? undefined : new Date(midnight(now, day)).setHours(hour, minute);
}

const LENGTHS: readonly [label: string, minutes: number][] = [
  ["30 minutes", 30],
  ["45 minutes", 45],
  ["1 heure", 60],
  ["1 h 30", 90],
  ["2 heures", 120],
  ["2 h 30", 150],
  ["3 heures", 180],
  ["4 heures", 240],
];
const REPEATS: readonly ChoiceItem<Repeat | "">[] = [
  text("Une seule fois", ""),
  text("Tous les jours", "day"),
  text("Du lundi au vendredi", "wd"),
  text("Chaque semaine", "week"),
];

/** Plans a recording with the remote alone: channel, day, time, length. */
export async function recPlan(given?: CatalogItem): Promise<void> {
  if (!recOk()) return toast("Enregistrement indisponible", "warn");
  const c = given ?? (await chooseChannel());
  const s = c && (await chooseStart(c));
  if (!s) return;
  const far = (one: Programme) => Math.abs(one.s - s);
  const [p] = epgOf(c, AHEAD)
    .filter((one) => far(one) < NEAR)
    .sort((a, b) => far(a) - far(b));
  const length = await choose<number>("Durée", [
    ...(p ? [text(`L'émission « ${p.t} »`, 0, { d: hours(p) })] : []),
    ...LENGTHS.map(([l, minutes]) => text(l, minutes * MINUTE)),
  ]);
  if (length === undefined) return;
  const one = length ? undefined : p;
  const e = one?.e ?? s + length;
  if (e <= Date.now()) return toast("Cette heure est déjà passée", "warn");
  const rep = one ? "" : await choose("Répéter ?", REPEATS);
  if (rep === undefined) return;

  const wish = one ? { ...airing(one), rule: "" } : { title: "", s, e, ...(rep && { rep }) };
  if (!(await agrees(c, wish))) return;
  const ok = await add(planFor(c, wish));
  await recRefresh(true);
  const from = one?.s ?? s;
  if (ok) toast(`Programmé : ${nameOf(c)}, ${dayName(from)} à ${hm(from)}`, "ok", 5000);
  else toast("Programmation impossible", "err", 5000);
}

// What can be done with a programme of the guide

type Act = "play" | "now" | "sch" | "unsch" | "rule" | "rem";

const WATCH: ChoiceItem<Act> = { l: "Regarder la chaîne", icon: "play", v: "play" };
const EVERY: ChoiceItem<Act> = {
  l: "Enregistrer toutes les diffusions",
  d: "même émission, même chaîne",
  icon: "refresh",
  v: "rule",
};

function offers(c: CatalogItem, p: Programme): ChoiceItem<Act>[] {
  if (p.s <= Date.now()) {
    if (!recOk()) return [WATCH];
    return isRecording(c.id)
      ? [WATCH, { l: "Arrêter l'enregistrement", icon: "stop", v: "now", danger: true }, EVERY]
      : [WATCH, { l: "Enregistrer jusqu'à la fin", d: `fin à ${hm(p.e)}`, icon: "rec", v: "now" }, EVERY];
  }
  const record: ChoiceItem<Act>[] = [
    isScheduled(c.id, p)
      ? { l: "Annuler l'enregistrement programmé", icon: "x", v: "unsch", danger: true }
      : { l: "Programmer l'enregistrement", d: hours(p), icon: "rec", v: "sch" },
    EVERY,
  ];
  const remind: ChoiceItem<Act> = {
    l: hasReminder(c, p.s) ? "Supprimer le rappel" : "Me le rappeler",
    d: `prévenu quelques minutes avant${isShared() ? ", sur tous vos appareils" : ""}`,
    icon: "bell",
    v: "rem",
  };
  return [...(recOk() ? record : []), remind, WATCH];
}

/** The one that OK does at once. It doesn't take back what was asked for. */
function firstOf(entries: readonly ChoiceItem<Act>[], c: CatalogItem, p: Programme): number {
  const [{ v }] = entries as [ChoiceItem<Act>];
  return v === "unsch" || (v === "rem" && hasReminder(c, p.s)) ? entries.indexOf(WATCH) : 0;
}

/** Calls the recording of a programme off, where one is planned. */
export async function unrecord(c: CatalogItem, p: Programme): Promise<void> {
  const plan = scheduleOf(c.id, p.s);
  if (plan) await unschedule(plan);
}

const ACTS: Record<Act, (c: CatalogItem, p: Programme) => unknown> = {
  play: () => {},
  now: (c) => recToggle(c),
  sch: schedule,
  unsch: unrecord,
  rule: recRule,
  rem: remindOf,
};

/** The same menu for who draws it himself. "play" is left to him. */
export function programmeActs(c: CatalogItem, p: Programme) {
  const entries = offers(c, p);
  const acts = entries.map(({ l, d, v }) => ({ l, d, run: () => void ACTS[v](c, p) }));
  return { title: p.t, at: firstOf(entries, c, p), acts };
}

/** Offers what can be done with a programme that isn't over, and does it. "play" is left to the caller. */
export async function recFromGuide(c: CatalogItem, p: Programme): Promise<Act | undefined> {
  const entries = offers(c, p);
  const act = await choose(p.t, entries, undefined, {
    own: true,
    at: firstOf(entries, c, p),
    text: `${asIs(nameOf(c))} · ${dayName(p.s)} ${hours(p)}`,
  });
  if (act) await ACTS[act](c, p);
  return act;
}
