import { hear, tell } from "../../js/changes";
import { matchCatalog, titlePart } from "../../js/lib/actor";
import { keepNewest } from "../../js/lib/cachegc";
import { inLater, LATER, toggleLater } from "../../js/lib/later";
import { vodKey, vodKeyOf } from "../../js/lib/names";
import { itemKey } from "../../js/lib/sources";
import { SEP } from "../../js/lib/synckeys";
import {
  addHistory,
  type DeviceCode,
  deviceCode,
  isPassing,
  pollToken,
  type TraktConfig,
  type TraktRequest,
  type TraktSeen,
  type TraktTitle,
  type TraktToken,
  watchlist,
} from "../../js/lib/trakt";
import { HOUR } from "../../js/lib/units";
import { inSlices } from "../../js/pacing";
import { decPw, encPw, mine, opt, S, saveNow, setOpt, setOpts, unasked } from "../../js/store";
import type { CatalogItem } from "../../js/types/catalog";
import type { Watched } from "../../js/types/changes";
import { sleep } from "../../js/util";
import { viewer } from "../people/viewer";
import { webReq } from "../sources/webreq";

/*
 * The user's Trakt account on this device: what he watches goes there, what he wants to watch comes from there. It is
 * that of one profile: while another one watches, only what he asks for is done.
 */

const clear = (kept: string): string => decPw(kept).trim();

/** The application of the user's own. */
const app = () => ({ id: clear(opt("traktId")), sec: clear(opt("traktSecret")) });

/** Made anew for each request: only then is the sign-in in the clear. */
function config(): TraktConfig {
  const t = opt("trakt");
  return { ...app(), t: t?.at ? { ...t, at: decPw(t.at), rt: decPw(t.rt) } : null };
}

function keep(t: TraktToken, by: string): void {
  void setOpt("trakt", { ...t, by, at: encPw(t.at), rt: encPw(t.rt) });
  saveNow();
}

/** A renewal works once: a page that couldn't keep what it brings must not ask for it. */
const request: TraktRequest = async (...about) => {
  if (!mine()) throw new Error("retired");
  return webReq(...about);
};

/** A sign-in that was renewed while the user signed out stays out. */
const renewed = (t: TraktToken): void => void (traktOn() && keep(t, owner()));

/** What the user reads when something failed. */
export const whyNot = (e: unknown): string => (e as Error).message.replace(/^(?!Trakt :)/, "Trakt : ");

export const traktOn = (): boolean => !!opt("trakt")?.at;

/** The profile that connected. Older versions didn't note it, but which one got the list first. */
const owner = (): string => opt("trakt")?.by ?? Object.keys(opt("traktGot"))[0] ?? "p0";

/** Whether the one who connected watches. */
export const isOwner = (): boolean => owner() === viewer();

/** Leaves the account to the profile that takes the place of another one. */
export function passTrakt(from: string, to: string): void {
  const [sign, got] = [opt("trakt"), opt("traktGot")];
  if (sign && owner() === from) void setOpt("trakt", { ...sign, by: to });
  if (got[from]) void setOpt("traktGot", { ...got, [to]: got[from] });
}

/** True when nothing is missing to sign in. */
export function hasApp(): boolean {
  const { id, sec } = app();
  return !!id && !!sec;
}

export function signOut(): void {
  queue = [];
  queued.clear();
  void setOpt("trakt", undefined);
  saveNow();
}

/** Asks for a code that the user types on Trakt's page. */
export const askCode = (): Promise<DeviceCode> => deviceCode(webReq, app().id);

/** Settles once the user has typed the code: with true; with false when time ran out, or `over` says so. */
export async function codeTyped(code: DeviceCode, over = (): boolean => false): Promise<boolean> {
  const { device_code, expires_in = 600, interval = 5 } = code;
  // Somebody else may watch by the time it is typed.
  const who = viewer();
  const end = Date.now() + expires_in * 1000;
  let trouble: unknown;
  while (Date.now() < end) {
    await sleep(Math.max(5, interval) * 1000);
    if (over()) return false;
    const { id, sec } = app();
    try {
      const token = await pollToken(webReq, id, sec, device_code);
      trouble = undefined;
      if (!token) continue;
      keep(token, who);
      return true;
    } catch (e) {
      if (!isPassing(e)) throw e;
      trouble = e;
    }
  }
  if (trouble) throw trouble;
  return false;
}

// What was watched

