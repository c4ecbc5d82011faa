import { readAway } from "../../common/account/syncdoc.client";
import { mended, trueNow } from "../../common/account/truetime";
import { hear, tell } from "../changes";
import { alike } from "../lib/bag";
import { childFirst, type Family, familyOf, forgetGone } from "../lib/profile";
import { cacheApply, cacheLocal, cacheMerge } from "../lib/sharecache";
import type { SharedEngine, SharedRun } from "../lib/sharedengine";
import { keepSnap } from "../lib/snaps";
import { finish } from "../lib/steps";
import { sharedBack } from "../lib/syncback";
import { lacks, type ReadDoc, writing } from "../lib/syncdoc";
import { accountTag, alive, lacksShared } from "../lib/syncshared";
import { HOUR } from "../lib/units";
import { beginWith } from "../profiles";
import { breathe, inTurns, nextTurn } from "../slices";
import {
  boot,
  gestureAt,
  idbGet,
  idbSetMany,
  mine,
  opt,
  posChanged,
  S,
  type State,
  save,
  saveInTurns,
  setOpt,
  setOpts,
} from "../store";
import type { CatalogSlice, PlaySlice, ShellSlice } from "../types/ctx";
import type { HistoryEntry } from "../types/playback";
import type { Profiles, SharedData, SyncDoc, SyncEngine, SyncOutcome, SyncTransport } from "../types/sync";
import { toast } from "../ui";
import { sleep } from "../util";
import * as Account from "./account";
import { devices, reports } from "./device";
import * as Records from "./records";
import { binned, isReady, ready, stand, view } from "./shelf";

/*
 * One run: the document is read, this device takes what is new in it, and writes it again when it lacks something that
 * was done here. What takes long is worked out in turns, and anew when something was done meanwhile. The records are
 * changed in one go, so that no gesture falls in between.
 */

export type Shell = ShellSlice & CatalogSlice & Pick<PlaySlice, "play"> & Account.Shell;

const NOTHING: SyncOutcome = { ok: false, changed: false };
const APP = "vyn-tv";

let shell: Shell;
let retired = false;

export function begin(ctx: Shell): void {
  shell = ctx;
  stand(ctx);
  // Another window of this device has taken over: what stands here is old.
  hear("retired", () => {
    retired = true;
  });
}

export const hasAccount = (): boolean => !!shell.Cloud.user();

/** Whether this device ever shared anything. It may do so again, and what is done meanwhile has its own date. */
export const hasShared = (): boolean => !!S.hidAt;

const isAlive = (): boolean => !retired && mine() && !boot.partial;

// This device's records

const last = (): Records.LastChannel => ({ lastId: opt("lastId"), lastAt: opt("lastAt") });

function setLast(next: Records.LastChannel): void {
  if (!alike(next, last())) void setOpts(next);
}

const standing = (): Records.Standing => Records.standing(S, last());

let stamped: Moment | undefined;

/** Saves when the marks aren't what they were. */
function saveMarks(before: readonly unknown[]): void {
  if (Records.allMarks(S).some((mark, i) => mark !== before[i])) save();
}

/** Dates what was done here since the last time, and answers how the device stands then. */
function stamp(): Moment {
  const here = moment();
  // Everything here is about to be replaced by what the account holds.
  if (opt("syncPull") || isSame(stamped, here)) return here;
  const before = Records.allMarks(S);
  setLast(Records.stamp(S, last(), view(), gestureAt()));
  saveMarks(before);
  stamped = moment();
  return stamped;
}

/** The same, and the page has its turns in between: each profile may have tens of thousands of marks. */
async function stampAll(): Promise<void> {
  await ready();
  if (isSame(stamped, moment())) return;
  const before = Records.allMarks(S);
  const task = Records.stamping(S, view, gestureAt);
  while (isAlive() && !opt("syncPull") && !task.next().done) {
    await nextTurn();
    await ready();
  }
  saveMarks(before);
  if (isAlive()) stamp();
}

/** What belongs to the account as a whole is being dated: a run waits for that. */
let dating: Promise<unknown> = Promise.resolve();

/** The same as soon as the catalogue was gone through, with what belongs to the account as a whole. */
export async function stampSoon(): Promise<void> {
  if (!isAlive() || !S.ch.length) return;
  if (!isReady()) await rested();
  await stampAll();
  // A run has its own way with it.
  if (!isAlive() || !hasAccount() || opt("syncPull") || running.has("gdrive")) return;
  dating = dating
    .then(ready)
    .then(() => Account.account(shell).stamp(view().idx))
    .catch(() => {});
}

