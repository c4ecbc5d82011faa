import { report } from "./begin";

/** What a page asks of "/tx". */
export interface Wish {
  /** Index of the sound track, and seconds from which to start. */
  audio: number;
  from: number;
  /** Converts the picture to H.264, from HDR or interlaced where it is so. */
  convert: boolean;
  hdr: boolean;
  interlaced: boolean;
  /** ms by which the sound comes later; negative: earlier. */
  delay: number;
  surround: boolean;
  /** Opus in place of AAC. */
  opus: boolean;
  live: boolean;
  /** MPEG-TS for the page's stream player, in place of a file for its video element. */
  ts: boolean;
}

const whole = (q: URLSearchParams, name: string, low: number, high: number) =>
  Math.min(high, Math.max(low, Math.trunc(Number(q.get(name))) || 0));

export function readWish(q: URLSearchParams): Wish {
  const on = (name: string) => q.get(name) === "1";
  const hdr = on("hdr");
  const interlaced = on("di");
  return {
    audio: whole(q, "a", 0, 99),
    from: whole(q, "t", 0, 360_000),
    convert: on("vt") || hdr || interlaced,
    hdr,
    interlaced,
    delay: whole(q, "ad", -10_000, 10_000),
    surround: q.get("c") === "6",
    opus: on("opus"),
    live: on("live") || q.get("fast") === "0",
    ts: q.get("fmt") === "ts",
  };
}

/** Containers that bring all they need, and the one kind of playlist whose addresses the intake makes its own. */
const FORMATS =
  "aac,ac3,asf,avi,eac3,flac,flv,hls,matroska,mov,mp3,mpeg,mpegts,mpegvideo,ogg,rm,wav,webvtt,wtv";

/** How ffmpeg opens what the intake serves. */
export const input = (url: string): string[] => [
  ...["-protocol_whitelist", "http,tcp,crypto", "-format_whitelist", FORMATS],
  ...["-i", url],
];

/** A broken connection in the middle of a film is taken up again where it broke. */
const AGAIN = ["-reconnect", "1", "-reconnect_on_network_error", "1", "-reconnect_delay_max", "5"];

/** Light is made linear before it is mapped to ordinary screens. Many files don't state their colours. */
const toSdr = (hlg: boolean) => [
  `zscale=tin=${hlg ? "arib-std-b67" : "smpte2084"}:pin=bt2020:min=bt2020nc:t=linear:npl=100`,
  "format=gbrpf32le",
  "zscale=p=bt709",
  "tonemap=hable:desat=0",
  "zscale=t=bt709:m=bt709:r=tv",
];

const clock = (s: number) =>
  [s / 3600, (s / 60) % 60, s % 60].map((n) => String(Math.floor(n)).padStart(2, "0")).join(":");

function output(w: Wish, length: number): string[] {
  if (w.ts) return ["-muxdelay", "0", "-muxpreload", "0", "-f", "mpegts"];
  if (w.live) return ["-live", "1", "-f", "matroska"];
  // Browsers don't jump in a film without a length.
  const rest = Math.max(60, (length || 10_800) - w.from);
  // The same bytes each time: the browser may ask for the rest of a film that has to be made again.
  return ["-bitexact", "-metadata:s:0", `DURATION=${clock(rest)}.000`, "-f", "matroska"];
}

/** Only a copied picture begins elsewhere than it was asked to. */
export const beginsElsewhere = (w: Wish): boolean => w.from > 0 && !w.convert && !w.live && !w.ts;

/** The command that turns a title into what the page can play. `length`: of the whole title, in seconds. */
export function convert(url: string, w: Wish, length: number, hlg = false): string[] {
  const video = [
    ...(w.interlaced ? ["yadif=deint=interlaced"] : []),
    // Real time matters more than the last pixel.
    "scale='min(1920,iw)':-2",
    ...(w.hdr ? toSdr(hlg) : []),
    "format=yuv420p",
  ];
  const sound = [
    ...(w.delay ? [`asetpts=PTS+(${w.delay / 1000})/TB`] : []),
    "aresample=async=1000",
    `aformat=channel_layouts=${w.surround ? "5.1|" : ""}stereo|mono`,
  ];
  return [
    // A copied picture starts at the key frame before the wanted time, and the sound must start with it.
    ...(w.from ? [...(w.convert ? [] : ["-noaccurate_seek"]), "-ss", String(w.from)] : []),
    ...(w.live ? ["-analyzeduration", "3000000", "-fflags", "+genpts+discardcorrupt"] : AGAIN),
    ...input(url),
    ...[
      "-map",
      "0:V:0?",
      "-map",
      `0:a:${w.audio}?`,
      "-sn",
      "-dn",
      "-map_metadata",
      "-1",
      "-map_chapters",
      "-1",
    ],
    ...(w.convert
      ? ["-c:v", "libx264", "-preset", "veryfast", "-crf", "21", "-g", "100", "-vf", video.join()]
      : ["-c:v", "copy"]),
    ...["-c:a", w.opus ? "libopus" : "aac", "-b:a", w.surround ? "384k" : "192k", "-af", sound.join()],
    ...["-max_muxing_queue_size", "4096", "-flush_packets", "1"],
    ...output(w, length),
    "pipe:1",
    ...(beginsElsewhere(w) ? report(w.audio) : []),
  ];
}

/** The lines of a track from `from` on. They keep the film's own times, and each is written as soon as it was read. */
export const subtitle = (url: string, track: number, from: number): string[] => [
  ...(from ? ["-ss", String(from), "-copyts", "-start_at_zero"] : []),
  ...[...AGAIN, ...input(url), "-map", `0:s:${track}`, "-flush_packets", "1", "-f", "webvtt", "pipe:1"],
];

export const thumbnail = (url: string, at: number): string[] => [
  ...["-noaccurate_seek", "-ss", String(at), "-skip_frame", "nokey", ...input(url), "-map", "0:V:0"],
  ...[
    "-frames:v",
    "1",
    "-vf",
    "scale=320:-2",
    "-c:v",
    "mjpeg",
    "-pix_fmt",
    "yuvj420p",
    "-q:v",
    "6",
    "-f",
    "mjpeg",
    "pipe:1",
  ],
];
