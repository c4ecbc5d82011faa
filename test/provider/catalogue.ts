import type { Account, Sizes } from "./types";
import {
  FILMS,
  LANDS,
  LIVE,
  PEOPLE,
  PLOTS,
  REGIONS,
  SERIES,
  type Shelf,
  STATIONS,
  title,
  titleEn,
  UNDATED,
} from "./words";

/** The same number for the same place, for ever. */
export function dice(seed: number, sides: number): number {
  let x = Math.imul(seed ^ 0x9e3779b9, 0x85ebca6b);
  x = Math.imul(x ^ (x >>> 13), 0xc2b2ae35);
  return ((x ^ (x >>> 16)) >>> 0) % sides;
}

/** Titles are numbered, whatever list they stand in: French ones from 0, English ones from here. */
export const ENGLISH = 50_000;
export const titleOf = (n: number): string => (n < ENGLISH ? title(n) : titleEn(n - ENGLISH));
export const yearOf = (n: number): number => 1968 + dice(n + 5, 59);

/** A whole number of entries stands for what accounts usually hold: many films, fewer series, fewer channels. */
export function sizes(n: number | Partial<Sizes> = 1500): Sizes {
  if (typeof n !== "number") return { live: 0, films: 0, series: 0, ...n };
  const live = Math.round(n * 0.15);
  const series = Math.round(n * 0.25);
  return { live, series, films: n - live - series };
}

/** Numbers of the first entry of each kind in the provider's lists. */
export const FIRST = { live: 1001, films: 1_000_001, series: 5001, episode: 10_000_001 };
/** Episodes of each season, and seasons of each series. */
export const EPISODES = 8;
export const seasons = (series: number) => 1 + dice(series, 4);

export interface Category {
  id: string;
  name: string;
  land: string;
  theme: string;
  /** Its entries: from this one, so many. */
  from: number;
  n: number;
}

/** Categories of one kind of entry, in the provider's order, each with a run of the entries. */
export function categories(base: Shelf[], entries: number, each: number, id: number): Category[] {
  const n = Math.min(
    entries,
    Math.max(Math.min(base.length, Math.ceil(entries / 8)), Math.round(entries / each)),
  );
  return Array.from({ length: n }, (_, i) => {
    const [name, land, theme] = base[i % base.length] as Shelf;
    const round = Math.floor(i / base.length);
    const region = round ? ` ${REGIONS[(round - 1) % REGIONS.length]}` : "";
    const again = round > REGIONS.length ? ` ${Math.ceil(round / REGIONS.length)}` : "";
    const from = Math.floor((i * entries) / n);
    return {
      id: String(id + i),
      name: name + region + again,
      land,
      theme,
      from,
      n: Math.floor(((i + 1) * entries) / n) - from,
    };
  });
}

const find = (list: Category[], i: number): Category => {
  let low = 0;
  for (let high = list.length - 1; low < high; ) {
    const mid = (low + high + 1) >> 1;
    if ((list[mid] as Category).from <= i) low = mid;
    else high = mid - 1;
  }
  return list[low] as Category;
};

/** What a channel's stream is like. */
export type LiveKind = "plain" | "radio" | "ac3" | "hevc" | "dead" | "line";

/** A station: the versions of one channel share its guide and logo. */
export interface Station {
  id: number;
  name: string;
  code: string;
  theme: string;
  tvg: string;
  logo: string;
}

export interface Channel {
  i: number;
  name: string;
  category: Category;
  station?: Station;
  tvg: string;
  logo: string;
  kind: LiveKind;
  /** Days of archive, 0 for none. */
  archive: number;
}

export interface Title {
  i: number;
  name: string;
  title: string;
  year: number;
  category: Category;
  poster: string;
  added: number;
  rating: string;
  plot: string;
  ext: "mp4" | "mkv";
}

/** Everything that an account offers, computed entry by entry: nothing is held in memory. */
export interface Stock {
  sizes: Sizes;
  live: Category[];
  films: Category[];
  series: Category[];
  stations(): Generator<Station>;
  channel(i: number): Channel;
  film(i: number): Title;
  serie(i: number): Title;
}

/** Stations take them in turn. The last one is that of the very first, which every device has to show. */
const VERSIONS = [
  ["FHD", "HD"],
  ["", "ᴴᴰ"],
  ["4K", "HEVC"],
  ["HD", "SD"],
  ["", "(backup)"],
  ["FHD", "ᴴᴰ"],
  ["", "SD"],
] as const;

