import { hear, tell } from "../changes";
import { KEY } from "./db";

/*
 * The same address can be open in several tabs, each with the state in its own memory. If all of them wrote, a tab
 * left open for days would undo what was set in another. So the tab opened last writes. The one before it saves what
 * it still holds, falls silent, and starts afresh when the user comes back to it.
 */

const OWNER = `${KEY}.page`;
/** How old the news of another tab may be for this one to save what it holds: a frozen tab hears of it hours later. */
const FRESH = 3000;

const BACKGROUND = ".bg";

const inPage = typeof document !== "undefined";
const me = `${Date.now()}.${Math.random().toString(36).slice(2)}${inPage && document.hidden ? BACKGROUND : ""}`;
const leaving: (() => void)[] = [];
let left = false;
let seen = inPage && !document.hidden;
let state: "active" | "handing over" | "silent" = "active";

function owner(): string {
  try {
    return localStorage.getItem(OWNER) ?? me;
  } catch {
    return me;
  }
}

/** Whether this page may write the catalogue. One that hands over may not: its successor may have read it. */
export const isOwner = (): boolean => inPage && state === "active" && owner() === me;

/** Whether this page may write what the device remembers. */
export const mine = (): boolean => (inPage && state === "handing over") || isOwner();

/**
 * What nobody pressed goes through this, right before it acts: timers, the end of a wait, what the device tells. A page
 * that another one has taken over from does none of it.
 */
export const unasked =
  <A extends unknown[], R>(f: (...args: A) => R) =>
  (...args: A): R | undefined =>
    mine() ? f(...args) : undefined;

/** From now on this page writes nothing. */
export function fallSilent(): void {
  state = "silent";
}

/** Runs `f` each time the user may be leaving for good: the page is hidden or closed. */
export function onLeave(f: () => void): void {
  leaving.push(f);
}

/** True while the page is told that it is hidden or closed: what is to be written can't wait. */
export const isLeaving = (): boolean => left;

function leave(): void {
  left = true;
  setTimeout(() => (left = false));
  for (const f of leaving) f();
}

function claim(): void {
  try {
    localStorage.setItem(OWNER, me);
  } catch {}
}

/** Another tab took over. What plays here should stop: its position would be lost. */
function retire(other: string): void {
  if (state === "silent") return;
  if (!document.hidden && other.endsWith(BACKGROUND)) {
    claim();
    return;
  }
  const fresh = Date.now() - Number.parseInt(other, 10) < FRESH;
  state = seen && fresh ? "handing over" : "silent";
  tell("retired");
  leave();
  state = "silent";
  restartWhenBack();
}

/** Starts again with what is stored now, and without saving what is in memory. */
function restart(): void {
  state = "silent";
  location.reload();
}

function restartWhenBack(): void {
  const back = () => {
    if (!document.hidden) restart();
  };
  // Of the focus, the window's own only: not that of a field in it.
  for (const e of ["focus", "visibilitychange"]) addEventListener(e, back);
  for (const e of ["pointerdown", "keydown"]) addEventListener(e, back, true);
}

/** A small window of ours, such as the detached player: it reads the state and leaves it alone. */
function isGuest(): boolean {
  try {
    const by = window.opener as Window | null;
    return !!by && by.location.origin === location.origin && by.location.pathname !== location.pathname;
  } catch {
    return false;
  }
}

if (inPage) {
  if (isGuest()) state = "silent";
  else {
    claim();
    addEventListener("storage", (e) => {
      if (e.key === OWNER && e.newValue && e.newValue !== me) retire(e.newValue);
      // The tab before this one still had something to save, after this one had read the state.
      if (e.key === KEY && e.newValue && mine()) restart();
    });
    addEventListener("pageshow", (e) => {
      if (e.persisted && !mine()) restart();
    });
  }
  addEventListener("pagehide", leave);
  hear("hidden", leave);
  addEventListener("visibilitychange", () => {
    seen = true;
    if (document.hidden) leave();
  });
}
