import { hear, tell } from "../../../js/changes";
import { dateOf } from "../../../js/lib/gestures";
import { keepSnap } from "../../../js/lib/snaps";
import { finish } from "../../../js/lib/steps";
import { lacks, type ReadDoc, writing } from "../../../js/lib/syncdoc";
import { accountTag, alive, lacksShared } from "../../../js/lib/syncshared";
import { HOUR } from "../../../js/lib/units";
import { breathe, inTurns, nextTurn } from "../../../js/pacing";
import {
  boot,
  idbGet,
  idbSetMany,
  mine,
  opt,
  S,
  save,
  saveInTurns,
  setOpt,
  setOpts,
} from "../../../js/store";
import type { CatalogItem } from "../../../js/types/catalog";
import type { Change } from "../../../js/types/changes";
import type {
  Profiles,
  SharedData,
  SyncDoc,
  SyncEngine,
  SyncOutcome,
  SyncTransport,
} from "../../../js/types/sync";
import { debounce, sleep } from "../../../js/util";
import { heedPlaylists } from "../../sources";
import { readAway } from "../syncdoc.client";
import { mended, trueNow } from "../truetime";
import { type Device, devicesFor, findsFor, reachable, relayed } from "./others";
import { type Mine, type Shelf, written } from "./records";
import type { Keeper } from "./shelf";
import { accountWide, mergeAccountWide, type Whole } from "./whole";

/*
 * One run: the document is read, this device takes what is new in it, and writes it again when it lacks something that
 * was done here. What takes long is worked out in turns, and anew when something was done meanwhile. The records are
 * changed in one go, so that no gesture falls in between.
 */

/**
 * The records as values to compare, by the change to tell when they are others; of "parked" and "marks" no screen shows
 * anything. A large map stands for itself, since it is replaced and never changed; small ones are compared as text.
 */
export type Standing = Partial<Record<Change | "parked" | "marks", readonly unknown[]>>;

/** What the faces of the program do each in their own way. */
export interface Way extends Whole, Device {
  /** Whether there is anything to compare the document with. */
  mayRun(): boolean;
  /** Whether gestures get their dates between runs too: a device that never shared anything needs none. */
  isDating(): boolean;
  /** Settles when the user rests. Long work waits for that, though not for ever. */
  rests(): Promise<unknown>;
  /** Settles when a run may begin that nobody asked for. */
  mayBegin?(): Promise<unknown>;
  /** What the user has deleted and may take back. */
  trash?(): CatalogItem[];
  /** The catalogue as a run needs it. */
  shelf: Keeper<Shelf>;

  standing(): Standing;
  /** Dates what was done to the records since the last time, with a stop after each piece. */
  dating(): Generator<void, void>;
  /** The document in the pieces that this face merges one by one. */
  parts(file: SyncDoc): SyncDoc[];
  /**
   * Merges the records with one of those pieces. That changes nothing yet: it ends with the function that does, which
   * may be called only while the records are still those that were merged.
   */
  taking(part: SyncDoc, from: SyncTransport["id"]): Generator<void, () => void>;
  /** Runs before the screens hear of `news`: what they will show may take long to make. */
  prepare?(news: Change): Promise<unknown>;
  /** The profiles whose records may be news to the document. */
  held(): readonly string[];
  /** What this device knows of one of them; nothing when it has left it since. */
  known(id: string, read: Profiles, place: SyncTransport["id"]): Mine | undefined;
  /** The document at `place` now says all that this device knows. */
  wrote(doc: Profiles, place: SyncTransport["id"]): void;
}

const NOTHING: SyncOutcome = { ok: false, changed: false };
export const REFUSED = "écriture refusée";

let way: Way;
let retired = false;

export function begin(face: Way): void {
  way = face;
  // Another window of this device has taken over: what stands here is old.
  hear("retired", () => {
    retired = true;
  });
}

const isAlive = (): boolean => !retired && mine() && !boot.partial;
const mayRun = (): boolean => isAlive() && way.mayRun();
/** The user wants everything from the account: what was done here before doesn't count. */
const isPulling = (): boolean => !!opt("syncPull");

/** How often the user has wished that. A run that began before the last wish must not go on. */
let wishes = 0;