const STYLES: ((code: string, name: string) => string)[] = [
  (_, n) => n,
  (c, n) => `|${c}| ${n}`,
  (c, n) => `${c}: ${n}`,
  (c, n) => `${c} - ${n}`,
  (c, n) => `${c}| ${n}`,
];

const LINES: ((name: string) => string)[] = [
  (n) => `##### ${n} #####`,
  (n) => `━━━━━ ${n} ━━━━━`,
  (n) => `--- ${n} ---`,
  (n) => `★★★ ${n} ★★★`,
];

const WORDY =
  " – en cas de coupure, choisissez la version HD de cette chaîne dans la catégorie suivante, mise à jour chaque lundi";

/** 1 when the category begins with a separator line. */
const lined = (c: Category) => (c.n > 3 ? 1 : 0);

const plain = (s: string) =>
  s
    .normalize("NFD")
    .replaceAll("+", "Plus")
    .replace(/[^\p{L}\p{N}]/gu, "");

/**
 * `url` is where the pictures are. `newest`: when the first title was added, in seconds. The others are as much older
 * as their place says.
 */
export function stock(size: Sizes, url: string, newest = 1_790_000_000): Stock {
  const live = categories(LIVE, size.live, 25, 1);
  const films = categories(FILMS, size.films, 100, 100_001);
  const series = categories(SERIES, size.series, 100, 200_001);

  function station(category: Category, slot: number): Station {
    const land = LANDS[category.land] as (typeof LANDS)[string];
    const heads = land.heads[category.theme] ?? land.heads.all;
    const tail = land.tails[(slot * 7 + dice(Number(category.id), 40)) % land.tails.length];
    const number = slot >= land.tails.length ? ` ${1 + Math.floor(slot / land.tails.length)}` : "";
    const name = STATIONS[category.name]?.[slot] ?? `${heads[slot % heads.length]} ${tail}${number}`;
    const id = Number(category.id) * 1000 + slot;
    const tvg = `${plain(name)}.${land.tld}`;
    return { id, name, code: land.code, theme: category.theme, tvg, logo: `${url}/logo/${id}.png` };
  }

  function* stations() {
    for (const c of live) for (let slot = 0; slot < (c.n - lined(c)) / 2; slot++) yield station(c, slot);
  }

  function channel(i: number): Channel {
    const category = find(live, i);
    const place = i - category.from - lined(category);
    const style = dice(Number(category.id), STYLES.length);
    if (place < 0) {
      const line = LINES[style % LINES.length] as (n: string) => string;
      const name = line(category.name.replace(/^\w+ \| /, ""));
      return { i, category, name, tvg: "", logo: "", archive: 0, kind: "line" };
    }
    const own = station(category, place >> 1);
    const versions = VERSIONS[own.id % VERSIONS.length];
    const version = versions?.[place & 1] ?? "";
    const radio = category.theme === "radio";
    const fate = dice(i * 31 + 7, 100);
    // Some channels have no guide, and some are linked to another's.
    const tvg = fate < 12 ? "" : fate < 14 ? station(category, (place >> 1) + 1).tvg : own.tvg;
    const decorate = STYLES[style] as (code: string, name: string) => string;
    return {
      i,
      category,
      station: own,
      name:
        decorate(own.code, radio || !version ? own.name : `${own.name} ${version}`) +
        (fate === 42 ? WORDY : ""),
      tvg,
      logo: fate < 9 ? "" : fate < 12 ? `${url}/logo/perdu.png` : own.logo,
      kind: radio
        ? "radio"
        : version === "HEVC"
          ? "hevc"
          : version === "(backup)"
            ? "dead"
            : fate > 94
              ? "ac3"
              : "plain",
      archive: !radio && version !== "(backup)" && fate % 3 === 0 ? (fate % 2 ? 7 : 3) : 0,
    };
  }

  /** `seed` gives a film or series its title, year and poster. */
  function work(list: Category[], i: number, seedOf: (i: number) => number): Title {
    const category = find(list, i);
    // Each fifth entry is another version of the one before it.
    const base = i % 5 === 4 && i > category.from ? i - 1 : i;
    const seed = seedOf(base);
    const fate = dice(seedOf(i), 1000);
    const english = category.land === "EN";
    const n = english ? ENGLISH + base - category.from : seed;
    const name = titleOf(n);
    const year = yearOf(n);
    const mark =
      i !== base ? ["VOSTFR", "4K", "MULTI", "HDR"][fate % 4] : category.name.includes("4K") ? "4K" : "";
    const full = name + (fate === 500 ? ` – ${PLOTS[0]?.slice(0, 110)}` : "");
    const tail = mark ? ` [${mark}]` : "";
    return {
      i,
      title: name,
      year,
      category,
      name: [
        `${full} (${year})${tail}`,
        `${category.land} - ${full} (${year})${tail}`,
        `${category.land}${mark ? `-${mark}` : ""}| ${full} (${year})`,
        `${full} ${year}${mark ? ` ${mark}` : ""}`,
      ][dice(Number(category.id), 4)] as string,
      poster:
        fate < 40
          ? ""
          : `${url}/affiche/${fate < 55 ? "perdue" : english ? `en${base - category.from}` : seed}.png`,
      added: newest - i * 3600 - dice(i, 3000),
      rating: fate % 11 ? (4 + (fate % 55) / 10).toFixed(1) : (["", "N/A", "0"][fate % 3] ?? ""),
      plot: fate % 7 ? (PLOTS[fate % PLOTS.length] ?? "") : "",
      ext: i % 4 ? "mkv" : "mp4",
    };
  }

  return {
    sizes: size,
    live,
    films,
    series,
    stations,
    channel,
    film: (i) => work(films, i, (k) => k),
    // Series take the titles that films reach last.
    serie: (i) => work(series, i, (k) => (k < 1600 ? 1599 - k : k)),
  };
}

