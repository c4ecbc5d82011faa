import type { CatchupInfo, Source } from "../types/catalog";
import { two, zoneTime } from "./localtime";
import { streamsAt } from "./xtream";

const TYPES = new Map([
  ["default", "default"],
  ["append", "append"],
  ["shift", "shift"],
  ["timeshift", "shift"],
  ["fs", "fs"],
  ["flussonic", "fs"],
  ["flussonic-hls", "fs"],
  ["flussonic-ts", "fs"],
  ["xc", "xc"],
]);

/** The attributes of a playlist line that describe catch-up. */
export type CatchupAttrs = Partial<
  Record<"catchup" | "catchup-type" | "catchup-source" | "catchup-days" | "tvg-rec" | "timeshift", string>
>;

const daysOf = (a: CatchupAttrs) => a["catchup-days"] || a["tvg-rec"] || a.timeshift;

/**
 * How a channel offers its past: `a` are the attributes of its own line, `d` those of the playlist's header. Nothing
 * when it doesn't, or in a way that nobody knows.
 */
export function cuInfo(a: CatchupAttrs, d: CatchupAttrs): CatchupInfo | null {
  const type = a.catchup || a["catchup-type"] || d.catchup || d["catchup-type"];
  const days = Math.max(0, Number.parseInt(daysOf(a) || daysOf(d) || "", 10) || 0);
  const src = a["catchup-source"] || d["catchup-source"] || "";
  if (!type && !days && !src) return null;
  const t = type ? TYPES.get(type.trim().toLowerCase()) : src ? "default" : "shift";
  const hasNone = Number.parseInt(a["catchup-days"] || a["tvg-rec"] || "", 10) === 0;
  if (!t || hasNone || (src && (t === "default" || t === "append") && !fill(src, 0, 0, 0))) return null;
  return { t, src, days: days || 7 };
}

/** A moment as a template writes it: "YmdHMS" or "yyyyMMddHHmmss", with any signs between. */
function written(ms: number, letters: string, local = false): string {
  const d = new Date(local ? ms - new Date(ms).getTimezoneOffset() * 60_000 : ms);
  const parts: Record<string, string | number> = {
    Y: d.getUTCFullYear(),
    m: two(d.getUTCMonth() + 1),
    d: two(d.getUTCDate()),
    H: two(d.getUTCHours()),
    M: two(d.getUTCMinutes()),
    S: two(d.getUTCSeconds()),
  };
  const short: Record<string, string> = { yyyy: "Y", MM: "m", dd: "d", HH: "H", mm: "M", ss: "S" };
  return letters.replace(/yyyy|MM|dd|HH|mm|ss|[YmdHMS]/g, (part) => String(parts[short[part] ?? part]));
}

/** Variables that are moments: the programme's start and end, and the present. */
const MOMENTS = new Map([
  ["utc", 0],
  ["start", 0],
  ["utcend", 1],
  ["end", 1],
  ["lutc", 2],
  ["now", 2],
  ["timestamp", 2],
]);

/** A catch-up template with its variables, `{name}` or `${name}`, filled in. Empty when it has one that nobody knows. */
export function fill(template: string, s: number, e: number, now: number): string {
  const seconds = (ms: number) => Math.floor(ms / 1000);
  const duration = Math.max(60, seconds(e) - seconds(s));
  let isKnown = true;
  const value = (variable: string): string => {
    const [, edge, letters, zone] = /^\(([be])\)(.+?)(\|UTC)?$/.exec(variable) ?? [];
    if (edge) return written(edge === "b" ? s : e, letters!, !zone);
    const [, name = "", more] = /^(\w+)(?::(.+))?$/.exec(variable) ?? [];
    const moment = [s, e, now][MOMENTS.get(name) ?? -1];
    if (moment !== undefined) return more ? written(moment, more) : String(seconds(moment));
    if (/^[YmdHMS]$/.test(name) && !more) return written(s, name);
    // Without a unit it is seconds.
    const by = !more ? 1 : /^\d+$/.test(more) && (Number(more) || 1);
    if (name === "duration" && by) return String(Math.ceil(duration / by));
    if (name === "offset" && by) return String(Math.floor((seconds(now) - seconds(s)) / by));
    isKnown = false;
    return "";
  };
  const filled = template.replace(/\$?\{([^{}]*)\}/g, (_, variable: string) => value(variable));
  return isKnown ? filled : "";
}

const QUERY = "utc={utc}&lutc={lutc}";
const join = (url: string, query: string) => url + (url.includes("?") ? "&" : "?") + query;

/** Flussonic names an archive after the live file: its start and its length in seconds stand in the last segment. */
function flussonic(url: string, s: number, e: number): string {
  const [, folder, file, query] = /^([a-z]+:\/\/[^/?#]+\/(?:[^?#]*\/)?)([^/?#]*)(.*)$/is.exec(url) ?? [];
  if (!folder) return "";
  const start = Math.floor(s / 1000);
  const list = /^(.*)\.m3u8$/i.exec(file!);
  if (!list) return `${folder}timeshift_abs-${start}.ts${query}`;
  const name = list[1] === "mono" || list[1] === "video" ? list[1] : "index";
  return `${folder}${name}-${start}-${Math.max(60, Math.floor((e - s) / 1000))}.m3u8${query}`;
}

/** Programmes run late: the archive is asked for five minutes more. */
const minutes = (s: number, e: number) => Math.ceil((e - s) / 60_000) + 5;

function xtreamPath(url: string, s: number, e: number): string {
  const m = /^(https?:\/\/[^/?#]+)\/(?:live\/)?([^/?#]+)\/([^/?#]+)\/(\d+)(?:\.\w+)?(?:\?.*)?$/is.exec(url);
  return m ? `${m[1]}/timeshift/${m[2]}/${m[3]}/${minutes(s, e)}/${startText(s, "UTC")}/${m[4]}.ts` : "";
}

/**
 * The replay address of the programme from `s` to `e` on the playlist channel that plays live at `url`. Empty when
 * there is none, as for a programme that has not begun.
 */
export function catchupUrl(
  url: string | undefined,
  cu: CatchupInfo | null | undefined,
  s: number,
  e: number,
  now: number = Date.now(),
): string {
  if (!cu || !url || !(s > 0) || !(e > s) || s > now) return "";
  const byQuery = () => join(url, fill(QUERY, s, e, now));
  const filled = cu.src && fill(cu.src, s, e, now);
  switch (cu.t) {
    case "default":
      if (/^https?:\/\//i.test(cu.src)) return filled;
      return cu.src ? filled && url + filled : byQuery();
    case "append":
      return cu.src ? filled && url + filled : byQuery();
    case "shift":
      return byQuery();
    case "fs":
      return flussonic(url, s, e);
    case "xc":
      return xtreamPath(url, s, e);
    default:
      return "";
  }
}

const format = (ms: number, zone?: string): string => zoneTime(ms, zone).replace(/T(\d\d):/, ":$1-");

/** A start as Xtream archives want it, "2024-01-31:20-30", in the provider's zone; the device's when unknown. */
export function startText(ms: number, zone?: string): string {
  try {
    return format(ms, zone || undefined);
  } catch {
    return format(ms);
  }
}

/** The archive address of an Xtream channel without its extension: both ".ts" and ".m3u8" exist. Empty without a password. */
export function timeshiftBase(source: Source, x: number | string, s: number, e: number): string {
  const { p, tz } = source;
  return p ? `${streamsAt(source, "timeshift")}/${minutes(s, e)}/${startText(s, tz)}/${x}` : "";
}
