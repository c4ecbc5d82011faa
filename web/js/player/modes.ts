import type { HlsConfig, LoadPolicy } from "hls.js";
import type MpegtsPlayer from "mpegts.js";
import { langOf } from "../lib/lang";
import { type Cause, httpMsg, sentence } from "../lib/refusals";
import { listedAt } from "../lib/streams";
import { log } from "../log";
import { opt } from "../store";
import type { ProbeInfo } from "../types/playback";
import type { Player } from "./engine";
import { unfit } from "./recovery";
import { isOver } from "./restart";
import { dropSound, Hls, Mpegts, otherReader, type Reader, ready, relayed, tsWorker, way } from "./streams";
import { audioBad, DESCRIBED_RE, nativeOk, pickAudio, VF_RE } from "./tracks";
import type { EngineSession, LoadedItem, Mode } from "./types";

interface BufferProfile {
  /** Distance kept behind the newest segment, and the largest tolerated, in segments. */
  sync: number;
  lat: number;
  /** Seconds ahead: wanted, and at most. */
  buf: number;
  max: number;
  /** What the MPEG-TS player gathers before it starts, KB, and the delay it tolerates when it chases, s. */
  stash: number;
  chase: number;
}

const BALANCED: BufferProfile = { sync: 3, lat: 10, buf: 30, max: 60, stash: 384, chase: 9 };
const ROBUST: BufferProfile = { sync: 6, lat: 22, buf: 90, max: 160, stash: 2048, chase: 28 };
const PROFILES = new Map<string, BufferProfile>([
  ["stable", { sync: 5, lat: 16, buf: 60, max: 120, stash: 1024, chase: 15 }],
  ["low", { sync: 2, lat: 5, buf: 12, max: 30, stash: 128, chase: 4 }],
]);

/** The television has one more choice than the PC; both of its shortest ones are the same here. */
const stability = () => (opt("stability") === "latency" ? "low" : opt("stability"));

const profile = ({ item }: Player): BufferProfile =>
  item?.live && item.robust ? ROBUST : (PROFILES.get(stability()) ?? BALANCED);

/** Seconds kept behind the playing point. Nobody goes back in a cell, and four of them share the memory. */
const backBuffer = ({ quiet }: Player) => (quiet ? 10 : Math.max(10, opt("backBuf")));

/** Positive when the sound comes late, ms. */
const avOffset = () => Number(opt("avOffset")) || 0;

/** The sound options need the audio chain, which works on media of the page's own origin. */
export const soundWanted = (): boolean => opt("normalize") !== "off" || avOffset() !== 0;

const isHls = (url: string) => /\.m3u8(?:\?|$)/i.test(url) || /\/live\/[^./?]+$/.test(url);
const isTs = (url: string) => /\.ts(?:\?|$)/i.test(url);

/** A refused start is no failure: the browser waits for a key or a click. */
const play = (p: Player): void => void p.v.play().catch(() => {});

/** A cell of which only the picture is wanted. */
export const isUnheard = ({ quiet, v }: Player): boolean => quiet && v.muted;

/** What an address may answer, the likeliest first. Channels of playlists often have a name that says nothing. */
function readers(url: string, { live, radio }: LoadedItem): Reader[] {
  if (isHls(url)) return live ? ["hls", "ts"] : ["hls"];
  if (isTs(url)) return live ? ["ts", "hls"] : ["ts"];
  if (!live) return ["native"];
  // A relay tells at once when it isn't a stream. Else the media element gives up the soonest.
  return globalThis.__vynRelay && !radio ? ["ts", "native", "hls"] : ["native", "ts", "hls"];
}

/** Who reads the addresses that weren't what they looked like. Every player of the page learns from it. */
const learnt = new Map<string, Reader>();

/**
 * A channel's address answered something that the present player doesn't read: another takes its place, now and at
 * the next starts. `reader` is who does, when that is known. False when all had their turn.
 */