/** For who leaves: at the next start it would have another date. */
export function stampNow(): void {
  if (isAlive() && isReady() && S.ch.length) stamp();
}

/** Another device watched this channel last. */
function offerResume({ id, at, n }: HistoryEntry): void {
  const c = shell.byId.get(id);
  if (!opt("syncMsgs") || !c || shell.hiddenByLock(c) || c.id === shell.cur?.id || Date.now() - at > RECENT)
    return;
  const action = { label: "Reprendre", fn: () => void shell.play(c) };
  toast(`Regardée sur un autre appareil : ${shell.name(c) || n}`, "ok", { ms: 15_000, action });
}
const RECENT = 12 * HOUR;

function taking(file: Profiles, from?: SyncTransport["id"]): ReturnType<typeof Records.taking> {
  const how = {
    anybody: from === "folder" && !!S.pin,
    refused: opt("syncNo"),
    histMax: opt("histMax"),
    applyGren: () => void shell.applyGren(),
  };
  return Records.taking(S, last(), file, view(), how, trueNow());
}

/** Brings this device to what the document, in the ids used here, and its own records say together. */
export const applyMerged = (file: Profiles): void => place(finish(taking(file)));

function place(take: () => Records.Taken): void {
  const taken = take();
  posChanged();
  setLast(taken.last);
  const back = taken.restore.length ? binned(taken.restore) : [];
  if (back.length) {
    const { hidK } = S;
    shell.restoreIds(back.map((c) => c.id));
    // What was hidden by itself stays so.
    S.hidK = hidK;
  }
  save();
  if (taken.elsewhere) offerResume(taken.elsewhere);
}

let telling = false;
/** Whether the change that is being told came from other devices. */
export const isTelling = (): boolean => telling;

/** From so many tries on, gestures wait: somebody may make one after the other. */
const TRIES = 3;

/** The same with a profile of the account's document, in turns. What is done here meanwhile isn't lost. */
async function takeIn(file: Profiles, id: string, from: SyncTransport["id"]): Promise<void> {
  for (let tries = 1; ; tries++) {
    await nextTurn();
    await ready();
    if (!isAlive()) return;
    const before = stamp();
    const task = taking(localizeDoc(Records.part(file, id)), from);
    const take = tries < TRIES ? await inTurns(task) : finish(task);
    if (!isAlive()) return;
    if (isReady() && isSame(before, moment())) return place(take);
  }
}

/** Tells what differs from `before`. True when anything but dates does. */
function tellNews(before: Records.Standing): boolean {
  const news = Records.differing(before, standing());
  telling = true;
  for (const what of news) if (what !== "parked" && what !== "marks") tell(what);
  if (news.includes("fav")) tell("lists");
  telling = false;
  return news.some((what) => what !== "marks");
}

// The document

/** What is known of a place since the last run there. */
interface Known extends ReadDoc {
  text: string;
  /** How this device stood when the document lacked nothing. */
  agreed?: Moment;
}
const places = new Map<string, Known>();

/** All that a comparison of this device with a document depends on. */
interface Moment {
  as: Records.Standing;
  by: readonly unknown[];
}
const rules = () => [view().rev, opt("syncNo"), opt("histMax")];
const moment = (): Moment => ({ as: standing(), by: rules() });
const isSame = (then: Moment | undefined, now: Moment): boolean =>
  !!then && now.by.every((rule, i) => rule === then.by[i]) && !Records.differing(then.as, now.as).length;

/** The next runs compare everything anew. */
export const forgetPlaces = (): void => places.clear();

const SLOW = 120_000;

/** A drive that is gone may never answer, and no other run would begin. */
const inTime = <T>(answer: Promise<T>): Promise<T> =>
  Promise.race([
    answer,
    sleep(SLOW).then(() => {
      throw new Error("pas de réponse");
    }),
  ]);

async function readAt(place: SyncTransport): Promise<Known> {
  const text = (await inTime(place.read())) || "";
  const known = places.get(place.id);
  if (known?.text === text) return known;
  const next = { text, ...(await readAway(text)) };
  places.set(place.id, next);
  return next;
}

let copied = "";

function keepCopies(place: SyncTransport, { text, accepted }: Known): void {
  if (!accepted) return;
  place.weekly?.(text);
  const who = accountTag(shell.Cloud.email() ?? "");
  const day = `${who} ${new Date().toISOString().slice(0, 10)}`;
  // Looking for today's copy reads them all.
  if (place.id !== "gdrive" || copied === day) return;
  copied = day;
  void keepSnap(idbGet, (k, v) => idbSetMany({ [k]: v }), text, who).catch(() => {});
}

