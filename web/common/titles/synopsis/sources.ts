import {
  allocineHits,
  allocinePlot,
  bingSnippets,
  ddgSnippets,
  htmlText,
  pageTitle,
  pageYear,
  type Snippet,
  sameTitle,
  tmdbPagePlot,
  wikiPlot,
  yearBeside,
} from "../../../js/lib/title";
import { asText, isRow, type Row, rowsOf } from "../../../js/lib/told";
import type { Title } from "../titlecache";
import { getJson, getText } from "../webservices";
import type { Synopsis } from "./plots";
import { searchSite, titlePage, UNEXPECTED } from "./site";

/* Who tells plots to everybody. Each makes sure that what it found is the title sought, and not a namesake. */

export type Found = Partial<Synopsis> & Pick<Synopsis, "plot">;
/** Null when it doesn't know the title. It fails when it could not be asked, or answers in a way unknown here. */
export type Source = (title: Title) => Promise<Found | null>;

/** The list at this place of an answer. One that isn't there tells of a refusal or a change, not of an unknown title. */
function listIn(answer: unknown, ...path: string[]): Row[] {
  let at = answer;
  for (const key of path) at = isRow(at) ? at[key] : undefined;
  if (!Array.isArray(at)) throw new Error("réponse inattendue");
  return rowsOf(at);
}

/** True when the text names the year sought, or one near it. */
function yearOk(text: string, year: string, off = 1): boolean {
  const years = Array.from({ length: 2 * off + 1 }, (_, i) => String(Number(year) - off + i));
  return !year || years.some((y) => text.includes(y));
}

/** True when `told`, the year in the remarks of a title, is that of another film. Series run for years. */
const isNamesake = (told: string, { year, serie }: Pick<Title, "year" | "serie">): boolean =>
  !serie && !!told && !yearOk(told, year);

// A shop: the earliest release that has a text.

const plotIn = (row: Row): string =>
  htmlText(asText(row["longDescription"]) || asText(row["shortDescription"]));
const released = (row: Row): string => asText(row["releaseDate"]);

export const itunes: Source = async ({ variants, year, serie }) => {
  const nameOf = (row: Row) =>
    asText(row[serie ? "collectionName" : "trackName"])
      .replace(/,\s*(?:saison|season)\s*\d.*$/i, "")
      .replace(/\s*\((?:saison|season)[^)]*\)/i, "");
  const kind = serie ? "media=tvShow&entity=tvSeason" : "media=movie&entity=movie";
  for (const [i, variant] of variants.slice(0, 3).entries()) {
    const query = `term=${encodeURIComponent(variant)}&country=fr&lang=fr_fr&limit=15&${kind}`;
    const results = listIn(await getJson(`https://itunes.apple.com/search?${query}`), "results");
    const [best] = results
      .filter((row) => plotIn(row) && sameTitle(variant, nameOf(row), i > 0 || !!year))
      .filter((row) => serie || yearOk(released(row), year, i ? 1 : 2))
      .sort((a, b) => (released(a) < released(b) ? -1 : 1));
    if (best)
      return {
        plot: plotIn(best),
        genres: asText(best["primaryGenreName"]),
        year: released(best).slice(0, 4),
        src: "iTunes",
      };
  }
  return null;
};

// An encyclopedia

const KINDS = { fr: ["film", "série télévisée"], en: ["film", "TV series"] } as const;
/** Articles beside the one about the title. */
const ASIDE = /liste|saison|season|[ée]pisode|bande originale|soundtrack|personnage/i;
const YEAR = /\b(?:19|20)\d\d\b/;

export const wiki =
  (language: keyof typeof KINDS): Source =>
  async ({ variants, year, serie }) => {
    const ask = (query: string) =>
      getJson(`https://${language}.wikipedia.org/w/api.php?format=json&origin=*&action=query&${query}`);
    const kind = KINDS[language][serie ? 1 : 0];
    for (const [i, variant] of variants.slice(0, 3).entries())
      for (const when of year && !serie ? [` ${year}`, ""] : [""]) {
        const words = encodeURIComponent(`${variant} ${kind}${when}`);
        const hits = listIn(await ask(`list=search&srlimit=6&srsearch=${words}`), "query", "search").filter(
          ({ title }) =>
            sameTitle(variant, asText(title)) && !isNamesake(yearBeside(asText(title)), { year, serie }),
        );
        const hit = hits.find((h) => !ASIDE.test(asText(h["title"]))) ?? hits[0];
        if (!hit) continue;
        const id = asText(hit["pageid"]);
        const answer = (await ask(`prop=extracts&explaintext=1&pageids=${id}`)) as {
          query?: { pages?: Record<string, Row> };
        };
        const extract = asText(answer?.query?.pages?.[id]?.["extract"]);
        // A part of the title, or a longer one, is another film of the saga unless the year agrees. One called the same is
        // a namesake when its article tells other years only.
        const exact = i === 0 && sameTitle(variant, asText(hit["title"]), true);
        if (!serie && (!exact || YEAR.test(extract)) && !yearOk(extract, year)) continue;
        const plot = wikiPlot(extract);
        if (plot.length > 40) return { plot, src: "Wikipédia" };
      }
    return null;
  };