/** Entries as the account's lists have them. */
export const liveEntry = (c: Channel) => ({
  num: c.i + 1,
  name: c.name,
  stream_type: "live",
  stream_id: FIRST.live + c.i,
  stream_icon: c.logo,
  epg_channel_id: c.tvg || null,
  added: String(1_700_000_000 + c.i * 60),
  category_id: c.category.id,
  custom_sid: "",
  tv_archive: c.archive ? 1 : 0,
  direct_source: "",
  tv_archive_duration: c.archive,
});

export const filmEntry = (t: Title) => ({
  num: t.i + 1,
  name: t.title === UNDATED ? t.name.replace(/ \(?\d{4}\)?/, "") : t.name,
  stream_type: "movie",
  stream_id: FIRST.films + t.i,
  stream_icon: t.poster,
  rating: t.rating,
  rating_5based: Number(t.rating) / 2 || 0,
  added: String(t.added),
  category_id: t.category.id,
  container_extension: t.ext,
  custom_sid: null,
  direct_source: "",
});

export const serieEntry = (t: Title) => ({
  num: t.i + 1,
  name: t.name,
  series_id: FIRST.series + t.i,
  cover: t.poster,
  plot: t.plot,
  cast: PEOPLE.slice(t.i % 9, (t.i % 9) + 3).join(", "),
  director: PEOPLE[t.i % PEOPLE.length],
  genre: t.category.theme,
  releaseDate: `${t.year}-0${1 + (t.i % 9)}-12`,
  last_modified: String(t.added),
  rating: t.rating,
  rating_5based: Number(t.rating) / 2 || 0,
  backdrop_path: [],
  youtube_trailer: "",
  episode_run_time: "42",
  category_id: t.category.id,
});

export const categoryEntry = (c: Category) => ({ category_id: c.id, category_name: c.name, parent_id: 0 });

/** The six lists of an account, as the program's converter takes them. */
export interface Catalogue {
  cats: ReturnType<typeof categoryEntry>[];
  st: ReturnType<typeof liveEntry>[];
  vc: ReturnType<typeof categoryEntry>[];
  vs: ReturnType<typeof filmEntry>[];
  sc: ReturnType<typeof categoryEntry>[];
  ss: ReturnType<typeof serieEntry>[];
}

/** An account's lists with `n` entries in all, or so many of each kind. */
export function catalogue(n: number | Partial<Sizes>): Catalogue {
  const s = stock(sizes(n), "http://127.0.0.1:8080");
  return {
    cats: s.live.map(categoryEntry),
    st: Array.from({ length: s.sizes.live }, (_, i) => liveEntry(s.channel(i))),
    vc: s.films.map(categoryEntry),
    vs: Array.from({ length: s.sizes.films }, (_, i) => filmEntry(s.film(i))),
    sc: s.series.map(categoryEntry),
    ss: Array.from({ length: s.sizes.series }, (_, i) => serieEntry(s.serie(i))),
  };
}

const CATCHUP = [
  `catchup="xc" catchup-days="3"`,
  `catchup="default" catchup-days="5" catchup-source="&utc={utc}&lutc={lutc}"`,
  `catchup="shift" catchup-days="3"`,
  `catchup="append" catchup-days="7" catchup-source="&utc=\${start}&lutc=\${timestamp}"`,
  `catchup="flussonic" catchup-days="4"`,
  `timeshift="3"`,
];

