import { langName, langOf } from "../lib/lang";
import { opt } from "../store";
import type { ProbeInfo, ProbeTrack } from "../types/playback";

/** A title that says "French version". Word edges are spelt out: `\b` takes "ç" for one. */
export const VF_RE = /(?<![\p{L}\d_])(?:vf[fiq]?|fran[çc]ais|french|fr)(?![\p{L}\d_])/iu;
export const DESCRIBED_RE = /audio.?desc|\bad\b|malvoyant|describ/i;

/** A codec that web views don't decode: Dolby, DTS. */
export const audioBad = (codec?: string): boolean =>
  /ac-?3|ec-?3|dts|mp4a\.a[56]|truehd|mlp/i.test(codec ?? "");

/** Menu label of a track of an HLS stream or of the media element. */
export function niceTrack(code: string, name: string, index: number): string {
  const lang = langName(code);
  const own = name.trim();
  if (!lang || lang === code.toUpperCase()) return own || lang || `Piste ${index + 1}`;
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
  const name = langName(lang);
  // "VFF", "Français 5.1": the language says it already.
  const extra = title && !VF_RE.test(name) ? ` – ${title}` : "";
  return `${name || `Piste ${index + 1}`}${extra} (${codec.toUpperCase()}${ch ? ` ${ch}` : ""})`;
}

/** The track that a title starts with in the host's engine. */
export function pickAudio(tracks: readonly Partial<ProbeTrack>[], preferred: string): number {
  if (preferred === "orig") return 0;
  const wanted = langOf(preferred);
  const described = opt("audioDesc");
  const speaks = (t: Partial<ProbeTrack>) => !!wanted && langOf(t.lang) === wanted;
  const found = [
    tracks.findIndex((t) => speaks(t) && DESCRIBED_RE.test(t.title ?? "") === described),
    tracks.findIndex(speaks),
    wanted === "fr" ? tracks.findIndex((t) => VF_RE.test(t.title ?? "")) : -1,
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
