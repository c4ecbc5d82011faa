import type HlsPlayer from "hls.js";
import type { Level } from "hls.js";
import type Mpegts from "mpegts.js";
import { decimal } from "../lib/locale";
import { log } from "../log";
import { opt } from "../store";
import type { ItemId } from "../types/catalog";
import type { PlayItem, ProbeInfo, Reason } from "../types/playback";
import * as fallback from "./fallback";
import { Jobs } from "./jobs";
import * as modes from "./modes";
import * as recovery from "./recovery";
import * as restart from "./restart";
import type { Kept } from "./timeshift";
import { audioLabel, niceTrack } from "./tracks";
import type {
  AudioTrackEntry,
  EngineSession,
  LiveWindow,
  LoadedItem,
  Mode,
  PlayerSignals,
  PlayerState,
  PlayerStats,
  Video,
} from "./types";
import { listen, watch } from "./watch";

const clamp = (x: number, min: number, max: number) => Math.max(min, Math.min(x, max));

/** What runs beside a stream: the watch over it, and what is due later. */
type Job =
  /** Its pace, holes in its buffer, its sound, and a start that takes too long. */
  | "watch"
  | "nudge"
  | "sound"
  | "slow"
  /** The next start. */
  | "restart"
  /** Seeks that come in a row, and whether the last one led anywhere. */
  | "seek"
  | "guard";

/**
 * Plays one item in one video element and keeps it playing. Members with an underscore belong to the files of this
 * folder: how each mode starts stands in `modes`, what looks after it in `watch`, and what happens when it fails in
 * `recovery`.
 */
export class Player {
  readonly v: Video;
  /** A cell of the multiview: it leaves the sound alone, until it is the one that is heard. */
  readonly quiet: boolean;
  /** Goes to a title's other addresses when one fails, also where the user didn't ask for it. */
  readonly backups: boolean;
  item: LoadedItem | null = null;
  mode: Mode | "" = "";
  state: PlayerState = "idle";
  msg = "";
  hls: HlsPlayer | null = null;
  mp: Mpegts.Player | null = null;
  tx: EngineSession | null = null;
  levels: Level[] = [];
  /** What a paused channel shows meanwhile, where somebody asked for it to be kept. */
  kept: Kept | null = null;
  /** Attempts in the present series of failures, and where it stands. */
  fails = 0;
  recovery: recovery.Recovery = "calm";
  /** Looks in a row at which others used up the subscription; -1 when this device does. */
  taken = 0;
  /**
   * Asks who uses up the subscription of what plays: true for other devices, false for this one, nothing when nobody
   * does. Only the shells know accounts.
   */
  elsewhere?: (item: PlayItem) => Promise<boolean | undefined> | undefined;
  altIdx = 0;
  lastErr = "";
  lastCode = 0;
  /** Raised by every teardown. Whatever waited under another number is stale and does nothing. */
  gen = 0;
  recAt = 0;
  okAt = 0;
  okId: ItemId = "";
  seekAt = 0;
  h: { [K in keyof PlayerSignals]?: ((data: PlayerSignals[K]) => void)[] } = {};

  readonly jobs = new Jobs<Job>();
  /** Where a film is about to start. It stands for its time until the media element is there. */
  _at: number | null = null;
  /** The element's time before its end: there it says its length, whatever it has shown. */
  _last = 0;
  /** When the present series of failures began. */
  _since = 0;
  /** Where the provider ended the title too early. */
  _cut: number | null = null;
  /** Target of a seek that the host's engine is about to follow. */
  _pend: number | null = null;
  /** The address that the present start uses, a portal's reference resolved. */
  _url = "";
  /** Modes that couldn't read what an address of this title answers, each before the address. */
  _unread = new Set<string>();
  /** When the present stream was asked for, in the page's own time. */
  _began = 0;
  /** A moment, in the page's own time, at which the channel was live, and the element's time then. */
  _live: { at: number; time: number } | null = null;
  /** When it last came back from a standby. */
  _resumed = 0;
  /** The address that the viewer knows to be playing. */
  _saidIdx = 0;
  _quality?: string | number;
  _wa?: modes.AudioChain;
  /** When its sound was last given to the host's engine, in the page's own time. */
  _convertedAt = Number.NEGATIVE_INFINITY;
  _silentSaid = false;
  /** The sound of a cell can't be decoded here, which matters once somebody listens to it. */
  _unheard = false;
  private readonly bound = new AbortController();