export function otherwise(p: Player, reader?: Reader): boolean {
  const item = p.item!;
  const url = p.curUrl();
  const left = (r: Reader) => !p._unread.has(`${r} ${url}`);
  p._unread.add(`${p.mode} ${url}`);
  const next = reader ?? readers(p._url, item).find(left);
  if (!item.live || !next || !left(next)) {
    learnt.delete(url);
    return false;
  }
  log(`Flux non lisible en ${p.mode} → ${next}`);
  learnt.set(url, next);
  p._reload();
  return true;
}

/** Safari doesn't, and says so. Older versions of Chromium say the same, and do. */
export const readsMatroska = ({ v }: Player): boolean =>
  v.webkitAudioDecodedByteCount !== undefined || !!v.canPlayType("video/x-matroska");

/** The host's engine can help: what it makes of titles is Matroska. */
export const converts = (p: Player): boolean => !!globalThis.tx && readsMatroska(p);

async function choose(p: Player, item: LoadedItem, url: string): Promise<Mode> {
  const host = converts(p);
  const { live } = item;
  const convert = item.forceTx || (item.afx && !isUnheard(p)) || (!p.quiet && opt("liveAudio") === "always");
  if (globalThis.tx && live && convert && !item.hevc) return "txts";
  if (host && item.forceTx) return "tx";
  if (host && !live && !isHls(url) && opt("vodEngine") === "always") return "tx";
  const address = p.curUrl();
  const reader = learnt.get(address) ?? readers(url, item)[0]!;
  if (reader !== "native") {
    if (await ready(reader)) return reader;
    // It had its turn: else it would be next for ever.
    p._unread.add(`${reader} ${address}`);
  }
  if (host && !live && isTs(url)) return "tx";
  return host && !p.quiet && /^https?:/i.test(url) && (p._wa || soundWanted()) ? "tx" : "native";
}

/** The playlist of a recording, where its host makes one: a plain stream has no length, and no places to jump to. */
async function listed(url: string): Promise<string | undefined> {
  const list = url.startsWith(`${location.origin}/`) && listedAt(url);
  if (!list || !(await ready("hls"))) return;
  const answer = await fetch(list).catch(() => undefined);
  return answer?.ok ? list : undefined;
}

/** Starts the address in use at `pos`, in the mode that suits it. */
export async function start(p: Player, pos: number): Promise<void> {
  const { item, gen } = p;
  if (!item) return;
  const stale = () => gen !== p.gen;
  p._at = item.live ? null : pos;
  // What fails from here on is no echo of the last failure.
  p.recAt = 0;
  p.lastCode = 0;
  if (!p.fails) p.setState("loading");
  // What was said of an account in use stands until a picture comes.
  else if (p.recovery !== "elsewhere") p.setState("reconnecting", `Reconnexion… (tentative ${p.fails})`);

  let url = p.curUrl();
  if (url.startsWith("stalker:")) {
    try {
      if (!globalThis.__stkResolve) throw new Error("portail indisponible");
      url = await globalThis.__stkResolve(url);
    } catch (e) {
      if (stale()) return;
      p.lastErr = message(e);
      log(`Portail : ${p.lastErr}`);
      p.recover("start");
      return;
    }
  }
  let mode = stale() ? null : await choose(p, item, url);
  const list = mode === "ts" && !item.live ? await listed(url) : undefined;
  if (list) [mode, url] = ["hls", list];
  await isOver();
  if (!mode || stale()) return;
  p._began = performance.now();
  p._url = url;
  p.mode = mode;
  p.emit("mode");
  p.v.defaultPlaybackRate = p.v.playbackRate = item.live ? 1 : opt("speed");
  try {
    await { hls, ts, native, tx, txts }[mode](p, url, pos);
  } catch (e) {
    if (stale()) return;
    log(`Échec démarrage (${mode}) : ${message(e)}`);
    p.recover("start");
  }
  if (stale()) return;
  p._watch();
  if (p.quiet) return;
  p._audioGuard();
  p._volFx();
}

