import type { CaptionChoice } from "../../js/lib/trailer";
import { frameUrl } from "../../js/net";

/*
 * The trailers' player, in a frame that speaks in messages: none of its scripts runs in our page. One `YtFrame` is one
 * load of one video, so whatever comes late belongs to it alone.
 */

const PLAYER = "https://www.youtube-nocookie.com/embed/";

/** A player that shows nothing of its own and waits for orders. */
const BARE = {
  autoplay: 0,
  mute: 1,
  controls: 0,
  enablejsapi: 1,
  rel: 0,
  iv_load_policy: 3,
  modestbranding: 1,
  playsinline: 1,
  fs: 0,
  disablekb: 1,
  hl: "fr",
  cc_load_policy: 0,
  vq: "hd1080",
};

/** For `embedUrl`: the player opens with French captions. */
export const FRENCH_CAPTIONS = { cc_load_policy: 1, cc_lang_pref: "fr" };

/** The address of a video's player: bare and silent, but for what `own` asks otherwise. */
export function embedUrl(id: string, own: Record<string, string | number> = {}): string {
  const { origin } = location;
  const query = Object.entries({ ...BARE, ...own, origin, widget_referrer: origin });
  return frameUrl(
    `${PLAYER}${encodeURIComponent(id)}?${new URLSearchParams(query.map(([k, v]) => [k, String(v)]))}`,
  );
}

/** Videos that failed by themselves since the start. */
const gone = new Set<string>();

/** Whether its site no longer has this video, or can't play it: another one does better. */
export const isGone = ({ id }: { id: string }): boolean => gone.has(id);

export type PlayerState = "idle" | "ended" | "playing" | "paused" | "buffering";
const STATES: Record<string, PlayerState> = {
  "-1": "idle",
  0: "ended",
  1: "playing",
  2: "paused",
  3: "buffering",
  5: "idle",
};

/** Why a video doesn't play: no word from the player, its owner's wish, or anything else. */
export type FrameFailure = "silent" | "forbidden" | "broken";
const FORBIDDEN = [101, 150, 153];

/** What a frame tells its owner. */
export interface FrameEvents {
  /** The player takes orders. */
  ready?(): void;
  state?(state: PlayerState): void;
  /** Where the video is, in seconds: several times a second while it plays. */
  time?(at: number): void;
  /** The frame is gone by then. */
  failed?(why: FrameFailure): void;
}

export interface FrameOptions {
  /** How often the player is greeted until it answers, and when that is given up; ms. */
  every?: number;
  patience?: number;
}

type Info = { playerState?: unknown; currentTime?: unknown; duration?: unknown } | null;

export class YtFrame {
  readonly el = document.createElement("iframe");
  ready = false;
  state: PlayerState = "idle";
  /** Seconds; 0 until known. */
  time = 0;
  length = 0;
  /** False from the end of this load on, however it ended. */
  alive = true;
  private readonly timers = new Set<ReturnType<typeof setTimeout>>();

  /** Loads an address of `embedUrl` in place of what `box` holds. `id` names the page's side in the messages. */
  constructor(
    box: Element,
    private readonly src: string,
    private readonly id: string,
    private readonly on: FrameEvents,
    { every = 400, patience = 15_000 }: FrameOptions = {},
  ) {
    const { el } = this;
    el.allow = "autoplay; encrypted-media; fullscreen";
    el.referrerPolicy = "strict-origin-when-cross-origin";
    el.tabIndex = -1;
    el.src = src;
    el.onload = () => this.greet(every);
    addEventListener("message", this.hear);
    this.later(patience, () => !this.ready && this.fail("silent"));
    box.replaceChildren(el);
  }

  /** An order to the player. One that comes before it is ready is lost. */
  send(func: string, ...args: unknown[]): void {
    this.post({ event: "command", func, args });
  }

  /** Plays with this volume, 0 to 100; 0 mutes. */
  sound(volume: number): void {
    if (!volume) return this.send("mute");
    this.send("setVolume", volume);
    this.send("unMute");
  }

  /** Shows these captions, or none. The player loads its own again just after it started: say it twice. */
  captions(choice?: CaptionChoice | null): void {
    if (choice) this.send("loadModule", "captions");
    this.send("setOption", "captions", "track", choice ?? {});
    if (!choice) for (const module of ["captions", "cc"]) this.send("unloadModule", module);
  }

  /** Runs `f` after `ms`, unless this load is over by then. */
  later(ms: number, f: () => void): void {
    const timer = setTimeout(() => {
      this.timers.delete(timer);
      f();
    }, ms);
    this.timers.add(timer);
  }

  stop(): void {
    this.alive = false;
    removeEventListener("message", this.hear);
    for (const timer of this.timers) clearTimeout(timer);
    this.timers.clear();
    this.el.remove();
  }

  private post(message: object): void {
    const text = JSON.stringify({ ...message, id: this.id, channel: "widget" });
    this.el.contentWindow?.postMessage(text, "*");
  }

  /** The player is silent until it is greeted, and tells errors and states only to those who ask for them. */
  private greet(every: number): void {
    if (this.ready || !this.alive) return;
    this.post({ event: "listening" });
    for (const event of ["onError", "onStateChange"]) this.send("addEventListener", event);
    this.later(every, () => this.greet(every));
  }

  private fail(why: FrameFailure): void {
    const [, video] = /\/embed\/([^?]+)/.exec(this.src) ?? [];
    if (why === "broken" && video) gone.add(decodeURIComponent(video));
    this.stop();
    this.on.failed?.(why);
  }

  private readonly hear = ({ source, data }: MessageEvent): void => {
    if (!source || source !== this.el.contentWindow) return;
    let said: { event?: unknown; info?: unknown } | null = data;
    try {
      if (typeof data === "string") said = JSON.parse(data);
    } catch {
      return;
    }
    switch (said?.event) {
      case "onReady":
        if (this.ready) return;
        this.ready = true;
        return this.on.ready?.();
      case "onError":
        return this.fail(FORBIDDEN.includes(Number(said.info)) ? "forbidden" : "broken");
      case "onStateChange":
        return this.become(said.info);
      case "initialDelivery":
      case "infoDelivery":
        return this.report(said.info as Info);
    }
  };

  /** Reports hold what has changed: a missing state is the last one still. */
  private report(info: Info): void {
    const { playerState, currentTime, duration } = info ?? {};
    if (Number(duration) > 0) this.length = Number(duration);
    if (typeof currentTime === "number") this.time = currentTime;
    if (playerState !== undefined) this.become(playerState);
    if (typeof currentTime === "number" && this.alive) this.on.time?.(currentTime);
  }

  private become(told: unknown): void {
    const state = STATES[String(told)];
    if (!state || state === this.state) return;
    this.state = state;
    this.on.state?.(state);
  }
}
