import { plain } from "../names";
import { attr, scan } from "../scan";
import { asText, rowsOf } from "../told";

/*
 * What the public pages of title services tell. These pages change: what isn't found is an empty text or list,
 * never an error.
 */

type Page = string | null | undefined;

const ENTITIES: Record<string, string> = { apos: "'", "#x27": "'", nbsp: " ", laquo: "«", raquo: "»" };

/** The text of a piece of markup. */
export function htmlText(markup: Page): string {
  const page = markup ?? "";
  // Beyond the last tag there is nothing to find, and looking for it would take for ever in "<<<<…".
  const end = page.lastIndexOf(">") + 1;
  return `${page.slice(0, end).replace(/<[^>]*>/g, " ")}${page.slice(end)}`
    .replace(/&quot;/g, '"')
    .replace(/&amp;/g, "&")
    .replace(/&(?:#(\d+)|(apos|#x27|nbsp|laquo|raquo));/g, (entity, code, name) => {
      if (name) return ENTITIES[name]!;
      return Number(code) <= 0x10ffff ? String.fromCodePoint(Number(code)) : entity;
    })
    .replace(/\s+/g, " ")
    .trim();
}

/** What a page says of itself, when that is at least `least` characters long. */
export function metaDesc(html: Page, least = 30): string {
  const page = scan(html ?? "");
  const next = () => page.to(/\s(?:property="og:description"|name="description")/i);
  for (let meta = next(); meta; meta = next()) {
    const content = attr(meta, "content");
    if (content.length >= least) return htmlText(content);
  }
  return "";
}