const message = (e: unknown) => (e instanceof Error ? e.message : String(e));

function hlsConfig(p: Player, pos: number): Partial<HlsConfig> {
  const { sync, lat, buf, max } = profile(p);
  const retry = { maxNumRetry: 6, retryDelayMs: 800, maxRetryDelayMs: 6000, backoff: "exponential" as const };
  const policy = (maxTimeToFirstByteMs: number, maxLoadTimeMs: number): LoadPolicy => ({
    default: { maxTimeToFirstByteMs, maxLoadTimeMs, timeoutRetry: retry, errorRetry: retry },
  });
  return {
    enableWorker: true,
    lowLatencyMode: false,
    enableCEA708Captions: true,
    backBufferLength: backBuffer(p),
    maxBufferLength: buf,
    maxMaxBufferLength: max,
    maxBufferSize: 80_000_000,
    liveSyncDurationCount: sync,
    liveMaxLatencyDurationCount: lat,
    liveDurationInfinity: true,
    maxLiveSyncPlaybackRate: 1.05,
    nudgeMaxRetry: 12,
    // Providers put tokens in the names of segments, which so change with each reading of the list.
    ignorePlaylistParsingErrors: true,
    manifestLoadPolicy: policy(15_000, 30_000),
    playlistLoadPolicy: policy(10_000, 20_000),
    fragLoadPolicy: policy(15_000, 60_000),
    startPosition: pos > 1 ? pos : -1,
    ...(globalThis.__vynRelay && { loader: relayed(Hls!.DefaultConfig.loader) }),
  };
}

/** A channel's list that could be read before: its token has run out. A new start gets a new one. */
const EXPIRED = new Set([401, 403, 404, 410]);

function hls(p: Player, url: string, pos: number): void {
  const item = p.item!;
  const player = new Hls!(hlsConfig(p, pos));
  const on = Hls!.Events;
  p.hls = player;
  let chosen = false;
  let converting = false;

  player.on(on.MANIFEST_PARSED, () => {
    p.levels = player.levels;
    p._applyQuality();
    p.emit("levels");
    if (p.levels.some((l) => /hvc1|hev1|hevc/i.test(l.videoCodec ?? ""))) item.hevc = true;
  });
  player.on(on.LEVEL_SWITCHED, () => p.emit("levels"));
  player.on(on.AUDIO_TRACKS_UPDATED, () => {
    if (!chosen && player.audioTracks.length > 1) {
      chosen = true;
      const i = pickHlsAudio(player.audioTracks, item.aLang || opt("audioLang"));
      if (i >= 0 && i !== player.audioTrack) player.audioTrack = i;
    }
    p.emit("tracks");
  });
  player.on(on.SUBTITLE_TRACKS_UPDATED, () => p.emit("tracks"));
  player.on(on.AUDIO_TRACK_SWITCHED, () => p.emit("tracks"));

  type Tracks = Partial<Record<"audio" | "audiovideo", { codec?: string; levelCodec?: string }>>;
  const codecs = (_: unknown, data: Tracks & { tracks?: Tracks }) => {
    const { audio, audiovideo } = data.tracks ?? data;
    const codec = audio?.codec || audio?.levelCodec || audiovideo?.codec;
    if (converting || !audioBad(codec)) return;
    converting = true;
    p._audioFallback(`hls ${codec}`);
  };
  player.on(on.FRAG_PARSING_INIT_SEGMENT, codecs);
  player.on(on.BUFFER_CODECS, codecs);

  player.on(on.ERROR, (_, { fatal, type, details, response, mimeType = "" }) => {
    const status = response?.code || 0;
    const expired =
      item.live && details === "levelLoadError" && EXPIRED.has(status) && player.levels.length < 2;
    if (!fatal && !expired) return;
    const other = otherReader(status, response?.text);
    if (other && otherwise(p, other)) return;
    if (details === "manifestParsingError" && !globalThis.__vynRelay && otherwise(p)) return;
    p.lastCode = other ? 0 : status;
    p.lastErr = httpMsg(p.lastCode) || (/timeout/i.test(details) ? "le serveur ne répond pas" : "");
    log(`HLS fatal : ${type} / ${details}${httpNote(p)}`);
    const picture = details === "manifestIncompatibleCodecsError" || mimeType.startsWith("video/");
    if (picture && /codec/i.test(details) && convertPicture(p)) return;
    p.recover(type === Hls!.ErrorTypes.MEDIA_ERROR ? "media" : "network");
  });
  if (!item.live) {
    startAt(p, pos);
    let first: number | undefined;
    player.on(on.LEVEL_LOADED, (_, { details }) => {
      if (!details.live) return;
      first ??= details.startSN;
      const isBeyond = pos > details.edge;
      // The list of a programme that is still on grows, and keeps its beginning.
      if (isBeyond || details.startSN > first) item.endless = true;
      if (!isBeyond) return;
      p._at = 0;
      p._reload();
    });
  }
  player.attachMedia(p.v);
  player.loadSource(url);
  // At once, not when the playlist is there: the watchdog takes a paused element for the user's wish.
  play(p);
}