/**
 * Whether the account, the place and the user's wish are still those for which a run began. If not, the run may neither
 * change the records nor write the document.
 */
type Stands = () => boolean;

interface Terms {
  /** The e-mail of the account as the run began. */
  who: string;
  stands: Stands;
  /** This run was begun anew because another device may have written, or has. That happens once. */
  again?: boolean;
}

function terms({ id, isThere }: SyncTransport): Terms {
  const [who, wish] = [way.email(), wishes];
  if (id === "gdrive") return { who, stands: () => isAlive() && way.email() === who && wishes === wish };
  // While the account is to decide everything, what stands here would reach the folder as new.
  return { who, stands: () => isAlive() && !isPulling() && isThere?.() !== false };
}

/** Whether somebody waits for a run in progress. */
export const isAsked = (): boolean => asked;
let asked = false;
const PATIENCE = 4000;

/** Settles when long work disturbs nobody: at once for a user who asked for the run and waits, or who has left. */
async function calm(): Promise<void> {
  if (!asked && !document.hidden && !globalThis.__vynHidden)
    await Promise.race([way.rests(), sleep(PATIENCE)]);
  await breathe();
}

// What was done here

/** What others can reach this device by. */
let me: Awaited<ReturnType<typeof reachable>> = null;

/** All that a comparison of the records with a document depends on. While it is the same, so is the outcome. */
const records = (): unknown[] => [
  ...[way.shelf.isReady() && way.shelf.now().rev, opt("syncNo"), opt("histMax")],
  ...Object.values(way.standing()).flat(),
];

/** All that this device could tell a document besides its records. What is account-wide has its marks in the options. */
function rest(): unknown[] {
  // Every run writes this date.
  const { syncAt: _, ...options } = S.o;
  const maps = [options, S.trc ?? {}, S.otit ?? {}];
  return [way.email(), JSON.stringify(me), ...maps.flatMap((map) => Object.values(map))];
}
const isSame = (a: readonly unknown[] | undefined, b: readonly unknown[] | undefined): boolean =>
  a?.length === b?.length && !!a?.every((v, i) => v === b![i]);

let telling = false;
/** Whether the change that screens are hearing of came from other devices: then it is no gesture of this one. */
export const isTelling = (): boolean => telling;

/** The records that differ from `before` and that some screen may show. */
function newsSince(before: Standing): (Change | "parked")[] {
  const now = way.standing();
  const all = Object.keys(now) as (keyof Standing)[];
  return all.flatMap((what) => (what === "marks" || isSame(before[what], now[what]) ? [] : what));
}

function say(what: Change | "parked"): void {
  if (what === "parked") return;
  telling = true;
  try {
    tell(what as "fav");
  } finally {
    telling = false;
  }
}

/** The records as they stood when everything in them was last dated. */
let dated: unknown[] = [];

function date(before = way.standing()): void {
  finish(way.dating());
  dated = records();
  save();
  // Dating gives items that came back their names and places in lists: screens show those.
  newsSince(before).forEach(say);
}

/** Dates what was done here at once: of a page that closes, or a profile that is left, no later run does it. */
export function dateNow(): void {
  if (!way.isDating() || !mayRun() || isPulling()) return;
  way.shelf.renew();
  date();
}

/** Dates what was done here, and lets the page live in between: a profile may have tens of thousands of marks. */
async function dateAll(): Promise<void> {
  await way.shelf.ready();
  if (!mayRun() || isPulling() || isSame(dated, records())) return;
  const before = way.standing();
  for (const _ of way.dating()) {
    await nextTurn();
    await way.shelf.ready();
    if (!isAlive() || isPulling()) return;
  }
  date(before);
}

let stamping: Promise<Partial<SharedData>> = Promise.resolve({});

/** Dates what was done here to what is account-wide, and answers its marks. Two calls do it one after the other. */
export function stampAccountWide(): Promise<Partial<SharedData>> {
  const stamp = async () => {
    await way.shelf.ready();
    // Once the account has told its part, gestures count again, although the channels may still be on their way.
    const isTold = "par" in (opt("shared") ?? {});
    return isPulling() && !isTold ? {} : accountWide(way).stamp(way.shelf.now().idx);
  };
  stamping = stamping.then(stamp, stamp);
  return stamping;
}

