import type { CatalogItem, ItemId, ItemType } from "../types/catalog";
import type { Recap, RecapMonth, RecapYear } from "../types/state";
import { month, weekday } from "./locale";

export type ItemLookup = (id: ItemId) => CatalogItem | null | undefined;

/** Seconds below which there is nothing to tell of a year, or of a month. */
const YEAR = 600;
const MONTH = 300;

/** A title and the seconds it was watched. */
export interface RecapTitle {
  c: CatalogItem;
  s: number;
}

type Titles = Record<"live" | "films" | "series", RecapTitle[]>;
type Share = Record<ItemType, number>;

export interface YearSummary extends Titles {
  year: number;
  hours: number;
  secs: number;
  days: number;
  /** Hours by month. */
  months: number[];
  /** Favourite weekday, time of day and month, in words. */
  day: string;
  when: string;
  month: string;
  groups: { t: string; g: string; s: number }[];
  /** Percent by type. */
  share: Share;
}

export interface MonthSummary extends Titles {
  label: string;
  month: string;
  hours: number;
  mins: number;
  secs: number;
  days: number;
  share: Share;
}

/** Times of day, by the hour at which each ends. */
const WHEN: [number, string][] = [
  [6, "la nuit"],
  [12, "le matin"],
  [14, "à midi"],
  [18, "l'après-midi"],
  [22, "en soirée"],
  [24, "tard le soir"],
];

type Seconds = Record<string, number>;
const none = (): Seconds => Object.create(null);
const zeros = (n: number): number[] => Array(n).fill(0);

/** The value under `key`, made on first use. Keys come from providers. */
function at<T>(map: Record<string, T>, key: string | number, make: () => T): T {
  if (!Object.hasOwn(map, key)) map[key] = make();
  return map[key]!;
}

const add = (map: Seconds, key: string, n: number): void => {
  map[key] = at(map, key, () => 0) + n;
};

/** Above `max` keys, only the `keep` with the most seconds stay. */
function trim(map: Seconds, max: number, keep: number): void {
  const keys = Object.keys(map);
  if (keys.length <= max) return;
  keys.sort((a, b) => map[a]! - map[b]!);
  for (const k of keys.slice(0, keys.length - keep)) delete map[k];
}

/** Adds watched seconds to a profile's counters, in place. Called every 10 seconds of playback. */
export function addRecap(
  recap: Recap | null | undefined,
  prof: string,
  id: ItemId,
  group: string | null | undefined,
  type: string | null | undefined,
  secs: number,
  date = new Date(),
): Recap {
  const all: Recap = recap ?? {};
  if (!id || !(secs > 0)) return all;
  const kind = type || "live";
  const month = date.getMonth();
  const years = at<Record<string, RecapYear>>(all, prof || "p1", () => ({}));
  const y = at<RecapYear>(years, date.getFullYear(), () => ({
    s: 0,
    m: zeros(12),
    wd: zeros(7),
    hr: zeros(24),
    it: none(),
    g: none(),
    ty: none(),
    mm: {},
  }));
  y.s += secs;
  y.m[month]! += secs;
  y.wd[date.getDay()]! += secs;
  y.hr[date.getHours()]! += secs;
  add(y.it, id, secs);
  trim(y.it, 90, 60);
  add(y.g, `${kind}|${group ?? ""}`, secs);
  trim(y.g, 45, 30);
  add(y.ty, kind, secs);

  const m = at<RecapMonth>(y.mm, month, () => ({ s: 0, it: none(), ty: none(), d: {} }));
  m.s += secs;
  add(m.it, id, secs);
  trim(m.it, 45, 30);
  add(m.ty, kind, secs);
  m.d[date.getDate()] = 1;

  // A clock that is wrong for a moment dates some seconds years ahead: they push nothing out.
  if (m.s >= MONTH)
    for (const k of Object.keys(y.mm)) if (+k !== month && +k !== (month + 11) % 12) delete y.mm[k];
  if (y.s >= YEAR) for (const k of Object.keys(years)) if (+k < date.getFullYear() - 1) delete years[k];
  return all;
}

const most = (map: Seconds): [string, number][] => Object.entries(map).sort((a, b) => b[1] - a[1]);

/** Index of the greatest number; the earliest wins a tie. */
const peak = (list: number[]): number => list.indexOf(Math.max(...list));

function titles(it: Record<ItemId, number>, item: ItemLookup, n: number): Titles {
  const out: Titles = { live: [], films: [], series: [] };
  for (const [id, s] of most(it)) {
    const c = item(id);
    if (!c) continue;
    const list = c.type === "film" ? out.films : c.type === "serie" ? out.series : out.live;
    if (list.length < n) list.push({ c, s });
  }
  return out;
}

const share = (r: { s: number; ty: Record<string, number> }): Share => {
  const percent = (t: ItemType) => Math.round(((r.ty[t] || 0) / r.s) * 100);
  return { live: percent("live"), film: percent("film"), serie: percent("serie") };
};

const yearOf = (recap: Recap | null | undefined, prof: string, year: number): RecapYear | undefined =>
  recap && Object.hasOwn(recap, prof) ? recap[prof]![year] : undefined;

/** A profile's year, or nothing below 10 minutes of viewing. */
export function summary(
  recap: Recap | null | undefined,
  prof: string,
  year: number,
  item: ItemLookup,
): YearSummary | null {
  const y = yearOf(recap, prof, year);
  if (!y || y.s < YEAR) return null;
  const hour = peak(y.hr);
  return {
    year: +year,
    hours: Math.round(y.s / 3600),
    secs: y.s,
    days: Math.round(y.s / 8640) / 10,
    months: y.m.map((s) => Math.round(s / 3600)),
    day: weekday(peak(y.wd)),
    when: WHEN.find(([end]) => hour < end)![1],
    month: month(peak(y.m)),
    ...titles(y.it, item, 5),
    groups: most(y.g)
      .slice(0, 5)
      .map(([key, s]) => {
        const bar = key.indexOf("|");
        return { t: key.slice(0, bar), g: key.slice(bar + 1), s };
      }),
    share: share(y),
  };
}

/** A profile's month, or the one before it, or nothing below 5 minutes of viewing. */
export function monthSummary(
  recap: Recap | null | undefined,
  prof: string,
  date = new Date(),
  previous = false,
  item: ItemLookup = () => null,
): MonthSummary | null {
  const first = new Date(date.getFullYear(), date.getMonth() - (previous ? 1 : 0), 1);
  const m = yearOf(recap, prof, first.getFullYear())?.mm[first.getMonth()];
  if (!m || m.s < MONTH) return null;
  const name = month(first.getMonth());
  const mins = Math.round(m.s / 60);
  return {
    label: `${name} ${first.getFullYear()}`,
    month: name,
    hours: Math.floor(mins / 60),
    mins: mins % 60,
    secs: m.s,
    days: Object.keys(m.d).length,
    ...titles(m.it, item, 3),
    share: share(m),
  };
}

/** A duration in words: whole hours from one hour on, else minutes. */
export const fmtH = (secs: number): string =>
  secs >= 3600 ? `${Math.round(secs / 3600)} h` : `${Math.max(1, Math.round(secs / 60))} min`;

/** The name of a day or month as it begins a line. */
export const capital = (text: string): string => text.charAt(0).toUpperCase() + text.slice(1);