/** Where a title's name ends, and the remarks begin. */
const NAMED = / [-–—|(]/;

/** The title of any page, without the site's name and remarks. */
export function pageTitle(html: Page): string {
  const page = scan(html ?? "");
  const title =
    attr(scan(html ?? "").to(/\sproperty="og:title"/i), "content") ||
    (page.to(/^<title\b/i) && page.upTo(/</));
  const [name = ""] = htmlText(title).split(NAMED);
  return name.replace(/\($/, "").trim();
}

/** The year in the remarks of a title, "Dune (film, 1984)"; empty when there is none. "Blade Runner 2049" is a name. */
export const yearBeside = (title: string): string =>
  title
    .split(NAMED)
    .slice(1)
    .join(" ")
    .match(/\b(?:19|20)\d\d\b/g)
    ?.pop() ?? "";

/** The same of a page: "Dune - film 1984 - AlloCiné". */
export function pageYear(html: Page): string {
  const page = scan(html ?? "");
  return yearBeside(htmlText(page.to(/^<title\b/i) && page.upTo(/</)));
}

// Plots

/** The end of a paragraph or of what holds it. */
const CLOSED = /<\/(?:p|div)>/i;

export function tmdbPagePlot(html: Page): string {
  const page = scan(html ?? "");
  return (page.to(/\sclass="overview"/i) && htmlText(page.upTo(CLOSED, 30, 2000))) || metaDesc(html);
}

const PLOT = /^ *(?:synopsis|r[eé]sum[eé]|histoire|intrigue|pitch|plot|premise|storyline|sujet|argument) *$/i;
const MOST_PLOT = 900;

/** The plot in the plain text of an encyclopedia's article, else its introduction. */
export function wikiPlot(extract: Page): string {
  const [intro = "", ...sections] = (extract ?? "")
    .replace(/\r/g, "")
    .split(/^==+ (?=[^=\n]+ ==+[^\S\n]*$)/m);
  const found = sections.find((s) => PLOT.test(s.slice(0, s.indexOf("=")))) ?? "";
  const body = found
    .slice(found.indexOf("\n") + 1)
    .replace(/\s+/g, " ")
    .trim();
  const plot = body.length > 60 ? body : intro.trim();
  return plot.length > MOST_PLOT ? `${plot.slice(0, MOST_PLOT).replace(/\s+\S*$/, "")}…` : plot;
}

/** The synopsis of a film's or series' own page, wherever its present layout has it. */
function synopsis(html: string): string {
  const text = /\sclass="content-txt/i;
  const own = scan(html);
  if (own.to(/\sid="synopsis-details"/i) && own.to(text, 1500)) return own.upTo(/<\/div>/i);
  const any = scan(html);
  const found = any.to(text) && any.upTo(CLOSED, 40, 1500);
  if (found) return found;
  const under = scan(html.split(/synopsis(?=<\/(?:h\d|span|div)>)/i, 2)[1] ?? "");
  return under.to(/^<(?:p|div)\b/i, 400) && under.upTo(CLOSED, 40, 1500);
}

export function allocinePlot(html: Page): string {
  const plot = htmlText(synopsis(html ?? ""));
  return plot.length > 40 ? plot : metaDesc(html, 40);
}

/** Links of search results are written backwards round a corner: in base64, with "ACr" strewn in, as a class. */
function decoded(code: string): string {
  try {
    return atob(code.replaceAll("ACr", ""));
  } catch {
    return "";
  }
}

/** The pages of films or series that a search found: films first, unless a series is sought. */
export function allocineHits(html: Page, serie = false): string[] {
  // Every page also links to other films in this way: only a result's title counts.
  const page = (html ?? "").replace(/\sclass="(ACr[^"\s]+)([^"]*)"/g, (_, code, classes) =>
    / meta-title-link\b/.test(classes) ? decoded(code) : "",
  );
  const paths = (pattern: RegExp) => page.match(pattern) ?? [];
  const films = serie ? [] : paths(/\/film\/fichefilm_gen_cfilm=\d+\.html/g);
  return [...new Set([...films, ...paths(/\/series\/ficheserie_gen_cserie=\d+\.html/g)])];
}

// TMDB

/** A search result of TMDB. `slug` is the name in the page's address, or the title in the original language. */
export interface TmdbHit {
  kind: string;
  id: string | number;
  name: string;
  slug: string;
  /** 0 when not given. */
  year: number;
}

export interface TmdbPageHit extends TmdbHit {
  id: string;
  /** The original title, when the page tells it. */
  orig: string;
}

const TITLE_LINK = /\shref="\/(movie|tv)\/(\d+)(?:-([^"?]*))?(?:\?[^"]*)?"/g;
/** How far from its first link a title still tells about itself. */
const CARD = 2500;

/** What a title's card calls it: of a heading with both titles, the first is the one in the page's language. */
function names(card: string): { name: string; orig: string } {
  const at = scan(card);
  const heading = at.to(/^<h2\b/i) && at.upTo(/<\/h2>/i);
  const [, shown, orig] =
    /^\s*<span[^<>]*>([^<]*)<\/span>(?:\s*<span[^<>]*>\s*\(([^<]*)\)\s*<)?/i.exec(heading) ?? [];
  const bdi = scan(card);
  const name =
    shown || heading || attr(card, "title") || (bdi.to(/^<bdi\b/i) && bdi.upTo(/</)) || attr(card, "alt");
  return { name: htmlText(name).replace(/ \(\d{4}\)$/, ""), orig: htmlText(orig) };
}

function released(card: string): number {
  const at = scan(card);
  // An icon may stand before the date.
  const date = at.to(/\sclass="release_date\b/) && at.upTo(/<\/span>(?!\s*[^<\s])/i);
  return Number(/\b(?:19|20)\d\d\b/.exec(htmlText(date))?.[0] ?? 0);
}

/** The films and series that a TMDB page links to, each once. */
export function tmdbPageHits(html: Page): TmdbPageHit[] {
  const page = html ?? "";
  const hits = new Map<string, TmdbPageHit>();
  const links = [...page.matchAll(TITLE_LINK)];
  for (let i = 0, next = 0; i < links.length; i = next) {
    const { index, 1: kind = "", 2: id = "", 3: slug = "" } = links[i]!;
    // A card links to its title several times, and ends where the next title begins.
    while (links[next]?.[2] === id) next++;
    if (hits.has(id)) continue;
    const card = page.slice(index, Math.min(links[next]?.index ?? page.length, index + CARD));
    const hit = { kind, id, slug: slug.replaceAll("-", " "), ...names(card), year: released(card) };
    if (hit.name || hit.slug) hits.set(id, hit);
  }
  return [...hits.values()];
}

/** The number of the collection that a film's page links to. */
export const tmdbCollId = (html: Page): string => /\shref="\/collection\/(\d+)/.exec(html ?? "")?.[1] ?? "";

/** A title to look for in the catalogue. */
export interface KnownTitle {
  t: string;
  /** The year as text, or empty. */
  y: string;
  serie: boolean;
}

/** The films of a collection's page, each under its French title and under that of its address. */
export const tmdbCollParts = (html: Page): KnownTitle[] =>
  tmdbPageHits(html)
    .filter((hit) => hit.kind === "movie")
    .flatMap(({ name, slug, year }) =>
      [name, slug].filter(Boolean).map((t) => ({ t, y: year ? String(year) : "", serie: false })),
    );

export interface Portrait {
  name: string;
  photo: string;
}

const MOST_PORTRAITS = 20;

/** The actors on a cast page, with their photos. */
export function tmdbCastPhotos(html: Page): Portrait[] {
  const page = scan(html ?? "");
  const found = new Map<string, Portrait>();
  for (let img = page.to(/^<img\s/i); img && found.size < MOST_PORTRAITS; img = page.to(/^<img\s/i)) {
    const [, host, file] = /\s(?:data-)?src="([^"]*)\/t\/p\/[^"/]*_face\/([^"]+)"/i.exec(img) ?? [];
    const name = htmlText(attr(img, "alt"));
    const key = name.toLowerCase();
    // The film's own poster stands on the page too.
    if (!file || !name || found.has(key) || /\bposter\b/i.test(attr(img, "class"))) continue;
    const photo = `${host || "https://media.themoviedb.org"}/t/p/w185_and_h185_face/${file}`;
    found.set(key, { name, photo });
  }
  return [...found.values()];
}

