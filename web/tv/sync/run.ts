import { readAway } from "../../common/account/syncdoc.client";
import { askTime, mended, trueNow } from "../../common/account/truetime";
import { told as count, hear, tell } from "../../js/changes";
import { bare } from "../../js/lib/bag";
import { note } from "../../js/lib/perf";
import { finish } from "../../js/lib/steps";
import { writing } from "../../js/lib/syncdoc";
import { dateOf } from "../../js/lib/synchide";
import { mergeReps } from "../../js/lib/syncreps";
import { HOUR, MINUTE } from "../../js/lib/units";
import { breathe, inTurns } from "../../js/slices";
import { boot, gestureAt, mine, saveInTurns, setOpts } from "../../js/store";
import type { Change } from "../../js/types/changes";
import type { HistoryEntry } from "../../js/types/playback";
import type { ProfileData, SharedData, SyncDoc } from "../../js/types/sync";
import { sleep } from "../../js/util";
import { C } from "../ctx";
import { D, INDEXED, indexAhead, nameOf, opt, S, saveNow, setOpt } from "../data";
import { followed } from "../gconv";
import { forgetRemoved } from "../profiles/who";
import { toast, whenIdle } from "../ui";
import { draft, isNews, type Reachable, reachable, withLeft } from "./document";
import { isSame, isTelling, keep, parkedIds, place, records, say } from "./own";
import { isDated, stamp, taking, wrote } from "./records";
import { applyShared, stampShared } from "./shared";
import { SY, signedIn, syncOk, syncStatus } from "./status";
import { readIndex, viewFor } from "./view";

/*
 * Keeps the television in step with the account's other devices, through one document that the host reads and writes.
 * The viewer never feels it: what takes long waits until the remote rests, and stops in between.
 */

/** How long a channel that was watched on another device is worth going on with. */
const RECENT = 12 * HOUR;
/** An answer of the account is old after this time. */
const OLD = 15_000;

// What was done here

/** Who shares nothing needs no dates. Who has left the account may come back, and a session that ended is renewed. */
const isDating = (): boolean => (signedIn() || isDated(records())) && !opt("syncPull");

/** Gives the gestures of this television their dates. While everything is to come from the account, none counts. */
function dateGestures(): void {
  if (!isDating() || boot.partial) return;
  const st = records();
  keep(stamp(st, viewFor(st.ks), gestureAt()));
}

/** The same for who goes on with the records: the first time takes long, and then come the gestures made meanwhile. */
async function dateAll(): Promise<void> {
  await readIndex();
  dateGestures();
  await breathe();
  await readIndex();
  dateGestures();
}

let soon: ReturnType<typeof setTimeout> | undefined;
/** What belongs to the whole account is being dated: a run waits for that. */
let dating: Promise<unknown> = Promise.resolve();

/** The same shortly after a gesture: one that is dated by the next run could undo what another device did since. */
function dateSoon(): void {
  clearTimeout(soon);
  soon = setTimeout(async () => {
    await whenIdle(700);
    if (!isDating()) return;
    await readIndex();
    dateGestures();
    if (!signedIn()) return;
    // A run has its own way with what belongs to the whole account.
    if (SY.busy) dateSoon();
    else dating = stampShared().catch(() => {});
  }, 300);
}

// A run

/** Profiles that were left since the account had all of them. */
const left = new Set<string>();

/** The next run writes, whatever the account holds. It may be another account, that knows of no profile here. */
let fresh = true;
export function resetSent(): void {
  fresh = true;
  for (const id of parkedIds()) left.add(id);
}

/** All that this television could have to say, as objects and values. */
const glance = (): unknown[] => [
  // Kept until the next run, the catalogue would stay beside those that come after it.
  ...Object.values({ ...S, ch: count("index") }),
  ...Object.values(S.o),
  ...S.lists.flatMap((l) => [l.name, l.ids, l.ids?.length]),
  ...S.srcs.flatMap(({ h, u, p, url, name, on }) => [h, u, p, url, name, on]),
  ...[S.pos, S.sp ?? {}, S.trc ?? {}, S.otit ?? {}].flatMap((map) => Object.values(map)),
];

/** The account and this television as the last run left them. While both are the same, there is nothing to do. */
let last = { text: "", sound: false, here: [] as unknown[], at: 0 };
const isQuiet = (text: string): boolean =>
  !fresh && !!text && text === last.text && Date.now() - last.at < HOUR && isSame(glance(), last.here);

/** Is given each text that a run reads, and whether it is a sound document. */
type Reader = (text: string, sound: boolean) => void;
let reader: Reader = () => {};
export const onRead = (f: Reader): void => void (reader = f);

/** From so many tries on, keys wait: somebody may press one after the other. */
const TRIES = 3;

