import { installGuides, keepGuide, lendLogos, parseFor, takeStored } from "../../../common/guide/keep";
import { eo, epgKey, guide, guideList } from "../../../common/guide/programmes";
import { tell } from "../../changes";
import { covers, guideEnd, shownTime } from "../../lib/epg";
import { isSep } from "../../lib/names";
import { breathe, inSlices } from "../../pacing";
import { log } from "../../player";
import { boot, S, saveCh, setOpt } from "../../store";
import type { CatalogIndex, CatalogItem } from "../../types/catalog";
import type { GuideParseResult } from "../../types/guide";
import { ensureIdx, visible } from "../catalog";
import { later } from "../ctx";
import { guideChannels } from "../epg";
import { isLive } from "../state";

// Reading and installing

/** Reads a guide, for the user's channels only. */
export function epgParse(buf: ArrayBuffer | Blob): Promise<GuideParseResult> {
  // The television face, on this same device, loads the guide again for a catalogue that has outgrown it.
  if (!boot.partial) void setOpt("epgWantN", ensureIdx().live.length);
  return parseFor(S.ch, buf);
}

async function put(guides: readonly GuideParseResult[], all: number): Promise<void> {
  await installGuides(guides, all);
  keepGuide().catch((e) => log(`Guide non enregistré : ${e.message}`));
  await epgLogos();
  tell("guide");
  later.applyRules();
}

let taking: Promise<void> | undefined;
let taken = false;

/**
 * Takes the guide that the device keeps, unless another one comes first. For the start, once the screen and the full
 * list stand; automatic refreshes wait for it.
 */
export function takeGuide(): Promise<void> {
  taking ??= takeStored()
    .then(async () => {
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

/** Installs one guide file in place of the guide; answers how many programmes it holds for the user. */
export async function takeFile(buf: ArrayBuffer | Blob): Promise<number> {
  const guide = await epgParse(buf);
  if (!guide.kept) throw new Error("aucun programme pour vos chaînes dans ce fichier");
  await put([guide], 1);
  return guide.kept;
}

/** A guide that came, with the key of its address. */
export interface Loaded extends GuideParseResult {
  key: string;
}

/** Installs the guides of a run, out of `all` that were asked for. */
export async function loadEPGs(guides: Loaded[], all: number): Promise<void> {
  await put(guides, all);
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
  let changed = await lendLogos(live);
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

/** True when the guide has programmes for enough of the user's channels. */
export const epgCovers = (): boolean =>
  Object.keys(guide.E).length > 0 && covers(liveShown(), (c) => !!guideList(c)?.length);

/** When the guide ends, shown time; 0 when unknown. */
export function epgEnds(): number {
  const end = guideEnd(live(), (c) => guideList(c)?.at(-1)?.e ?? 0);
  return end && shownTime(end, eo());
}
