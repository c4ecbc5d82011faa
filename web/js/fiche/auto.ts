import { tel } from "../../common/care/telemetryqueue";
import { embedUrl, YtFrame } from "../../common/titles/ytframe";
import { hear, tell } from "../changes";
import { TRAILER_DELAY } from "../lib/fiche";
import * as perf from "../lib/perf";
import { lessMotion } from "../lib/still";
import type { TrailerList } from "../lib/trailer";
import { ytWarm } from "../lib/ytwarm";
import { playing } from "../playing";
import { BOOT } from "../safemode";
import { opt } from "../store";
import type { CatalogItem } from "../types/catalog";
import { popOpen, toast } from "../ui";
import { $, draw, ic } from "../util";
import { type Sought, trailersFor } from "./warm";

/*
 * The trailer behind a sheet. It is loaded unseen, stops on its first picture, and appears some seconds after the
 * sheet did, with its sound. Where it can't be, the picture stays and nobody notices.
 */

/** The silent start comes so long before it is to appear; ms. */
const AHEAD = 2600;
/** It begins behind the signs of the studios; seconds. */
const SKIP = 3;
/** So many trailers are tried. */
const TRIES = 3;
const VOLUME = 80;
/** A hand that rests on the mouse moves it no further; px. */
const TREMBLE = 12;

export interface Behind extends Sought {
  c?: CatalogItem;
  /** The sheet still shows this title. */
  alive(): boolean;
}

/** What the user chose for the trailers of this page, once he did. */
let muted: boolean | undefined;
const isMuted = (): boolean => muted ?? opt("trailerMute");
hear("option", (k) => {
  if (k === "trailerMute") muted = undefined;
});

/**
 * `loading` until the player stands on its first picture, `ready` there, `starting` from the moment it is to be seen
 * until it really moves.
 */
type State = "searching" | "loading" | "ready" | "starting" | "shown" | "over";

class Trailer {
  state: State = "searching";
  private readonly t0 = performance.now();
  private list: TrailerList = [];
  private tried = 0;
  private frame?: YtFrame;
  /** Where the video stood when it was told to start. */
  private from?: number;
  private why: "blocked" | "stuck" = "blocked";
  private told = false;
  private readonly end = new AbortController();
  private readonly page = new MutationObserver(() => this.check());
  private readonly top = new IntersectionObserver(([seen]) =>
    this.D.classList.toggle("cscr", !seen!.isIntersecting),
  );

  constructor(
    private readonly D: HTMLElement,
    private readonly about: Behind,
  ) {
    const { signal } = this.end;
    this.page.observe(document.body, { attributes: true, attributeFilter: ["class"] });
    document.addEventListener("visibilitychange", () => this.check(), { signal });
    addEventListener("keydown", (e) => this.onKey(e), { capture: true, signal });
    addEventListener("pointermove", (e) => this.followHand(e), { signal, passive: true });
    D.addEventListener("wheel", () => D.classList.add("ckeep"), { signal, passive: true });
    $("#dbd", D)!.addEventListener("click", () => void haltTrailer(), { signal });
    $("#dst", D)!.addEventListener("click", () => void haltTrailer(), { signal });
    $("#dmu", D)!.addEventListener("click", () => this.turnSound(), { signal });
  }

  async start(): Promise<void> {
    const { tt, yr, serie, c } = this.about;
    this.list = await trailersFor(tt, yr, serie, c);
    if (now !== this) return;
    if (!this.list.length) this.tell("none");
    if (this.list.length) this.next();
    else stopAuto();
  }

  stop(): void {
    this.hide();
    this.state = "over";
    this.D.classList.remove("ckeep");
    this.frame?.stop();
    this.end.abort();
    this.page.disconnect();
    this.top.disconnect();
  }

  /** The pointer is below the first part of the sheet, and has come so far since that opened, px. */
  private below = false;
  private way = 0;

  /** Who reaches for what is below keeps all of the sheet, until he is back. A hand that rests reaches for nothing. */
  private followHand({ pointerType, movementX, movementY, clientY }: PointerEvent): void {
    this.way += Math.abs(movementX) + Math.abs(movementY);
    if (pointerType === "touch" || this.way < TREMBLE) return;
    const was = this.below;
    this.below = clientY > $("header", this.D)!.getBoundingClientRect().bottom;
    if (this.below !== was) this.D.classList.toggle("ckeep", this.below);
  }

  /** Ends with the sheet, and wherever else nobody would see it. */
  private check(): void {
    const { classList: page } = document.body;
    if (!this.about.alive() || !page.contains("det") || page.contains("mini") || document.hidden) stopAuto();
  }

  private left(ms: number): number {
    return Math.max(0, this.t0 + ms - performance.now());
  }

  private fail(why: "blocked" | "stuck"): void {
    this.why = why;
    this.next();
  }

