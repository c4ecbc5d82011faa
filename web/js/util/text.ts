import { byte, dayTime, decimal } from "../lib/locale";
import { two } from "../lib/localtime";
import type { Programme } from "../types/guide";

/** A duration in seconds as "h:mm:ss" or "m:ss". */
export function fmtT(x?: number | null): string {
  const t = Math.max(0, Math.floor(x || 0));
  const h = Math.floor(t / 3600);
  const m = Math.floor((t % 3600) / 60);
  return h ? `${h}:${two(m)}:${two(t % 60)}` : `${m}:${two(t % 60)}`;
}

/** A playback speed, as the settings write it. */
export const speedText = (rate: number): string => `${String(rate).replace(".", ",")}×`;

/** A duration in seconds as people say it: "1 h 05", "50 min". */
export function fmtDur(seconds: number): string {
  const min = Math.round(seconds / 60);
  return min < 60 ? `${min} min` : `${Math.floor(min / 60)} h ${two(min % 60)}`;
}

/** A duration as a provider tells it: from seconds when they are known, else from "01:59:05" or "45:10". */
export function niceDur(text: string, seconds = 0): string {
  const clock = /^\d{1,2}(?::\d\d){1,2}$/.test(text) ? text.split(":").map(Number) : [];
  const total = seconds > 0 ? seconds : clock.reduce((sum, n) => sum * 60 + n, 0);
  if (total > 0) return fmtDur(total);
  return /^[0:]*(?:\s*min\w*)?$/i.test(text) ? "" : text;
}

export function fmtBytes(b: number): string {
  if (b > 1073741824) return `${decimal(b / 1073741824, 2)} G${byte()}`;
  if (b > 1048576) return `${(b / 1048576).toFixed(0)} M${byte()}`;
  return `${Math.round(b / 1024)} K${byte()}`;
}

/** "HH:MM". Read hundreds of times a screen: the locale formatter is too slow for it. */
export function timeFr(t: number): string {
  const d = new Date(t);
  return `${two(d.getHours())}:${two(d.getMinutes())}`;
}

/** When a programme is on: "20:50 – 22:15". */
export const hours = ({ s, e }: Pick<Programme, "s" | "e">): string => `${timeFr(s)} – ${timeFr(e)}`;

let order: Intl.Collator | undefined;

/** Alphabetical order; "Canal 9" comes before "Canal 10". */
export function byText(a: string, b: string): number {
  order ??= new Intl.Collator("fr", { numeric: true, sensitivity: "base" });
  return order.compare(a, b);
}

/** Day, month and time. */
export const dtFr = (t: number): string => dayTime(new Date(t));

/** What only other scripts have, and words in Latin letters: a slow device takes a while for those of every script. */
const OTHER = /[^\0-\u024f]/;
const LATIN = /[a-z\d\u00c0-\u00d6\u00d8-\u00f6\u00f8-\u024f]+/gi;

/** First letters of the first two words, "?" when there is no word. */
export function initials(n: string): string {
  // An accent or a vowel sign may be a character of its own, and ends no word.
  const words =
    (OTHER.test(n) ? n.normalize().match(/[\p{L}\p{N}][\p{L}\p{M}\p{N}]*/gu) : n.match(LATIN)) ?? [];
  const first = words.slice(0, 2).map((w) => [...w][0]);
  return first.join("").toUpperCase() || "?";
}

const INK = "#1a0f08";

/** The colour of text on "#rrggbb": dark or white, whichever stands out more. */
export const onColor = (color: string): string =>
  (lum(color) + 0.05) ** 2 > 1.05 * (lum(INK) + 0.05) ? INK : "#ffffff";

/** Relative luminance of "#rrggbb", 0 for any other text. */
export function lum(hex: string): number {
  const m = /^#?([0-9a-f]{2})([0-9a-f]{2})([0-9a-f]{2})$/i.exec(hex);
  if (!m) return 0;
  const [r, g, b] = m.slice(1).map((c) => {
    const v = Number.parseInt(c, 16) / 255;
    return v <= 0.03928 ? v / 12.92 : ((v + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * r! + 0.7152 * g! + 0.0722 * b!;
}
