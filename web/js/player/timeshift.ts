import type HlsPlayer from "hls.js";
import type { HlsConfig, LevelDetails, PlaylistLoaderContext } from "hls.js";
import type MpegtsPlayer from "mpegts.js";
import { request } from "../net";
import { toDisk } from "../page/disk";
import { sleep } from "../util";
import type { Player } from "./engine";
import { inside, loaderWith, stopWorker, type TsPiece, type TsSink } from "./streams";

/*
 * A paused channel is received on, so that it can go on from there. A browser takes in a few minutes at most; what
 * comes after that waits on the disk.
 */

/** What is kept of a paused channel. */
export interface Kept {
  /** True when a broken stream can wait: there is more to see first. */
  outlives(): boolean;
  /** Keeps no more. False when only a new start leads to the newest picture. */
  drop(): boolean;
}

/** Seconds that are kept at most. */
const LONGEST = 3600;

/** Pauses a channel and keeps what it shows meanwhile. The few that the host converts whole are only paused. */
export function pauseLive(p: Player): void {
  p.v.pause();
  if (!p.live || p.kept) return;
  const { hls, mp } = p;
  p.kept = hls ? keepHls(p, hls) : mp ? keepTs(p, mp) : null;
}

/** Nothing is left to play. At its very end an element calls itself paused. */
const atEnd = (p: Player) => p.v.ended || (!p.v.paused && p.latency() < 1);

/** Seconds handed to the browser ahead of the picture. The rest stays in the drawers. */
const AHEAD = 30;
/** Bytes of a drawer. */
const DRAWER = 4_000_000;

type Put = "appendInitSegment" | "appendMediaSegment";

/** Pieces of the stream in the order of their arrival. Their data is in the blob as soon as the drawer is full. */
interface Drawer {
  rows: { put: Put; piece: TsPiece; size: number }[];
  size: number;
  blob?: Blob;
}

function keepTs(p: Player, mp: MpegtsPlayer.Player): Kept | null {
  const { _mse_controller: sink, _config: config } = inside(mp) ?? {};
  if (!sink || !config) return null;
  const own: TsSink = {
    appendInitSegment: sink.appendInitSegment.bind(sink),
    appendMediaSegment: sink.appendMediaSegment.bind(sink),
    endOfStream: sink.endOfStream.bind(sink),
  };
  const drawers: Drawer[] = [];
  const listening = new AbortController();
  let over = false;
  let busy = false;

  const receive = (put: Put) => (piece: TsPiece) => {
    if (over) return;
    if (!drawers.length && p.latency() < AHEAD) {
      own[put](piece);
      return;
    }
    let drawer = drawers.at(-1);
    if (!drawer || drawer.blob) {
      drawer = { rows: [], size: 0 };
      drawers.push(drawer);
    }
    const size = piece.data?.byteLength ?? 0;
    drawer.rows.push({ put, piece, size });
    drawer.size += size;
    if (drawer.size > DRAWER) {
      const full = drawer;
      full.blob = new Blob(full.rows.map((row) => row.piece.data ?? ""));
      for (const row of full.rows) row.piece.data = null;
      void toDisk(full.blob).then((blob) => (full.blob = blob));
    }
    over = (piece.info?.endDts ?? 0) / 1000 - p.v.currentTime > LONGEST;
    if (over) stopWorker(mp);
  };

  /** Gives the browser the next drawer, when it has little left. */
  const feed = async () => {
    const [drawer] = drawers;
    if (busy || !drawer || p.latency() > AHEAD / 2) return;
    busy = true;
    const data = await drawer.blob?.arrayBuffer().catch(() => new ArrayBuffer(0));
    busy = false;
    if (listening.signal.aborted) return;
    drawers.shift();
    let at = 0;
    for (const { put, piece, size } of drawer.rows) {
      if (data) piece.data = data.slice(at, (at += size));
      own[put](piece);
    }
    if (over && !drawers.length) end();
  };
  /** Lets the picture run out, after which the channel starts anew. */
  const end = () => {
    Object.assign(sink, own);
    own.endOfStream();
  };

  // Whoever wants to be near the newest picture doesn't pause.
  config.liveBufferLatencyChasing = false;
  sink.appendInitSegment = receive("appendInitSegment");
  sink.appendMediaSegment = receive("appendMediaSegment");
  sink.endOfStream = () => {};
  p.v.addEventListener("timeupdate", feed, { signal: listening.signal });
  return {
    outlives() {
      if (!drawers.length && atEnd(p)) return false;
      over = true;
      if (!drawers.length) end();
      return true;
    },
    drop() {
      listening.abort();
      Object.assign(sink, own);
      return !drawers.length && !over;
    },
  };
}

