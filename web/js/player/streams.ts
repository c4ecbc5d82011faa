import type HlsPlayer from "hls.js";
import type { HlsConfig, Loader, LoaderContext, PlaylistLoaderContext } from "hls.js";
import type MpegtsPlayer from "mpegts.js";
import { via } from "../net";
import { breathe } from "../pacing";

/*
 * The two stream players are large, so a page pays for them at its first playback. Each is undefined until then,
 * and where the web view can't run it.
 */
export let Hls: typeof HlsPlayer | undefined;
export let Mpegts: typeof MpegtsPlayer | undefined;
/** Where the script is that takes MPEG-TS streams apart. The build has the player know its option `workerPath`. */
export let tsWorker = "";

const loading = {
  async hls() {
    const [lib, worker] = await Promise.all([import("hls.js"), import("hls.js/dist/hls.worker.js?url")]);
    if (!lib.default.isSupported()) return false;
    lib.default.DefaultConfig.workerPath = worker.default;
    Hls = lib.default;
    return true;
  },
  async ts() {
    const [{ default: lib }, worker] = await Promise.all([
      import("mpegts.js"),
      import("./ts.worker?worker&url"),
    ]);
    if (!lib.isSupported()) return false;
    tsWorker = worker.default;
    lib.LoggingControl.applyConfig({ enableAll: false });
    Mpegts = lib;
    return true;
  },
};
const asked: Partial<Record<keyof typeof loading, Promise<boolean>>> = {};

/** Loads a stream player. False where it can't be had; a failed download is tried again at the next call. */
export function ready(kind: keyof typeof loading): Promise<boolean> {
  // To read such a script takes a turn of its own: who plays something has just drawn it.
  asked[kind] ??= breathe()
    .then(loading[kind])
    .catch(() => {
      delete asked[kind];
      return false;
    });
  return asked[kind];
}

/** Fetches both stream players ahead of the first playback. For a calm moment. */
export async function warm(): Promise<void> {
  await Promise.all([ready("hls"), ready("ts")]);
}

/** A piece of a track as the MPEG-TS player hands it to the browser: its beginning, or some seconds of it. */
export interface TsPiece {
  type: "audio" | "video";
  data?: ArrayBuffer | null;
  /** Milliseconds of the stream. */
  info?: { endDts: number };
}

/** Where the MPEG-TS player hands its pieces over. */
export interface TsSink {
  appendInitSegment(piece: TsPiece): void;
  appendMediaSegment(piece: TsPiece): void;
  endOfStream(): void;
  _pendingSegments?: { audio?: unknown[] };
}

/** Inner parts of the MPEG-TS player, for what it has no call for. */
export const inside = (player: MpegtsPlayer.Player) =>
  (
    player as unknown as {
      _player_engine?: {
        _config?: MpegtsPlayer.Config;
        _transmuxer?: { _worker?: Worker & { objectURL?: string } };
        _mse_controller?: TsSink;
      };
    }
  )._player_engine;

/**
 * Ends the worker that reads the stream, and gives back the memory of its script. Left to itself it first finishes
 * what it has in hand, and the next channel would be a second connection for the provider.
 */
export function stopWorker(player: MpegtsPlayer.Player): void {
  const worker = inside(player)?._transmuxer?._worker;
  worker?.terminate();
  if (worker?.objectURL) URL.revokeObjectURL(worker.objectURL);
}

/** Throws sound away that the browser refused; it would wait in memory for as long as the channel plays. */
export function dropSound(player: MpegtsPlayer.Player): void {
  const waiting = inside(player)?._mse_controller?._pendingSegments?.audio;
  if (waiting) waiting.push = () => (waiting.length = 0);
}

/** Who reads a stream: one of the two stream players, or the media element alone. */
export type Reader = "hls" | "ts" | "native";

/**
 * The way to a stream. What the host serves itself needs none. The host's relay looks at what comes: when it isn't for
 * the stream player that asks, the status is `OTHER_READER` and its text names who reads it. `list`: the one that this
 * is a part of, by which the host knows whose connection is in use.
 */
export function way(url: string, reader?: Reader, list?: string): string {
  if (url.startsWith(`${location.origin}/`)) return url;
  const to = via(url);
  if (to === url) return to;
  return [to, reader && `for=${reader}`, list && `of=${encodeURIComponent(list)}`].filter(Boolean).join("&");
}

const OTHER_READER = 406;

/** Who reads what came, when the relay says so. Providers refuse with the same status. */
export const otherReader = (status = 0, text = ""): Reader | undefined =>
  status === OTHER_READER && /^(?:hls|ts|native)$/.test(text) ? (text as Reader) : undefined;

type HlsLoader = Loader<LoaderContext>;
type Load = HlsLoader["load"];

/** A loader for the HLS player that does `load` with the help of another. */
export function loaderWith(
  Base: HlsConfig["loader"],
  load: (base: HlsLoader, ...how: Parameters<Load>) => void,
): HlsConfig["loader"] {
  return class implements HlsLoader {
    context: LoaderContext | null = null;
    private readonly base: HlsLoader;

    constructor(config: HlsConfig) {
      this.base = new Base(config);
    }
    get stats() {
      return this.base.stats;
    }
    load: Load = (context, config, to) => {
      this.context = context;
      load(this.base, context, config, to);
    };
    abort = () => this.base.abort();
    destroy = () => this.base.destroy();
    getCacheAge = () => this.base.getCacheAge?.() ?? null;
    getResponseHeader = (name: string) => this.base.getResponseHeader?.(name) ?? null;
  } as unknown as HlsConfig["loader"];
}

const isFirst = (context: LoaderContext) => (context as PlaylistLoaderContext).type === "manifest";

/**
 * Lets the HLS player load through the host's relay while it goes on thinking in the provider's own addresses:
 * those of a playlist count from where it was finally found.
 */
export function relayed(Base: HlsConfig["loader"]): HlsConfig["loader"] {
  let list = "";
  return loaderWith(Base, (base, context, config, to) => {
    const first = isFirst(context);
    if (first) list = context.url;
    base.load({ ...context, url: way(context.url, first ? "hls" : undefined, list) }, config, {
      onSuccess: (response, stats, _, net) => {
        const found = (net as XMLHttpRequest | null)?.getResponseHeader?.("x-final-url");
        to.onSuccess({ ...response, url: found || context.url }, stats, context, net);
      },
      onError: (error, _, net, stats) => to.onError(error, context, net, stats),
      onTimeout: (stats, _, net) => to.onTimeout(stats, context, net),
      onAbort: (stats, _, net) => to.onAbort?.(stats, context, net),
      onProgress: to.onProgress && ((stats, _, data, net) => to.onProgress?.(stats, context, data, net)),
    });
  });
}
