import type { VideoHit, VideoSearch } from "../../types/host";
import { plain } from "../names";
import { titleKey } from "../title";

/* Which of the videos that a search finds are trailers of the title sought. */

const STOP = new Set("le la les l un une des de du d et a au aux en the an of and to in on".split(" "));

/** The form in which titles are compared here. */
export const norm = (text: string): string => titleKey(text.replace(/&amp;/gi, " "));

/** False for a name in another script: there is no searching for trailers with it. */
export const isLatin = (text: string): boolean => !/[^\P{L}\p{Script=Latin}]/u.test(text);

const important = (text: string): string[] =>
  norm(text)
    .split(" ")
    .filter((w) => w && !STOP.has(w));

/** How much of a title is in a text: the share of its important words, 0 to 1. */
export function titleScore(title: string, text: string): number {
  const words = important(title);
  const there = new Set(important(text));
  return words.length && words.filter((w) => there.has(w)).length / words.length;
}

/** What the years in a text say of the one sought: true when one is the same or next to it, else false. */
function rightYear(text: string, year: number): boolean | undefined {
  const told = text.match(/\b(?:19[2-9]|20[0-4])\d\b/g);
  return year && told ? told.some((y) => Math.abs(Number(y) - year) < 2) : undefined;
}

// What a video's title tells. All of these read it without accents.

const TRAILER = /bande[- ]?annonce|trailer|teaser/i;
const FRENCH = /bande[- ]?annonce|\bvf\b|francais|vostfr|\bvost\b/i;
const DUBBED = /\bvf\b|version fran|francais/i;
const NOT_TRAILER =
  /\b(?:reaction|review|critique|analyse|explained|expliqu|fan ?made|concept|parod|spoof|honest|recap|resume|ending|making of|behind the scenes|coulisses|interview|clip|extrait|scene|soundtrack|ost|musique|full movie|film complet|game|jeu video|short|tiktok|10? hours?|top \d|vs\b)/i;
const SURELY_NOT =
  /\b(?:reaction|review|critique|explained|expliqu|fan ?made|parod|recap|ending|full movie|film complet|game)\b/i;

/** True for a trailer that says that it is dubbed in French: it needs no captions. */
export const isVF = (trailer?: { title: string } | null): boolean =>
  /\bvf[fq]?\b|version francaise|double/i.test(plain(trailer?.title ?? ""));

export interface RankedVideo extends VideoHit {
  lang: "fr" | "en";
  /** Dubbed in French. */
  vf: boolean;
}

/** The videos that surely are trailers of this title, the best first. */
export function rankYoutube(
  list: readonly VideoHit[],
  title: string,
  year: number,
  serie: boolean,
): RankedVideo[] {
  const words = important(title).length;
  const ranked: [score: number, video: RankedVideo][] = [];
  for (const [i, video] of list.entries()) {
    const text = plain(video.title);
    const named = titleScore(title, text);
    const dated = rightYear(text, year);
    const same = named > 0.99 || (words > 2 && named >= 0.75) || (words > 1 && named >= 0.66 && dated);
    if (!same || !TRAILER.test(text) || NOT_TRAILER.test(text) || dated === false) continue;
    if (!serie && /\b(?:saison|season)\s*\d/i.test(text)) continue;
    const french = FRENCH.test(text);
    const vf = DUBBED.test(text) || (french && !/vost/i.test(text));
    let score = (vf ? 30 : french ? 20 : 0) - 0.2 * i;
    if (year && text.includes(String(year))) score += 4;
    if (/offici[ae]l/i.test(text)) score += 3;
    if (/teaser/i.test(text)) score -= 2;
    ranked.push([score, { id: video.id, title: video.title, lang: french ? "fr" : "en", vf }]);
  }
  return unique(ranked.sort(([a], [b]) => b - a).map(([, video]) => video));
}

/** What may be a trailer of one of these titles, when nothing better is found. */
export const rankLoose = (
  list: readonly VideoHit[],
  titles: readonly string[],
  year: number,
): RankedVideo[] =>
  unique(
    list
      .map(({ id, title }) => ({ id, title, text: plain(title) }))
      .filter(({ text }) => TRAILER.test(text) && !SURELY_NOT.test(text) && rightYear(text, year) !== false)
      .filter(({ text }) => titles.some((t) => titleScore(t, text) >= 0.66))
      .map(({ id, title, text }) => ({ id, title, lang: FRENCH.test(text) ? "fr" : "en", vf: false })),
  );

/** The first of each video. */
export function unique<T extends VideoHit>(list: readonly T[]): T[] {
  const seen = new Set<string>();
  return list.filter(({ id }) => !seen.has(id) && seen.add(id));
}

/** What to ask the trailers' site, the most useful first. `orig` is the original title, when it is another one. */
export function ytQueries(title: string, year: string, serie: boolean, orig = ""): VideoSearch["qs"] {
  const ask = (lang: "fr" | "en", ...parts: string[]) => ({ q: parts.filter(Boolean).join(" "), lang });
  const [french, english] = serie ? ["série", "series"] : ["", ""];
  const [name, first] = [title.trim(), orig.trim()];
  return [
    ask("fr", name, year, french, "bande annonce vf"),
    ...(first ? [ask("en", first, english, "trailer")] : []),
    // Providers sometimes tell a wrong year.
    ask("fr", name, french, "bande annonce"),
    ask("fr", name, year, french, "bande annonce vostfr"),
    ask("en", name, year, english, "official trailer"),
    ...(first ? [ask("en", first, year, english, "trailer")] : []),
  ];
}