  constructor(v: HTMLVideoElement, { quiet = false, backups = false } = {}) {
    this.v = v;
    this.quiet = quiet;
    this.backups = backups;
    this._bind();
  }

  on<K extends keyof PlayerSignals>(name: K, handler: (data: PlayerSignals[K]) => void): this {
    ((this.h[name] ??= []) as (typeof handler)[]).push(handler);
    return this;
  }

  emit<K extends keyof PlayerSignals>(
    name: K,
    ...[data]: PlayerSignals[K] extends undefined ? [] : [PlayerSignals[K]]
  ): void {
    for (const handler of [...(this.h[name] ?? [])]) {
      try {
        handler(data as PlayerSignals[K]);
      } catch (e) {
        console.error(e);
      }
    }
  }

  setState(s: PlayerState, msg = ""): void {
    if (s === this.state && msg === this.msg) return;
    this.state = s;
    this.msg = msg;
    if (s === "playing" && this.item) {
      this.okAt = Date.now();
      this.okId = this.item.id;
    }
    this.emit("state", { s, msg });
    if (s === "playing") recovery.sayAddress(this);
  }

  /** Plays `item` from `pos` seconds. The item given stays as it is. */
  load(item: PlayItem, { pos = 0 } = {}): void {
    this.stop(true);
    // That this one loads is news, even when the last one still did.
    this.state = "idle";
    const plain = <T>(url: T) =>
      typeof url === "string" ? url.replace(/^https?:/i, (s) => s.toLowerCase()) : url;
    this.item = {
      ...item,
      url: plain(item.url),
      alt: plain(item.alt),
      alts: item.alts?.map(plain),
      live: item.live ?? (item.type ?? "live") === "live",
    };
    this.altIdx = this._saidIdx = this.lastCode = 0;
    this.lastErr = "";
    this._unread.clear();
    this.tx = this._cut = null;
    this.levels = [];
    this._quality = undefined;
    this._silentSaid = this._unheard = false;
    this._convertedAt = Number.NEGATIVE_INFINITY;
    log(`Lecture : ${item.name} [${this.live ? "direct" : "vod"}]`);
    this._start(pos);
  }

  /** Stops and lets go of the provider. `keep` leaves the item and the state for what follows at once. */
  stop(keep = false): void {
    const at = keep && this.item && !this.live ? this.time() : null;
    this.jobs.stop();
    this._pend = null;
    recovery.calm(this);
    this._teardown();
    this._at = at;
    if (keep) return;
    this.item = this.tx = null;
    this.setState("idle");
  }

  /** For a player whose video element goes away. */
  dispose(): void {
    this.stop();
    this.bound.abort();
    this._wa?.context.close().catch(() => {});
  }

  get gone(): boolean {
    return this.bound.signal.aborted;
  }

  /** After a standby, of which the watchdog and the host tell, each in its time: starts again, once. */
  resume(reason = "veille"): void {
    const now = Date.now();
    if (!this.item || this.state === "idle" || now - this._resumed < 15_000 || recovery.rests(this)) return;
    this._resumed = now;
    log(`Reprise après ${reason} → reconnexion`);
    recovery.calm(this);
    this.altIdx = 0;
    this.setState("reconnecting", `Reconnexion après ${reason}…`);
    this._reload(reason === "veille" ? 1500 : 300);
  }

