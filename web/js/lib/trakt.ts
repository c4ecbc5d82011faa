import type { CatalogItem } from "../types/catalog";
import { titleInfo } from "./title";
import { asText, isRow, rowsOf } from "./told";
import { WEEK } from "./units";

/* Trakt, where people keep what they watched and want to watch. The user brings an application of his own. */

/** Where the service is. Signing in has a door of its own. */
const API = "https://api.trakt.tv";
const AUTH = "https://auth.trakt.tv";

/** Makes the request; status 0 when the service wasn't reached. */
export type TraktRequest = (
  method: string,
  url: string,
  headers: Record<string, string>,
  body?: string,
) => Promise<{ ok: boolean; status: number; body: string }>;

/** What the user's sign-in gave. */
export interface TraktToken {
  /** The access token, and the one that renews both, once. */
  at: string;
  rt: string;
  /** When the access ends, and how long it lasted when it was given, ms. */
  exp: number;
  life?: number;
}

export interface TraktConfig {
  /** The application's id and secret. */
  id: string;
  sec: string;
  /** Nothing while the user isn't signed in. */
  t: TraktToken | null;
}
type Save = (token: TraktToken) => void;

/** A film or episode that was watched. */
export type TraktSeen = { year: string; at: number } & (
  | { kind: "movie"; title: string }
  | { kind: "ep"; show: string; s: number; e: number }
);

export interface TraktTitle {
  t: string;
  serie: boolean;
  y: string;
}

export interface DeviceCode {
  device_code: string;
  /** What the user types, and where. */
  user_code: string;
  verification_url: string;
  /** Seconds. */
  expires_in?: number;
  interval?: number;
}

/** How long an access lasts when the answer doesn't say, s. */
const LASTS = 7_776_000;

const post = (req: TraktRequest, url: string, id: string, body: unknown, at?: string) =>
  req("POST", url, headers(id, at), JSON.stringify(body));

const headers = (id: string, at?: string): Record<string, string> => ({
  "Content-Type": "application/json",
  "trakt-api-version": "2",
  "trakt-api-key": id,
  ...(at && { Authorization: `Bearer ${at}` }),
});

const failed = (status: number): Error => Object.assign(new Error(`Trakt : erreur ${status}`), { status });

/** True for a failure of the network or the service, which may be over at the next try. */
export const isPassing = (e: unknown): boolean => {
  const { status } = e as { status?: number };
  return status === 0 || Number(status) >= 500;
};

/** A good answer. Where a hotel's network answers for everybody, it is a page. */
function read({ body }: { body: string }): unknown {
  try {
    return JSON.parse(body);
  } catch {
    throw new Error("Trakt : réponse illisible");
  }
}

function tokenOf(answer: { body: string }): TraktToken {
  const { access_token, refresh_token, expires_in } = read(answer) as Record<string, unknown>;
  const life = (Number(expires_in) || LASTS) * 1000;
  return { at: asText(access_token), rt: asText(refresh_token), exp: Date.now() + life, life };
}

// Signing in

export async function deviceCode(req: TraktRequest, id: string): Promise<DeviceCode> {
  const answer = await post(req, `${AUTH}/oauth/device/code`, id, { client_id: id });
  const { ok, status, body } = answer;
  if (ok) return read(answer) as DeviceCode;
  // A page comes from the guard before the service, which knows no applications.
  const refused = status === 401 || (status === 403 && !body.trimStart().startsWith("<"));
  throw new Error(refused ? "identifiant d'application Trakt refusé" : `Trakt injoignable (${status})`);
}

const REFUSALS = new Map([
  [418, "connexion refusée sur Trakt"],
  [404, "code expiré : recommencez"],
  [410, "code expiré : recommencez"],
]);

/** Null while the user hasn't typed the code. */
export async function pollToken(
  req: TraktRequest,
  id: string,
  secret: string,
  code: string,
): Promise<TraktToken | null> {
  const about = { code, client_id: id, client_secret: secret };
  const answer = await post(req, `${AUTH}/oauth/device/token`, id, about);
  const { ok, status } = answer;
  if (ok) return tokenOf(answer);
  // Not yet, or asked too often.
  if (status === 400 || status === 429) return null;
  throw REFUSALS.has(status) ? new Error(REFUSALS.get(status)) : failed(status);
}

/** Renewals under way. Each works once: whoever asks meanwhile gets the same. */
const renewals = new Map<string, Promise<TraktToken>>();

async function renew(req: TraktRequest, { id, sec, t }: TraktConfig, save: Save): Promise<TraktToken> {
  const { at, rt, exp } = t!;
  const answer = await post(req, `${AUTH}/oauth/token`, id, {
    refresh_token: rt,
    client_id: id,
    client_secret: sec,
    redirect_uri: "urn:ietf:wg:oauth:2.0:oob",
    grant_type: "refresh_token",
  });
  const { ok, status } = answer;
  if (!ok) {
    if ([400, 401, 403].includes(status)) throw new Error("reconnectez Trakt");
    // Only the network or the service is at fault: what is held still works for a while.
    if (at && Date.now() < exp) return t!;
    throw failed(status);
  }
  const token = tokenOf(answer);
  save(token);
  return token;
}

