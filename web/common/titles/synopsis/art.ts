import { together } from "../../../js/lib/pending";
import { type KnownTitle, readings, tmdbBest, tmdbCollId, tmdbCollParts } from "../../../js/lib/title";
import { DAY } from "../../../js/lib/units";
import { opt, save, setOpt } from "../../../js/store";
import { type About, type CacheName, cacheOf, keep, type Title, titleOf, younger } from "../titlecache";
import { collectionPage, searchSite, titlePage } from "./site";

/* Artwork, logos, stills and sagas, as TMDB's public pages show them. What fails isn't kept, and asked again later. */

const MEDIA = "https://media.themoviedb.org/t/p";

/** Drops what older versions found without comparing title and year. Called once at the start. */
export function init(): void {
  if (opt("tmdbFix601")) return;
  const drop = (name: CacheName, old: (key: string) => boolean) => {
    const cache = cacheOf(name);
    for (const key of Object.keys(cache)) if (old(key)) delete cache[key];
  };
  drop("tart", (key) => !key.startsWith("a2|"));
  drop("tlogo", (key) => !key.startsWith("l2|"));
  drop("tid", (key) => /^v\d\|/.test(key) && !key.startsWith("v3|"));
  void setOpt("tmdbFix601", 1);
}

const idKey = (title: Title): string => `v3|${title.key}`;

/** TMDB's number of a title, when it was found before. Without a year it would be a guess. */
export function tmdbKnownId(raw: string, about?: About): string {
  const title = titleOf(raw, about);
  return (title.year && cacheOf<string>("tid")[idKey(title)]) || "";
}

async function searchId({ variants, year, serie }: Title): Promise<string> {
  let read = false;
  let failure: unknown;
  for (const name of variants.slice(0, 2))
    for (const query of year ? [`${name} y:${year}`, name] : [name]) {
      try {
        const hits = await searchSite(query);
        read = true;
        const hit = tmdbBest(hits, serie ? "tv" : "movie", variants, Number(year) || 0);
        if (hit) return hit.id;
      } catch (e) {
        // Whoever is refused only makes it worse by asking on.
        if (/\b429\b/.test((e as Error).message)) throw e;
        failure = e;
      }
    }
  if (!read && failure) throw failure;
  return "";
}

const onceId = together<string>();

/**
 * TMDB's number of a title; empty when no search result is this title. It fails when TMDB could not be asked: that
 * says nothing about the title.
 */
export async function tmdbWebId(raw: string, about?: About): Promise<string> {
  const title = titleOf(raw, about);
  const key = idKey(title);
  const ids = cacheOf<string>("tid");
  return (
    ids[key] ||
    onceId(key, async () => {
      let id = "";
      for (const one of readings(title)) id ||= await searchId(one);
      if (id) {
        cacheOf<string>("tid")[key] = id;
        save();
      }
      return id;
    })
  );
}

/**
 * Answers from one of the caches while its entry is good for so many days; else asks, once for all who wait. A failure
 * is answered with `none`, dated 0.
 */
function dated<T extends object>(name: CacheName, most: number, none: T, days: (entry: T) => number) {
  type Entry = T & { at: number };
  const once = together<Entry>();
  return async (key: string, ask: () => Promise<T>): Promise<Entry> => {
    const known = cacheOf<Entry>(name)[key];
    if (known && younger(known.at, days(known) * DAY)) return known;
    return once(key, async () => {
      try {
        const entry = { ...(await ask()), at: Date.now() };
        keep(cacheOf(name), key, entry, most);
        return entry;
      } catch {
        return { ...none, at: 0 };
      }
    });
  };
}

/** A title's backdrop and official poster, without a provider's banners. */
export interface Picture {
  bd: string;
  po: string;
}

const art = dated<Picture>("tart", 400, { bd: "", po: "" }, ({ bd, po }) =>
  po === undefined ? 0 : bd ? 30 : 1,
);

/** Empty addresses when there are none; dated 0 when TMDB could not be asked. */
export function tmdbWebArt(raw: string, about: About = {}): Promise<Picture & { at: number }> {
  const { key, serie } = titleOf(raw, about);
  return art(`a2|${key}`, async () => {
    const id = await tmdbWebId(raw, about);
    const page = id && (await titlePage(serie, id));
    const bd = /\/t\/p\/w1920_and_h800_multi_faces\/([\w-]+\.(?:jpg|png|webp))/.exec(page)?.[1];
    const po = /\sproperty="og:image" content="[^"]*\/t\/p\/w\d+\/([\w-]+\.(?:jpg|png|webp))"/.exec(
      page,
    )?.[1];
    return { bd: bd ? `${MEDIA}/w1280/${bd}` : "", po: po ? `${MEDIA}/w500/${po}` : "" };
  });
}

const logos = dated<{ u: string }>("tlogo", 400, { u: "" }, ({ u }) => (u ? 60 : 3));

/** The title as its film writes it, in French if there is such a picture; else an empty text. */
export async function tmdbWebLogo(raw: string, about: About = {}): Promise<string> {
  const { key, serie } = titleOf(raw, about);
  const { u } = await logos(`l2|${key}`, async () => {
    const id = await tmdbWebId(raw, about);
    for (const language of id ? ["fr", "en"] : []) {
      const page = await titlePage(serie, id, "/images/logos", `image_language=${language}`);
      const file = /\/t\/p\/(?:w\d+|original)\/([\w-]+\.(?:png|svg))/.exec(page)?.[1];
      if (file) return { u: `${MEDIA}/w500/${file}` };
    }
    return { u: "" };
  });
  return u;
}

type Stills = Record<string, string>;
const stills = dated<{ m: Stills }>("tst", 200, { m: {} }, ({ m }) => (Object.keys(m).length ? 30 : 1));

/** A picture for each episode of a season that has one, by the episode's number. */
export async function tmdbStills(
  raw: string,
  { year, season }: Pick<About, "year"> & { season?: string | number } = {},
): Promise<Stills> {
  const about = { year, serie: true };
  const title = titleOf(raw, about);
  const n = season === "" ? 1 : Number(season ?? 1);
  const wanted = Number.isFinite(n) ? n : 1;
  const { m } = await stills(`${title.title.toLowerCase()}|${title.year}|${wanted}`, async () => {
    const id = await tmdbWebId(raw, about);
    const page = id && (await titlePage(true, id, `/season/${wanted}`));
    const found: Stills = {};
    for (const part of page.split(' data-episode-number="').slice(1)) {
      const file = /\ssrc="[^"]*\/t\/p\/w227_and_h127_face\/([\w-]+\.jpg)"/.exec(part.slice(0, 500))?.[1];
      if (file) found[Number.parseInt(part, 10)] ??= `${MEDIA}/w454_and_h254_face/${file}`;
    }
    return { m: found };
  });
  return m;
}

const sagas = dated<{ L: KnownTitle[] }>("tcoll", 300, { L: [] }, () => 30);

/** The films of the saga that a film belongs to, itself among them. */
export async function tmdbWebColl(raw: string, { year }: Pick<About, "year"> = {}): Promise<KnownTitle[]> {
  const title = titleOf(raw, { year });
  const { L } = await sagas(`${title.title.toLowerCase()}|${title.year}`, async () => {
    const id = await tmdbWebId(raw, { year });
    const saga = id && tmdbCollId(await titlePage(false, id));
    return { L: saga ? tmdbCollParts(await collectionPage(saga)).slice(0, 60) : [] };
  });
  return L;
}