/** Dates gestures soon after they were made: with the date of the next run they could undo a later one made elsewhere. */
export const dateSoon = debounce(async () => {
  if (!way.isDating() || !mayRun()) return;
  await calm();
  await dateAll();
  if (!isAlive() || !way.email()) return;
  // A run in progress dates what is account-wide itself.
  if (running.has("gdrive")) dateSoon();
  else await stampAccountWide().catch(() => {});
}, 500);

// The document

/** What the last run learnt of a place: its document, and how that was read. */
interface Known extends ReadDoc {
  text: string;
  /** `records()` and `rest()` as they stood when document and device last agreed, and when that was. */
  records?: unknown[];
  rest?: unknown[];
  at?: number;
}
const places = new Map<string, Known>();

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

/** The account and the day of the last copy. */
let copied = "";

function keepCopies(place: SyncTransport, { text, accepted }: Known): void {
  if (!accepted) return;
  place.weekly?.(text);
  const who = accountTag(way.email());
  const day = `${who} ${new Date().toISOString().slice(0, 10)}`;
  // Looking for today's copy reads them all.
  if (place.id !== "gdrive" || copied === day) return;
  copied = day;
  void keepSnap(idbGet, (k, v) => idbSetMany({ [k]: v }), text, who).catch(() => {});
}

/** A merge that gestures made useless so often is done without a pause: no gesture can fall into that one. */
const TRIES = 3;

/**
 * Merges a piece of the document into the records, and answers what screens are to hear of. A gesture made during the
 * merge isn't lost: the merge begins anew.
 */
async function takeIn(
  part: SyncDoc,
  from: SyncTransport["id"],
  stands: Stands,
): Promise<ReturnType<typeof newsSince>> {
  for (let tries = 1; ; tries++) {
    await nextTurn();
    await dateAll();
    const before = records();
    const task = way.taking(part, from);
    const take = tries < TRIES ? await inTurns(task) : finish(task);
    if (!stands()) return [];
    if (!isSame(before, records())) continue;
    const was = way.standing();
    take();
    return newsSince(was);
  }
}

/** The document's profiles with all that this device knows; nothing when the document says that already. */
async function lacking(
  place: SyncTransport["id"],
  { accepted }: Known,
  now: number,
): Promise<Profiles | undefined> {
  let out: Profiles = accepted ?? { profiles: [], data: {} };
  for (const id of way.held()) {
    await nextTurn();
    await dateAll();
    const mine = way.known(id, out, place);
    if (mine) out = await inTurns(written(mine, out, now));
  }
  await nextTurn();
  if (!accepted || lacks(accepted, out)) return out;
}

/** Writes the document anew when it lacks something that this device knows. `shared` is the account-wide part. */
async function answer(place: SyncTransport, known: Known, by: Terms, shared?: SharedData): Promise<boolean> {
  const { accepted } = known;
  const isAccount = place.id === "gdrive";
  const doc = mended(known.doc);
  const now = trueNow();
  // Only the account knows its devices: a folder keeps what stands in it.
  const { devs, seen, isNews } = isAccount ? devicesFor(way, doc, me, now) : { ...doc, isNews: false };
  const { isNews: hasFound, ...finds } = findsFor(way, doc, now);
  // Gestures made from here on are for the next run.
  await dateAll();
  const here = { records: records(), rest: rest(), at: Date.now() };
  const own =
    accepted && isSame(known.records, here.records) ? undefined : await lacking(place.id, known, now);
  if (!by.stands()) return false;
  const { profiles, data } = own ?? accepted!;
  const next: SyncDoc = {
    ...{ v: 1, at: now, app: "vyn-tv", profiles, data },
    ...(shared && { shared }),
    ...(devs && { devs }),
    ...(seen && { seen }),
    ...finds,
  };
  const isShared = !isAccount || !lacksShared(doc.shared, shared!, now);
  if (own || isNews || hasFound || doc !== known.doc || !isShared) {
    const text = await write(place, known, next, by);
    if (!text) return false;
    places.set(place.id, { text, doc: next, accepted: next, ...here });
  } else Object.assign(known, here);
  way.wrote(next, place.id);
  relayed(next.reps, now);
  save();
  return true;
}