/** Titles seen one after the other leave together. */
const SOON = 8000;
const MOST_SENT = 800;

interface Seen {
  url: string;
  about: TraktSeen;
}
let queue: Seen[] = [];
/** The addresses of what waits or is on its way. */
const queued = new Set<string>();
let timer: ReturnType<typeof setTimeout> | undefined;

/** Sends what its owner sees to its end, each address once. `find` knows what Trakt is told of it. */
export function sendSeen(find: (watched: Watched) => TraktSeen | null): void {
  hear("watched", (watched) => {
    const { url } = watched;
    if (!url || !traktOn() || !isOwner()) return;
    const known = queued.has(url) || Object.hasOwn(opt("traktSent"), url);
    const about = known ? null : find(watched);
    if (about) {
      queued.add(url);
      queue.push({ url, about });
    } else if (timer || !queued.size) return;
    clearTimeout(timer);
    timer = setTimeout(unasked(send), SOON);
  });
}

/** What Trakt doesn't take is sent again, as long as something is watched. */
async function send(): Promise<void> {
  timer = undefined;
  const batch = queue;
  queue = [];
  if (!batch.length) return;
  try {
    const seen = batch.map(({ about }) => about);
    await addHistory(request, config(), renewed, seen);
  } catch {
    // Whoever signed out meanwhile takes nothing along to another account.
    queue = [...batch.filter(({ url }) => queued.has(url)), ...queue];
    return;
  }
  const sent = { ...opt("traktSent") };
  for (const { url } of batch) {
    sent[url] = Date.now();
    queued.delete(url);
  }
  const n = Object.keys(sent).length;
  if (n > MOST_SENT) keepNewest(sent, n - 200, (at) => at);
  void setOpt("traktSent", sent);
}

// What he wants to watch

/** What a title of the list is remembered by. */
const signOf = ({ t, serie, y }: TraktTitle): string => `${titlePart(vodKey(t))}|${serie ? "serie" : y}`;

/**
 * Adds what stands on the user's list at Trakt, and is among `items` and shown, to "watch later". What was found there
 * before comes again only `byHand`: he may have taken it out. Gives how many were added, and how many titles of the
 * list aren't there; nothing when it would have filled the list of somebody else.
 */
export async function importList(
  items: readonly CatalogItem[],
  byHand: boolean,
  shown?: (c: CatalogItem) => boolean,
): Promise<{ added: number; missing: number } | undefined> {
  const profile = viewer();
  if (!byHand && !isOwner()) return;
  const { titles, whole } = await watchlist(request, config(), renewed);
  // Working out what each title is compared by takes long, once.
  await inSlices(items, vodKeyOf);
  if (viewer() !== profile) return;
  const found = matchCatalog(items, titles, shown);
  const got = opt("traktGot");
  // Each profile has a list, that of a television too. Older versions kept titles without their year.
  const before = new Set(got[profile]);
  const known = new Set(titles.map(signOf).filter((sign) => before.has(sign) || before.has(titlePart(sign))));
  // The marks of lists tell what was taken out, on whatever device. What went long before may be wished for again.
  const marks = opt("gDated") ? opt("gLi") : S.li;
  const since = got[profile] ? opt("traktImp") : 0;
  const isOut = (c: CatalogItem) => {
    const mark = marks?.[`${LATER}${SEP}${itemKey(c, S.srcs)}`];
    return mark?.[0] === 0 && mark[1] > since;
  };
  const fresh = [...found].filter(
    ([c, title]) => !inLater(S, c.id) && (byHand || !(known.has(signOf(title)) || isOut(c))),
  );
  for (const [{ id }] of fresh) toggleLater(S, id);
  // A title that is missing only for want of an answer would be new once more, also for who took it out.
  const now = [...new Set([...(whole ? [] : before), ...known, ...[...found.values()].map(signOf)])];
  void setOpts({ traktImp: Date.now(), traktGot: { ...got, [profile]: now } });
  saveNow();
  if (fresh.length) tell("fav");
  return { added: fresh.length, missing: titles.length - found.size };
}

/** Has the list imported when that was last done six hours ago: `ms` from now, and as time goes on. */
export function importOften(ms: number, run: () => unknown): void {
  const isDue = () => Math.abs(Date.now() - opt("traktImp")) > 6 * HOUR;
  const ifDue = unasked(() => traktOn() && isOwner() && isDue() && run());
  setTimeout(ifDue, ms);
  setInterval(ifDue, HOUR);
}
