import { tell } from "../../js/changes";
import { archived, guideWant, keepPast, mergeGuides } from "../../js/lib/epg";
import { applyLogos } from "../../js/lib/epglogos";
import { DAY } from "../../js/lib/units";
import { breathe, inSlices, inTurns } from "../../js/pacing";
import { boot, idbDel, S, save, setOpt } from "../../js/store";
import type { CatalogItem } from "../../js/types/catalog";
import type { GuideParseResult } from "../../js/types/guide";
import { inSteps, loadStored, readGuide, storeGuide } from "./client";
import { epgKey, face, forgetShorts, guide, holdGuide } from "./programmes";

/* How guides come into memory and onto the device, and leave both. */

const isEmpty = (map: object): boolean => !Object.keys(map).length;

let reading: AbortController | undefined;

/**
 * Reads a guide, for these channels only; for all that it has while nobody knows the whole catalogue. One at a time: a
 * reading that goes on fails. With `calm` the result comes once that has settled.
 */
export async function parseFor(
  channels: readonly CatalogItem[],
  buf: ArrayBuffer | Blob,
  calm?: () => Promise<unknown>,
): Promise<GuideParseResult> {
  reading?.abort();
  const stop = (reading = new AbortController());
  const off = keepPast(S.o);
  void setOpt("epgKept", off);
  const known = !boot.partial && channels.length > 0;
  const wanted = known ? await inTurns(guideWant(channels, S.epgMap), face.rest) : { want: [], wnames: [] };
  const past = await inTurns(archived(channels, S.epgMap), face.rest);
  return readGuide({ buf, now: Date.now(), off, ...past, ...wanted }, stop.signal, calm);
}

/**
 * Makes one guide of those that came, out of `all` that were asked for, in place of the one before. When some are missing
 * or cut short, what that had stays until it is over; archives reach back 5 days.
 */
export async function installGuides(guides: readonly GuideParseResult[], all: number): Promise<void> {
  const complete = guides.length === all && guides.every((g) => g.kept && !g.cut);
  const merging = mergeGuides(guides, complete ? undefined : guide, Date.now() - 5 * DAY);
  holdGuide(await inSteps(merging, face.rest ?? breathe));
  S.elast = Date.now();
  save();
}

let storing: AbortController | undefined;

/** Has the device keep the guide in memory. It fails when the device doesn't: the next start loads another one. */
export async function keepGuide(): Promise<void> {
  storing?.abort();
  const { signal } = (storing = new AbortController());
  await storeGuide(guide, face.rest ?? breathe, signal).catch((e) => {
    if (!signal.aborted) throw e;
  });
}

/** Takes the guide that the device keeps, unless another one comes first. Answers whether it did. */
export async function takeStored(): Promise<boolean> {
  const before = guide.E;
  // Unreadable: the next run brings another one.
  const maps = await loadStored().catch(() => undefined);
  if (!maps || isEmpty(maps.E) || guide.E !== before || !isEmpty(before)) return false;
  holdGuide(maps);
  return true;
}

export async function clearEPG(): Promise<void> {
  storing?.abort();
  holdGuide({ E: Object.create(null), N: Object.create(null), I: guide.I });
  forgetShorts();
  // A full storage lets things go, and takes nothing: not even an empty guide in place of this one.
  await idbDel("epg");
  S.elast = 0;
  save();
  tell("guide");
}

/** Lends the guide's logos to the channels without one, in short slices. Answers how many changed. */
export async function lendLogos(items: readonly CatalogItem[]): Promise<number> {
  const { I } = guide;
  let changed = 0;
  if (!isEmpty(I)) await inSlices(items, (c) => (changed += applyLogos([c], epgKey, I)));
  return changed;
}