// A guide of series

export const tvmaze: Source = async ({ variants, serie }) => {
  if (!serie) return null;
  for (const variant of variants.slice(0, 2)) {
    const answer = await getJson(`https://api.tvmaze.com/search/shows?q=${encodeURIComponent(variant)}`);
    const show = listIn(answer)
      .map((hit) => hit["show"])
      .filter(isRow)
      .find((s) => asText(s["summary"]) && sameTitle(variant, asText(s["name"]), true));
    if (!show) continue;
    const { genres, rating } = show;
    return {
      plot: htmlText(asText(show["summary"])),
      genres: Array.isArray(genres) ? genres.slice(0, 3).map(asText).join(", ") : "",
      year: asText(show["premiered"]).slice(0, 4),
      rating: Number(isRow(rating) && rating["average"]) || 0,
      src: "TVMaze",
    };
  }
  return null;
};

// Sites with a page for each title

interface Site {
  search(variant: string): Promise<string[]>;
  page(hit: string): Promise<string>;
  plot(page: string): string;
  /** What a search without any result means. */
  nothing: string;
}

async function plotOn({ search, page, plot, nothing }: Site, { variants, ...about }: Title): Promise<string> {
  let seen = 0;
  let odd = false;
  for (const variant of variants.slice(0, 3))
    for (const hit of (await search(variant)).slice(0, 3)) {
      seen++;
      const html = await page(hit);
      if (isNamesake(pageYear(html), about)) continue;
      const [name, text] = [pageTitle(html), plot(html)];
      const same = variants.some((v) => sameTitle(v, name) || sameTitle(name, v));
      if (same && text.length > 40) return text;
      // Perhaps an error page, perhaps another title that nobody describes: the next hit may still be the right one.
      odd ||= !same && !text;
    }
  if (!seen) throw new Error(nothing);
  if (odd) throw new Error(UNEXPECTED);
  return "";
}

const ALLOCINE = "https://www.allocine.fr";

export const allocine: Source = async (title) => {
  const plot = await plotOn(
    {
      search: async (variant) =>
        allocineHits(await getText(`${ALLOCINE}/rechercher/?q=${encodeURIComponent(variant)}`), title.serie),
      page: (path) => getText(ALLOCINE + path),
      plot: allocinePlot,
      nothing: "aucune fiche trouvée dans la page (bloquée ou modifiée ?)",
    },
    title,
  );
  return plot ? { plot, src: "Allociné" } : null;
};

export const tmdbWeb: Source = async (title) => {
  const kind = title.serie ? "tv" : "movie";
  const plot = await plotOn(
    {
      search: async (variant) =>
        (await searchSite(variant)).filter((hit) => hit.kind === kind).map((hit) => hit.id),
      page: (id) => titlePage(title.serie, id),
      plot: tmdbPagePlot,
      nothing: "aucune fiche trouvée dans la page",
    },
    title,
  );
  return plot ? { plot, src: "TMDB" } : null;
};

// What search engines repeat of other pages: the last resort

const ENGINES: [address: string, read: (page: string) => Snippet[]][] = [
  ["https://www.bing.com/search?setlang=fr&cc=fr&q=", bingSnippets],
  ["https://html.duckduckgo.com/html/?kl=fr-fr&q=", ddgSnippets],
];

export const web: Source = async ({ variants, year, serie }) => {
  const query = encodeURIComponent(`${variants[0]} ${serie ? "série" : "film"} ${year} synopsis`);
  const names = variants.slice(0, 2).map((v) => v.toLowerCase());
  let failure: unknown;
  for (const [address, read] of ENGINES) {
    try {
      const snippets = read(await getText(address + query));
      // Engines always find something: a page without results asks for a proof that we are human.
      if (!snippets.length) throw new Error(UNEXPECTED);
      const fits = ({ title, text }: Snippet) => {
        const all = `${title} ${text}`.toLowerCase();
        return text.length > 80 && names.some((name) => all.includes(name)) && yearOk(all, year);
      };
      const found = snippets.find(fits);
      if (!found) continue;
      const plot = found.text.replace(/^\w{3} \d{1,2}, \d{4}\s*[-–·]\s*/, "").replace(/\s*\.\.\.$/, "…");
      return { plot, src: "Web" };
    } catch (e) {
      failure = e;
    }
  }
  if (failure) throw failure;
  return null;
};
