export interface Segment {
  /** Its number in the stream, which stays the same while the list moves on. */
  n: number;
  url: string;
  seconds: number;
  /** First byte and length, where it is a part of a file. */
  range?: [from: number, length: number];
  /** AES-128. Without `iv`, the segment's number is used. */
  key?: { url: string; iv?: string };
  /** What a player must have read before it. */
  map?: { url: string; range?: [from: number, length: number] };
}

export interface Playlist {
  segments: Segment[];
  /** Longest segment, in seconds. */
  target: number;
  /** Nothing more will come. */
  over: boolean;
  /** Encrypted in a way that only players with a licence read. */
  locked: boolean;
}

export interface Variant {
  url: string;
  rate: number;
  /** Its sound comes in lists of its own. */
  apart: boolean;
}

type Attributes = Record<string, string | undefined>;

const attributes = (text: string): Attributes =>
  Object.fromEntries(
    [...text.matchAll(/([A-Z0-9-]+)=(?:"([^"]*)"|([^",]*))/g)].map((m) => [m[1], m[2] ?? m[3]]),
  );

const lines = (text: string): string[] =>
  text
    .split(/\r?\n/)
    .map((l) => l.trim())
    .filter(Boolean);

/** The address of an entry. A list may only name what is on the web. */
function address(to: string, base: string): string {
  const url = new URL(to, base);
  if (!/^https?:$/.test(url.protocol)) throw new Error("liste de lecture refusée");
  return url.href;
}

export const isPlaylist = (start: Buffer): boolean => /^\uFEFF?#EXTM3U/.test(start.toString("utf8", 0, 12));

/** The versions of a stream, in the list's order. A list of segments names none. */
export function readVariants(text: string, base: string): Variant[] {
  const apart = new Set<string>();
  const found: Variant[] = [];
  let next: Attributes | undefined;
  for (const line of lines(text)) {
    const [, tag, rest = ""] = /^#(EXT-X-[A-Z-]+):(.*)$/.exec(line) ?? [];
    if (tag === "EXT-X-MEDIA") {
      const a = attributes(rest);
      if (a.TYPE === "AUDIO" && a.URI) apart.add(a["GROUP-ID"] ?? "");
    } else if (tag === "EXT-X-STREAM-INF") next = attributes(rest);
    else if (next && !line.startsWith("#")) {
      found.push({
        url: address(line, base),
        rate: Number(next.BANDWIDTH) || 0,
        apart: next.AUDIO !== undefined && apart.has(next.AUDIO),
      });
      next = undefined;
    }
  }
  return found;
}

/** "length@from"; without a place, it follows the part before. */
function range(text: string | undefined, follows = 0): [number, number] | undefined {
  const [, length, from] = /^(\d+)(?:@(\d+))?$/.exec(text ?? "") ?? [];
  return length ? [Number(from ?? follows), Number(length)] : undefined;
}

export function readPlaylist(text: string, base: string): Playlist {
  const list: Playlist = { segments: [], target: 5, over: false, locked: false };
  let n = 0;
  let seconds = 0;
  let part: string | undefined;
  let key: Segment["key"];
  let map: Segment["map"];
  let gap = false;

  const tags: Record<string, (value: string) => void> = {
    EXTINF: (v) => (seconds = Number.parseFloat(v) || 0),
    "EXT-X-TARGETDURATION": (v) => (list.target = Number(v) || list.target),
    "EXT-X-MEDIA-SEQUENCE": (v) => (n = Number(v) || 0),
    "EXT-X-BYTERANGE": (v) => (part = v),
    "EXT-X-ENDLIST": () => (list.over = true),
    "EXT-X-GAP": () => (gap = true),
    "EXT-X-KEY"(v) {
      const { METHOD, URI, IV } = attributes(v);
      key = METHOD === "AES-128" && URI ? { url: address(URI, base), iv: IV } : undefined;
      if (!key && METHOD !== "NONE") list.locked = true;
    },
    "EXT-X-MAP"(v) {
      const { URI = "", BYTERANGE } = attributes(v);
      map = { url: address(URI, base), range: range(BYTERANGE) };
    },
  };

  for (const line of lines(text)) {
    if (line.startsWith("#")) {
      const [, name = "", value = ""] = /^#([A-Z-]+):?(.*)$/.exec(line) ?? [];
      if (Object.hasOwn(tags, name)) tags[name]!(value);
      continue;
    }
    const url = address(line, base);
    const before = list.segments.at(-1);
    const follows = before?.url === url && before.range ? before.range[0] + before.range[1] : 0;
    if (!gap) list.segments.push({ n, url, seconds, range: range(part, follows), key, map });
    n++;
    part = undefined;
    gap = false;
  }
  return list;
}
