import type { CatalogItem, ItemId } from "../types/catalog";
import { SIGNS } from "./avatars";
import { localTime } from "./localtime";
import { letters } from "./names";
import { titleInfo, titleOnce } from "./title";

/** What a profile may show in place of a photo. */
export const AVATARS: readonly string[] = SIGNS.map(([sign]) => sign);

/** Minutes watched, by local date and profile. */
export type ScreenTime = Record<string, Record<string, number>>;

/** The local date as "YYYY-MM-DD". */
export const today = (d = new Date()): string => localTime(d).slice(0, 10);

/** A copy with one more minute today; only today and the 6 days before it are kept. */
export function addMinute(st: ScreenTime | undefined, profileId: string, d = new Date()): ScreenTime {
  const day = today(d);
  const oldest = today(new Date(d.getFullYear(), d.getMonth(), d.getDate() - 6));
  const kept = Object.fromEntries(Object.entries(st ?? {}).filter(([date]) => date >= oldest));
  kept[day] = { ...kept[day], [profileId]: usedToday(st, profileId, d) + 1 };
  return kept;
}

export function usedToday(st: ScreenTime | undefined, profileId: string, d = new Date()): number {
  return st?.[today(d)]?.[profileId] ?? 0;
}

/** Minutes left today; infinite without a limit. */
export function leftToday(
  limit: number,
  st: ScreenTime | undefined,
  profileId: string,
  bonus = 0,
  d = new Date(),
): number {
  return limit > 0 ? Math.max(0, limit + bonus - usedToday(st, profileId, d)) : Number.POSITIVE_INFINITY;
}

/** What a child may watch each day, and what was watched and granted. These are options of every device. */
export interface DayLimit {
  /** Minutes a day, 0 for no limit. */
  kidsMin: number;
  st: ScreenTime;
  /** More minutes, by local date and profile in one. */
  stBonus: Readonly<Record<string, number>>;
}

/** Minutes that a profile has left today, with those that an adult added. */
export const minutesLeft = ({ kidsMin, st, stBonus }: DayLimit, profileId: string, d = new Date()): number =>
  leftToday(kidsMin, st, profileId, stBonus[today(d) + profileId], d);

/** Half an hour more for a profile whose time is over, whatever it has used by now. What was given on other days goes. */
export function moreMinutes(day: DayLimit, profileId: string, d = new Date()): DayLimit["stBonus"] {
  const date = today(d);
  const key = date + profileId;
  const over = usedToday(day.st, profileId, d) - day.kidsMin;
  const given = Object.entries(day.stBonus).filter(([k]) => k.startsWith(date));
  return { ...Object.fromEntries(given), [key]: Math.max(day.stBonus[key] ?? 0, over) + 30 };
}

const AGES = new Map([
  ["G", 0],
  ["PG", 10],
  ["PG-13", 13],
  ["R", 17],
  ["NC-17", 18],
  ["TV-Y", 0],
  ["TV-Y7", 7],
  ["TV-G", 0],
  ["TV-PG", 10],
  ["TV-14", 14],
  ["TV-MA", 17],
]);
const FRENCH_ALL = ["U", "TP", "AL", "KT"];

/** The minimum age that a certification stands for, null when it says none. */
export function ageOf(certification: string | null | undefined, country: string): number | null {
  const c = String(certification ?? "")
    .trim()
    .toUpperCase();
  const french = country === "FR" || country === "BE";
  const known = french ? (FRENCH_ALL.includes(c) ? 0 : undefined) : AGES.get(c);
  const digits = c.replace(/\D/g, "");
  return known ?? (digits ? Number(digits) : null);
}

const TMDB = "https://api.themoviedb.org/3";
const COUNTRIES = ["FR", "BE", "US"];

interface Certified {
  iso_3166_1?: string;
  /** Series. */
  rating?: string;
  /** Films. */
  release_dates?: { certification?: string }[];
}

/** The minimum age of a film or series as TMDB knows it, null when it doesn't. Failures of `getJson` pass through. */
export async function ageFromTmdb(
  getJson: (url: string) => Promise<unknown>,
  key: string,
  title: string,
  year?: string | number,
  serie = false,
): Promise<number | null> {
  const ask = async <T>(path: string, query: Record<string, string> = {}): Promise<T[]> => {
    const more = Object.entries(query).map(([name, value]) => `&${name}=${encodeURIComponent(value)}`);
    const answer = await getJson(`${TMDB}${path}?api_key=${encodeURIComponent(key)}${more.join("")}`);
    const { results } = (answer ?? {}) as { results?: T[] };
    return Array.isArray(results) ? results : [];
  };

  const yearKey = serie ? "first_air_date_year" : "year";
  const [found] = await ask<{ id?: number; adult?: boolean }>(`/search/${serie ? "tv" : "movie"}`, {
    language: "fr-FR",
    query: title,
    ...(year ? { [yearKey]: String(year) } : {}),
  });
  if (!found) return null;
  if (found.adult) return 18;

  const list = await ask<Certified>(
    serie ? `/tv/${found.id}/content_ratings` : `/movie/${found.id}/release_dates`,
  );
  for (const country of COUNTRIES) {
    const entry = list.find((c) => c.iso_3166_1 === country);
    const text = serie
      ? entry?.rating
      : entry?.release_dates?.find((release) => release.certification)?.certification;
    const age = ageOf(text, country);
    if (age !== null) return age;
  }
  return null;
}

