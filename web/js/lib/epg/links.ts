import type { CatalogItem, ItemId, Source } from "../../types/catalog";
import type { GuideMaps } from "../../types/guide";
import { normName, otherScript, remember, tvgKey } from "../names";

/**
 * What the user typed, link by link. Addresses hold commas and semicolons too: those part nothing inside of one. What
 * looks like a server behind them begins another link, also without "http://", but not in what an address asks for.
 */
export const typedLinks = (text: string): string[] =>
  text
    .split(/\s+|[,;]+(?=\s|$|https?:\/\/)|(?<!\?\S*)[,;]+(?=[\w-]+(?:\.[\w-]+)+(?::\d+)?\/)/i)
    .filter(Boolean);

/** The guide addresses in what the user typed. */
export const typedUrls = (text: string): string[] => [
  ...new Set(typedLinks(text).filter((u) => /^https?:\/\//i.test(u))),
];

/** A guide's address as a key to store things under: without its password. */
export const linkKey = (url: string): string =>
  url.replace(/([?&]password=)[^&#]*/gi, "$1…").replace(/^(\w+:\/\/[^/?#@:]*:)[^/?#@]*(?=@)/, "$1…");

/** A guide's address to show or log: without user name and password. */
export const redactUrl = (url: string): string =>
  linkKey(url)
    .replace(/([?&]username=)[^&#]*/gi, "$1…")
    .replace(/^(\w+:\/\/)[^/?#@]*(?=@)/, "$1…");

/** The address of the guide that comes with an Xtream account. */
function accountGuide({ h, u, p }: Source): string {
  const [user, password] = [u, p].map((v) => encodeURIComponent(v ?? ""));
  return `${h}/xmltv.php?username=${user}&password=${password}`;
}

/** The account that a guide comes with, by the guide's address or its key. Nothing for one that is only an address. */
export const guideAccount = (link: string, sources: readonly Source[]): Source | undefined =>
  sources.find((s) => s.kind === "xt" && linkKey(accountGuide(s)) === linkKey(link));

/**
 * Addresses of the guides to load: those typed by the user, then the ones of the Xtream accounts. The latter hold
 * passwords: they are made anew each time and stored nowhere.
 */
export function epgUrls(typed: string, sources: readonly Source[]): string[] {
  const accounts = sources.filter((s) => s.on && s.kind === "xt" && s.p).map(accountGuide);
  return [...new Set([...typedUrls(typed), ...accounts])];
}

const QUALITY = /\b(?:4k|uhd|fhd|hd|sd|hevc|h265|50fps|60fps|backup|bk|vip|raw|multi|\d{3,4}p)\b/gi;

/**
 * The name by which channel and guide find each other. Names in another script have none: what is left of them to
 * compare, often a mere number, fits any channel.
 */
export const nameKey = remember(100_000, (name) =>
  /[^\P{L}\p{Script=Latin}]/u.test(name) && otherScript(name) ? "" : normName(name),
);

/** The comparable names under which a guide may know the channel: with and without its quality words. */
export const guideNames = (name: string): string[] =>
  [...new Set([nameKey(name), nameKey(name.replace(QUALITY, " "))])].filter(Boolean);

type Links = Record<ItemId, string>;

export interface Wanted {
  /** Guide ids. */
  want: string[];
  wnames: string[];
}

/** Answers by their channels, which may leave: nobody asks again before the next guide. */
const known = new WeakMap<readonly CatalogItem[], { links?: Links; wanted: Wanted }>();

/**
 * What the parser is to keep for these channels and for the links made by hand. It stops now and then: comparable
 * names are dear. The answer is remembered as long as both are the same objects.
 */
export function* guideWant(channels: readonly CatalogItem[], links?: Links): Generator<void, Wanted> {
  const last = known.get(channels);
  if (last && last.links === links) return last.wanted;
  const ids = new Set<string>();
  const names = new Set<string>();
  let n = 0;
  for (const c of channels) {
    if (++n % 200 === 0) yield;
    if (c.type && c.type !== "live") continue;
    const id = tvgKey(c.tvg);
    if (id) ids.add(id);
    for (const name of guideNames(c.name)) names.add(name);
  }
  for (const id of Object.values(links ?? {})) ids.add(id.toLowerCase());
  const wanted = { want: [...ids], wnames: [...names] };
  known.set(channels, { links, wanted });
  return wanted;
}

const linkOf = (id: ItemId, links?: Links): string | undefined =>
  links && Object.hasOwn(links, id) ? links[id] : undefined;

interface Archived {
  ar: string[];
  arnames: string[];
}

/** Guide ids and names of the channels whose provider keeps their past: the parser keeps it too. It stops now and then. */
export function* archived(channels: readonly CatalogItem[], links?: Links): Generator<void, Archived> {
  const ids = new Set<string>();
  const names = new Set<string>();
  let n = 0;
  for (const c of channels) {
    if (++n % 200 === 0) yield;
    if (!c.arch) continue;
    ids.add(tvgKey(linkOf(c.id, links) ?? c.tvg));
    names.add(nameKey(c.name));
  }
  return { ar: [...ids].filter(Boolean), arnames: [...names].filter(Boolean) };
}

export interface KeyWays {
  E: GuideMaps["E"];
  N: GuideMaps["N"];
  /** Guide channels chosen by hand. */
  links?: Links;
  /** Channels without a known id are looked up by their name. */
  byName: boolean;
  /** Guide ids by the channels' names. Empty it with each new guide. */
  found: Map<string, string>;
}

/** Guide id of a channel, lower case. The guide may not have it; nothing when the channel has none at all. */
export function epgKey(c: CatalogItem, { E, N, links, byName, found }: KeyWays): string {
  const chosen = linkOf(c.id, links);
  if (chosen && Object.hasOwn(E, chosen)) return chosen;
  const own = tvgKey(c.tvg);
  if ((own && Object.hasOwn(E, own)) || !byName) return own;
  let key = found.get(c.name);
  if (key === undefined) {
    const name = nameKey(c.name);
    key = (name && Object.hasOwn(N, name) && N[name]) || "";
    found.set(c.name, key);
  }
  return key || own;
}
