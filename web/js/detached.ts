import { curProfile, mine } from "./store";

/* What the application and its detached player, each a page of its own, tell each other. */

const link = new BroadcastChannel("vyn-detached");

/** What the player says of itself: when its title was detached, whether it plays, and whether it has a connection. */
interface Beat {
  at: number;
  plays: boolean;
  holds: boolean;
  /** The account whose connection that is. */
  of?: string | undefined;
}

/** What the application answers at once, also while it is hidden and its timers rest. */
interface Answer {
  /** A child watches. */
  child: boolean;
}

const BEAT = 5000;
/** This page is the detached player. */
let away = false;
let heard = 0;
let held = 0;
let whose: string | undefined;
/** When everything had to end. The window of a title from before that may only have begun to load. */
let ended = 0;
link.addEventListener("message", ({ data }: MessageEvent<Beat | Answer | "close">) => {
  if (away || data === "close" || "child" in data) return;
  if (data.at <= ended) return link.postMessage("close");
  heard = data.plays ? Date.now() : 0;
  held = data.holds ? Date.now() : 0;
  whose = data.of;
  // Of several pages the one that writes what is remembered counts a child's minutes.
  if (mine()) link.postMessage({ child: !!curProfile().kids } satisfies Answer);
});

/** The detached player has a picture. */
export const isDetached = (): boolean => Date.now() - heard < 2 * BEAT;
/** It has a connection of the provider, which a pause keeps. */
export const holdsDetached = (): boolean => Date.now() - held < 2 * BEAT;
/** That may be one of this account. */
export const sharesDetached = (account: string): boolean => holdsDetached() && (whose ?? account) === account;

export function closeDetached(): void {
  heard = held = 0;
  ended = Date.now();
  link.postMessage("close");
}

/**
 * For the detached player: it says whether it plays, and closes when the application wants it to. With a child it also
 * closes when nobody answers: the application counts his minutes and knows when he goes to bed. `reads`: what it shows
 * comes from a provider, and not from what this device has recorded; `of`: from which account.
 */
export function answerFor(
  v: HTMLVideoElement,
  detachedAt: () => number,
  reads: () => boolean,
  close: () => void,
  of: () => string | undefined = () => undefined,
): void {
  away = true;
  let child = !!curProfile().kids;
  let alone: ReturnType<typeof setTimeout> | undefined;
  link.addEventListener("message", ({ data }: MessageEvent<Beat | Answer | "close">) => {
    if (data === "close") return close();
    if (!("child" in data)) return;
    child = data.child;
    clearTimeout(alone);
    alone = undefined;
  });
  const tell = (there = true) => {
    link.postMessage({
      at: detachedAt(),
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
