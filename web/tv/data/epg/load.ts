import { inSteps, lendLogos, loadStored, readGuide, storeGuide } from "../../../common/guide/client";
import { tell } from "../../../js/changes";
import { archived, guideWant, keepPast, listAt, mergeGuides, epgUrls as urlsOf } from "../../../js/lib/epg";
import { isLive } from "../../../js/lib/itemrules";
import { isSep } from "../../../js/lib/names";
import { add, cancel, done, mark, note } from "../../../js/lib/perf";
import { sourceId } from "../../../js/lib/sources";
import { DAY, MINUTE } from "../../../js/lib/units";
import { inTurns } from "../../../js/slices";
import { mine, S, save, saveNow, setOpt } from "../../../js/store";
import type { CatalogItem } from "../../../js/types/catalog";
import type { GuideMaps, GuideParseResult } from "../../../js/types/guide";
import { sleep } from "../../../js/util";
import { whenIdle } from "../../ui";
import { D, groupOf, hiddenGroups, idsOn, saveLists } from "../catalog";
import { get } from "../request";
import { epgKey, holdGuide } from "./look";

/** What loading the guides brought: programmes, and why addresses failed. */
export interface GuideRun {
  kept: number;
  errs: string[];
}

export const epgUrls = (): string[] => urlsOf(S.eu, S.srcs);

/** Between two steps of heavy work: the page draws, and the remote has the right of way. */
async function rest(): Promise<void> {
  await sleep(0);
  await whenIdle(300);
}

// Reading

function* channelsOf(items: readonly CatalogItem[]): Generator<void, CatalogItem[]> {
  const on = new Set(idsOn(S.srcs));
  const closed = new Set(hiddenGroups("live"));
  const found: CatalogItem[] = [];
  let n = 0;
  for (const c of items) {
    if (++n % 1000 === 0) yield;
    if (isLive(c) && !isSep(c) && on.has(sourceId(c)) && !closed.has(groupOf(c))) found.push(c);
  }
  return found;
}

const known = new WeakMap<readonly CatalogItem[], { by: string; list: readonly CatalogItem[] }>();

/**
 * The channels that the guide is loaded for, also those that a lock or the children's mode hides at this moment: they
 * are recorded all the same, and back before the next guide.
 */
export async function guided(): Promise<readonly CatalogItem[]> {
  const { ch } = S;
  const by = JSON.stringify([ch.length, idsOn(S.srcs), hiddenGroups("live")]);
  const last = known.get(ch);
  if (last?.by === by) return last.list;
  const list = await inTurns(channelsOf(ch), rest);
  known.set(ch, { by, list });
  return list;
}

/** While the first screen stands on a short list, every channel of the guide is kept. */
async function wanted(list: readonly CatalogItem[]) {
  if (D.quick || !list.length) return { want: [], wnames: [] };
  void setOpt("epgWantN", list.length);
  return inTurns(guideWant(list, S.epgMap), rest);
}

/** The result comes when the remote has rested: taking it costs a slow device a few pictures. */
async function calm(): Promise<void> {
  const from = performance.now();
  await whenIdle(2000);
  add("epgWait", performance.now() - from);
}

async function fetchGuide(url: string): Promise<GuideParseResult> {
  const buf = await get(url, "b", 4 * MINUTE);
  const list = await guided();
  const filter = await wanted(list);
  const off = keepPast(S.o);
  void setOpt("epgKept", off);
  const past = await inTurns(archived(list, S.epgMap), rest);
  const request = { buf, now: Date.now(), off, ...past, ...filter };
  const guide = await readGuide(request, undefined, calm);
  note("guide reçu");
  // Many servers say "maintenance" with a page and status 200.
  if (!guide.total) throw new Error("réponse sans programme");
  return guide;
}

// In memory and on the device

let storing: AbortController | undefined;

/** Has the device keep the guide; without it, the next start loads another one. */
async function keep(maps: GuideMaps): Promise<void> {
  storing?.abort();
  const { signal } = (storing = new AbortController());
  await whenIdle(2500);
  if (!signal.aborted) await storeGuide(maps, rest, signal).catch(() => {});
}

const current = (): GuideMaps => ({ E: D.E, N: D.N, I: D.I ?? {} });

/** Lends the guide's logos to the channels without one, of this catalogue or of one that is about to come. */
export async function tvLogos(items = S.ch): Promise<void> {
  const changed = await lendLogos(items, epgKey, D.I);
  if (changed && items === S.ch) setTimeout(saveLists, 4000);
}

async function take(maps: GuideMaps): Promise<void> {
  holdGuide(maps);
  await tvLogos();
  tell("guide");
}

/** Takes the guide that the device keeps, unless another one came first. */
export async function takeGuide(): Promise<void> {
  // Unreadable: the next run brings another one.
  const maps = await loadStored().catch(() => null);
  if (maps && Object.keys(maps.E).length && !Object.keys(D.E).length) await take(maps);
}

// Runs

async function run(urls: readonly string[]): Promise<GuideRun> {
  mark("epg");
  await D.epgReady;
  const guides: GuideParseResult[] = [];
  const errs: string[] = [];
  for (const url of urls) {
    if (!mine()) break;
    try {
      guides.push(await fetchGuide(url));
    } catch (e) {
      errs.push((e as Error).message);
    }
  }
  const kept = guides.reduce((sum, g) => sum + g.kept, 0);
  if (!kept) {
    cancel("epg");
    return { kept, errs };
  }
  // What a missing guide had brought stays until it is over; archives reach back 5 days.
  const complete = guides.length === urls.length && guides.every((g) => g.kept && !g.cut);
  const before = complete ? undefined : current();
  const maps = await inSteps(mergeGuides(guides, before, Date.now() - 5 * DAY), rest);
  S.elast = Date.now();
  save();
  await take(maps);
  void keep(maps);
  done("epg");
  return { kept, errs };
}

let running: { by: string; end: Promise<GuideRun> } | undefined;

/**
 * Loads every guide of the user. Who asks during a run shares it, or waits for a run of their own when addresses,
 * links, offset or sources have changed since. The guide in memory stays when nothing better comes.
 */
export async function refreshEPG(): Promise<GuideRun> {
  const urls = epgUrls();
  if (!urls.length) return { kept: 0, errs: [] };
  const by = JSON.stringify([urls, S.epgMap, keepPast(S.o), S.srcs.map(({ id }) => id)]);
  while (running && running.by !== by) await running.end.catch(() => {});
  running ??= { by, end: run(urls).finally(() => (running = undefined)) };
  return running.end;
}

/**
 * Ties a channel to a channel of the guide by hand, or with an empty key no longer. That holds at once; the promise
 * ends when the programmes are there too.
 */
export async function setEpgMap(c: CatalogItem, key: string): Promise<void> {
  // A new object: what was worked out from the old one is stale.
  const { [c.id]: _, ...others } = S.epgMap ?? {};
  S.epgMap = key ? { ...others, [c.id]: key } : others;
  saveNow();
  tell("guide");
  // The guide knows this channel by name only, because nobody wanted its programmes.
  if (!key || listAt(D.E, key)?.length) return;
  await sleep(500);
  await refreshEPG().catch(() => {});
}
