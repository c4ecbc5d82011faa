import { hold } from "../../js/lib/objects";
import { noteOrig } from "../../js/lib/origtitles";
import { together } from "../../js/lib/pending";
import {
  findTrailers,
  LOG,
  type ProviderHints,
  provHints,
  type TrailerList,
  type TrailerSearch,
} from "../../js/lib/trailer";
import { trGet, trKey, trPut } from "../../js/lib/trcache";
import { S, save } from "../../js/store";
import { hiddenNames } from "../people/named";
import { yearFor } from "./about";
import { hasKey } from "./tmdb";
import { isGone } from "./ytframe";

/* The trailers of a title for both faces: looked for once, and kept on the device. */

type Told<T> = T | Promise<T>;

/** Whom the search asks besides the host. */
export interface Ways extends Required<Pick<TrailerSearch, "getText" | "getJson">> {
  /** TMDB's number of a catalogue name, when it is known already. */
  tmdbKnownId(name: string, about: { year?: string; serie: boolean }): Told<string | number | null>;
}

let ways: Partial<Ways> = {};

/** Until it is called, only the trailers' site and the provider are asked. */
export function init(outside: Ways): void {
  ways = outside;
}

/** A title as its face looks for it. */
export interface Sought extends Pick<TrailerSearch, "title" | "year" | "serie"> {
  /** As the catalogue has it. */
  name: string;
  /** The year that TMDB's number was learned with, when it isn't the one in the name. */
  idYear?: string;
  /** The provider's own sheet. */
  info?(): Promise<Readonly<Record<string, unknown>> | null | undefined>;
}

/** A provider that takes longer doesn't help. */
const PATIENCE = 2500;

async function patiently(info: Sought["info"]): ReturnType<NonNullable<Sought["info"]>> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const late = new Promise<null>((done) => {
    timer = setTimeout(done, PATIENCE, null);
  });
  const told = await Promise.race([info?.().catch(() => null), late]);
  clearTimeout(timer);
  return told;
}

async function hintsOf({ name, serie, idYear, info }: Sought): Promise<ProviderHints> {
  const hints = provHints(await info?.());
  const about = idYear ? { year: idYear, serie } : { serie };
  return { ...hints, tmdbId: hints.tmdbId || String((await ways.tmdbKnownId?.(name, about)) || "") };
}

const MOST = 200;
const found = new Map<string, TrailerList>();
const once = together<TrailerList>();

/** Those that may still be played. */
const left = (list: TrailerList): TrailerList =>
  list.some(isGone)
    ? Object.assign(
        list.filter((t) => !isGone(t)),
        { orig: list.orig },
      )
    : list;

async function search(sought: Sought, key: string): Promise<TrailerList> {
  const { title, year, serie } = sought;
  const { getText, getJson } = ways;
  const hint = await hintsOf(sought).catch(() => null);
  const all = await findTrailers({
    title,
    year,
    serie,
    hint,
    key: hasKey() ? S.tmdb : "",
    ...(getText && { getText }),
    ...(getJson && { getJson }),
    ...(globalThis.yt && { yt: globalThis.yt }),
  });
  const list = left(all);
  // The catalogue's search then finds the title by its original name too.
  const learned = !!list.orig && noteOrig(S, title, list.orig);
  if (list.length) hold(found, key, list, MOST);
  // What was known is no longer to be had.
  if (!list.length && S.trc) delete S.trc[key];
  if (trPut(S, key, list) || learned) save();
  return list;
}

/**
 * The trailers of a title, the best first. None isn't remembered: the next call looks again, as it does when all of them
 * are gone from their site. It never rejects.
 */
export async function seekTrailers(asked: Sought): Promise<TrailerList> {
  // Heard once, for the year and for the hints.
  let told: ReturnType<typeof patiently> | undefined;
  const info = () => (told ??= patiently(asked.info));
  const year = await yearFor(asked.year, asked.serie, info);
  const sought = { ...asked, year, idYear: asked.idYear || year, info };
  const key = trKey(sought.title, year, sought.serie);
  const known = left(found.get(key) ?? trGet(S, key) ?? []);
  if (!known.length) return once(key, () => search(sought, key));
  hold(found, key, known, MOST);
  return known;
}

/** How the last searches went, for reports: without the titles that the closed lock hides. */
export function searches(most: number): [title: string, found: string][] {
  const hidden = hiddenNames(LOG.map(({ title }) => title));
  const shown = LOG.filter(({ title }) => !hidden.has(title)).slice(0, most);
  return shown.map(({ title, year, orig, tmdb, n, kept, why }) => [
    `${title}${year ? ` (${year})` : ""}`,
    `original : ${orig || "—"} · TMDB ${tmdb} · YouTube ${n} résultats, ${kept} retenus${why ? ` · ${why}` : ""}`,
  ]);
}