  /** Gives a cell the sound, or takes it away. */
  listen(on: boolean): void {
    this.v.muted = !on;
    if (on && this._unheard) this._audioFallback("multi-vue");
  }

  /** The user asks for a new start. */
  reconnect(): void {
    if (!this.item) return;
    recovery.calm(this);
    this._reload(0, true);
  }

  /** Options of the stream have changed. What is paused takes them when it goes on. */
  renew(): void {
    if (!recovery.rests(this)) this.reconnect();
  }

  get live(): boolean {
    return !!this.item?.live;
  }

  urls(): string[] {
    const it = this.item;
    return it ? [it.url, it.alt, ...(it.alts ?? [])].filter((u): u is string => !!u) : [];
  }

  curUrl(): string {
    const urls = this.urls();
    return urls[Math.min(this.altIdx, urls.length - 1)] ?? "";
  }

  _nextAlt(wrap = false): boolean {
    const n = this.urls().length;
    if (this.altIdx + 1 < n) this.altIdx++;
    else if (wrap && n > 1) this.altIdx = 0;
    else return false;
    return true;
  }

  /** Position in the title, seconds. */
  time(): number {
    if (this._at !== null) return this._at;
    const t = (this.v.ended ? this._last : this.v.currentTime) || 0;
    return this.mode === "tx" ? (this._pend ?? (this.tx ? this.tx.off + t : t)) : t;
  }

  /**
   * How far the viewer has come, seconds. The host's engine begins at a key frame, which may be well before the place that
   * he asked for: until the picture is there too, that place counts.
   */
  reached(): number {
    const t = this.time();
    return this.mode === "tx" && this.tx ? Math.max(t, this.tx.t) : t;
  }

  /** Seconds; 0 for a live stream, or when nobody knows. */
  duration(): number {
    if (!this.item || this.live) return 0;
    return this._length() || this.item.dur || 0;
  }

  /** The length that the stream itself tells; 0 when it doesn't. */
  _length(): number {
    const d = this.mode === "tx" ? this.tx?.info.dur : this.v.duration;
    return d && Number.isFinite(d) && d > 0 ? d : 0;
  }

  /** The provider's duration, where the stream has none. */
  setDur(d: number): void {
    if (!this.item || this.live || !(d > 0) || this.duration()) return;
    this.item.dur = d;
    this.emit("meta");
    this.emit("time");
  }

  seek(t: number): void {
    if (!this.item || this.live || Number.isNaN(t)) return;
    this.seekAt = Date.now();
    const d = this.duration();
    t = Math.max(0, d ? Math.min(t, d - 1) : t);
    // Still starting: it starts there instead.
    const session = this.tx;
    if (session) session.t = t;
    if (
      this._at !== null &&
      (this.jobs.has("restart") || (this.mode === "tx" ? !session : this.v.readyState < 1))
    ) {
      this._at = t;
      return;
    }
    this._at = null;
    if (this.mode !== "tx" || !session) {
      this.v.currentTime = t;
      this._seekGuard(t);
      return;
    }
    const { buffered } = this.v;
    const inside = t - session.off;
    for (let i = 0; i < buffered.length; i++) {
      if (inside < buffered.start(i) || inside > buffered.end(i) - 1) continue;
      this.jobs.stop("seek");
      this._pend = null;
      this.v.currentTime = inside;
      return;
    }
    // The engine starts again at the target, once for a row of presses.
    this._pend = t;
    this.setState("buffering");
    this.jobs.after(180, "seek", () => {
      if (this.mode !== "tx" || !this.tx || this._pend === null) return;
      const to = this._pend;
      this._pend = null;
      this._freeze();
      this._txSrc();
      this._seekGuard(to);
    });
  }

  /** Moves by so many seconds in a film or episode, for whatever key, button or phone asks for it. */
  step(by: number): void {
    // The engine rounds down to a whole second: backwards that would often cost one more key frame.
    const back = this.mode === "tx" ? Math.ceil(this.time()) : this.time();
    this.seek((by > 0 ? this.reached() : back) + by);
  }

