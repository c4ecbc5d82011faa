import type { CatalogItem, Source } from "../types/catalog";
import type { AccountAnswer } from "../types/ctx";
import { ownLogo } from "./epglogos";
import { trustMarks, UNSORTED } from "./itemrules";
import { Refusal } from "./refusals";
import { cutName } from "./told";

/** The lists of an account: live channels, films and series, each after its categories. An absent one is empty. */
export interface XtAnswers {
  cats?: unknown;
  st?: unknown;
  vc?: unknown;
  vs?: unknown;
  sc?: unknown;
  ss?: unknown;
}

const IDS = ["stream_id", "series_id", "category_id"] as const;

type Row = Record<string, unknown>;

const isRow = (v: unknown): v is Row => typeof v === "object" && v !== null;
const given = (id: unknown): id is string | number =>
  typeof id === "number" || (typeof id === "string" && id !== "");
const text = (v: unknown): string => (typeof v === "string" ? v : typeof v === "number" ? String(v) : "");
const number = (v: unknown): number => Number(v) || 0;
const time = (seconds: unknown): number => Math.max(0, number(seconds)) * 1000;

/**
 * The entries of a list answer that have the provider's number `id`. Some panels send an object whose values are
 * the entries. An error answer is an object too: nothing of it counts.
 */
function xtRows(answer: unknown, id: (typeof IDS)[number]): Row[] {
  const rows: unknown[] = Array.isArray(answer) ? answer : isRow(answer) ? Object.values(answer) : [];
  return rows.filter((row): row is Row => isRow(row) && given(row[id]));
}

/** How many entries a list answer has; -1 when it is no list. */
export function xtCount(answer: unknown): number {
  if (Array.isArray(answer)) return answer.length;
  const n = Math.max(...IDS.map((id) => xtRows(answer, id).length));
  return n || -1;
}

/** True when the answers hold no channel, no film and no series. */
export const xtEmpty = ({ st, vs, ss }: XtAnswers): boolean =>
  !xtRows(st, "stream_id").length && !xtRows(vs, "stream_id").length && !xtRows(ss, "series_id").length;

