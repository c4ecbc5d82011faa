import { together } from "../../../js/lib/pending";
import { isEnglish, readings } from "../../../js/lib/title";
import { DAY, MINUTE } from "../../../js/lib/units";
import { opt, S } from "../../../js/store";
import { type About, type Title, titleOf, younger } from "../titlecache";
import * as Tmdb from "../tmdb";
import { toFrench } from "./french";
import { BLANK, type Synopsis, store, stored } from "./plots";
import { allocine, type Found, itunes, type Source, tmdbWeb, tvmaze, web, wiki } from "./sources";

export type { Synopsis };

async function tmdb(title: Title): Promise<Found | null> {
  if (opt("tmdbMode") === "off") return null;
  const found = await Tmdb.lookup(title);
  if (!found && Tmdb.keyRefused()) throw new Error("clé API refusée");
  return found;
}

/** Who is asked, by name: the best first. The second wave is slow, and only asked when the first has no plot. */
const WAVES: [name: string, source: Source][][] = [
  [
    ["TMDB", tmdb],
    ["iTunes", itunes],
    ["Allociné", allocine],
  ],
  [
    ["TMDB (site)", tmdbWeb],
    ["Wikipédia", wiki("fr")],
    ["TVMaze", tvmaze],
    ["Wikipédia EN", wiki("en")],
    ["Web", web],
  ],
];

/** What a source tells of the first reading that it has a plot for. */
async function ask(source: Source, title: Title): Promise<Found | null> {
  const [first, then] = readings(title);
  if (!then) return source(first!);
  // Some fail when they find nothing.
  const found = await source(first!).catch(() => null);
  return found?.plot ? found : ((await source(then)) ?? found);
}

/** A source that takes longer counts as one that can't be reached. */
const PATIENCE = 25_000;

async function patiently(source: Source, title: Title): Promise<{ found?: Found | null; error?: string }> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const late = new Promise<never>((_, give) => {
    timer = setTimeout(() => give(new Error("trop lent")), PATIENCE);
  });
  try {
    return { found: await Promise.race([ask(source, title), late]) };
  } catch (e) {
    return { error: (e as Error).message.slice(0, 60) };
  } finally {
    clearTimeout(timer);
  }
}

interface Outcome {
  held?: Found;
  reasons: string[];
  failed: boolean;
}

/** The first plot in the order of the sources; a source behind it isn't waited for. */
async function askAll(title: Title): Promise<Outcome> {
  const outcome: Outcome = { reasons: [], failed: false };
  for (const wave of WAVES) {
    const answers = wave.map(([name, source]) => [name, patiently(source, title)] as const);
    for (const [name, answer] of answers) {
      const { found, error } = await answer;
      if (found?.plot) return { ...outcome, held: { src: name, ...found } };
      if (found) outcome.held ??= found;
      if (error) outcome.failed = true;
      if (error || name !== "TMDB" || S.tmdb) outcome.reasons.push(`${name} : ${error ?? "aucun résultat"}`);
    }
  }
  return outcome;
}

/** Titles whose sources failed lately: when, and why. */
const failures = new Map<string, { at: number; why: string }>();
const once = together<Synopsis>();

/** Only who reads French has plots translated: what others read is kept apart. */
const keyOf = ({ key }: Title): string => (opt("lang") === "fr" ? key : `${opt("lang")}|${key}`);

async function lookUp(title: Title, key: string): Promise<Synopsis> {
  const { held, reasons, failed } = await askAll(title);
  const at = Date.now();
  const record: Synopsis = { ...BLANK, ...held, year: held?.year || title.year, at };
  if (!record.plot) {
    record.why = reasons.join(" · ");
    if (failed) {
      failures.set(key, { at, why: record.why });
      return { ...record, tmp: true };
    }
  } else if (key === title.key && isEnglish(record.plot)) {
    const plot = await toFrench(record.plot);
    if (plot !== record.plot) Object.assign(record, { plot, src: `${record.src} · traduit` });
  }
  store(key, record);
  return record;
}

/** Plots are kept for ever. That nobody knows a title is believed for a day. */
const holds = (record?: Synopsis): record is Synopsis =>
  !!record && (!!record.plot || younger(record.at, DAY));

/**
 * What is known of the title with this catalogue name, looked up when need be. It never fails. `fresh` asks again,
 * whatever was found before.
 */
export async function find(
  raw: string,
  { fresh, ...about }: About & { fresh?: boolean } = {},
): Promise<Synopsis> {
  const title = titleOf(raw, about);
  const key = keyOf(title);
  if (fresh) {
    delete S.syn[key];
    failures.delete(key);
  }
  if (!title.title) return { ...BLANK };
  const failure = failures.get(key);
  if (younger(failure?.at, 10 * MINUTE))
    return { ...BLANK, why: `${failure!.why} (nouvel essai dans quelques minutes)`, tmp: true };
  const known = stored(key);
  return holds(known) ? known : once(key, () => lookUp(title, key));
}

/** True when `find` has an answer without asking anybody. */
export const has = (raw: string, about?: About): boolean => holds(stored(keyOf(titleOf(raw, about))));

/** What was found before, when it has a plot. */
export function cached(raw: string, about?: About): Synopsis | null {
  const known = stored(keyOf(titleOf(raw, about)));
  return known?.plot ? known : null;
}
