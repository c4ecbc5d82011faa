import type { Episode } from "../types/series";
import { plain, qualBadges } from "./names";
import { asText, rowsOf } from "./told";
import { asIs } from "./translate";

/* What a title's sheet shows of its provider's and TMDB's answers. */

/** When the trailer behind a sheet appears, with its sound: ms after the sheet opened. */
export const TRAILER_DELAY = 5000;

type Info = Readonly<Record<string, unknown>>;

/** The picture behind a title sheet, as the provider tells it: one address or a list, in one of three fields. */
export function backdropOf(info?: Info | null): string {
  // The first field may hold an empty list, and the next one the picture.
  const fields = [info?.["backdrop_path"], info?.["backdrop"], info?.["backdropPath"]];
  for (const address of fields.flat()) {
    if (typeof address === "string" && /^\s*https?:\/\/\S*\.\S/i.test(address))
      return address.trim().replace(/^http:(?=\/\/image\.tmdb\.org\/)/i, "https:");
  }
  return "";
}

/** The year that a provider tells, under the names and in the forms that its date may have. */
export const yearTold = (info: Info): string =>
  /(?:19|20)\d\d/.exec(asText(info["releasedate"] || info["release_date"] || info["releaseDate"]))?.[0] ?? "";

/** The title's logo among those that TMDB lists: the best liked one, in French if there is any. */
export function pickLogo(logos: unknown): string {
  const usable = rowsOf(logos).filter((l) => /[^/]\.(?!svg$)\w+$/i.test(asText(l["file_path"])));
  const votes = (logo: Info) => Number(logo["vote_average"]) || 0;
  for (const language of ["fr", "en", ""]) {
    const [best] = usable
      .filter((l) => asText(l["iso_639_1"]) === language)
      .sort((a, b) => votes(b) - votes(a));
    if (best) return `https://image.tmdb.org/t/p/w500${asText(best["file_path"])}`;
  }
  return "";
}

/** What picture and sound a version has, and in which language. */
export function ficheBadges(name: string, group = ""): string[] {
  const text = `${name} ${group}`;
  const subtitled = /\b(?:vostfr|vost|stfr|stvf)\b/i.test(text);
  const dubbed = /\b(?:vf[fqi]?|truefrench|french)\b/i.test(text);
  const language = subtitled ? "VOSTFR" : dubbed ? "VF" : "";
  return [...qualBadges(name, group).filter((b) => b !== "VOST"), language].filter(Boolean);
}

/** "S2 · E5"; empty when it isn't known: records of other devices may lack the numbers, or have 0 for both. */
export const epPlace = (ep?: Partial<Pick<Episode, "s" | "n">>): string =>
  ep?.s !== undefined && ep.n !== undefined && (ep.s || ep.n) ? `S${ep.s} · E${ep.n}` : "";

/** A rating out of ten: some providers rate out of 100. */
export const outOfTen = (rate: number): number => (rate > 10 ? rate / 10 : rate);

/** What an episode's title says beyond the series' name and the episode's number: often nothing. */
export const ownTitle = (title = ""): string =>
  title
    .replace(/^.*\bS\d+\s*E\d+\b[\s\-–—:·.|]*/i, "")
    .trim()
    .replace(/^[ée]pisode\s+\d+$/i, "");

/** The text without the series' name in front, unless a longer word only begins like it. */
function dropSeries(text: string, series: string): string {
  const [title, name] = [text.normalize("NFC"), series.normalize("NFC")];
  const same = plain(title.slice(0, name.length)).toLowerCase() === plain(name).toLowerCase();
  return same && !/^[\p{L}\p{N}]/u.test(title.slice(name.length)) ? title.slice(name.length) : title;
}

/** "3. Le retour" for an episode of this series, or "Épisode 3" when it has no title of its own. */
export function epTitle({ n, title }: Pick<Episode, "n" | "title">, series: string): string {
  const [before = ""] = title.split(/\bS\d+\s*E\d+\b/i);
  const text = dropSeries(ownTitle(title) || before, series).replace(/^[\s\-–—:·.|]+|[\s\-–—:·.|]+$/g, "");
  return !text || text === String(n) || /^[ée]p(?:isode|\.)?\s*\d+$/i.test(text)
    ? `Épisode ${n}`
    : asIs(`${n}. ${text}`);
}
