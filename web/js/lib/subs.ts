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

/** The cues of an SRT, WebVTT or ASS/SSA text. What can't be read is left out. */
export function parseSubs(input: unknown): Cue[] {
  const text = String(input ?? "").replace(/^\uFEFF/, "");
  if (/^(?:\[Script Info\]|Dialogue:)/im.test(text)) return parseAss(text);
  return text.split(/\r?\n\r?\n+/).flatMap((block) => {
    const lines = block.split(/\r?\n/);
    const at = lines.findIndex((line) => line.includes("-->"));
    const [from, to] = lines[at]?.split("-->") ?? [];
    const s = stamp(from);
    const e = stamp(to);
    const t = lines
      .slice(at + 1)
      .join("\n")
      .replace(/\{\\an?\d\}/g, "")
      .replace(/<(?!\/?[ibu]>)[^<>]*>/gi, "")
      .trim();
    return s === undefined || e === undefined || !t ? [] : [{ s, e, t }];
  });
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
      const s = stamp(parts[at("start")]);
      const e = stamp(parts[at("end")]);
      const t = parts
        .slice(at("text"))
        .join(",")
        .replace(/\{[^}]*\}/g, "")
        .replace(/\\N/gi, "\n")
        .replace(/\\h/g, " ")
        .trim();
      return s === undefined || e === undefined || !t ? [] : [{ s, e, t }];
    })
    .sort((a, b) => a.s - b.s);
}