  /** Makes sure that a film goes on after a seek. */
  _seekGuard(t: number, ms = this.mode === "tx" ? 10_000 : 4500, again = false): void {
    const { item, v } = this;
    if (!item || item.live) return;
    this.jobs.after(ms, "guard", () => {
      if (v.paused || this._pend !== null) return;
      if (v.readyState >= 3 && (this.mode === "tx" || Math.abs(v.currentTime - t) <= 12)) {
        item.sk = false;
        return;
      }
      log(
        `Saut sans reprise (${this.mode}, état ${v.readyState}, t=${v.currentTime.toFixed(1)}, cible ${Math.round(t)})`,
      );
      if (this.mode === "native" && globalThis.tx && this._nativeFail("saut impossible", t)) return;
      const session = this.mode === "tx" ? this.tx : null;
      if (session && !item.sk && !again) {
        item.sk = true;
        this._engineAt(t);
        this._seekGuard(t, 12_000, true);
        return;
      }
      const video = session?.info.video;
      if (session && !session.vt && video?.codec !== "hevc" && !((video?.w ?? 0) > 2000)) {
        session.vt = 1;
        this.emit("warn", "Reprise lente : conversion vidéo pour ce passage…");
        this._engineAt(t);
        return;
      }
      this.recover("seek", true);
    });
  }

  /** Starts the host's engine again at `t` of the same title. */
  _engineAt(t: number): void {
    if (!this.tx) return;
    // A new start is due: it takes along what has changed, and begins there.
    if (this.jobs.has("restart")) {
      if (!this.live) this._at = t;
      return this._reload();
    }
    this.tx.t = t;
    this._pend = null;
    this.setState("buffering");
    this._txSrc();
  }

  /** To the newest picture of a live stream. */
  goLive(): void {
    const { kept } = this;
    this.kept = null;
    if (kept && !kept.drop()) return this.reconnect();
    const sync = this.hls?.liveSyncPosition;
    const { buffered } = this.v;
    this._live = null;
    // Nobody asks for it to see it stand still.
    if (this.v.paused) this.v.play().catch(() => {});
    if (sync) this.v.currentTime = Math.max(sync, this.v.currentTime);
    else if (this.mode !== "tx" && buffered.length)
      this.v.currentTime = buffered.end(buffered.length - 1) - 0.5;
  }

  /** Seconds behind where a channel stands when it is live: what pauses, waits and jumps back have added. */
  behind(): number {
    if (!this.live || !this._live) return 0;
    const { at, time } = this._live;
    return Math.max(0, (performance.now() - at) / 1000 - (this.v.currentTime - time));
  }

  latency(): number {
    const { buffered, currentTime } = this.v;
    return buffered.length ? Math.max(0, buffered.end(buffered.length - 1) - currentTime) : 0;
  }

  liveWindow(): LiveWindow | null {
    const { buffered, currentTime } = this.v;
    if (!this.live || !buffered.length || this.mode === "tx") return null;
    return { start: buffered.start(0), end: buffered.end(buffered.length - 1), cur: currentTime };
  }

  seekLive(t: number): void {
    const w = this.liveWindow();
    if (w) this.v.currentTime = clamp(t, w.start + 0.2, Math.max(w.start + 0.2, w.end - 0.3));
  }

  /** Empty when there is no choice. */
  audioTracks(): AudioTrackEntry[] {
    const { tx, hls } = this;
    if (this.mode === "tx" && tx && tx.info.audio.length > 1)
      return tx.info.audio.map((t, i) => ({ i, lang: t.lang, label: audioLabel(t, i), on: i === tx.ai }));
    const entry = (lang: string, name: string, i: number, on: boolean) => ({
      i,
      lang: lang.toLowerCase(),
      label: niceTrack(lang, name, i),
      on,
    });
    if (hls && hls.audioTracks.length > 1)
      return hls.audioTracks.map((t, i) => entry(t.lang ?? "", t.name ?? "", i, i === hls.audioTrack));
    const own = Array.from(this.v.audioTracks ?? []);
    return own.length > 1 ? own.map((t, i) => entry(t.language ?? "", t.label ?? "", i, t.enabled)) : [];
  }

