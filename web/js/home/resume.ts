import type { WatchedEntry } from "../../common/titles/recs";
import { bareId, filmNumber, resumable as worthResuming } from "../lib/resume";
import { type Trace, traceOf } from "../lib/trace";
import { DAY } from "../lib/units";
import { getPos, S, wasOf } from "../store";
import type { CatalogItem, ItemId } from "../types/catalog";
import type { ResumePoint } from "../types/playback";
import { fmtT } from "../util";
import { among, find, isTitle } from "./offer";
import { shell } from "./shell";

/* What was begun: to go on with, and to suggest more of its kind. */

const MOST = 14;
const MOST_AGE = 90 * DAY;
/** So long after the end of an episode, the next one is proposed. */
const NEXT_AGE = 21 * DAY;
/** A video with less left than this was seen to its end, s. */
const LEFT = 30;

/** Seen to its end: of a series, the next episode is due. */
export const isSeen = ({ t, d }: ResumePoint): boolean => d > 0 && d - t <= LEFT;

/** A film or series to go on with. */
export interface ResumeEntry {
  it: CatalogItem;
  p: ResumePoint;
  /** The line under its name. */
  sub: string;
}

type Point = [url: string, p: ResumePoint];

/** Where videos were left. Older versions kept the seconds only. */
const points = (): Point[] =>
  Object.entries(S.pos).filter((entry): entry is Point => typeof entry[1] === "object" && !!entry[1]);

const seriesId = ({ m, sid }: ResumePoint): ItemId | undefined => m?.id ?? sid;
const pathOf = (url: string): string => url.replace(/^\w+:\/\/[^/]+/, "");

let known: { isOf: Trace; titles: ReadonlyMap<string, CatalogItem> } | undefined;

/** The film or series that each resume point belongs to, by the point's address. */
function begun(): ReadonlyMap<string, CatalogItem> {
  const { film, serie } = shell.ensureIdx();
  const all = points();
  const of = [film, serie, S.pos, all.length, all.at(-1)?.[0]];
  if (known?.isOf(...of)) return known.titles;

  const titles = new Map<string, CatalogItem>();
  const left = new Map(all);
  const settle = (url: string, c: CatalogItem | undefined) => {
    if (!c || !wasOf(c, url)) return;
    titles.set(url, c);
    left.delete(url);
  };
  for (const [url, p] of all) settle(url, shell.byId.get(seriesId(p) ?? ""));
  for (const c of film) {
    if (!left.size) break;
    if (c.url && left.has(c.url)) settle(c.url, c);
  }

  // The rest was left under an older address, or under another id of its series.
  const series = new Map<string, string[]>();
  const numbers = new Set<string>();
  for (const [url, p] of left) {
    const id = bareId(seriesId(p) ?? "");
    if (id) series.set(id, [...(series.get(id) ?? []), url]);
    else if (filmNumber(url)) numbers.add(filmNumber(url));
  }
  if (series.size) for (const c of serie) for (const url of series.get(bareId(c.id)) ?? []) settle(url, c);
  if (numbers.size) {
    const addresses = new Map([...left].map(([url, p]) => [p, url]));
    for (const c of film) {
      const p = numbers.has(String(c.vid)) && getPos(c.url ?? "");
      const url = p && addresses.get(p);
      // Another subscription gives the number to another film. With a new server, the login is what it was.
      if (url && (!titles.has(url) || pathOf(url) === pathOf(c.url!))) titles.set(url, c);
    }
  }
  known = { isOf: traceOf(...of), titles };
  return titles;
}

/** The addresses under which these titles were begun, in whatever version. */
export function addressesOf(ids: readonly ItemId[]): string[] {
  const chosen = among(ids);
  return [...begun()].flatMap(([url, c]) => (chosen(c.id) ? [url] : []));
}

const latest = (a: Point, b: Point): number => (b[1].at || 0) - (a[1].at || 0);

/** The episode's name without that of its series, which stands above it. */
function episodeName(c: CatalogItem, { m }: ResumePoint): string {
  // A television tells its place in the series.
  if (m?.s && m.e) return `S${m.s}E${m.e}`;
  const name = m?.n ?? "";
  return /(?:^|\s)(S\d+\s?E\d+.*)$/i.exec(name)?.[1] ?? name.replace(shell.name(c), "").trim();
}

/** Where it was left, right after the episode's number: what follows may not fit. */
function placed(name: string, { t }: ResumePoint): string {
  const at = `Reprendre à ${fmtT(t)}`;
  const [code = ""] = /^S\d+\s?E\d+/i.exec(name) ?? [];
  return code ? `${code} · ${at}${name.slice(code.length)}` : [at, name].filter(Boolean).join(" · ");
}

/** What to go on with, the latest first: films and episodes that were begun, and series whose next episode waits. */
export function resumable(): ResumeEntry[] {
  const titles = begun();
  const now = Date.now();
  const young = (p: ResumePoint, age: number) => !p.at || now - p.at < age;
  const found = new Map<CatalogItem, ResumeEntry>();
  const add = (list: Point[], sub: (c: CatalogItem, p: ResumePoint) => string) => {
    for (const [url, p] of list.sort(latest)) {
      const it = titles.get(url);
      const as = it && find(it.id);
      // The version that was begun, once for all its versions.
      if (as && !found.has(as)) found.set(as, { it, p, sub: sub(it, p) });
    }
  };
  const all = points();
  add(
    all.filter(([, p]) => worthResuming(p, 10, (d) => d - LEFT) && young(p, MOST_AGE)),
    (c, p) => placed(seriesId(p) ? episodeName(c, p) : "", p),
  );
  add(
    all.filter(([, p]) => seriesId(p) && isSeen(p) && p.at && young(p, NEXT_AGE)),
    (c, p) => ["Épisode suivant", episodeName(c, p)].filter(Boolean).join(" · après "),
  );
  return [...found.values()].sort((a, b) => (b.p.at || 0) - (a.p.at || 0)).slice(0, MOST);
}

/** What the user watched or loves, the latest first. */
export function watched(): WatchedEntry[] {
  const now = Date.now();
  const titles = begun();
  const found = new Map<CatalogItem, WatchedEntry>();
  for (const [url, p] of points().sort(latest)) {
    const it = titles.get(url);
    if (it && !found.has(it)) found.set(it, { it, at: p.at || now, p });
  }
  for (const id of shell.favAll()) {
    const it = shell.byId.get(id);
    if (it && isTitle(it) && !found.has(it)) found.set(it, { it, at: now - 30 * DAY });
  }
  return [...found.values()].sort((a, b) => b.at - a.at);
}
