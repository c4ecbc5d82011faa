import type { AccountInfo, CatalogItem, Source } from "../types/catalog";
import { trustMarks } from "./itemrules";
import { readJson } from "./json";
import { Refusal } from "./refusals";
import { cutName } from "./told";

/*
 * Portals for set-top boxes. They know a subscriber by the MAC address of the box, and answer only what looks like
 * one: a page can't send these headers, so the caller brings the request function.
 */

export interface PortalAnswer {
  ok: boolean;
  status: number;
  body?: string;
  /** The address that answered, after redirects. */
  url?: string;
}
export type PortalRequest = (url: string, headers: Record<string, string>) => Promise<PortalAnswer>;

export const UA =
  "Mozilla/5.0 (QtEmbedded; U; Linux; C) AppleWebKit/533.3 (KHTML, like Gecko) MAG200 stbapp ver: 2 rev: 250 Safari/533.3";

/** A MAC address as portals want it, however it was typed. Empty when it isn't one. */
export function normMac(text: string | null | undefined): string {
  const digits = String(text ?? "")
    .toUpperCase()
    .replace(/[^\dA-F]/g, "");
  return digits.length === 12 ? digits.match(/../g)!.join(":") : "";
}

/** Where a portal's API may be, the likeliest first. People copy the address of its start page. */
export function endpoints(address: string): string[] {
  const typed = address.trim();
  let url: URL;
  try {
    url = new URL(/^https?:\/\//i.test(typed) ? typed : `http://${typed}`);
  } catch {
    return [];
  }
  const path = url.pathname
    .replace(/\/c.*$/is, "/")
    .replace(/\/(?:portal|load)\.php.*$/is, "/")
    .replace(/\/server\/?$/i, "/")
    .replace(/\/+$/, "");
  const base = url.origin + path;
  const folder = /^.*?stalker_portal/i.exec(path)?.[0];
  const all = ["/portal.php", "/server/load.php", "/stalker_portal/server/load.php"].map((end) => base + end);
  if (folder) all.unshift(`${url.origin}${folder}/server/load.php`);
  return [...new Set(all)];
}

export const headers = (mac: string, token?: string): Record<string, string> => ({
  "User-Agent": UA,
  "X-User-Agent": "Model: MAG250; Link: WiFi",
  Accept: "*/*",
  Cookie: `mac=${encodeURIComponent(mac)}; stb_lang=fr; timezone=Europe/Brussels`,
  ...(token && { Authorization: `Bearer ${token}` }),
});

type Row = Record<string, unknown>;

const isRow = (v: unknown): v is Row => typeof v === "object" && v !== null;
const text = (v: unknown): string =>
  typeof v === "string" ? v.trim() : typeof v === "number" ? String(v) : "";
const yes = (v: unknown): boolean => v === 1 || v === "1";

/**
 * What an answer carries; nothing when it failed or isn't the portal's. `came` is told where it came from, whatever it
 * is.
 */
async function payload(
  req: PortalRequest,
  url: string,
  head: Record<string, string>,
  came?: (from?: string) => void,
): Promise<unknown> {
  const answer = await req(url, head).catch(() => null);
  came?.(answer?.url);
  if (!answer?.ok) return;
  try {
    const told = readJson(answer.body ?? "");
    return isRow(told) ? told["js"] : undefined;
  } catch {}
}

const HANDSHAKE = "type=stb&action=handshake&token=&prehash=0&JsHttpRequest=1-xml";
const PROFILE =
  "type=stb&action=get_profile&hd=1&sn=&stb_type=MAG250&ver=ImageDescription%3A%200.2.18-r23-250&num_banks=2&image_version=218&hw_version=1.7-BD-00&not_valid_token=0&auth_second_step=1&JsHttpRequest=1-xml";
const ACCOUNT = "type=account_info&action=get_main_info&JsHttpRequest=1-xml";
const GENRES = "type=itv&action=get_genres&JsHttpRequest=1-xml";
const CHANNELS = "type=itv&action=get_all_channels&JsHttpRequest=1-xml";
const linkOf = (cmd: string) =>
  `type=itv&action=create_link&cmd=${encodeURIComponent(cmd)}&series=&forced_storage=0&disable_ad=0&download=0&JsHttpRequest=1-xml`;

export interface Login {
  api: string;
  token: string;
  mac: string;
}

const LOGIN_LASTS = 20 * 60_000;
const logins = new Map<string, { api: string; token: string; at: number }>();

/**
 * Where a portal's API may be that sent a request on, to `url`. Its box is known by a cookie, which doesn't travel to
 * another server by itself, and never leaves https.
 */
function movedTo(api: string, url: string | undefined): string[] {
  if (!url || !isHttp(url)) return [];
  const [from, to] = [new URL(api), new URL(url)];
  if (to.origin === from.origin || (from.protocol === "https:" && to.protocol !== "https:")) return [];
  return /\.php$/i.test(to.pathname) ? [to.origin + to.pathname] : endpoints(url);
}

/**
 * Greets the portal at `api`, or where it has moved. Nothing when no portal answers. One that gives no token doesn't know
 * the box.
 */
async function greet(req: PortalRequest, api: string, mac: string): Promise<Omit<Login, "mac"> | undefined> {
  let from: string | undefined;
  const hello = async (at: string) => {
    const answer = await payload(req, `${at}?${HANDSHAKE}`, headers(mac), (url) => (from = url));
    return answer === undefined ? answer : { api: at, token: isRow(answer) ? text(answer["token"]) : "" };
  };
  let found = await hello(api);
  for (const there of movedTo(api, from)) {
    const moved = await hello(there);
    if (moved?.token) return moved;
    found ??= moved;
  }
  return found;
}

/** Logs in where the portal answers. A login less than 20 minutes old is used again unless `force` is set. */
export async function login(
  req: PortalRequest,
  address: string,
  macText: string | undefined,
  force = false,
  now: number = Date.now(),
): Promise<Login> {
  const mac = normMac(macText);
  if (!mac) throw new Refusal("mac");
  const places = endpoints(address).map((place) => ({ place, key: `${place}|${mac}` }));
  // Before any place is asked: those where no portal is may take long to say so, at each change of channel.
  for (const { key } of force ? [] : places) {
    const known = logins.get(key);
    if (known && Math.abs(now - known.at) < LOGIN_LASTS) return { api: known.api, token: known.token, mac };
  }
  let isPortal = false;
  for (const { place, key } of places) {
    const greeted = await greet(req, place, mac);
    isPortal ||= !!greeted;
    if (!greeted?.token) continue;
    const { api, token } = greeted;
    const profile = await payload(req, `${api}?${PROFILE}`, headers(mac, token));
    if (isRow(profile) && (Number(profile["status"]) === 2 || yes(profile["blocked"])))
      throw new Refusal("box");
    logins.set(key, { api, token, at: now });
    return { api, token, mac };
  }
  throw new Refusal(isPortal ? "box" : "noPortal");
}

const ask = (req: PortalRequest, { api, token, mac }: Login, query: string) =>
  payload(req, `${api}?${query}`, headers(mac, token));

/**
 * The subscription behind a portal; null when it doesn't say. Portals don't tell how many connections they allow:
 * what the source knew before stays, else it is one.
 */
export async function account(
  req: PortalRequest,
  source: Source,
  now: number = Date.now(),
): Promise<AccountInfo | null> {
  try {
    const main = await ask(req, await login(req, source.url ?? "", source.p, false, now), ACCOUNT);
    if (!isRow(main)) return null;
    // "phone" holds the date on most portals, and a telephone number on the others.
    const ends = ["phone", "end_date", "expire_billing_date"].map((k) =>
      Date.parse(text(main[k]).replace(/\s/, "T")),
    );
    return {
      status: "Active",
      exp: ends.find((end) => end > 0) ?? 0,
      maxc: source.info?.maxc || 1,
      act: 0,
      at: now,
    };
  } catch {
    return null;
  }
}

/** What stands for a portal channel's address: the playable one is asked when it plays, and lasts a short time. */
export const streamRef = ({ url = "", p = "" }: Pick<Source, "url" | "p">, cmd: string): string =>
  `stalker:${[url, normMac(p), cmd].map(encodeURIComponent).join("|")}`;

export function parseRef(ref: string): { url: string; mac: string; cmd: string } | null {
  const m = /^stalker:([^|]*)\|([^|]*)\|(.*)$/s.exec(ref);
  if (!m) return null;
  try {
    return { url: decodeURIComponent(m[1]!), mac: decodeURIComponent(m[2]!), cmd: decodeURIComponent(m[3]!) };
  } catch {
    return null;
  }
}

/** A command names the box's player before the address. */
const bare = (cmd: string): string => cmd.replace(/^\s*(?:ffmpeg|ffrt\d?|auto)\s+/i, "").trim();
const isHttp = (url: string): boolean => /^https?:\/\//i.test(url);

/** The address to play now. A text that is no portal reference comes back unchanged. */
export async function resolve(req: PortalRequest, ref: string): Promise<string> {
  const parts = parseRef(ref);
  if (!parts) return ref;
  const direct = bare(parts.cmd);
  if (isHttp(direct) && !/localhost|127\.0\.0\.1|play_token=$/.test(direct)) return direct;
  for (const force of [false, true]) {
    const link = await ask(req, await login(req, parts.url, parts.mac, force), linkOf(parts.cmd));
    const url = isRow(link) ? bare(text(link["cmd"])) : "";
    if (isHttp(url)) return url;
  }
  throw new Refusal("noLink");
}

/** The category of channels without one. */
export const UNSORTED = "Chaînes";

/** The portal's channels, in its order. `unsorted` is called when their categories didn't come. */
export async function liveItems(
  req: PortalRequest,
  source: Source,
  unsorted?: () => void,
): Promise<CatalogItem[]> {
  const session = await login(req, source.url ?? "", source.p, true);
  const genres = new Map<string, string>();
  const censored = new Set<string>();
  const askGenres = async () => {
    const known = await ask(req, session, GENRES);
    for (const g of Array.isArray(known) ? known.filter(isRow) : []) {
      genres.set(text(g["id"]), cutName(text(g["title"]) || text(g["alias"])) || UNSORTED);
      if (yes(g["censored"])) censored.add(text(g["id"]));
    }
  };
  await askGenres();

  const answer = await ask(req, session, CHANNELS);
  const list = isRow(answer) && !Array.isArray(answer) ? answer["data"] : answer;
  const channels = Array.isArray(list) ? list.filter((c): c is Row => isRow(c) && !!text(c["cmd"])) : [];
  if (!channels.length) throw new Refusal("noChannels");
  const isSorted = () => channels.some((c) => genres.has(text(c["tv_genre_id"])));
  if (!isSorted()) await askGenres();
  if (!isSorted()) unsorted?.();
  const prefix = source.id === "a" ? "" : `${source.id}:`;
  const items = channels.map((c): CatalogItem => {
    const logo = text(c["logo"]);
    return {
      id: `${prefix}k${text(c["id"])}`,
      type: "live",
      name: cutName(text(c["name"])) || "Chaîne",
      group: genres.get(text(c["tv_genre_id"])) ?? UNSORTED,
      logo: /^https?:/i.test(logo) ? logo : "",
      num: Number(c["number"]) || 0,
      tvg: text(c["xmltv_id"]),
      url: streamRef(source, text(c["cmd"])),
      s: source.id,
      ...((yes(c["censored"]) || censored.has(text(c["tv_genre_id"]))) && { adult: 1 as const }),
    };
  });
  return trustMarks(items);
}
