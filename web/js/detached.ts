import { catalogue } from "../common/catalogue";
import { curProfile, mine, opt, S } from "./store";
import { sleep } from "./util";

/* What the application and its detached player, each a page of its own, tell each other. */

const link = new BroadcastChannel("vyn-detached");

/** What the player says of itself: when its title was detached, whether it plays, and whether it has a connection. */
interface Beat {
  at: number;
  /** When its viewer last asked for what it shows. */
  since: number;
  plays: boolean;
  holds: boolean;
  /** The account whose connection that is. */
  of?: string | undefined;
}

/** What the application answers at once, also while it is hidden and its timers rest. */
interface Answer {
  /** A child watches. */
  child: boolean;
  /** Protected things are hidden now. */
  shut: boolean;
}

/** What the application wants of the player: to go, or to leave its connection to the application. */
type Order = "close" | "yield";

const BEAT = 5000;
/** How long the player takes to close. */
const LEAVES = 600;
/** This page is the detached player. */
let away = false;
/** A child watches there, as the application said last. */
let child = false;
/** Protected things are hidden there, as it said too. */
let shut = false;
let heard = 0;
let held = 0;
let whose: string | undefined;
let chosen = 0;
/** When everything had to end. The window of a title from before that may only have begun to load. */
let ended = 0;
link.addEventListener("message", ({ data }: MessageEvent<Beat | Answer | Order>) => {
  if (away || typeof data === "string" || "child" in data) return;
  if (data.at <= ended) return order("close");
  heard = data.plays ? Date.now() : 0;
  held = data.holds ? Date.now() : 0;
  whose = data.of;
  chosen = data.since;
  // Of several pages the one that writes what is remembered counts a child's minutes.
  if (mine())
    link.postMessage({ child: !!curProfile().kids, shut: catalogue.lock.closed() } satisfies Answer);
});

/** The detached player has a picture. */
export const isDetached = (): boolean => Date.now() - heard < 2 * BEAT;
/** It has a connection of the provider, which a pause keeps. */
export const holdsDetached = (): boolean => Date.now() - held < 2 * BEAT;
/** That may be one of this account. */
export const sharesDetached = (account: string): boolean => holdsDetached() && (whose ?? account) === account;

/** When its viewer last asked for what it shows. */
export const chosenDetached = (): number => chosen;

const order = (what: Order): void => link.postMessage(what);

/** Settles when one that was told to close has let go of its connection. */
let left: Promise<unknown> = Promise.resolve();
export const hasLeft = (): Promise<unknown> => left;

export function closeDetached(): void {
  if (holdsDetached()) left = sleep(LEAVES);
  heard = held = 0;
  ended = Date.now();
  order("close");
}

/** It leaves the only connection to the application, and says so. */
export const pauseDetached = (): void => order("yield");

/** For the detached player: protected things aren't even named to whoever watches. */
export const isShut = (): boolean => shut;

export interface Detached {
  /** When its title was detached. */
  at(): number;
  /** When its viewer last asked for it. */
  since(): number;
  /** What it shows comes from a provider, and not from what this device has recorded. */
  reads(): boolean;
  /** From which account. */
  of(): string | undefined;
  close(): void;
  /** Leaves the connection to the application. */
  rest(): void;
}

/**
 * For the detached player: it says whether it plays, and closes when the application wants it to. With a child it also
 * closes when nobody answers: the application counts his minutes and knows when he goes to bed.
 */
export function answerFor(v: HTMLVideoElement, { at, since, reads, of, close, rest }: Detached): void {
  away = true;
  child = !!curProfile().kids;
  // Whether the code was given, the application is about to say.
  shut = child || opt("kidsMode") || !!S.pin;
  let alone: ReturnType<typeof setTimeout> | undefined;
  link.addEventListener("message", ({ data }: MessageEvent<Beat | Answer | Order>) => {
    if (data === "close") return close();
    if (data === "yield") {
      rest();
      return tell();
    }
    if (!("child" in data)) return;
    ({ child, shut } = data);
    clearTimeout(alone);
    alone = undefined;
  });
  const tell = (there = true) => {
    link.postMessage({
      at: at(),
      since: since(),
      plays: there && !v.paused,
      holds: there && reads() && v.hasAttribute("src"),
      of: of(),
    } satisfies Beat);
    if (child) alone ??= setTimeout(close, 2 * BEAT);
  };
  for (const change of ["play", "pause"]) v.addEventListener(change, () => tell());
  // As in the application.
  v.addEventListener("contextmenu", (e) => child && e.preventDefault());
  setInterval(() => tell(), BEAT);
  addEventListener("pagehide", () => tell(false));
  tell();
}
