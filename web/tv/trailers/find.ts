import { aboutOf as learn } from "../../common/titles/about";
import { type About, tmdbWebLogo } from "../../common/titles/synopsis";
import { lookup, type TmdbInfo } from "../../common/titles/tmdb";
import { seekTrailers } from "../../common/titles/trailers";
import { backdropOf } from "../../js/lib/fiche";
import { numbered, titleInfo } from "../../js/lib/title";
import type { TrailerList } from "../../js/lib/trailer";
import type { CatalogItem } from "../../js/types/catalog";
import { C } from "../ctx";
import { imgSrc, opt, S, seriesInfo, titleOf, vodInfo, yearOf } from "../data";
import { lite, lowMem } from "../theme";
import { preImg } from "../ui";

/** A title as the services are asked for it. */
function sought(c: CatalogItem) {
  const { title, variants, year } = titleInfo(c.name);
  const whole = numbered(c.name);
  return { title: title || titleOf(c), variants, year: yearOf(c) || year, whole, serie: c.type === "serie" };
}

/** What the provider tells of a title. */
export const infoOf = async (c: CatalogItem) =>
  c.type === "serie" ? (await seriesInfo(c))?.info : vodInfo(c);

/** A title as those are asked for it who tell films of one name apart by their year. */
export const aboutOf = (c: CatalogItem): Promise<About> => learn(c, () => infoOf(c));

/** The trailers of a title, the best first. None isn't remembered: the next call looks again. It never rejects. */
export function trailersOf(c: CatalogItem): Promise<TrailerList> {
  const { title, year, serie } = sought(c);
  return seekTrailers({ name: c.name, title, year, idYear: year, serie, info: () => infoOf(c) });
}

/** Those that may play by themselves to whoever watches now. Nothing at bedtime, or of a title that isn't for him. */
export async function ownTrailersOf(c: CatalogItem): Promise<TrailerList | undefined> {
  if (C.barred()) return;
  const [list, suits = true] = await Promise.all([trailersOf(c), C.suits(c)]);
  return suits && !C.barred() ? list : undefined;
}

/** What TMDB's service tells to those who have a key; else nothing is asked. It never rejects. */
export async function keyed(c: CatalogItem, about: Promise<About>): Promise<TmdbInfo | null> {
  if (!S.tmdb || opt("tmdbMode") === "off") return null;
  return lookup({ ...sought(c), ...(await about) }).catch(() => null);
}

/** The picture of a title as its film writes it; empty when there is none, or when the user wants plain titles. */
export async function logoOf(c: CatalogItem, about: Promise<About>): Promise<string> {
  if (!opt("titleLogo")) return "";
  return (await keyed(c, about))?.logo || tmdbWebLogo(c.name, await about);
}

/** The way to the picture behind a sheet. */
export const backdropSrc = (address = ""): string => imgSrc(address, lite() || lowMem() ? 1280 : 1920);

const MOST = 600;
const warmed = new Set<string>();

/** Fetches what the sheet of a title will show, once for each. */
export async function ficheWarm(c: CatalogItem): Promise<void> {
  if (globalThis.__vynSafe || warmed.has(c.id)) return;
  if (warmed.size >= MOST) warmed.clear();
  warmed.add(c.id);
  const about = aboutOf(c);
  void logoOf(c, about).then((logo) => preImg(imgSrc(logo, 500)));
  const info = await infoOf(c).catch(() => null);
  preImg(backdropSrc(backdropOf(info) || (await keyed(c, about))?.backdrop));
}
