import { opt } from "../store";
import type { ProbeInfo, ProbeTrack } from "../types/playback";

/** Language, name shown, codes that streams and files use for it. */
const LANGUAGES: [string, string, ...string[]][] = [
  ["fr", "Français", "fre", "fra"],
  ["en", "Anglais", "eng"],
  ["es", "Espagnol", "spa"],
  ["de", "Allemand", "ger", "deu"],
  ["it", "Italien", "ita"],
  ["pt", "Portugais", "por"],
  ["ar", "Arabe", "ara"],
  ["nl", "Néerlandais", "dut", "nld"],
];
const LANG = new Map(LANGUAGES.map(([lang, , ...codes]) => [lang, [lang, ...codes]]));
const LANG_NAME = new Map(
  LANGUAGES.flatMap(([lang, name, ...codes]) => [lang, ...codes].map((code) => [code, name] as const)),
);
LANG_NAME.set("und", "");
LANG_NAME.set("", "");

/** The codes that name a language; none for one outside the table. */
export const codesOf = (lang: string): readonly string[] => LANG.get(lang) ?? [];

/** A title that says "French version". Word edges are spelt out: `\b` takes "ç" for one. */
export const VF_RE = /(?<![\p{L}\d_])(?:vf[fiq]?|fran[çc]ais|french|fr)(?![\p{L}\d_])/iu;
export const DESCRIBED_RE = /audio.?desc|\bad\b|malvoyant|describ/i;

/** A codec that web views don't decode: Dolby, DTS. */
export const audioBad = (codec?: string): boolean =>
  /ac-?3|ec-?3|dts|mp4a\.a[56]|truehd|mlp/i.test(codec ?? "");

/** Menu label of a track of an HLS stream or of the media element. */
export function niceTrack(code: string, name: string, index: number): string {
  const lang = LANG_NAME.get(code.toLowerCase()) ?? "";
  const own = name.trim();
  if (!lang) return own || code.toUpperCase() || `Piste ${index + 1}`;
  const says = own.toLowerCase();
  const bare =
    !own ||
    says === code.toLowerCase() ||
    says === lang.toLowerCase() ||
    /^(?:track|piste|audio)\s*\d*$/i.test(own);
  return bare ? lang : `${lang} · ${own}`;
}

/** Menu label of a track that the host's engine found. */
export function audioLabel({ lang = "", codec = "", title, ch }: Partial<ProbeTrack>, index: number): string {
  const name = LANG_NAME.get(lang) ?? lang.toUpperCase();
  const extra = title && !VF_RE.test(title) ? ` – ${title}` : "";
  return `${name || `Piste ${index + 1}`}${extra} (${codec.toUpperCase()}${ch ? ` ${ch}` : ""})`;
}

/** The track that a title starts with in the host's engine. */
export function pickAudio(tracks: readonly Partial<ProbeTrack>[], preferred: string): number {
  if (preferred === "orig") return 0;
  const codes = codesOf(preferred);
  const described = opt("audioDesc");
  const speaks = (t: Partial<ProbeTrack>) => codes.includes(t.lang ?? "");
  const found = [
    tracks.findIndex((t) => speaks(t) && DESCRIBED_RE.test(t.title ?? "") === described),
    tracks.findIndex(speaks),
    preferred === "fr" ? tracks.findIndex((t) => VF_RE.test(t.title ?? "")) : -1,
  ];
  return found.find((i) => i >= 0) ?? 0;
}

/** The media element plays this title as it is, with its own sound. */
export function nativeOk({ video, audio }: ProbeInfo, url: string): boolean {
  if (!video || !["h264", "vp9", "av1"].includes(video.codec)) return false;
  const ext = /\.(mp4|m4v|mov|webm|mkv)(?:\?|$)/i.exec(url)?.[1]?.toLowerCase();
  if (!ext || (ext === "mkv" && !(opt("nativeMkv") && video.codec === "h264"))) return false;
  return audio.length < 2 && audio.every((a) => ["aac", "mp3", "opus", "vorbis", "flac"].includes(a.codec));
}