/** A login in the path of an address: encoded only where it would end the path or mean something else in it. */
const inPath = (part = ""): string => part.replace(/[\s#?/%]/g, encodeURIComponent);

type Login = Pick<Source, "h" | "u" | "p">;

/** The beginning of the addresses of an account's streams of one kind. */
export const streamsAt = ({ h, u, p }: Login, kind: "live" | "movie" | "series" | "timeshift"): string =>
  `${h}/${kind}/${inPath(u)}/${inPath(p)}`;

/** The item as its account offers it now: server and password may be others since it was listed. */
export function ofNow(c: CatalogItem, source: Source | null | undefined): CatalogItem {
  if (source?.kind !== "xt" || !source.p) return c;
  const url = c.vid && c.url ? streamsAt(source, "movie") + c.url.slice(c.url.lastIndexOf("/")) : c.url;
  return { ...c, url, _k: undefined };
}

/** The entries in the order of their categories, those of unknown categories last, each made into an item. */
function byCategory(categories: unknown, rows: Row[], item: (row: Row, group: string) => CatalogItem) {
  const shelves = new Map<string, { group: string; rows: Row[] }>();
  for (const c of xtRows(categories, "category_id"))
    shelves.set(String(c["category_id"]), {
      group: cutName(text(c["category_name"])) || UNSORTED,
      rows: [],
    });
  const rest = { group: UNSORTED, rows: [] as Row[] };
  for (const row of rows) (shelves.get(String(row["category_id"])) ?? rest).rows.push(row);
  const made = (row: Row, group: string): CatalogItem => {
    const c = item(row, group);
    if (Number(row["is_adult"]) === 1) c.adult = 1;
    return c;
  };
  return trustMarks(
    [...shelves.values(), rest].flatMap((shelf) => shelf.rows.map((row) => made(row, shelf.group))),
  );
}

/** An account's answers as catalogue items: channels, films, series. Names and addresses are the provider's. */
export function xtItems(
  source: Pick<Source, "id" | "h" | "u" | "p">,
  answers: XtAnswers,
  options: { liveExt?: string } = {},
): CatalogItem[] {
  const { id: sourceId } = source;
  const prefix = sourceId === "a" ? "" : `${sourceId}:`;
  const ext = options.liveExt === "m3u8" ? "m3u8" : "ts";
  const [channels, movies] = [streamsAt(source, "live"), streamsAt(source, "movie")];

  const live = byCategory(answers.cats, xtRows(answers.st, "stream_id"), (row, group) => {
    const x = row["stream_id"] as number | string;
    return {
      id: `${prefix}x${x}`,
      x,
      type: "live",
      arch: number(row["tv_archive"]),
      ad: number(row["tv_archive_duration"]),
      num: number(row["num"]),
      name: cutName(text(row["name"])),
      logo: ownLogo(text(row["stream_icon"])),
      group,
      tvg: text(row["epg_channel_id"]),
      added: time(row["added"]),
      url: `${channels}/${x}.${ext}`,
    };
  });
  const films = byCategory(answers.vc, xtRows(answers.vs, "stream_id"), (row, group) => {
    const vid = row["stream_id"] as number | string;
    return {
      id: `${prefix}v${vid}`,
      vid,
      type: "film",
      name: cutName(text(row["name"])),
      logo: text(row["stream_icon"]),
      group,
      tvg: "",
      added: time(row["added"]),
      rating: number(row["rating"]),
      url: `${movies}/${vid}.${text(row["container_extension"]) || "mp4"}`,
    };
  });
  const series = byCategory(answers.sc, xtRows(answers.ss, "series_id"), (row, group) => {
    const sid = row["series_id"] as number | string;
    return {
      id: `${prefix}s${sid}`,
      type: "serie",
      name: cutName(text(row["name"])),
      logo: text(row["cover"]),
      group,
      tvg: "",
      sid,
      added: time(row["last_modified"]),
      rating: number(row["rating"]),
      plot: text(row["plot"]),
      year: text(row["releaseDate"]) || text(row["release_date"]),
    };
  });
  return [...live, ...films, ...series];
}

/**
 * The account's API address, credentials included. A list is asked by adding "&action=" and its name. It fails without
 * a password, which only the user can give: a provider may lock out those who ask with a wrong one.
 */
export function xtBase({ h, u = "", p }: Pick<Source, "h" | "u" | "p">): string {
  if (!p) throw new Refusal("password");
  return `${h}/player_api.php?username=${encodeURIComponent(u)}&password=${encodeURIComponent(p)}`;
}

/** The account whose stream is at an address, as far as that names one. */
export function accountAt(url: string): Required<Login> | undefined {
  const [, h, u, p] =
    /^(https?:\/\/[^?#]+?)\/(?:live|movie|series|timeshift)\/([^/?#]+)\/([^/?#]+)\//i.exec(url) ??
    /^(https?:\/\/[^/?#]+)\/([^/?#]+)\/([^/?#]+)\/\d+(?:\.\w+)?(?:[?#]|$)/i.exec(url) ??
    [];
  try {
    return h ? { h, u: decodeURIComponent(u!), p: decodeURIComponent(p!) } : undefined;
  } catch {
    return;
  }
}

/** How many connections an account has, and how many it may have. 0 where the provider doesn't tell. */
function connections(answer: AccountAnswer | null | undefined) {
  const told = (name: string) => Number(answer?.user_info?.[name]) || 0;
  return { active: told("active_cons"), allowed: told("max_connections") };
}

/** The provider counts as many connections of an account as it allows. */
export function isUsedUp(answer: AccountAnswer | null | undefined): boolean {
  const { active, allowed } = connections(answer);
  return allowed > 0 && active >= allowed;
}

/** There is a connection for one more. Of a single one that can't be said: whoever just took it may not be counted yet. */
export function mayHaveMore(answer: AccountAnswer | null | undefined): boolean {
  const { active, allowed } = connections(answer);
  return allowed > Math.max(1, active);
}

/** The two addresses of a live channel; the one with extension `first` comes first. */
export function livePair(
  source: Login,
  x: number | string,
  first: "ts" | "m3u8",
): [main: string, alternative: string] {
  const base = `${streamsAt(source, "live")}/${x}`;
  return first === "ts" ? [`${base}.ts`, `${base}.m3u8`] : [`${base}.m3u8`, `${base}.ts`];
}

const ENDED = ["expired", "banned", "disabled"] as const;

const isRefused = (info: Record<string, unknown>) => info["auth"] === 0 || info["auth"] === "0";

/** Throws what the user must know when the provider refuses the account. */
export function xtCheck(answer: AccountAnswer | null | undefined): void {
  const info = answer?.user_info;
  if (!info) return;
  if (isRefused(info)) throw new Refusal("login");
  const status = text(info["status"]).toLowerCase();
  const ended = ENDED.find((why) => why === status);
  if (ended) throw new Refusal(ended);
}

/**
 * Notes in the source what its provider says of the subscription. The television keeps no word of trials. An answer
 * without it and a refused login tell nothing, so what was known stays.
 */
export function xtInfo(
  source: Source,
  answer: AccountAnswer | null | undefined,
  now: number = Date.now(),
  trial = true,
): void {
  source.tz = text(answer?.server_info?.["timezone"]) || source.tz || "";
  const info = answer?.user_info;
  if (!info) return;
  if (isRefused(info)) {
    const told = text(info["status"]);
    const status = told && told.toLowerCase() !== "active" ? told : "Identifiants refusés";
    source.info = { exp: 0, maxc: 0, act: 0, ...source.info, status, at: now };
    return;
  }
  source.info = {
    status: text(info["status"]),
    exp: time(info["exp_date"]),
    maxc: number(info["max_connections"]),
    act: number(info["active_cons"]),
    ...(trial && { trial: info["is_trial"] === 1 || info["is_trial"] === "1" }),
    at: now,
  };
}