/** Minimum ages by item, as TMDB told them once; null where it knows none. */
export type Ages = Readonly<Record<ItemId, number | null>>;

/** What an episode is called after: other devices and files name it "Série S1E4". */
const seriesName = (name: string): string => name.replace(/ S\d+ ?E\d+$/, "");

/**
 * Tells whether a file of the recorder, or what another device sends, has its name from a channel or title. The name of
 * a recording ends with its date, and its programme may stand before that.
 */
export function calledAfter(file: string): (name: string) => boolean {
  const whole = seriesName(file.replace(/ \d{4}-\d\d-\d\d \d\dh\d\d.*/, ""));
  const parts = whole.split(" - ");
  const { title, year } = titleInfo(whole);
  const names = [...parts.map((_, i) => parts.slice(0, i + 1).join()), title + year];
  const called = new Set(names.map(letters).filter(Boolean));
  // A television leaves out the year of a title.
  return (name) => [name, titleOnce(name).title].some((own) => called.has(letters(own)));
}

/** What is known of the catalogue where ages are asked for. */
export interface Known {
  ages: Ages;
  get(id: ItemId): CatalogItem | undefined;
  name(c: CatalogItem): string;
}

/** The highest age known of the titles that a file is called after. */
function ageByName(file: string, { ages, get, name }: Known): number | undefined {
  const isCalled = calledAfter(file);
  const found = Object.entries(ages).filter(([id, age]) => {
    const c = age !== null && get(id);
    // Whoever gives a title another name doesn't change what it is.
    return c && (isCalled(name(c)) || isCalled(c.name));
  });
  return found.length ? Math.max(...found.map(([, age]) => age!)) : undefined;
}

/**
 * The minimum age of a title, as it is known or from TMDB. A file has an id of its own, and is watched without network:
 * what is known of the title that it is called after comes first. `told`: the year of a film whose name has none. Rejects
 * when TMDB doesn't answer: that says nothing of the title, and mustn't be remembered.
 */
export async function titleAge(
  c: Pick<CatalogItem, "id" | "name" | "type">,
  known: Known,
  getJson: (url: string) => Promise<unknown>,
  key: string,
  told: () => Promise<string | number> = async () => "",
): Promise<number | null> {
  const { ages, get } = known;
  const age = get(c.id) ? undefined : ageByName(c.name, known);
  if (age !== undefined) return age;
  if (Object.hasOwn(ages, c.id)) return ages[c.id]!;
  const series = seriesName(c.name);
  const { title, year } = titleInfo(series);
  const serie = c.type === "serie" || series !== c.name;
  const ofYear = (year: string | number) => ageFromTmdb(getJson, key, title, year, serie);
  const own = year || serie ? "" : await told();
  const its = own ? await ofYear(own) : null;
  // A provider may be wrong: where that year has no such film, or none of a known age, the name alone counts.
  return its ?? ofYear(year);
}

const KIDS_WORDS = [
  ..."jeunesse enfants? kids? juniors? famille family animation animes? cartoons? disney pixar".split(" "),
  ..."dreamworks nickelodeon gulli tiji piwi boomerang okoo ludo teletoon toonami baby manga".split(" "),
  "dessins?[\\s-]*animes?",
  "canal\\s*j",
  "b[ée]bes?",
];
/** A word is whole when no letter or digit touches it. After a last letter with accent any may ("animée"). */
const KIDS = new RegExp(
  `(?<![\\p{L}\\d_])(?:(?:${KIDS_WORDS.join("|")})(?![\\p{L}\\d_])|(?:dessins?[\\s-]*)?animé|b[ée]bé)`,
  "iu",
);

/** True when an item's category or name speaks of children's programmes. A category counts as its provider calls it. */
export const kidsContent = (item?: Pick<CatalogItem, "name" | "group" | "_og"> | null): boolean =>
  !!item && (KIDS.test(item._og ?? item.group ?? "") || KIDS.test(item.name ?? ""));
