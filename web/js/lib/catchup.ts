import type { CatchupInfo, Source } from "../types/catalog";
import { two } from "./localtime";

const TYPES = new Map([
  ["default", "default"],
  ["append", "append"],
  ["shift", "shift"],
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

/** How a channel offers its past: `a` are the attributes of its own line, `d` those of the playlist's header. */
export function cuInfo(a: CatchupAttrs, d: CatchupAttrs): CatchupInfo | null {
  const type = a.catchup || a["catchup-type"] || d.catchup || d["catchup-type"];
  const days = Math.max(0, Number.parseInt(daysOf(a) || daysOf(d) || "", 10) || 0);
  const src = a["catchup-source"] || d["catchup-source"] || "";
  if (!type && !days && !src) return null;
  const t = type ? TYPES.get(type.trim().toLowerCase()) : src ? "default" : "shift";
  return t ? { t, src, days: days || 7 } : null;
}

/** A catch-up template with its variables, `{name}` or `${name}`, filled in. Unknown ones stay. */
export function fill(template: string, s: number, e: number, now: number): string {
  const [start, end, clock] = [s, e, now].map((ms) => Math.floor(ms / 1000)) as [number, number, number];
  const duration = Math.max(60, end - start);
  const d = new Date(s);
  const values = new Map<string, string | number>([
    ["utc", start],
    ["start", start],
    ["timestamp", clock],
    ["lutc", clock],
    ["now", clock],
    ["utcend", end],
    ["end", end],
    ["duration", duration],
    ["Y", d.getUTCFullYear()],
    ["m", two(d.getUTCMonth() + 1)],
    ["d", two(d.getUTCDate())],
    ["H", two(d.getUTCHours())],
    ["M", two(d.getUTCMinutes())],
    ["S", two(d.getUTCSeconds())],
  ]);
  return template.replace(/\$?\{(\w+)(?::(\d+))?\}/g, (whole, name: string, unit?: string) => {
    if (unit === undefined) return String(values.get(name) ?? whole);
    const by = Number(unit) || 1;
    if (name === "duration") return String(Math.ceil(duration / by));
    if (name === "offset") return String(Math.floor((clock - start) / by));
    return whole;
  });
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
  const filled = (template: string) => fill(template, s, e, now);
  switch (cu.t) {
    case "default":
      if (/^https?:\/\//i.test(cu.src)) return filled(cu.src);
      return cu.src ? url + filled(cu.src) : join(url, filled(QUERY));
    case "append":
      return cu.src ? url + filled(cu.src) : join(url, filled(QUERY));
    case "shift":
      return join(url, filled(QUERY));
    case "fs":
      return flussonic(url, s, e);
    case "xc":
      return xtreamPath(url, s, e);
    default:
      return "";
  }
}

function format(ms: number, timeZone?: string): string {
  const parts = new Intl.DateTimeFormat("en-GB", {
    year: "numeric",
    month: "2-digit",
    day: "2-digit",
    hour: "2-digit",
    minute: "2-digit",
    hourCycle: "h23",
    timeZone,
  }).formatToParts(ms);
  const at = (type: string) => parts.find((p) => p.type === type)?.value;
  return `${at("year")}-${at("month")}-${at("day")}:${at("hour")}-${at("minute")}`;
}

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
  const { h, u, p, tz } = source;
  return p ? `${h}/timeshift/${u}/${p}/${minutes(s, e)}/${startText(s, tz)}/${x}` : "";
}