const httpNote = (p: Player) => (p.lastCode ? ` (HTTP ${p.lastCode})` : "");

/** Whether browsers decode a picture. HEVC they do only where the graphics card does. */
const shows = (codec: string): boolean =>
  ["h264", "vp8", "vp9", "av1"].includes(codec) ||
  (codec === "hevc" && MediaSource.isTypeSupported('video/mp4; codecs="hvc1.1.6.L120.B0"'));

/**
 * The browser refuses the picture of a channel: the host's engine converts it. False when it can't. Several at once would
 * be too much for most machines.
 */
function convertPicture(p: Player): boolean {
  const item = p.item!;
  if (item.live && p.quiet) {
    unfit(p);
    return true;
  }
  if (!item.live || !converts(p) || item.forceTx) return false;
  item.forceTx = item.hevc = true;
  sayConverted(p);
  p._reload();
  return true;
}

export function sayConverted(p: Player): void {
  log("Codec vidéo non lisible → conversion H.264");
  p.emit("warn", "Codec vidéo non compatible : conversion automatique en H.264…");
}

export function pickHlsAudio(
  tracks: readonly { lang?: string; name?: string; characteristics?: string }[],
  lang: string,
): number {
  const wanted = langOf(lang);
  const fits = tracks.flatMap((t, i) =>
    langOf(t.lang) === wanted || (wanted === "fr" && VF_RE.test(t.name ?? "")) ? [i] : [],
  );
  const isDescribed = (i: number) =>
    DESCRIBED_RE.test(tracks[i]?.name ?? "") || !!tracks[i]?.characteristics?.includes("describes-video");
  return fits.find((i) => isDescribed(i) === !!opt("audioDesc")) ?? fits[0] ?? -1;
}

