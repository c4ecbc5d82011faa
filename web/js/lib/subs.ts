import type { Cue } from "../types/playback";

/** Subtitle codecs that are text: the host's engine can hand them out. Others are pictures. */
export const TEXT_SUB: ReadonlySet<string> = new Set([
  "subrip",
  "srt",
  "ass",
  "ssa",
  "mov_text",
  "webvtt",
  "text",
  "microdvd",
  "subviewer",
]);

/** Seconds of the first time stamp in a text. */
function stamp(text = ""): number | undefined {
  const [, h, m, s, ms = ""] = /(?:(\d+):)?(\d{1,2}):(\d{2})[.,](\d{1,3})/.exec(text) ?? [];
  return s === undefined
    ? undefined
    : Number(h ?? 0) * 3600 + Number(m) * 60 + Number(s) + Number(ms.padEnd(3, "0")) / 1000;
}

/** A sign written by its name or number: "&amp;", "&#39;". The two marks of direction say how to set Arabic and Hebrew. */
const SIGNS = new Map(
  Object.entries({
    amp: "&",
    lt: "<",
    gt: ">",
    quot: '"',
    apos: "'",
    nbsp: "\u00A0",
    lrm: "\u200E",
    rlm: "\u200F",
  }),
);

const signs = (text: string): string =>
  text.replace(/&(?:#(\d{1,6})|#x([\da-f]{1,5})|([a-z]+));/gi, (all, dec, hex, name) => {
    if (name) return SIGNS.get(name.toLowerCase()) ?? all;
    return String.fromCodePoint(dec ? Number(dec) : Number.parseInt(hex, 16));
  });

/** A drawing of ASS: a place to begin at, then lines and curves. Converters hand it on as text. */
const DRAWING = /\bm(?:\s+-?[\d.]+){2}(?:\s+[mnlbspc](?:\s+-?[\d.]+)*)+/gi;
/** Markup, but for italic, bold and underlined parts. "x < 5 et y > 3" has none. */
const TAG = /<(?!\/?[ibu]>)(?:\/?[a-z][^<>]*|[\d:.]+)>/gi;

/** The cues of an SRT, WebVTT or ASS/SSA text. What can't be read is left out. */
export function parseSubs(input: unknown): Cue[] {
  const text = String(input ?? "").replace(/^\uFEFF/, "");
  if (/^(?:\[Script Info\]|Dialogue:)/im.test(text)) return parseAss(text);
  const lines = text.split(/\r?\n/);
  const times = lines.flatMap((line, at) => (line.includes("-->") ? [at] : []));
  const isNumber = (at = -1) => /^\s*\d+\s*$/.test(lines[at] ?? "");
  const numbered = isNumber(times[0]! - 1);
  return times.flatMap((at, i) => {
    const [from, to] = lines[at]!.split("-->");
    // The next cue may follow without an empty line.
    const next = times[i + 1] ?? lines.length;
    const said = lines.slice(
      at + 1,
      numbered && i + 1 < times.length && isNumber(next - 1) ? next - 1 : next,
    );
    const empty = said.indexOf("");
    return cue(
      from,
      to,
      said
        .slice(0, empty < 0 ? undefined : empty)
        .join("\n")
        .replace(/\{\\[^}]*\}/g, ""),
    );
  });
}

/** One cue, unless it has no times or says nothing. */
function cue(from: string | undefined, to: string | undefined, text: string): Cue[] {
  const s = stamp(from);
  const e = stamp(to);
  const t = signs(text.replace(TAG, "").replace(DRAWING, "")).trim();
  const says = t.replace(/<\/?[ibu]>/gi, "").trim();
  return s === undefined || e === undefined || !says ? [] : [{ s, e, t }];
}

const ASS_FIELDS = "layer,start,end,style,name,marginl,marginr,marginv,effect,text";

function parseAss(text: string): Cue[] {
  const lines = text.split(/\r?\n/);
  const after = (line: string) => line.slice(line.indexOf(":") + 1);
  const format = lines.find((line) => /^Format:.*Start/i.test(line));
  const fields = (format ? after(format) : ASS_FIELDS).split(",").map((f) => f.trim().toLowerCase());
  const at = (name: string) => fields.indexOf(name);
  return lines
    .filter((line) => /^Dialogue:/i.test(line))
    .flatMap((line) => {
      const parts = after(line).split(",");
      const said = parts
        .slice(at("text"))
        .join(",")
        .replace(/\{[^}]*\}/g, "")
        .replace(/\\N/gi, "\n")
        .replace(/\\h/g, " ");
      return cue(parts[at("start")], parts[at("end")], said);
    })
    .sort((a, b) => a.s - b.s);
}