const STAMPS = [
  `catchup="timeshift" catchup-days="3"`,
  `catchup="default" catchup-days="3" catchup-source="&from={utc:YmdHMS}"`,
  `catchup="append" catchup-days="3" catchup-source="&from=\${(b)yyyyMMddHHmmss|UTC}"`,
];

export interface PlaylistOptions {
  /** Whose links they are; h is the provider's address. */
  account?: Account;
  guide?: string;
  /** Ending of live links: "" as most playlists, "ts" or "m3u8". */
  output?: string;
  /** Categories stand on lines of their own, between the entry and its address. */
  extgrp?: boolean;
  /** Archives are offered in the rarer forms, with dates. */
  stamps?: boolean;
  /** Streams are numbered by their places, and so many channels have come on top of them. */
  ahead?: number;
  /** What stands in the path of an entry's address, by its place. */
  token?: (i: number) => string;
  /** It stands in the query instead, and all addresses have one path. */
  script?: boolean;
  /** What follows the names of categories. */
  edition?: string;
}

/** A playlist of `n` entries, in blocks: channels, then films, then episodes. */
export function* playlist(
  n: number,
  {
    account,
    guide,
    output = "",
    extgrp,
    stamps,
    ahead = 0,
    token,
    script,
    edition = "",
  }: PlaylistOptions = {},
): Generator<string> {
  const { h, u, p } = account ?? { h: "http://127.0.0.1:8080", u: "demo", p: "demo" };
  const size = sizes(n);
  const s = stock({ ...size, series: Math.ceil(size.series / EPISODES) }, h);
  const ending = output ? `.${output}` : "";
  let i = 0;
  const entry = (id: string, name: string, logo: string, category: string, more: string, address: string) => {
    const path = address.slice(h.length);
    const sent = script ? `${h}/go.php?to=${path}&t=${token?.(i)}` : `${h}/r/${token?.(i)}${path}`;
    const url = token ? sent : address;
    const group = category + edition;
    return extgrp
      ? `#EXTINF:-1 ${id}tvg-logo="${logo}"${more},${name}\n#EXTGRP:${group}\n${url}\n`
      : `#EXTINF:-1 ${id}tvg-logo="${logo}" group-title="${group}"${more},${name}\n${url}\n`;
  };
  let out = `#EXTM3U${guide ? ` url-tvg="${guide}" x-tvg-url="${guide}"` : ""}\n`;
  for (let k = 0; k < ahead; k++)
    out += entry(
      "",
      `Nouvelle ${ahead - k}`,
      "",
      "Nouveautés",
      "",
      `${h}/${u}/${p}/${FIRST.live + k}${ending}`,
    );
  for (; i < n; i++) {
    if (i < size.live) {
      const c = s.channel(i);
      const id = FIRST.live + ahead + i;
      const way = stamps ? 1 : i % CATCHUP.length;
      // Archives asked by time have addresses of their own; the rest are the account's.
      const url =
        !c.archive || !way ? `${h}/${u}/${p}/${id}${ending}` : `${h}/flux/${u}/${id}/mono.m3u8?token=${id}`;
      out += entry(
        `tvg-id="${c.tvg}" tvg-name="${c.name}" `,
        c.name,
        c.logo,
        c.category.name,
        c.archive ? ` ${stamps ? STAMPS[i % STAMPS.length] : CATCHUP[way]}` : "",
        url,
      );
    } else if (i < size.live + size.films) {
      const t = s.film(i - size.live);
      out += entry(
        "",
        t.name,
        t.poster,
        t.category.name,
        "",
        `${h}/movie/${u}/${p}/${FIRST.films + ahead + t.i}.${t.ext}`,
      );
    } else {
      const k = i - size.live - size.films;
      const t = s.serie(Math.floor(k / EPISODES));
      const e = k % EPISODES;
      out += entry(
        "",
        `${t.name} S01 E0${e + 1}`,
        t.poster,
        t.category.name,
        "",
        `${h}/series/${u}/${p}/${episodeId(t.i, 1, e + 1) + ahead}.mkv`,
      );
    }
    if (out.length > 60_000) {
      yield out;
      out = "";
    }
  }
  if (out) yield out;
}

/** The number of an episode holds its series, season and place. */
export const episodeId = (serie: number, season: number, episode: number) =>
  FIRST.episode + serie * 100 + season * 10 + episode;