/** `local`: the stream comes from the host's engine, with sound that plays. */
function ts(p: Player, url: string, _pos = 0, local = false): void {
  const item = p.item!;
  /** It is a stream indeed. */
  let read = local;
  const { live, radio } = item;
  const { stash, chase } = profile(p);
  const low = stability() === "low";
  const keep = backBuffer(p);
  const source: MpegtsPlayer.MediaDataSource = {
    type: "mpegts",
    isLive: live,
    cors: true,
    url: local ? url : way(url, "ts"),
  };
  if (radio) source.hasVideo = false;
  const player = Mpegts!.createPlayer(source, {
    enableWorker: true,
    ...{ workerPath: tsWorker },
    enableStashBuffer: !!radio || !low,
    stashInitialSize: (radio ? 32 : stash) * 1024,
    liveBufferLatencyChasing: live && low,
    liveBufferLatencyMaxLatency: chase,
    liveBufferLatencyMinRemain: 3,
    autoCleanupSourceBuffer: true,
    autoCleanupMaxBackwardDuration: keep,
    autoCleanupMinBackwardDuration: Math.max(10, keep / 2),
    fixAudioTimestampGap: true,
    lazyLoad: !live,
  });
  p.mp = player;
  const on = Mpegts!.Events;

  player.on(on.ERROR, (type: string, detail: string, info?: { code?: number; msg?: string }) => {
    const other = otherReader(info?.code, info?.msg);
    if (other && otherwise(p, other)) return;
    if (detail === "FormatUnsupported" && !globalThis.__vynRelay && otherwise(p)) return;
    const code = other ? 0 : (info?.code ?? 0);
    const refused = /mse/i.test(detail);
    p.lastCode = code > 100 ? code : 0;
    p.lastErr = httpMsg(p.lastCode) || (refused ? "format non pris en charge" : "");
    log(`MPEGTS erreur : ${type} / ${detail}${httpNote(p)}`);
    const [, kind, codec] = /'(audio|video)\/\w+; ?codecs=([^']+)'/.exec(info?.msg ?? "") ?? [];
    if (kind === "audio" && !local && audioBad(codec)) {
      p._audioFallback(`mpegts ${codec}`);
      // Nobody converts it: the picture goes on alone.
      if (p.mp === player) dropSound(player);
    } else if (kind === "video" && convertPicture(p)) return;
    else if (refused && live && globalThis.tx && !p.quiet && !item.afx && p.fails > 0)
      p._audioFallback(`flux non lisible tel quel (${detail})`);
    else p.recover(refused ? "media" : "ts");
  });
  player.on(on.MEDIA_INFO, ({ audioCodec }: MpegtsPlayer.MSEPlayerMediaInfo) => {
    read = true;
    if (!local && audioBad(audioCodec)) p._audioFallback(`mpegts ${audioCodec}`);
  });
  player.on(on.LOADING_COMPLETE, () => {
    if (!live) return;
    // A playlist may be too short to be told from a stream. A relay has told it already.
    if (!read && !globalThis.__vynRelay && otherwise(p)) return;
    log("Flux .ts terminé par le serveur");
    p.recover("eof");
  });
  player.attachMediaElement(p.v);
  player.load();
  play(p);
}

/** Browsers remember of an address that it ended too early, and ask for another one only. */
const anew = ({ _cut, gen }: Player) => (_cut === null ? "" : `#${gen}`);

/** The media element reads the address by itself. */
export function native(p: Player, url: string, pos: number): void {
  const { v, item } = p;
  v.src = way(url) + anew(p);
  if (globalThis.tx && !item?.live && /\.mkv(?:\?|$)/i.test(url))
    p.jobs.after(9000, "slow", () => v.readyState < 1 && p._nativeFail("démarrage trop long"));
  if (!item?.live) startAt(p, pos);
  play(p);
}

/** Goes to where a title starts as soon as it can. A seek in the meantime has changed the place. */
function startAt(p: Player, pos: number): void {
  const { v, gen } = p;
  const there = () => {
    const to = p._at ?? pos;
    if (gen === p.gen && to > 1) v.currentTime = to;
  };
  v.addEventListener("loadedmetadata", there, { once: true });
}

const UNKNOWN: ProbeInfo = { ok: false, dur: 0, video: null, audio: [], subs: [], hdr: false };