/** A segment of a playlist. */
interface Part {
  /** Its lines, the address last. */
  lines: string[];
  url: string;
  seconds: number;
  data?: Promise<Blob | undefined>;
}

interface List {
  head: string[];
  /** Number of the first part, and breaks before it. */
  first: number;
  breaks: number;
  parts: Part[];
  /** The provider's number of the next part to fetch. */
  next: number;
  /** The last one couldn't be had. */
  torn?: boolean;
  end: boolean;
}

const NUMBERS = /^#EXT-X-(MEDIA|DISCONTINUITY)-SEQUENCE:\s*(\d+)/;
const HEAD = /^#EXT(?:M3U|-X-(?:VERSION|TARGETDURATION|INDEPENDENT-SEGMENTS|START|ALLOW-CACHE|DEFINE))/;
/** Lists of low latency announce parts that don't exist yet. */
const UNUSED = /^#EXT-X-(?:PART|PRELOAD-HINT|RENDITION-REPORT|SERVER-CONTROL|SKIP)/;
const BREAK = "#EXT-X-DISCONTINUITY";

/**
 * Reads a playlist of segments; null when it is none, or when they are stretches of one file. Its addresses become
 * absolute: the next reading may come from another server.
 */
function readList(text: string, base: string): List | null {
  if (!/^\s*#EXTM3U/.test(text) || text.includes("#EXT-X-BYTERANGE")) return null;
  const list: List = { head: [], first: 0, breaks: 0, parts: [], next: 0, end: false };
  let lines: string[] = [];
  let seconds = 0;
  for (const row of text.split("\n")) {
    const line = row.trim();
    const [, which, number] = NUMBERS.exec(line) ?? [];
    if (which) list[which === "MEDIA" ? "first" : "breaks"] = Number(number);
    else if (line === "#EXT-X-ENDLIST") list.end = true;
    else if (HEAD.test(line)) list.head.push(line);
    else if (line.startsWith("#")) {
      if (line.startsWith("#EXTINF:")) seconds = Number.parseFloat(line.slice(8)) || 0;
      if (!UNUSED.test(line))
        lines.push(line.replace(/URI="([^"]+)"/, (_, url) => `URI="${new URL(url, base).href}"`));
    } else if (line) {
      const url = new URL(line, base).href;
      list.parts.push({ lines: [...lines, url], url, seconds });
      lines = [];
    }
  }
  list.next = list.first + list.parts.length;
  return list;
}

const KEY = "#EXT-X-KEY:";
const MAP = "#EXT-X-MAP:";

/** Key and header are named once, for all parts that follow: `heir` gets those of the parts before it. */
function inherit(heir: Part, before: readonly Part[]): void {
  let keys: string[] = [];
  /** The last header, after the key that it is read with. */
  let header: string[] = [];
  for (const { lines } of before) {
    const first = lines.find((line) => line.startsWith(KEY));
    for (const line of lines) {
      if (line.startsWith(KEY)) keys = line === first ? [line] : [...keys, line];
      if (line.startsWith(MAP)) header = [...keys, line];
    }
  }
  const has = (tag: string) => heir.lines.some((line) => line.startsWith(tag));
  heir.lines.unshift(...(has(MAP) ? [] : header), ...(has(KEY) ? [] : keys));
}

const writeList = ({ head, first, breaks, parts, end }: List): string =>
  [
    ...head,
    `#EXT-X-MEDIA-SEQUENCE:${first}`,
    `#EXT-X-DISCONTINUITY-SEQUENCE:${breaks}`,
    ...parts.flatMap((part) => part.lines),
    ...(end ? ["#EXT-X-ENDLIST"] : []),
  ].join("\n");

/**
 * The HLS player sees a playlist that forgets nothing: each new segment is fetched at once, and listed when it is
 * here. It asks for them in its own time.
 */
function keepHls(p: Player, hls: HlsPlayer): Kept | null {
  const { config } = hls;
  const { loader, pLoader, fLoader, liveMaxLatencyDurationCount } = config;
  /** By what the HLS player calls them: the picture's, and the sound's where that is apart. */
  const lists = new Map<string, List>();
  const stop = new AbortController();
  /** One download at a time: the account may allow no more. */
  let last: Promise<unknown> = Promise.resolve();

  async function download({ url }: Part): Promise<Blob | undefined> {
    for (let n = 0; n < 3 && !stop.signal.aborted; n++) {
      if (n) await sleep(1000);
      const answer = await request(url, { signal: stop.signal }).catch(() => null);
      const data = answer?.ok && (await answer.blob().catch(() => null));
      if (data) return toDisk(data);
    }
  }
  function fetchPart(part: Part): Promise<Blob | undefined> {
    part.data = last.then(() => download(part));
    last = part.data;
    return part.data;
  }

  /** Takes in what is new in a reading. */
  function grow(list: List, now: List): void {
    let waiting = list.parts.reduce((sum, { data, seconds }) => sum + (data ? seconds : 0), 0);
    for (const [i, part] of now.parts.entries()) {
      const number = now.first + i;
      if (number < list.next || waiting > LONGEST) continue;
      const missed = number > list.next;
      list.next = number + 1;
      waiting += part.seconds;
      void fetchPart(part).then((data) => {
        if (missed || list.torn) part.lines.unshift(BREAK);
        list.torn = !data;
        if (data) list.parts.push(part);
      });
    }
    if (now.end) void last.then(() => (list.end = true));
  }

  /** Finds a segment that the HLS player wants, and forgets those that it is done with. */
  function take(url: string): Part | undefined {
    for (const list of lists.values()) {
      const at = list.parts.findIndex((part) => part.url === url);
      if (at < 0) continue;
      const part = list.parts[at];
      const old = list.parts.splice(0, Math.max(0, at - 10));
      list.first += old.length;
      list.breaks += old.filter(({ lines }) => lines.includes(BREAK)).length;
      inherit(list.parts[0]!, old);
      return part;
    }
  }

  /** Goes on from the reading that the HLS player has. What it didn't load yet would be gone from the provider's list. */
  function begin(type: string, details?: LevelDetails): void {
    const list = details?.live && readList(details.m3u8, details.url);
    if (!list) return;
    lists.set(type, list);
    const there = p.v.currentTime + p.latency();
    list.parts.forEach((part, i) => {
      if ((details.fragments[i]?.end ?? 0) > there + 0.1) void fetchPart(part);
    });
  }
  const level = hls.loadLevel;
  // Another quality would have a playlist without a past.
  if (hls.levels.length > 1) hls.loadLevel = level;
  begin("level", hls.levels[level]?.details);
  begin("audioTrack", hls.audioTracks[hls.audioTrack]?.details);
  if (!lists.size) return null;

  config.liveMaxLatencyDurationCount = Number.POSITIVE_INFINITY;
  config.pLoader = loaderWith(loader, (base, context, how, to) => {
    const list = lists.get((context as PlaylistLoaderContext).type);
    base.load(context, how, {
      ...to,
      onSuccess(response, ...rest) {
        const now = list && readList(String(response.data), response.url);
        if (now) grow(list, now);
        to.onSuccess(list ? { ...response, data: writeList(list) } : response, ...rest);
      },
    });
  }) as HlsConfig["pLoader"];
  config.fLoader = loaderWith(loader, (base, context, how, to) => {
    const part = take(context.url);
    if (!part?.data) {
      base.load(context, how, to);
      return;
    }
    void part.data
      .then((blob) => blob?.arrayBuffer())
      .catch(() => undefined)
      .then((data) => {
        // The HLS player has gone elsewhere meanwhile, and ended its loader.
        if (p.hls !== hls || !base.stats) return;
        if (!data) return base.load(context, how, to);
        const { stats } = base;
        const now = performance.now();
        stats.loaded = stats.total = data.byteLength;
        stats.loading = { start: now, first: now, end: now };
        to.onSuccess({ url: context.url, data, code: 200 }, stats, context, null);
      });
  }) as HlsConfig["fLoader"];

  return {
    outlives() {
      if (atEnd(p)) return false;
      setTimeout(() => p.hls === hls && hls.startLoad(), 3000);
      return true;
    },
    drop() {
      stop.abort();
      Object.assign(config, { pLoader, fLoader, liveMaxLatencyDurationCount });
      if (hls.levels.length > 1) p._applyQuality();
      return true;
    },
  };
}