  private next(): void {
    this.frame?.stop();
    this.hide();
    const trailer = this.tried < TRIES ? this.list[this.tried++] : undefined;
    if (!trailer) {
      this.state = "over";
      return this.tell(this.why, { n: this.list.length });
    }
    this.state = "loading";
    this.frame = new YtFrame($("#dtv", this.D)!, embedUrl(trailer.id), trailer.id, {
      ready: () => this.prepare(),
      state: (state) => this.became(state),
      time: (at) => this.moved(at),
      failed: (why) => this.fail(why === "silent" ? "stuck" : "blocked"),
    });
    this.frame.later(
      Math.max(9000, this.left(TRAILER_DELAY + 6000)),
      () => this.state === "loading" && this.fail("stuck"),
    );
  }

  private prepare(): void {
    const frame = this.frame!;
    frame.captions();
    frame.sound(0);
    frame.send("setPlaybackQuality", "hd1080");
    frame.later(this.left(TRAILER_DELAY - AHEAD), () => !playing.now() && frame.send("playVideo"));
  }

  private became(state: YtFrame["state"]): void {
    const frame = this.frame!;
    if (state === "ended" && this.state === "shown") {
      this.hide();
      this.state = "over";
      frame.stop();
    }
    if (state !== "playing") return;
    frame.captions();
    if (this.state !== "loading") return;
    this.state = "ready";
    frame.send("pauseVideo");
    frame.send("seekTo", SKIP, true);
    frame.later(this.left(TRAILER_DELAY), () => this.reveal());
  }

  private reveal(): void {
    if (playing.now()) return;
    const frame = this.frame!;
    this.state = "starting";
    this.from = undefined;
    frame.sound(isMuted() ? 0 : VOLUME);
    frame.send("playVideo");
    frame.later(8000, () => this.state === "starting" && this.fail("stuck"));
  }

  /** Players say that they play some time before anything moves. */
  private moved(at: number): void {
    if (this.state !== "starting" || this.frame!.state !== "playing") return;
    this.from ??= at;
    if (at - this.from >= 0.4 && !playing.now()) this.show();
  }

  private show(): void {
    const { D } = this;
    this.state = "shown";
    const ms = Math.round(performance.now() - this.t0);
    if (!this.told) perf.add("trailer", ms);
    this.tell("ok", { n: this.tried - 1, ms });
    for (const again of [600, 1800, 4500]) this.frame!.later(again, () => this.frame!.captions());
    this.drawSound();
    const buttons = ["#dmu", "#dst"].map((id) => $(id, D)!);
    for (const button of buttons) button.hidden = false;
    $("#drow", D)?.append(...buttons);
    $("#dbd", D)!.classList.add("tron");
    D.classList.add("cine");
    this.top.observe($("#dtop", D)!);
    tell("over");
  }

  private hide(): void {
    const { D } = this;
    if (!$("#dbd.tron", D)) return;
    $("#dbd", D)!.classList.remove("tron");
    D.classList.remove("cine", "cscr");
    for (const id of ["#dmu", "#dst"]) $(id, D)!.hidden = true;
    tell("over");
  }

  private drawSound(): void {
    draw($("#dmu", this.D)!, ic(isMuted() ? "mute" : "vol", 18));
  }

  private turnSound(): void {
    muted = !isMuted();
    this.drawSound();
    this.frame?.sound(muted ? 0 : VOLUME);
  }

  private onKey(e: KeyboardEvent): void {
    if (e.key !== "Backspace" || this.state !== "shown" || popOpen() || $("dialog[open]")) return;
    if ((e.target as Element).matches?.("input, textarea")) return;
    e.preventDefault();
    e.stopImmediatePropagation();
    haltTrailer();
  }

  /** Said once for each sheet. */
  private tell(res: "ok" | "none" | "blocked" | "stuck", about: { n: number; ms?: number } = { n: 0 }): void {
    if (this.told) return;
    this.told = true;
    tel()?.ev("trailer", { res, t: this.about.tt.slice(0, 80), ...about });
  }
}

let now: Trailer | undefined;

/** Stops the trailer behind the sheet, seen or not. */
export function stopAuto(): void {
  now?.stop();
  now = undefined;
}

/** The user wants the picture back. False when no trailer was to be seen: it goes on loading. */
export function haltTrailer(): boolean {
  if (now?.state !== "shown") return false;
  stopAuto();
  toast("Bande-annonce arrêtée");
  return true;
}

/** Starts the trailer behind the sheet `D`, where the user and the device allow it. */
export function autoTrailer(D: HTMLElement, about: Behind): void {
  stopAuto();
  if (
    !opt("autoTrailer") ||
    lessMotion() ||
    BOOT.safe ||
    globalThis.__lowBat ||
    !globalThis.yt ||
    playing.now()
  )
    return;
  ytWarm();
  now = new Trailer(D, about);
  void now.start();
}