/** A film or episode through the host's engine, unless it turns out that the media element can play it alone. */
export async function tx(p: Player, url: string, pos: number): Promise<void> {
  const { gen, tx: before } = p;
  const item = p.item!;
  await isOver();
  // What failed is asked again: the provider may have refused.
  const last = before?.info.ok ? before : null;
  const info = last?.info ?? (await globalThis.tx?.probe?.(url).catch(() => null));
  if (gen !== p.gen) return;
  if (info?.why || info?.status) {
    p.lastCode = info.status ?? 0;
    p.lastErr = info.why ? sentence(info.why as Cause, "play") : httpMsg(info.status);
    throw new Error(p.lastErr);
  }
  const known = info?.ok ? info : UNKNOWN;
  const lang = item.aLang || opt("audioLang");
  if (
    !item.live &&
    !item.forceTx &&
    !item.ad &&
    opt("vodEngine") === "always" &&
    nativeOk(known, url) &&
    (p.quiet || !(p._wa || soundWanted()))
  ) {
    log("Lecture native (codecs compatibles)");
    p.mode = "native";
    p.emit("mode");
    native(p, url, pos);
    return;
  }
  const convert = !last && !!known.video && !shows(known.video.codec);
  if (convert && !item.hevc) sayConverted(p);
  const session: EngineSession = {
    url,
    info: known,
    t: item.live ? 0 : (p._at ?? pos),
    off: 0,
    ai: last?.ai ?? pickAudio(known.audio, lang),
    vt: before?.vt || convert ? 1 : 0,
  };
  p.tx = session;
  const codec = known.audio[session.ai]?.codec ?? "";
  log(`Moteur audio : piste ${session.ai + 1}/${known.audio.length} ${codec}`);
  txSrc(p);
}

/** By how much the engine shifts the sound of a title, ms. */
const soundShift = ({ ad = 0 }: LoadedItem): string => String(ad - Math.max(0, avOffset()));

/** The engine serves a title with another shift than what is wished by now. */
export const isShifted = ({ mode, tx, item, v }: Player): boolean =>
  mode === "tx" &&
  !!tx &&
  !!item &&
  !item.live &&
  v.hasAttribute("src") &&
  new URL(v.src).searchParams.get("ad") !== soundShift(item);

/** Has the engine serve the title from `t` on. */
export function txSrc(p: Player): void {
  const { tx: session, item } = p;
  if (!session || !item) return;
  p.jobs.stop("guard");
  // The engine starts at whole seconds.
  const t = Math.floor(session.t);
  session.t = session.off = t;
  const { url, info, ai, vt } = session;
  const track = info.audio[ai];
  const hdr = info.hdr && opt("hdr") === "convert";
  const flag = (on: unknown) => (on ? "1" : "0");
  const query = new URLSearchParams({
    u: url,
    a: String(ai),
    t: String(t),
    h: flag(info.video?.codec === "hevc"),
    vt: flag(vt || hdr),
    fast: flag(!item.live),
    ad: soundShift(item),
    c: opt("surround") === "5.1" && track && track.ch !== "stereo" ? "6" : "2",
    hdr: flag(hdr),
    di: flag(opt("deint")),
    // Firefox reads Matroska to its end before it plays other sound.
    ...("mozHasAudio" in p.v && { opus: "1" }),
  });
  // Also while an earlier jump still loads.
  const paused = p.v.paused && !p.v.ended && p.v.hasAttribute("src");
  p.v.src = `${location.origin}/tx?${query}${anew(p)}`;
  if (t) findBegin(p, session, query);
  if (!paused) play(p);
  p.emit("tracks");
  p.emit("meta");
}

/** The engine may have had to begin earlier than it was asked to. It knows as soon as there is something to see. */
function findBegin(p: Player, session: EngineSession, query: URLSearchParams): void {
  const { v } = p;
  const src = v.getAttribute("src");
  const isHere = () => p.tx === session && v.getAttribute("src") === src;
  const ask = async () => {
    const begin = isHere() && (await globalThis.tx?.begin?.(String(query)).catch(() => null));
    if (typeof begin !== "number" || !isHere()) return;
    session.off = begin;
    p.emit("time");
  };
  v.addEventListener("loadedmetadata", ask, { once: true });
}