/** Brings this television to what the account says, and to what is done here meanwhile. Answers what is to be told. */
async function takeIn(file: SyncDoc | null): Promise<Change[]> {
  for (let tries = 1; ; tries++) {
    await dateAll();
    if (!file) return [];
    const [here, st] = [glance(), records()];
    const task = taking(wrote(st, file), file, viewFor(st.ks), trueNow());
    const taken = tries < TRIES ? await inTurns(task) : finish(task);
    if (!isSame(glance(), here)) continue;
    const from = opt("lastFrom");
    const before = from && opt("tvhT")[from.id];
    const news = place(taken.st);
    // The other device still plays it.
    const at = from && opt("tvhT")[from.id];
    if (at && before === from.at && at > before) void setOpt("lastFrom", { ...from, at });
    if (taken.lastFrom) watchedElsewhere(taken.lastFrom);
    return news;
  }
}

/** Tells the screens, once the lists that they show are made. */
async function show(news: readonly Change[]): Promise<void> {
  for (const change of news) {
    if (INDEXED.includes(change)) await indexAhead(S.ch);
    say(change);
  }
}

/** A channel that was watched on another device: the home offers to go on with it. */
function watchedElsewhere({ id, at }: HistoryEntry): void {
  if (Date.now() - at >= RECENT || opt("lastFrom")?.at === at) return;
  void setOpt("lastFrom", { id, at });
  const c = D.vis.has(id) && D.byId.get(id);
  if (c && opt("syncMsgs") && !loud)
    toast(`Regardée sur un autre appareil : ${nameOf(c)} (dans « Vos chaînes »)`, "ok", 6000);
}

/** What the account has now needs no second telling. */
function told({ profiles, data, reps = [] }: SyncDoc, profilesLeft: readonly string[]): void {
  keep(wrote(records(), { profiles, data }));
  for (const id of profilesLeft) left.delete(id);
  const held = new Set(reps.map((r) => r.id));
  const waiting = mergeReps(opt("repOut"), [], trueNow()).filter((r) => !held.has(r.id));
  if (waiting.length !== opt("repOut").length) void setOpt("repOut", waiting);
}

/** Settles when long work is not in the way of the viewer. Whoever asked for the run, or has left, feels nothing. */
async function calm(): Promise<void> {
  if (!loud && !document.hidden && !globalThis.__vynHidden) await Promise.race([whenIdle(800), sleep(4000)]);
  await breathe();
}

type Outcome = "same" | "changed" | "refused";

async function exchange(again = false): Promise<Outcome> {
  await readIndex();
  if (!isSame(glance(), last.here)) dateGestures();
  const from = performance.now();
  const text = (await globalThis.gsync!.get!()) || "";
  if (isQuiet(text)) {
    reader(text, last.sound);
    return "same";
  }
  await calm();
  await askTime(globalThis.gsync!.time);
  const { doc: held, accepted: file } = await readAway(text);
  reader(text, !!file);
  const writtenAt = dateOf(mended(held).at);
  if (file && writtenAt !== opt("syncAt")) void setOpt("syncAt", writtenAt);
  // An empty account gives nothing back: what is here stays, and counts as new.
  const pulling = !!opt("syncPull") && !!file;
  if (!pulling && opt("syncPull")) void setOpt("syncPull", 0);

  const marks = pulling ? {} : await stampShared();
  const shared = await applyShared(marks, held.shared, file?.profiles, () => C.loadGuide?.());
  const device = await reachable();
  await calm();
  await readIndex();
  dateGestures();
  await breathe();
  // Sources were loaded for minutes: what was read is old, and others may have written. Or the viewer has just decided
  // to take everything from the account.
  const isOld = !again && performance.now() - from > OLD;
  if (isOld || !!opt("syncPull") !== pulling) {
    const outcome = await exchange(true);
    return outcome === "same" && shared.changed ? "changed" : outcome;
  }
  const news = await takeIn(file);
  if (pulling) void setOpt("syncPull", 0);
  await show(news);

  const written = await answer(text, held, file, shared.merged, device);
  return !written ? "refused" : shared.changed || news.length ? "changed" : "same";
}

/** Writes what the account lacks. False when it was refused. */
async function answer(
  text: string,
  held: Partial<SyncDoc>,
  file: SyncDoc | null,
  shared: SharedData,
  device: Reachable,
): Promise<boolean> {
  await calm();
  await readIndex();
  const gone = [...left];
  const known = await inTurns(withLeft(file, gone));
  await dateAll();
  const doc = draft(held, known, shared, device);
  const here = glance();
  if (!fresh && !isNews(doc, held, file)) {
    told(doc, gone);
    last = { text, sound: !!file, here: glance(), at: Date.now() };
    return true;
  }
  await breathe();
  // Writing packs records, and those of other profiles are still the file's.
  const data = bare<ProfileData>();
  for (const [id, d] of Object.entries(doc.data)) data[id] = { ...d };
  const next = await inTurns(writing({ ...doc, data }, doc.at));
  // What has a date must keep it: it is stored before it is told.
  await saveInTurns();
  // Another window may have taken over: what is here is old.
  if (!mine()) return false;
  await breathe();
  const { put } = globalThis.gsync!;
  // The file may have been removed meanwhile: the second try makes it anew.
  if (!(await put!(next)) && !(await put!(next))) return false;
  fresh = false;
  told(doc, gone);
  last = { text: next, sound: true, here, at: Date.now() };
  return true;
}