// Encyclopedia and web search

/** Trades of people who play in films: a footballer of the same name is someone else. */
const TRADES =
  /\b(?:act(?:eur|rice|or|ress|riz)|att(?:ore|rice)|at(?:or|riz)\b|schauspieler|comedi(?:en|an)|humorist|chanteu[rs]|realisat(?:eur|rice)|animat(?:eur|rice)|mannequin|danseu[rs]|singer|film ?maker|director|model|presenter|scenarist|doubleu[rs]|voice)/i;

/** The portraits in an encyclopedia's answer for these names, which it may know under another spelling. */
export function wikiPhotos(json: unknown, names: readonly string[]): Portrait[] {
  const query = (json as { query?: Record<string, unknown> } | null)?.query ?? {};
  const wanted = new Map(names.map((n) => [n.trim(), n.trim()]));
  wanted.delete("");
  for (const { from, to } of [...rowsOf(query["normalized"]), ...rowsOf(query["redirects"])]) {
    const name = wanted.get(asText(from));
    if (name) wanted.set(asText(to), name);
  }
  return rowsOf(query["pages"]).flatMap((page) => {
    const name = wanted.get(asText(page["title"]));
    const photo = asText((page["thumbnail"] as { source?: unknown } | undefined)?.source);
    const known = !("missing" in page) && TRADES.test(plain(asText(page["description"])));
    return name && photo && known ? [{ name, photo: photo.replace(/\?utm_.*$/, "") }] : [];
  });
}

export interface Snippet {
  title: string;
  text: string;
}

export const bingSnippets = (html: Page): Snippet[] =>
  (html ?? "")
    .split('<li class="b_algo"')
    .slice(1)
    .map((result) => {
      const [title, text] = [scan(result), scan(result)];
      return {
        title: htmlText(title.to(/^<h2\b/) && title.upTo(/<\/h2>/)),
        text: htmlText(text.to(/^<p\b/) && text.upTo(/<\/p>/)),
      };
    })
    .filter(({ title, text }) => title && text);

export function ddgSnippets(html: Page): Snippet[] {
  const page = scan(html ?? "");
  const found: Snippet[] = [];
  while (page.to(/\sclass="result__a"/)) {
    const title = htmlText(page.upTo(/<\/a>/));
    const text = page.to(/\sclass="result__snippet"/) && htmlText(page.upTo(/<\/a>/));
    if (title && text) found.push({ title, text });
  }
  return found;
}
