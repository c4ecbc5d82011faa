import { bareId, epIdOf, fileAt, filmNumber } from "../../js/lib/resume";
import { DAY } from "../../js/lib/units";
import { getPos, S, wasAt, wasOf } from "../../js/store";
import type { CatalogItem, ItemId } from "../../js/types/catalog";
import type { ResumePoint } from "../../js/types/playback";
import type { SeriesMarks, SeriesProgress } from "../../js/types/series";
import { catalogue } from "../catalogue";
import type { WatchedEntry } from "../titles/recs";
import { shown } from "./offer";

/* What was begun: to go on with, and to suggest more of its kind. */

/** Where a film or an episode was left. */
interface Left {
  url: string;
  at: number;
  p: ResumePoint;
  /** The series that it is of, under the id which it had then. */
  id?: ItemId | undefined;
  /** The series' own mark says so, and names the episode. */
  ep?: SeriesProgress["ep"];
}

interface Title {
  /** The version that was begun, where it may be shown. */
  it: CatalogItem;
  /** What the lists show of it. */
  c: CatalogItem;
}

export interface Begun extends Left, Title {}

/** Older versions kept the seconds only. */
const points = (): Left[] =>
  Object.entries(S.pos).flatMap(([url, p]) =>
    typeof p === "object" && p ? { url, p, at: p.at || 0, id: p.sid ?? p.m?.id } : [],
  );

const marked = (series: SeriesMarks): Left[] =>
  Object.entries(series).flatMap(([id, mark]) => {
    const { ep, at = 0 } = mark ?? {};
    return ep ? { url: ep.url, p: getPos(ep.url) ?? { t: 0, d: 0, at }, at, id, ep } : [];
  });

const keyOf = ({ id = "", url }: Left): string => `${id} ${url}`;
const pathOf = (url = ""): string => url.replace(/^\w+:\/\/[^/]+/, "");

let known = { rev: "", titles: new Map<string, Title | undefined>() };

/**
 * The titles of what was left, by its key. The catalogue is gone through once for what nobody has asked of it yet: a
 * title may have another address by now, or another id.
 */
function titlesOf(all: readonly Left[]): ReadonlyMap<string, Title | undefined> {
  const { rev } = catalogue;
  if (known.rev !== rev) known = { rev, titles: new Map() };
  const { titles } = known;
  const films = new Map<unknown, Left[]>();
  const series = new Map<unknown, Left[]>();
  const seek = (where: typeof films, key: unknown, left: Left) =>
    void where.set(key, [...(where.get(key) ?? []), left]);
  const settle = (left: Left, of: CatalogItem) => {
    const key = keyOf(left);
    const c = catalogue.shown(of.id);
    // Two subscriptions may give one number to two films. With a new server, the login is what it was.
    if (c && (!titles.get(key) || pathOf(of.url) === pathOf(left.url)))
      titles.set(key, { it: catalogue.marked(of.id) ?? c, c });
  };
  for (const left of all) {
    const key = keyOf(left);
    if (titles.has(key)) continue;
    titles.set(key, undefined);
    const { id, url } = left;
    const c = id && catalogue.get(id);
    if (c && wasOf(c, url)) settle(left, c);
    if (titles.get(key)) continue;
    const n = filmNumber(url);
    if (id) seek(series, bareId(id), left);
    // Providers write the number as one, or as text.
    else for (const k of n ? [url, n, Number(n)] : [fileAt(url) || url]) seek(films, k, left);
  }
  if (films.size + series.size)
    for (const c of S.ch) {
      if (c.type === "film") {
        for (const left of films.get(c.vid ?? (fileAt(c.url) || c.url)) ?? [])
          if (wasAt(c.url ?? "", left.url)) settle(left, c);
      } else if (c.type === "serie" && series.size)
        for (const left of series.get(bareId(c.id)) ?? []) if (wasOf(c, left.url)) settle(left, c);
    }
  return titles;
}

/**
 * Everything that was begun and may be shown, the latest first: one title may be there several times. Where series have
 * marks of their own, these are among it.
 */
export function begun(series: SeriesMarks = {}): Begun[] {
  const all = [...marked(series), ...points()].sort((a, b) => b.at - a.at);
  const titles = titlesOf(all);
  return all.flatMap((left) => {
    const title = titles.get(keyOf(left));
    return title ? { ...left, ...title } : [];
  });
}

/** The film, the episode, or the series whose own mark this is. */
const subject = ({ c, it, id, ep, url }: Begun): CatalogItem | string =>
  ep ? c : id ? `${it.id} ${epIdOf(url) || url}` : it;

/** What was noted last of each. Under an older login there may be where it was left before it was seen to its end. */
function latest(all: readonly Begun[]): Begun[] {
  const found = new Map<CatalogItem | string, Begun>();
  for (const b of all) if (!found.has(subject(b))) found.set(subject(b), b);
  return [...found.values()];
}

/** What to go on with, the latest first. Of a title that passes several tests, what passes the first one counts. */
export function goOn(all: readonly Begun[], most: number, ...tests: ((b: Begun) => boolean)[]): Begun[] {
  const found = new Map<CatalogItem, Begun>();
  const now = latest(all);
  for (const test of tests) for (const b of now) if (!found.has(b.c) && test(b)) found.set(b.c, b);
  return [...found.values()].sort((a, b) => b.at - a.at).slice(0, most);
}

/** What of this belongs to some items, which may be those of an older catalogue. */
export function begunOf(all: readonly Begun[], ids: readonly ItemId[]): Begun[] {
  const now = new Set(ids.map(catalogue.shown));
  return all.filter(({ c }) => now.has(c));
}

/** What the user watched or `loved`, the latest first, each once. */
export function watched(all: readonly Begun[], loved: Iterable<ItemId>): WatchedEntry[] {
  const now = Date.now();
  const found = new Map<CatalogItem, WatchedEntry>();
  for (const { c, at, p } of all) {
    const entry = found.get(c);
    if (!entry) found.set(c, { it: c, at: at || now, p });
    // Who begins another episode has liked those before.
    else if (p.t > entry.p!.t) entry.p = p;
  }
  for (const it of shown(loved)) if (!found.has(it)) found.set(it, { it, at: now - 30 * DAY });
  return [...found.values()].sort((a, b) => b.at - a.at);
}