  setAudio(i: number): void {
    if (this.mode === "tx" && this.tx) {
      const t = this.live ? 0 : this.time();
      this.tx.ai = i;
      this._engineAt(t);
    } else if (this.hls && this.hls.audioTracks.length > 1) {
      this.hls.audioTrack = i;
      // The next connection looks for it too.
      const lang = this.hls.audioTracks[i]?.lang;
      if (lang && this.item) this.item.aLang = lang;
    } else
      Array.from(this.v.audioTracks ?? []).forEach((t, k) => {
        t.enabled = k === i;
      });
    this.emit("tracks");
  }

  /** Picture and sound start again together, at the same place. False where that can't be done. */
  resync(): boolean {
    if (!this.item || this.live) return false;
    if (this._refresh()) return true;
    if (this.mode === "native" && this._nativeFail("resynchronisation")) return true;
    this._reload(0, true);
    return true;
  }

  private _refresh(): boolean {
    if (this.mode !== "tx" || !this.tx) return false;
    const t = this.time();
    this._freeze();
    this._engineAt(t);
    return true;
  }

  audioDelay(): number {
    return this.item?.ad || 0;
  }

  /** Later sound for a film, earlier when negative. False when nothing here can shift it. */
  setAudioDelay(ms: number): boolean {
    if (!this.item || this.live) return false;
    const { item } = this;
    const before = item.ad;
    item.ad = clamp(Math.round(ms / 50) * 50, -2000, 2000);
    const done =
      this._refresh() || (this.mode === "native" && !!globalThis.tx && this._nativeFail("décalage du son"));
    if (!done) item.ad = before;
    this.emit("tracks");
    return done;
  }

  /** "auto", "max", "min", a height such as "720", or the number of a level. */
  setQuality(q: string | number): void {
    this._quality = q;
    this._applyQuality();
    this.emit("levels");
  }

  _applyQuality(): void {
    const { hls, levels } = this;
    if (!hls || !levels.length) return;
    const q = this._quality ?? opt("quality");
    hls.autoLevelCapping = -1;
    if (typeof q === "number") hls.currentLevel = q;
    else if (q === "max") hls.currentLevel = levels.length - 1;
    else if (q === "min") hls.currentLevel = 0;
    else {
      hls.currentLevel = -1;
      if (!/^\d+$/.test(q)) return;
      let best = -1;
      levels.forEach((level, i) => {
        if (level.height <= Number(q) && level.height >= (levels[best]?.height ?? 0)) best = i;
      });
      hls.autoLevelCapping = Math.max(0, best);
    }
  }

  qualityLabel(): string {
    const { hls, levels } = this;
    const level = hls && levels[hls.currentLevel >= 0 ? hls.currentLevel : hls.loadLevel];
    if (level?.height) return `${level.height}p`;
    return level?.bitrate ? `${Math.round(level.bitrate / 1000)} kb/s` : "";
  }

  stats(): PlayerStats {
    const { v, hls } = this;
    const frames = v.getVideoPlaybackQuality?.();
    const bw = hls?.bandwidthEstimate;
    return {
      mode: this.mode,
      res: v.videoWidth ? `${v.videoWidth}×${v.videoHeight}` : "–",
      dropped: frames?.droppedVideoFrames ?? 0,
      total: frames?.totalVideoFrames ?? 0,
      buffer: v.buffered.length ? `${decimal(this.latency())} s` : "–",
      bw: bw ? `${decimal(bw / 1e6)} Mb/s` : "–",
      level: this.qualityLabel() || "–",
      fails: this.fails,
      state: this.state,
      alt: this.altIdx,
      urls: this.urls().length,
      audioBytes: v.webkitAudioDecodedByteCount ?? "–",
    };
  }