const textAt = async (place: SyncTransport): Promise<string> => (await inTime(place.read())) || "";

/**
 * Writes a document in the place of the one that was `read`, and answers its text. Nothing is written when the run is no
 * longer wanted, or when another device was faster: what it told would be gone until its next run.
 */
async function write(
  place: SyncTransport,
  read: Known,
  doc: SyncDoc,
  { stands, again }: Terms,
): Promise<string | undefined> {
  // Packing changes the records that it is given.
  const data = Object.fromEntries(Object.entries(doc.data).map(([id, d]) => [id, { ...d }]));
  const text = await inTurns(writing({ ...doc, data }, doc.at));
  // The document must not know dates that this device would have forgotten after a restart.
  await saveInTurns();
  if (!again && (await textAt(place)) !== read.text) return;
  if (!stands()) return;
  if (!(await inTime(place.write(text)))) throw new Error(REFUSED);
  return text;
}

/** A device that has nothing left has one thing to say: which subscriptions its user removed from all of them. */
async function tellRemoved(
  place: SyncTransport,
  known: Known,
  { srcs }: SharedData,
  by: Terms,
): Promise<void> {
  const { accepted } = known;
  const theirs = Object.entries(accepted?.shared?.srcs ?? {});
  if (!theirs.some(([key, mark]) => alive(mark) && !alive(srcs[key]))) return;
  await write(place, known, { ...accepted!, at: trueNow(), shared: { ...accepted!.shared!, srcs } }, by);
}

/** An answer of the account is old after this time. */
const OLD = 15_000;

/** One run with a place. */
async function exchange(place: SyncTransport, by = terms(place)): Promise<SyncOutcome> {
  const isAccount = place.id === "gdrive";
  const { who, stands, again } = by;
  let changed = false;
  const repeat = async (by: Terms): Promise<SyncOutcome> => {
    const next = await exchange(place, by);
    return { ...next, changed: changed || next.changed };
  };
  /** Begins the run anew when only the user's wish has changed. After a change of account, or in a folder, it ends. */
  const anew = async (): Promise<SyncOutcome> =>
    isAccount && isAlive() && way.email() === who ? repeat(terms(place)) : { ok: false, changed };

  if (!stands()) return anew();
  // Gestures made so far are dated before the document comes, and so before whatever it tells.
  await dateAll();
  if (isAccount) {
    await stampAccountWide();
    me = await reachable(way);
  }
  if (!stands()) return anew();
  const text = await textAt(place);
  if (!stands()) return anew();
  const from = performance.now();
  const held = places.get(place.id);
  const isQuiet =
    !isPulling() && held?.text === text && isSame(held.records, records()) && isSame(held.rest, rest());
  if (isQuiet && Math.abs(Date.now() - held.at!) < HOUR) {
    keepCopies(place, held);
    return { ok: true, changed };
  }

  await calm();
  const known = held?.text === text ? held : { text, ...(await readAway(text)) };
  if (!stands()) return anew();
  places.set(place.id, known);
  keepCopies(place, known);
  const { doc, accepted } = known;
  const at = dateOf(mended(doc).at);
  if (accepted && at !== opt("syncAt")) void setOpt("syncAt", at);
  const heed = async () => {
    if (!accepted || !(await heedPlaylists(accepted, way.trash?.()))) return;
    // What is hidden has other keys then, and some of it may have been shown.
    await way.prepare?.("catalogue");
    say("catalogue");
  };
  await heed();
  if (!stands()) return anew();
  // An empty account gives nothing back: what is here stays, and counts as new.
  if (!accepted && isPulling()) void setOpt("syncPull", 0);
  const isPull = isPulling();

  let { shared } = doc;
  if (isAccount) {
    const marks = await stampAccountWide();
    await way.shelf.ready();
    if (!stands()) return anew();
    ({ merged: shared, changed } = await mergeAccountWide(way, marks, known, way.shelf.now().idx));
    if (!stands()) return anew();
    // Loading sources took minutes: other devices may have written the document meanwhile.
    if (!again && performance.now() - from > OLD) return repeat({ ...by, again: true });
  }
  await calm();
  // A new device had no catalogue until now, and may still have none.
  if (!mayRun()) {
    if (stands() && isAccount && !changed) await tellRemoved(place, known, shared!, by);
    return stands() ? { ok: !!doc.v, changed } : anew();
  }

  // Its playlists may have come just now.
  await heed();
  await dateAll();
  const news = new Set<Change | "parked">();
  if (accepted && (isPull || !isSame(known.records, records())))
    for (const part of way.parts(accepted))
      for (const what of await takeIn(part, place.id, stands)) news.add(what);
  if (isPull && stands()) void setOpt("syncPull", 0);
  for (const what of news) {
    if (what !== "parked") await way.prepare?.(what);
    say(what);
  }
  changed ||= news.size > 0;

  await calm();
  const ok = mayRun() && stands() && (await answer(place, known, by, shared));
  if (!stands()) return anew();
  return ok || again || !mayRun() ? { ok, changed: ok && changed } : repeat({ ...by, again: true });
}