/** A valid access token. It is renewed in the second half of its life, a week before its end at the earliest. */
export async function token(req: TraktRequest, config: TraktConfig, save: Save): Promise<string> {
  const { t } = config;
  if (!t?.at) throw new Error("Trakt non connecté");
  if (Date.now() <= t.exp - Math.min(WEEK, (t.life ?? LASTS * 1000) / 2)) return t.at;
  let renewal = renewals.get(t.rt);
  if (!renewal) {
    renewal = renew(req, config, save).finally(() => renewals.delete(t.rt));
    renewals.set(t.rt, renewal);
  }
  return (await renewal).at;
}

// History

const yearOf = (year: string) => (year ? { year: Number(year) } : {});
const iso = (at: number) => new Date(at).toISOString();

/** What was seen, as Trakt takes it: episodes stand under their season, and seasons under their series. */
function history(seen: readonly TraktSeen[]) {
  const shows = new Map<string, { year: string; seasons: Map<number, object[]> }>();
  const movies = seen.flatMap((v) => {
    if (v.kind === "movie") return { title: v.title, ...yearOf(v.year), watched_at: iso(v.at) };
    const show = shows.get(v.show) ?? { year: v.year, seasons: new Map() };
    shows.set(v.show, show);
    const episodes = show.seasons.get(v.s) ?? [];
    show.seasons.set(v.s, [...episodes, { number: v.e, watched_at: iso(v.at) }]);
    return [];
  });
  return {
    movies,
    shows: [...shows].map(([title, { year, seasons }]) => ({
      title,
      ...yearOf(year),
      seasons: [...seasons].sort(([a], [b]) => a - b).map(([number, episodes]) => ({ number, episodes })),
    })),
  };
}

/** Adds to the user's history. Gives how many films and episodes Trakt knew. */
export async function addHistory(
  req: TraktRequest,
  config: TraktConfig,
  save: Save,
  seen: readonly TraktSeen[],
): Promise<number> {
  if (!seen.length) return 0;
  const at = await token(req, config, save);
  const answer = await post(req, `${API}/sync/history`, config.id, history(seen), at);
  if (!answer.ok) throw failed(answer.status);
  const { added } = read(answer) as { added?: { movies?: number; episodes?: number } };
  return (added?.movies ?? 0) + (added?.episodes ?? 0);
}

/** What Trakt is told of an item: films, and episodes whose name has a season and a number. */
export function seenOf(
  item: Pick<CatalogItem, "name" | "type"> | null | undefined,
  episode = "",
  at = Date.now(),
): TraktSeen | null {
  if (!item) return null;
  const { name, type } = item;
  const info = titleInfo(name);
  // One that a tag in brackets follows isn't sent.
  const [title, year] = [info.title, /(?<!\b(?:19|20)\d\d\s*)\]\s*$/.test(name) ? "" : info.year];
  if (type === "film") return { kind: "movie", title, year, at };
  const [, s, e] = (type === "serie" && /S(\d+)\s*E(\d+)/i.exec(episode)) || [];
  return s ? { kind: "ep", show: title, year, s: Number(s), e: Number(e), at } : null;
}

// The list of what to watch

/** No more than it gives unasked: a shorter page is the last one. */
const PAGE = 100;
const MOST_PAGES = 50;

/** What the user wants to watch. Without an answer for its films or its series it isn't `whole`: some may be missing. */
export async function watchlist(
  req: TraktRequest,
  config: TraktConfig,
  save: Save,
): Promise<{ titles: TraktTitle[]; whole: boolean }> {
  const at = await token(req, config, save);
  const titles: TraktTitle[] = [];
  const failures: number[] = [];
  for (const [part, key] of [
    ["movies", "movie"],
    ["shows", "show"],
  ] as const)
    for (let page = 1, more = true; more && page <= MOST_PAGES; page++) {
      const url = `${API}/sync/watchlist/${part}?page=${page}&limit=${PAGE}`;
      const answer = await req("GET", url, headers(config.id, at));
      if (!answer.ok) failures.push(answer.status);
      const rows = answer.ok ? rowsOf(read(answer)) : [];
      for (const row of rows) {
        const about = isRow(row[key]) ? row[key] : {};
        const t = asText(about["title"]);
        if (t) titles.push({ t, serie: key === "show", y: asText(about["year"]) });
      }
      more = rows.length === PAGE;
    }
  if (failures.length > 1) throw failed(failures[0]!);
  return { titles, whole: !failures.length };
}