  /** What arrives from the provider, in kb/s; 0 when unknown. */
  kbps(): number {
    try {
      if (this.hls) return Math.round(this.hls.bandwidthEstimate / 1000) || 0;
      const info = this.mp?.statisticsInfo as Mpegts.MSEPlayerStatisticsInfo | undefined;
      return Math.round((info?.speed ?? 0) * 8) || 0;
    } catch {
      return 0;
    }
  }

  probeInfo(): ProbeInfo | null {
    return this.tx?.info ?? null;
  }

  /** The sound options changed. */
  applyVolFx(): void {
    const needed = modes.soundWanted();
    if (needed && !this._wa && this.item && this.mode === "native") return this.renew();
    this._volFx();
    if (modes.isShifted(this)) this._refresh();
  }

  /**
   * Brings a failing stream back, more firmly at each attempt. Calls that come in a burst count once, unless
   * `immediate`.
   */
  recover(reason: Reason, immediate = false): void {
    recovery.recover(this, reason, immediate);
  }

  _start = (pos: number) => modes.start(this, pos);
  _tx = (url: string, pos: number) => modes.tx(this, url, pos);
  _txSrc = () => modes.txSrc(this);
  _volFx = () => modes.volFx(this);
  _teardown = () => restart.teardown(this);
  _reload = (delay = 0, manual = false) => restart.reload(this, delay, manual);
  _freeze = () => restart.freeze(this);
  _nativeFail = (why: string, at?: number) => fallback.nativeFail(this, why, at);
  _audioFallback = (why: string) => fallback.audioFallback(this, why);
  _watch = () => watch(this);
  _audioGuard = () => listen(this);

  private _bind(): void {
    const { v } = this;
    const options = { signal: this.bound.signal };
    const media = (name: keyof HTMLMediaElementEventMap, f: () => void) =>
      v.addEventListener(name, f, options);
    const there = () => {
      if (v.readyState) this._at = null;
    };
    media("playing", () => {
      there();
      if (this.item) this.setState("playing");
    });
    media("play", () => {
      // A browser holds the sound back until somebody presses something.
      if (this._wa?.context.state === "suspended") this._wa.context.resume().catch(() => {});
      if (this.recovery === "rests") this.reconnect();
    });
    const note = () => {
      if (!v.ended) this._last = v.currentTime;
    };
    media("seeking", () => {
      this.seekAt = Date.now();
      note();
    });
    media("seeked", there);
    media("waiting", () => {
      if (this.state === "playing") this.setState("buffering");
    });
    // Paused by its viewer, or by a browser that waits for a click, it doesn't say that it plays.
    media("canplay", () => {
      if (this.item && v.paused) this.setState("playing");
    });
    media("loadedmetadata", () => {
      this.emit("meta");
      this.emit("tracks");
    });
    media("timeupdate", () => {
      note();
      if (!v.paused && !v.seeking) this._live ??= { at: performance.now(), time: v.currentTime };
      this.emit("time");
    });
    media("error", () => fallback.videoError(this));
    media("ended", () => {
      if (!this.item) return;
      if (!this.live) return recovery.atEnd(this);
      log("Flux direct terminé par le serveur");
      this.recover("eof");
    });
    addEventListener(
      "online",
      () => {
        if (!this.item || !["reconnecting", "error", "buffering", "loading"].includes(this.state)) return;
        log("Réseau rétabli → reconnexion");
        recovery.calm(this);
        this.recover("online", true);
      },
      options,
    );
    addEventListener(
      "offline",
      () => {
        if (!this.item || recovery.atRest(this)) return;
        log("Réseau coupé");
        this.setState("reconnecting", "Réseau indisponible…");
      },
      options,
    );
  }
}