export const localizeDoc: SyncEngine["localizeDoc"] = (doc) => Records.localizeDoc(doc, view().idx);

export const snapshot = (): Profiles => Records.local(S, last(), view());

/** What this device would write of the profiles; nothing when the document has it all. */
async function lacking({ accepted }: Known, now: number): Promise<Profiles | undefined> {
  let out: Profiles = accepted ?? { profiles: [], data: {} };
  for (const id of Records.held(S)) {
    await nextTurn();
    await ready();
    if (!isAlive()) return;
    stamp();
    const file = accepted && localizeDoc(Records.part(accepted, id));
    out = Records.written(S, last(), view(), out, file, now, id);
  }
  await nextTurn();
  if (!accepted || lacks(accepted, out)) return out;
}

/**
 * Brings this device to what the account shares. `before` is what it knew of the family until this run: the code is
 * here at once, while new sources load for minutes.
 */
async function share(
  account: SharedEngine,
  marks: Partial<SharedData>,
  { doc, accepted }: Known,
  before: Family,
): Promise<SharedRun> {
  const run = account.apply(marks, doc.shared, view().idx);
  const child = childFirst(before, S.pin, accepted?.profiles);
  if (child) void beginWith(child);
  return run;
}

const family = (): Family => familyOf(S.pin, S.profiles);

/** An answer of the account is old after this time. */
const OLD = 15_000;

async function exchange(place: SyncTransport, again = false): Promise<SyncOutcome> {
  const account = place.id === "gdrive" ? Account.account(shell) : undefined;
  const pulls = () => !!opt("syncPull");
  // Before the answer comes: everything has its own date.
  await stampAll();
  await dating;
  if (account && !pulls()) await account.stamp(view().idx);

  const known = await readAt(place);
  const from = performance.now();
  const { accepted } = known;
  const doc = mended(known.doc);
  keepCopies(place, known);
  await ready();
  const pull = pulls();
  // What the account is to decide would reach the folder as new.
  if (!isAlive() || !S.ch.length || (pull && !account)) return NOTHING;
  if (accepted && doc.at !== opt("syncAt")) void setOpt("syncAt", doc.at!);
  const before = stamp();
  const knew = family();
  let changed = false;
  // Quiet is what nothing happened to, here or there, since both said the same.
  if (accepted && (pull || !isSame(known.agreed, before))) {
    for (const id in accepted.data) await takeIn(accepted, id, place.id);
    changed = tellNews(before.as);
  }

  let { shared, devs, seen } = doc;
  let news = !accepted || doc !== known.doc;
  if (account) {
    await breathe();
    await ready();
    const marks = pull ? {} : { ...opt("shared") };
    const run = await share(account, marks, known, knew);
    if (pull) void setOpt("syncPull", 0);
    if (run.reload) Account.reloaded(shell);
    if (run.changed) tell("catalogue");
    changed ||= run.changed;
    // Sources were loaded for minutes: others may have written.
    if (!again && performance.now() - from > OLD) {
      const next = await exchange(place, true);
      return { ...next, changed: changed || next.changed };
    }
    news ||= lacksShared(shared, run.merged, trueNow());
    shared = run.merged;
    const all = await devices(doc, trueNow());
    ({ devs, seen } = all);
    news ||= all.news;
  }

  await breathe();
  await ready();
  if (!isAlive() || !S.ch.length) return NOTHING;
  // What is done from here on is for the next run.
  const agreed = stamp();
  const now = trueNow();
  const cache = cacheMerge(doc.cache, cacheLocal(S, now), now);
  if (cacheApply(S, cache)) save();
  news ||= !alike(cache, cacheMerge(doc.cache, null, now));
  const reps = reports(doc, now);
  const own = accepted && isSame(known.agreed, agreed) ? undefined : await lacking(known, now);
  if (!isAlive()) return NOTHING;
  if (!own) known.agreed = agreed;
  if (!own && !news) return { ok: true, changed };

  const { profiles, data } = own ?? accepted!;
  const written = await write(place, {
    ...{ v: 1, at: now, app: APP, profiles, data },
    ...(shared && { shared }),
    ...(devs && { devs }),
    ...(seen && { seen }),
    cache,
    ...(reps.length && { reps }),
  });
  if (!written) return NOTHING;
  Records.wrote(S, profiles);
  save();
  places.get(place.id)!.agreed = agreed;
  return { ok: true, changed };
}

