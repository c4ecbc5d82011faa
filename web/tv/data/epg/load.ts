import { installGuides, keepGuide, lendLogos, parseFor, takeStored } from "../../../common/guide/keep";
import { tieToGuide } from "../../../common/guide/programmes";
import { hear, tell } from "../../../js/changes";
import { keepPast, needsReread, epgUrls as urlsOf } from "../../../js/lib/epg";
import { isLive } from "../../../js/lib/itemrules";
import { isSep } from "../../../js/lib/names";
import { add, cancel, done, mark, note } from "../../../js/lib/perf";
import { sourceId } from "../../../js/lib/sources";
import { MINUTE } from "../../../js/lib/units";
import { inTurns } from "../../../js/pacing";
import { boot, mine, S, setOpt } from "../../../js/store";
import type { CatalogItem } from "../../../js/types/catalog";
import type { GuideParseResult } from "../../../js/types/guide";
import { sleep } from "../../../js/util";
import { whenIdle } from "../../ui";
import { D, groupOf, hiddenGroups, idsOn, saveLists } from "../catalog";
import { get } from "../request";
import { rest } from "./look";

/** What loading the guides brought: programmes, and why addresses failed. */
export interface GuideRun {
  kept: number;
  errs: string[];
}

export const epgUrls = (): string[] => urlsOf(S.eu, S.srcs);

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

/** The result comes when the remote has rested: taking it costs a slow device a few pictures. */
async function calm(): Promise<void> {
  const from = performance.now();
  await whenIdle(2000);
  add("epgWait", performance.now() - from);
}

async function fetchGuide(url: string): Promise<GuideParseResult> {
  const buf = await get(url, "b", 4 * MINUTE);
  const list = await guided();
  if (!boot.partial) void setOpt("epgWantN", list.length);
  const guide = await parseFor(list, buf, calm);
  note("guide reçu");
  // Many servers say "maintenance" with a page and status 200.
  if (!guide.total) throw new Error("réponse sans programme");
  return guide;
}

// In memory

/** Lends the guide's logos to the channels without one, of this catalogue or of one that is about to come. */
export async function tvLogos(items = S.ch): Promise<void> {
  const changed = await lendLogos(items);
  if (changed && items === S.ch) setTimeout(saveLists, 4000);
}

async function show(): Promise<void> {
  await tvLogos();
  tell("guide");
}

/** Takes the guide that the device keeps, unless another one came first. */
export async function takeGuide(): Promise<void> {
  if (await takeStored()) await show();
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
  await installGuides(guides, urls.length);
  await show();
  // Without it, the next start loads another one.
  void whenIdle(2500)
    .then(keepGuide)
    .catch(() => {});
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

// A check against the provider may show that what was read is of no use.
hear("option", (k) => {
  if (k === "epgSync" && needsReread(S.o, S.elast, Date.now())) void refreshEPG().catch(() => {});
});

/**
 * Ties a channel to a channel of the guide by hand, or with an empty key no longer. That holds at once; the promise
 * ends when the programmes are there too.
 */
export async function setEpgMap(c: CatalogItem, key: string): Promise<void> {
  if (!tieToGuide(c, key)) return;
  await sleep(500);
  await refreshEPG().catch(() => {});
}
