import { inSteps, lendLogos, loadStored, readGuide, storeGuide } from "../../../common/guide/client";
import { tell } from "../../changes";
import {
  archived,
  covers,
  guideEnd,
  guideWant,
  keepPast,
  listAt,
  mergeGuides,
  shownTime,
} from "../../lib/epg";
import { isSep } from "../../lib/names";
import { DAY } from "../../lib/units";
import { log } from "../../player";
import { breathe, inSlices, inTurns } from "../../slices";
import { boot, idbDel, S, save, saveCh, setOpt } from "../../store";
import type { CatalogIndex, CatalogItem } from "../../types/catalog";
import type { GuideMaps, GuideParseResult } from "../../types/guide";
import { ensureIdx, visible } from "../catalog";
import { later } from "../ctx";
import { eo, epgKey, forgetShorts, guideChannels, guideMaps, holdGuide } from "../epg";
import { isLive } from "../state";

const bare = (): GuideMaps => ({ E: Object.create(null), N: Object.create(null), I: Object.create(null) });
const isEmpty = (): boolean => !Object.keys(guideMaps().E).length;

// Reading

let reading: AbortController | undefined;

/** Reads a guide, for the user's channels only. One at a time: a reading that goes on fails. */
export async function epgParse(buf: ArrayBuffer | Blob): Promise<GuideParseResult> {
  reading?.abort();
  const stop = (reading = new AbortController());
  const off = keepPast(S.o);
  void setOpt("epgKept", off);
  const known = !boot.partial && S.ch.length > 0;
  const wanted = known ? await inTurns(guideWant(S.ch, S.epgMap)) : { want: [], wnames: [] };
  if (known) void setOpt("epgWantN", wanted.want.length);
  const past = await inTurns(archived(S.ch, S.epgMap));
  return readGuide({ buf, now: Date.now(), off, ...past, ...wanted }, stop.signal);
}

// In memory and on the device

let storing: AbortController | undefined;

function keepGuide(maps: GuideMaps): void {
  storing?.abort();
  const { signal } = (storing = new AbortController());
  storeGuide(maps, breathe, signal).catch((e) => {
    if (!signal.aborted) log(`Guide non enregistré : ${e.message}`);
  });
}

function setEpg(maps: GuideMaps): void {
  holdGuide(maps);
  keepGuide(maps);
  S.elast = Date.now();
  save();
  void epgLogos().then(() => tell("guide"));
  later.applyRules();
}

export async function clearEPG(): Promise<void> {
  storing?.abort();
  holdGuide({ ...bare(), I: guideMaps().I });
  forgetShorts();
  // A full storage lets things go, and takes nothing: not even an empty guide in place of this one.
  await idbDel("epg");
  S.elast = 0;
  save();
  tell("guide");
}

let taking: Promise<void> | undefined;
let taken = false;

/**
 * Takes the guide that the device keeps, unless another one comes first. For the start, once the screen and the full
 * list stand; automatic refreshes wait for it.
 */
export function takeGuide(): Promise<void> {
  const before = guideMaps();
  taking ??= loadStored()
    // Unreadable: the next run brings another one.
    .catch(bare)
    .then(async (maps) => {
      if (isEmpty() && guideMaps() === before && Object.keys(maps.E).length) {
        holdGuide(maps);
        forgetShorts();
      }
      await breathe();
      // Versions of a channel lend each other logos even without a guide.
      await epgLogos();
      tell("guide");
    })
    .finally(() => (taken = true));
  return taking;
}

/** Settles once the guide that the device keeps is read; nothing when it isn't being read. */
export const guideTaken = (): Promise<void> | undefined => (taken ? undefined : taking);

/**
 * Makes one guide of those that came. When some are missing or cut short, what was there before stays until it is
 * over; archives reach back 5 days.
 */
const merge = (guides: GuideParseResult[], complete: boolean): Promise<GuideMaps> =>
  inSteps(mergeGuides(guides, complete ? undefined : guideMaps(), Date.now() - 5 * DAY), breathe);

/** Installs one guide file in place of the guide; answers how many programmes it holds for the user. */
export async function takeFile(buf: ArrayBuffer | Blob): Promise<number> {
  const guide = await epgParse(buf);
  if (!guide.kept) throw new Error("aucun programme pour vos chaînes dans ce fichier");
  setEpg(await merge([guide], !guide.cut));
  return guide.kept;
}

/** A guide that came, with the key of its address. */
export interface Loaded extends GuideParseResult {
  key: string;
}

/** Installs the guides of a run. `complete` is false when some are missing or cut short. */
export async function loadEPGs(guides: Loaded[], complete: boolean): Promise<void> {
  setEpg(await merge(guides, complete));
  await breathe();
  await epgCoverage(guides);
}

/** Notes how many of the user's channels each guide serves. */
async function epgCoverage(guides: Loaded[]): Promise<void> {
  const served = guides.map(() => 0);
  const channels = guideChannels();
  const of = channels.length;
  await inSlices(channels, (c) => {
    const key = epgKey(c);
    for (const [i, { E }] of guides.entries()) if (E[key]?.length) served[i]!++;
  });
  const at = Date.now();
  const found = guides.map(({ key }, i) => [key, { n: served[i]!, of, at }]);
  void setOpt("epgCov", Object.fromEntries(found));
}

// Logos

/** Has a channel without a logo borrow that of one of its versions; answers whether it did. */
function sibLogo(c: CatalogItem, versions: readonly CatalogItem[] = []): boolean {
  if (c.logo) return false;
  const others = versions.filter((v) => v !== c && v.logo);
  const from = others.find((v) => !v._le) ?? others[0];
  if (!from) return false;
  c.logo = from.logo;
  c._le = 1;
  return true;
}

/**
 * Lends logos to the channels without one: from the guide, and from other versions of the channel. The index knows no
 * logos: it need not be made again.
 */
export async function epgLogos({ live, dupOf }: CatalogIndex = ensureIdx()): Promise<void> {
  let changed = await lendLogos(live, epgKey, guideMaps().I);
  await inSlices(live, (c) => (changed += Number(sibLogo(c, dupOf.get(c)))));
  if (changed) saveCh(undefined, 4000);
}

// When

function* liveShown(): Generator<CatalogItem> {
  for (const c of S.ch) if (isLive(c) && !isSep(c) && visible(c)) yield c;
}

function* live(): Generator<CatalogItem> {
  for (const c of S.ch) if (isLive(c)) yield c;
}

const programmes = (c: CatalogItem) => listAt(guideMaps().E, epgKey(c)) ?? [];

/** True when the guide has programmes for enough of the user's channels. */
export const epgCovers = (): boolean => !isEmpty() && covers(liveShown(), (c) => programmes(c).length > 0);

/** When the guide ends, shown time; 0 when unknown. */
export function epgEnds(): number {
  const end = guideEnd(live(), (c) => programmes(c).at(-1)?.e ?? 0);
  return end && shownTime(end, eo());
}
