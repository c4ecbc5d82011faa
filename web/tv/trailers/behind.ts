import { telemEv } from "../../common/care/telemetryqueue";
import { embedUrl, type PlayerState, YtFrame } from "../../common/titles/ytframe";
import { hear } from "../../js/changes";
import { TRAILER_DELAY } from "../../js/lib/fiche";
import { add, note } from "../../js/lib/perf";
import { lessMotion } from "../../js/lib/still";
import type { TrailerList } from "../../js/lib/trailer";
import { ytWarm } from "../../js/lib/ytwarm";
import type { CatalogItem } from "../../js/types/catalog";
import { C } from "../ctx";
import { opt, titleOf } from "../data";
import { tip } from "../tips";
import { $, type Layer } from "../ui";
import { ownTrailersOf } from "./find";

type Outcome = "ok" | "none" | "blocked" | "stuck";

/*
 * searching → loading: a silent player, hidden → primed: it stands at its first real picture → starting: told to play
 * with sound → shown, once the picture moves → over. A video that fails gives way to the next one, which loads.
 */
type State = "searching" | "loading" | "primed" | "starting" | "shown" | "over";

/** Studio logos and warnings are over by then, s. */
const FIRST_PICTURE = 3;
/** The picture moves when the video has come this much further, s. */
const MOVED = 0.15;
/** So many videos are tried. */
const LOADS = 3;
/** Patience, ms: until a player stands ready, and until it plays when told to. */
const PREPARED = 10_000;
const STARTED = 8000;
/** The player loads its captions again after it started, ms. */
const CAPTIONS = [0, 600, 1800, 4500];

const live = new Set<BgTrailer>();
/** Without sound: what the user chose on one sheet holds for the next. */
let silent: boolean | undefined;
hear("option", (k) => {
  if (k === "trailerMute") silent = opt(k);
});

/** The trailer behind an open sheet. It takes nothing from the sheet until its picture moves. */
export class BgTrailer {
  private state: State = "searching";
  private list: TrailerList = [];
  /** The video that is tried. */
  private k = 0;
  private frame?: YtFrame;
  private readonly box = document.createElement("div");
  private readonly since = performance.now();
  /** Where the video stood when it began to play with sound. */
  private from = -1;
  private told = false;

  constructor(
    private readonly sheet: Layer,
    private readonly c: CatalogItem,
  ) {
    this.box.className = "dtv";
    silent ??= opt("trailerMute");
    live.add(this);
  }

  /** The user sees it. */
  get on(): boolean {
    return this.state === "shown";
  }
  get muted(): boolean {
    return !!silent;
  }

  /** Looks for the trailer. It appears five seconds after the sheet was opened. */
  async start(): Promise<void> {
    if (!live.has(this)) return;
    ytWarm();
    $(".bd", this.sheet.el)?.after(this.box);
    const list = await ownTrailersOf(this.c);
    if (!live.has(this)) return;
    if (!list) return this.stop();
    this.list = list;
    if (this.list.length) this.time("trList");
    this.load("none");
  }

  /** For good. */
  stop(): void {
    if (!live.delete(this)) return;
    const { on } = this;
    this.state = "over";
    this.frame?.stop();
    this.box.remove();
    if (on) this.changed();
  }

  mute(): void {
    silent = !silent;
    this.frame?.sound(silent ? 0 : 100);
    this.sheet.refresh?.();
  }

  private get age(): number {
    return Math.round(performance.now() - this.since);
  }
  private time(metric: string): void {
    add(metric, this.age);
  }
  private changed(): void {
    this.sheet.el.classList.toggle("tron", this.on);
    this.sheet.refresh?.();
  }
  private tell(res: Outcome): void {
    if (this.told) return;
    this.told = true;
    const t = titleOf(this.c).slice(0, 80);
    telemEv("trailer", { res, t, n: this.list.length, ms: this.age });
  }

  /** `why`: what became of the video before. */
  private load(why: Outcome): void {
    const trailer = this.k < LOADS && this.list[this.k];
    if (!trailer) {
      this.tell(why);
      return this.stop();
    }
    note("bande-annonce (chargement)");
    this.state = "loading";
    const frame = new YtFrame(this.box, embedUrl(trailer.id), "vynbg", {
      ready: () => {
        if (!this.k) this.time("trReady");
        frame.captions();
        frame.sound(0);
        frame.send("setPlaybackQuality", "hd1080");
        frame.send("playVideo");
      },
      state: (state) => this.became(frame, state),
      time: (at) => this.moved(frame, at),
      failed: () => this.next("blocked"),
    });
    this.frame = frame;
    this.within("loading", Math.max(PREPARED, TRAILER_DELAY + 7000 - this.age));
  }

  private next(why: Outcome): void {
    this.frame?.stop();
    this.k++;
    this.load(why);
  }

  /** A video that is still in this state after `ms` is given up. */
  private within(state: State, ms: number): void {
    this.frame?.later(ms, () => this.state === state && this.next("stuck"));
  }

  private became(frame: YtFrame, state: PlayerState): void {
    if (state === "ended" && this.on) return this.stop();
    if (state !== "playing") return;
    for (const ms of CAPTIONS) frame.later(ms, () => frame.captions());
    if (this.state !== "loading") return;
    this.state = "primed";
    if (!this.k) this.time("trPlay");
    frame.send("pauseVideo");
    frame.send("seekTo", FIRST_PICTURE, true);
    frame.later(Math.max(0, TRAILER_DELAY - this.age), () => this.reveal(frame));
  }

  private reveal(frame: YtFrame): void {
    note("bande-annonce (départ)");
    this.state = "starting";
    this.from = -1;
    frame.sound(silent ? 0 : 100);
    frame.send("playVideo");
    this.within("starting", STARTED);
  }

  private moved(frame: YtFrame, at: number): void {
    if (this.state !== "starting" || frame.state !== "playing") return;
    if (this.from < 0) this.from = at;
    if (at - this.from < MOVED) return;
    this.state = "shown";
    this.time("trailer");
    this.tell("ok");
    this.changed();
    tip("trailer", () => !this.on, 2500);
  }
}

/** The trailer of a sheet that was just opened; null where trailers don't play by themselves. */
export const bgTrailer = (sheet: Layer, c: CatalogItem): BgTrailer | null =>
  opt("autoTrailer") && !lessMotion() && globalThis.yt && !globalThis.__vynSafe
    ? new BgTrailer(sheet, c)
    : null;

/** Before anything plays: a television decodes one video at a time. */
export function stopTrailers(): void {
  for (const trailer of live) trailer.stop();
}
hear("minute", () => C.barred?.() && stopTrailers());