/** A live stream of which the host's engine converts the sound only. */
async function txts(p: Player, url: string): Promise<void> {
  const { gen } = p;
  if (!(await ready("ts"))) throw new Error("lecteur MPEG-TS indisponible");
  if (gen !== p.gen) return;
  const c = opt("surround") === "5.1" ? "6" : "2";
  const query = new URLSearchParams({ u: url, a: "0", t: "0", fmt: "ts", live: "1", fast: "1", c });
  ts(p, `${location.origin}/tx?${query}`, 0, true);
}

/** The sound on its way from the media element to the loudspeakers. */
export interface AudioChain {
  context: AudioContext;
  delay: DelayNode;
  low: BiquadFilterNode;
  mid: BiquadFilterNode;
  comp: DynamicsCompressorNode;
  gain: GainNode;
  /** Nothing is changed but the time: a compressor knows two channels at most. */
  plain?: boolean;
}

/** Numbers of channels that a stream of any other is mixed to as loudspeakers want it. */
const LAYOUTS = [6, 4, 2];

export function chainFrom(source: AudioNode): AudioChain {
  const context = source.context as AudioContext;
  const { destination } = context;
  const delay = context.createDelay(1.5);
  const low = new BiquadFilterNode(context, { type: "lowshelf", frequency: 160 });
  const mid = new BiquadFilterNode(context, { type: "peaking", frequency: 3000, Q: 0.9 });
  const comp = context.createDynamicsCompressor();
  const gain = context.createGain();
  const nodes: AudioNode[] = [source, delay, low, mid, comp, gain, destination];
  nodes.reduce((from, to) => from.connect(to));
  const channels = LAYOUTS.find((n) => n <= destination.maxChannelCount);
  if (channels) destination.channelCount = channels;
  return { context, delay, low, mid, comp, gain };
}

function audioChain(v: HTMLVideoElement): AudioChain {
  const context = new AudioContext();
  try {
    return chainFrom(context.createMediaElementSource(v));
  } catch (e) {
    context.close().catch(() => {});
    throw e;
  }
}

/** Threshold dB, knee dB, ratio, output gain, low shelf dB, voice band dB. */
const SOUND = new Map<string, readonly [number, number, number, number, number, number]>([
  ["night", [-38, 22, 12, 1.6, 0, 0]],
  ["on", [-28, 12, 5, 1.25, 0, 0]],
  ["voice", [-28, 10, 3, 1.2, -7, 6]],
]);

/** Applies the sound options: volume levelled, night, voices, and early sound held back. */
export function volFx(p: Player): void {
  const early = Math.max(0, -avOffset());
  if (opt("normalize") === "off" && !p._wa && !early) return;
  // What the element reads from another server would fall silent in the chain, for as long as the page lives.
  if (!p._wa && p.mode === "native" && !p.v.src.startsWith(`${location.origin}/`)) return;
  try {
    p._wa ??= audioChain(p.v);
  } catch (e) {
    log(`Normalisation indisponible : ${message(e)}`);
    return;
  }
  const { context, delay, low, mid, comp, gain, plain = false } = p._wa;
  delay.delayTime.value = Math.min(1.2, early / 1000);
  if (context.state === "suspended") context.resume().catch(() => {});
  const sound = SOUND.get(opt("normalize"));
  if (plain !== !sound) {
    delay.disconnect();
    delay.connect(sound ? low : context.destination);
    p._wa.plain = !sound;
  }
  if (!sound) return;
  const [threshold, knee, ratio, level, bass, voice] = sound;
  comp.threshold.value = threshold;
  comp.knee.value = knee;
  comp.ratio.value = ratio;
  comp.attack.value = 0.003;
  comp.release.value = 0.25;
  gain.gain.value = level;
  low.gain.value = bass;
  mid.gain.value = voice;
}