// Runs

const running = new Map<SyncTransport["id"], Promise<SyncOutcome>>();
export const isRunning = (id: SyncTransport["id"]): boolean => running.has(id);

/** Starts a run that still waits for a quiet moment. */
const waiting = new Map<SyncTransport["id"], () => void>();

/** Somebody waits for the run in progress, so that it no longer waits for a quiet moment. */
function hurry(id: SyncTransport["id"]): void {
  if (!running.has(id)) return;
  asked = true;
  waiting.get(id)?.();
}

/** Half a run is worse than none: one at a time for each place. */
function alone(id: SyncTransport["id"], work: () => Promise<SyncOutcome>): Promise<SyncOutcome> {
  const run = Promise.resolve()
    .then(work)
    .finally(() => {
      running.delete(id);
      asked = false;
    });
  running.set(id, run);
  return run;
}

export const syncWith: SyncEngine["syncWith"] = async (place, manual = false) => {
  const current = running.get(place.id);
  if (!current && !mayRun()) return NOTHING;
  // Whoever asks waits no longer than he must.
  asked ||= manual;
  if (manual) hurry(place.id);
  if (current) {
    // The user's last gesture, here or on another device, may have come too late for that run: one more follows.
    const outcome = await (manual ? current.catch(() => NOTHING) : current);
    // So it does when everything is to come from the account, and the run began before that.
    if (!manual && !(isPulling() && place.id === "gdrive")) return outcome;
    const next = await syncWith(place, manual);
    return { ...next, changed: next.changed || outcome.changed };
  }
  const by = terms(place);
  const wanted = new Promise<void>((go) => waiting.set(place.id, go));
  return alone(place.id, async () => {
    if (!manual) await Promise.race([way.mayBegin?.(), wanted]);
    return mayRun() ? exchange(place, by) : NOTHING;
  });
};

/** For a device without a catalogue: the account brings its subscriptions, and with their items the records. */
export const firstRun: SyncEngine["firstRun"] = async (place) =>
  running.get(place.id) ?? (isAlive() ? alone(place.id, () => exchange(place)) : NOTHING);

const LONG = 30_000;

export const whenFree: SyncEngine["whenFree"] = async (id) => {
  const end = performance.now() + LONG;
  hurry(id);
  for (let run = running.get(id); run && performance.now() < end; run = running.get(id))
    await Promise.race([run.catch(() => {}), sleep(end - performance.now())]);
};

/**
 * For whoever replaces the document: does `work` after the run in progress, and no other one begins before its end.
 * Rejects with a reason for the user.
 */
export async function instead(id: SyncTransport["id"], work: () => Promise<unknown>): Promise<void> {
  await whenFree(id);
  if (running.has(id)) throw new Error("une synchronisation est en cours, réessayez dans un instant");
  await alone(id, () => work().then(() => NOTHING));
}

/** The next run takes everything from the account: the marks of before are gone. */
export function takeAll(): void {
  wishes++;
  void setOpts({ shared: {}, syncPull: 1 });
  forgetPlaces();
}
