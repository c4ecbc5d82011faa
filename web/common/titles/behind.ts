import { hear } from "../../js/changes";
import { TRAILER_DELAY } from "../../js/lib/fiche";
import { add, note } from "../../js/lib/perf";
import { lessMotion } from "../../js/lib/still";
import type { TrailerList } from "../../js/lib/trailer";
import { ytWarm } from "../../js/lib/ytwarm";
import { opt } from "../../js/store";
import { embedUrl, type PlayerState, YtFrame } from "./ytframe";

/** What the faces of the program do each in their own way. */
export interface Face {
  /** Where the player stands. Until the trailer is `on`, nothing of it may be seen. */
  box: Element;
  /** A video starts, silently, no sooner than so long after the sheet opened; ms. */
  earliest: number;
  /** Time for a player to stand at its first picture, ms. */
  patience: number;
  /** The picture moves when the video has come this much further, s. */
  moved: number;
  /** Of the sound, 0 to 100. */
  volume: number;
  /** The best trailer first; nothing when none may play by itself. It never rejects. */
  find(): Promise<TrailerList | undefined>;
  /** The picture moves, or gives its place back to the sheet. */
  changed(on: boolean): void;
  /** Once for each sheet: how it went, which video of how many it was, and how long after the sheet. */
  tell(res: Outcome, about: { k: number; found: number; ms: number }): void;
}

type Outcome = "ok" | "none" | "blocked" | "stuck";

/*
 * searching → loading: a silent player, hidden → primed: it stands at its first real picture → starting: told to play
 * with sound → shown, once the picture moves → over. A video that fails gives way to the next one, which loads.
 */
type State = "searching" | "loading" | "primed" | "starting" | "shown" | "over";

/** Studio logos and warnings are over by then, s. */
const FIRST_PICTURE = 3;
/** So many videos are tried. */
const LOADS = 3;
/** A sheet that was just opened loads much else: so much more time its first player has, ms. */
const OPENING = 2000;
/** Patience with a player that was told to play with sound, ms. */
const STARTED = 8000;
/** The player loads its captions again after it started, ms. */
const CAPTIONS = [0, 600, 1800, 4500];

/** Whether trailers play by themselves, as far as the user, his system and the host have a say in it. */
export const trailersPlay = (): boolean => opt("autoTrailer") && !lessMotion() && !!globalThis.yt;

/** Without sound: what the user chose on one sheet holds for the next, until he changes the option. */
let silent: boolean | undefined;
hear("option", (k) => {
  if (k === "trailerMute") silent = undefined;
});

/** The one of the sheet in front, until it is over: televisions decode one video at a time. */
export let behind: BgTrailer | undefined;
document.addEventListener("visibilitychange", () => document.hidden && behind?.stop());

/** The trailer behind an open sheet. It takes nothing from the sheet until its picture moves. */
export class BgTrailer {
  private state: State = "searching";
  private list: TrailerList = [];
  /** The video that is tried. */
  private k = 0;
  private frame?: YtFrame;
  private readonly since = performance.now();
  /** Where the video stood when it began to play with sound. */
  private from?: number;
  private told = false;

  /** Made when the sheet opens: its time runs from then on. */
  constructor(private readonly face: Face) {
    behind?.stop();
    behind = this;
  }

  /** The user sees it. */
  get on(): boolean {
    return this.state === "shown";
  }
  get muted(): boolean {
    return silent ?? opt("trailerMute");
  }

  async start(): Promise<void> {
    if (behind !== this) return;
    ytWarm();
    const list = await this.face.find();
    if (behind !== this) return;
    if (!list) return this.stop();
    this.list = list;
    if (list.length) add("trList", this.age);
    this.load("none");
  }

  /** For good. */
  stop(): void {
    if (behind === this) behind = undefined;
    this.frame?.stop();
    this.enter("over");
  }

  mute(): void {
    silent = !this.muted;
    this.sound();
  }

  private get age(): number {
    return Math.round(performance.now() - this.since);
  }
  private sound(): void {
    this.frame?.sound(this.muted ? 0 : this.face.volume);
  }
  private enter(state: State): void {
    const was = this.on;
    this.state = state;
    if (this.on !== was) this.face.changed(this.on);
  }
  private tell(res: Outcome): void {
    if (this.told) return;
    this.told = true;
    if (res === "ok") add("trailer", this.age);
    this.face.tell(res, { k: this.k, found: this.list.length, ms: this.age });
  }

  /** `why`: what became of the video before. */
  private load(why: Outcome): void {
    const trailer = this.k < LOADS && this.list[this.k];
    if (!trailer) {
      this.tell(why);
      return this.stop();
    }
    note("bande-annonce (chargement)");
    this.enter("loading");
    const frame = new YtFrame(this.face.box, embedUrl(trailer.id), "vynbg", {
      ready: () => {
        if (!this.k) add("trReady", this.age);
        frame.captions();
        frame.sound(0);
        frame.send("setPlaybackQuality", "hd1080");
        frame.later(this.face.earliest - this.age, () => frame.send("playVideo"));
      },
      state: (state) => this.became(frame, state),
      time: (at) => this.moved(frame, at),
      failed: () => this.next("blocked"),
    });
    this.frame = frame;
    this.within("loading", this.face.patience + Math.max(0, OPENING - this.age));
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
    this.enter("primed");
    if (!this.k) add("trPlay", this.age);
    frame.send("pauseVideo");
    frame.send("seekTo", FIRST_PICTURE, true);
    frame.later(TRAILER_DELAY - this.age, () => this.reveal(frame));
  }

  private reveal(frame: YtFrame): void {
    note("bande-annonce (départ)");
    this.enter("starting");
    this.from = undefined;
    this.sound();
    frame.send("playVideo");
    this.within("starting", STARTED);
  }

  /** Players say that they play some time before anything moves. */
  private moved(frame: YtFrame, at: number): void {
    if (this.state !== "starting" || frame.state !== "playing") return;
    this.from ??= at;
    if (at - this.from < this.face.moved) return;
    this.tell("ok");
    this.enter("shown");
  }
}