/** Somebody waits for the outcome of the run in progress. */
let loud = false;

const SAID: Record<Outcome, Parameters<typeof toast>> = {
  changed: ["Synchronisé : reprises et favoris mis à jour depuis vos autres appareils", "ok"],
  same: ["Synchronisé avec votre compte Google", "ok"],
  refused: ["Synchronisation impossible : écriture refusée", "err", 6000],
};

/** Notes that nobody is signed in any more: what was to come from his account isn't to come from the next one. */
function noteEnd(): void {
  if (SY.status && !signedIn() && opt("syncPull")) void setOpt("syncPull", 0);
}

async function run(): Promise<boolean> {
  await (loud && D.quick ? D.loadFull?.() : D.fullP);
  await dating;
  if (!(SY.status ?? (await syncStatus()))?.signedIn) {
    noteEnd();
    if (loud) toast("Connectez d'abord votre compte Google", "warn");
    return false;
  }
  try {
    const outcome = await exchange();
    const isNew = loud || outcome === "changed" || !!SY.err;
    if (outcome !== "refused") Object.assign(SY, { last: Date.now(), err: "" });
    if (loud) toast(...SAID[outcome]);
    if (isNew) tell("account");
    return outcome !== "refused";
  } catch (e) {
    SY.err = (e as Error | undefined)?.message || String(e);
    if (/reconnect|expir/i.test(SY.err)) await syncStatus();
    noteEnd();
    if (loud) toast(`Synchronisation impossible : ${SY.err}`, "err", 6000);
    tell("account");
    return false;
  }
}

let running: Promise<boolean> | undefined;

/**
 * One run. False when it failed, and at once while another one is in progress: there is always a next one. `manual`:
 * the viewer asked, and is told how it went, also by the run in progress.
 */
export async function syncNow(manual = false): Promise<boolean> {
  note("synchronisation");
  if (!syncOk() || !mine()) return false;
  if (SY.busy) {
    if (!manual || !running) return false;
    loud = true;
    const done = await running;
    // It may have been past that wish.
    return opt("syncPull") ? syncNow(true) : done;
  }
  loud = manual;
  return alone(() => (running = run()));
}

async function alone<T>(f: () => Promise<T>): Promise<T> {
  SY.busy = true;
  try {
    return await f();
  } finally {
    SY.busy = false;
    running = undefined;
    loud = false;
  }
}

/** Waits for a run in progress, but no longer than half a minute, and does `f` while no other one can start. */
export async function whenFree<T>(f: (isFree: boolean) => Promise<T>): Promise<T> {
  for (let i = 0; SY.busy && i < 60; i++) await sleep(500);
  return SY.busy ? f(false) : alone(() => f(true));
}

let timer: ReturnType<typeof setTimeout> | undefined;

function runIn(ms: number): void {
  clearTimeout(timer);
  timer = setTimeout(async () => {
    await whenIdle(1500);
    await runNext();
  }, ms);
}

/** A run now, or after the one in progress: that may be past what is to be told. */
const runNext = (): unknown => (SY.busy ? runIn(3000) : syncNow());

/** A run in `ms`, unless another one is asked for before, once the remote rests. */
export function syncSoon(ms = 8000): void {
  if (!syncOk() || !signedIn()) return;
  dateSoon();
  runIn(ms);
}

/** The next run takes everything from the account, and gives nothing of this television's as new. */
export function forgetLocalMarks(): void {
  const none = { gHidAt: {}, gShwAt: {}, gLm: {}, gLi: {}, gRenK: {}, gDated: false };
  void setOpts({ ...none, shared: {}, syncPull: 1 });
  forgetRemoved();
  resetSent();
  saveNow();
}

// When

/** Starts runs by the clock and after gestures, and fills the members of the shell that ask for them. */
export function installSync(): void {
  const old = S.o as { gDel?: Record<string, number> };
  if (old.gDel && !S.o.gPosDel) void setOpt("gPosDel", old.gDel);
  delete old.gDel;
  if (!syncOk()) return;

  Object.assign(C, {
    syncNow: runNext,
    syncSoon,
    dateGestures() {
      dateGestures();
      left.add(followed(records()));
    },
  });
  for (const id of parkedIds()) left.add(id);

  hear("hide", () => isTelling || syncSoon(3000));
  hear(["fav", "lists", "catalogue"], () => isTelling || syncSoon(5000));
  hear(["fav", "lists", "hide", "catalogue"], () => isTelling || dateSoon());
  globalThis.gsync!.onAuth?.(async ({ ok }) => {
    if (!ok) return;
    resetSent();
    await syncStatus();
    await syncNow();
  });
  const clock = setInterval(async () => {
    await whenIdle(1500);
    if (signedIn() || (!SY.status && (await syncStatus())?.signedIn)) await syncNow();
  }, 2 * MINUTE);
  hear("retired", () => {
    clearInterval(clock);
    clearTimeout(timer);
    clearTimeout(soon);
  });
}
