import { dualOk } from "../../common/recorder/streams";
import { hear } from "../../js/changes";
import { note } from "../../js/lib/perf";
import { mine } from "../../js/store";
import type { CatalogItem } from "../../js/types/catalog";
import { C, type TvCtx } from "../ctx";
import { connLimit, liveUrls, nameOf, opt, srcOf } from "../data";
import { isClaimed, recordedWith } from "../rec";
import { depth, isFast, lastKey } from "../ui";

/** Such streams block small boxes. */
const UHD = /\b(?:4k|uhd|2160p?)\b/i;
/** Calls closer than this come from a held key. */
const RAPID = 260;

/** A host lets go of a held stream after a moment, unless it is asked again. */
const AGAIN = 1500;
/** Nobody is in a menu any more that has had no key for so long. */
const GONE = 5 * 60_000;

let starting: ReturnType<typeof setTimeout> | undefined;
let holding: ReturnType<typeof setInterval> | undefined;
/** What runs, held or not. */
let shown: { c: CatalogItem; silent: boolean; mute: boolean } | undefined;
let url = "";
let held = "";
let last = Number.NEGATIVE_INFINITY;
/** The last key before it began to run. */
let before = -1;
let left = -1;
/** What the screen is told until then. */
let because = "";

/** The first opaque colour under an element, for the masks of the video's round corners. */
export function pvBg(element: Element): string {
  for (let el: Element | null = element; el && el !== document.documentElement; el = el.parentElement) {
    const [r = 0, g = 0, b = 0, a = 1] = (getComputedStyle(el).backgroundColor.match(/[\d.]+/g) ?? []).map(
      Number,
    );
    if (a > 0.9) return `#${[r, g, b].map((v) => Math.round(v).toString(16).padStart(2, "0")).join("")}`;
  }
  return "#0b0f1a";
}

export const pvRad = (el: Element): number =>
  Number.parseFloat(getComputedStyle(el).borderTopLeftRadius) || 18;

/** Puts off the preview that is about to start. It is called at each key, and mostly there is none. */
function wait(): void {
  clearInterval(holding);
  if (starting === undefined) return;
  clearTimeout(starting);
  starting = undefined;
}

function hold(menu = false): void {
  wait();
  if (!shown || held) return;
  held = url;
  globalThis.VynAndroid?.previewHold?.();
  if (menu) holding = setInterval(holdOn, AGAIN);
}

function holdOn(): void {
  if (depth() > 1 && performance.now() - lastKey() < GONE) globalThis.VynAndroid?.previewHold?.();
  else stop(depth() > 1);
}

/** `away`: another player has the channel, so that nothing starts by itself until the next key. */
function stop(away = false, why = ""): void {
  if (away) [left, because] = [lastKey(), why];
  wait();
  if (!shown) return;
  shown = undefined;
  url = held = "";
  globalThis.VynAndroid?.previewStop?.();
  note("aperçu arrêté");
}

/** The host gives the picture up. Whoever has the connection now keeps it, until somebody presses a key here. */
export function previewLost(): void {
  // Of one that a key has left the news comes late. A screen that was only drawn anew is about to ask for it again.
  const leaving = held || starting !== undefined;
  if (shown && !(leaving && lastKey() !== before)) stop(true, "error");
}

/** The player takes the stream over: the host isn't told to stop it. */
export function forgetPreview(): void {
  wait();
  shown = undefined;
  url = held = "";
  C.pvState?.("");
}

/**
 * The subscription allows no further stream: another one would end a recording. A `silent` picture, which nobody asked
 * for, leaves the last one to whoever wants to watch on another device. Where nobody knows how many there are, a
 * recording may have that.
 */
function taken(c: CatalogItem, silent: boolean): boolean {
  if (isClaimed(c)) return true;
  const most = connLimit([srcOf(c)]);
  const recorded = recordedWith(c).length;
  return most ? recorded + Number(silent) >= most : silent && recorded > 0;
}

function refuse(why: string): void {
  stop();
  C.pvState?.(why);
}

/**
 * Ends a preview that nobody looks at any more. One with sound goes on, as somebody may listen, unless its connection
 * is wanted elsewhere, or nobody has touched anything for `long`.
 */
export function restPreview(long = false): void {
  if (shown && !(long || shown.mute || taken(shown.c, true))) return;
  const ended = !!shown;
  // Until the next key none starts by itself either, such as when a recording ends or another programme begins.
  stop(true);
  if (ended) C.pvState?.("");
}

const preview: TvCtx["preview"] = (c, box, { mute = false } = {}) => {
  wait();
  const now = performance.now();
  const rapid = isFast() || now - last < RAPID;
  last = now;
  if (!opt("tvPreview") || !c || !box) return stop();
  if (left === lastKey()) return refuse(because);
  if (C.barred()) return refuse("");
  if (!opt("tvPreview4k") && UHD.test(c.name)) return refuse("uhd");
  if (taken(c, mute)) return refuse("busy");
  const [main, alt] = liveUrls(c);
  if (shown && url !== main) hold();
  held = "";
  starting = setTimeout(() => begin(c, box, main, alt, mute), rapid ? 500 : 300);
};

function begin(c: CatalogItem, box: Element, main: string, alt: string, silent: boolean): void {
  starting = undefined;
  const host = globalThis.VynAndroid;
  if (!host?.preview || !box.isConnected || document.hidden || !mine()) return;
  if (depth() > 1 || C.isPlaying()) return;
  const { x, y, width: w, height: h } = box.getBoundingClientRect();
  const vol = silent || !opt("tvPreviewSound") ? 0 : 0.85;
  shown = { c, silent, mute: !vol };
  url = main;
  before = lastKey();
  note("aperçu vidéo");
  host.preview(
    JSON.stringify({
      id: c.id,
      name: nameOf(c),
      url: main,
      alt: alt || "",
      x,
      y,
      w,
      h,
      r: pvRad(box),
      bg: pvBg(box),
      vw: innerWidth,
      vol,
      dec: opt("tvDecoder"),
      once: !(dualOk(c) ?? connLimit([srcOf(c)]) > 1),
    }),
  );
}

export function installPreview(): void {
  Object.assign(C, { preview, previewHold: hold, previewStop: stop });
  hear("recording", () => shown && taken(shown.c, shown.silent) && refuse("busy"));
}