/** Puts a document in the place of the one there. False when this page isn't in use any more. */
async function write(place: SyncTransport, doc: SyncDoc): Promise<boolean> {
  // Packing changes the records that it is given.
  const data = Object.fromEntries(Object.entries(doc.data).map(([id, d]) => [id, { ...d }]));
  const text = await inTurns(writing({ ...doc, data }, doc.at));
  // After a new start, what is told now would get another date.
  await saveInTurns();
  if (!isAlive()) return false;
  if (!(await inTime(place.write(text)))) throw new Error("écriture refusée");
  places.set(place.id, { text, doc, accepted: doc });
  return true;
}

// Runs

const running = new Map<string, Promise<SyncOutcome>>();

/** Half a run is worse than none: one at a time for each place. */
function alone(id: string, work: () => Promise<SyncOutcome>): Promise<SyncOutcome> {
  const run = Promise.resolve()
    .then(work)
    .finally(() => running.delete(id));
  running.set(id, run);
  return run;
}

const REST = 1500;
const PATIENCE = 30_000;
let touched = -REST;

/** Notes that somebody uses the page. */
export const touch = (): void => void (touched = performance.now());

async function rested(): Promise<void> {
  const end = performance.now() + PATIENCE;
  for (;;) {
    const now = performance.now();
    const left = touched + REST - now;
    if (left <= 0 || now > end || document.hidden) return;
    await sleep(left);
  }
}

export const syncWith: SyncEngine["syncWith"] = async (place, manual = false) => {
  const current = running.get(place.id);
  // Whoever asks waits no longer than he must.
  if (manual) touched = -REST;
  if (current) {
    // What he did last, here or on another device, may have come too late for it.
    const outcome = await (manual ? current.catch(() => NOTHING) : current);
    // It began before everything was to come from the account.
    if (!manual && !(opt("syncPull") && place.id === "gdrive")) return outcome;
    const next = await syncWith(place, manual);
    return { ...next, changed: next.changed || outcome.changed };
  }
  if (!isAlive() || !S.ch.length) return NOTHING;
  return alone(place.id, async () => {
    if (!manual) await rested();
    return exchange(place);
  });
};

/** A device that has nothing left has one thing to say: which subscriptions its user removed from all of them. */
async function tellRemoved(place: SyncTransport, { accepted }: Known, { srcs }: SharedData): Promise<void> {
  const theirs = Object.entries(accepted?.shared?.srcs ?? {});
  if (!theirs.some(([key, mark]) => alive(mark) && !alive(srcs[key]))) return;
  await write(place, { ...accepted!, at: trueNow(), shared: { ...accepted!.shared!, srcs } });
}

export const firstRun: SyncEngine["firstRun"] = (place) =>
  running.get(place.id) ??
  (isAlive()
    ? alone(place.id, async () => {
        const account = Account.account(shell);
        await dating;
        await ready();
        const marks = await account.stamp(view().idx);
        const known = await readAt(place);
        if (!isAlive()) return NOTHING;
        const run = await share(account, marks, known, family());
        if (run.reload) Account.reloaded(shell);
        // After new sources were loaded what was read is old, and the next run tells the rest.
        if (run.changed) tell("catalogue");
        else await tellRemoved(place, known, run.merged);
        return { ok: !!known.doc.v, changed: run.changed };
      })
    : Promise.resolve(NOTHING));

export const whenFree: SyncEngine["whenFree"] = async (id) => {
  const end = performance.now() + PATIENCE;
  for (let run = running.get(id); run && performance.now() < end; run = running.get(id))
    await Promise.race([run.catch(() => {}), sleep(end - performance.now())]);
};

export const instead: SyncEngine["instead"] = async (id, work) => {
  await whenFree(id);
  if (running.has(id)) throw new Error("une synchronisation est en cours, réessayez dans un instant");
  await alone(id, async () => {
    await work();
    return NOTHING;
  });
};

export function forgetLocalMarks(): void {
  const none = { hidAt: undefined, shwAt: undefined, lm: undefined, li: undefined };
  for (const r of [S, ...Object.values(S.pd)]) Object.assign(r, none);
  delete S.renAt;
  forgetGone(S);
  void setOpts({ shared: {}, syncPull: 1 });
  forgetPlaces();
}

/** To be called when a backup has taken the place of the state `before`: the account is to keep what it brought back. */
export function revive(before: State): void {
  const now = gestureAt();
  Records.revive(S, before, now);
  posChanged();
  if (before.o.shared) void setOpt("shared", sharedBack(opt("shared") ?? {}, before.o.shared, now));
  save();
}

export const keepLocalMarks = (): void => {
  if (opt("syncPull")) void setOpt("syncPull", 0);
};
