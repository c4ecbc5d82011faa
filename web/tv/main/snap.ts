import { hear } from "../../js/changes";
import { add, note } from "../../js/lib/perf";
import { SNAP_KEY, type Snapshot } from "../../js/lib/snapshot";
import { MINUTE } from "../../js/lib/units";
import { $$, sleep } from "../../js/util";
import { D, opt } from "../data";
import { profiles, unlocked } from "../profiles";
import { sizeFactor } from "../theme";
import { $, depth, onAnyKey, whenIdle } from "../ui";
import { current, HOME } from "./shell";
import { playing } from "./state";

/* The first screen as it was last seen, for the next start: see `lib/snapshot`. */

const MOST = 1_500_000;

/** What moves by itself or tells the time, and would be wrong by then. */
const LIVELY =
  ".home-corner, .home-hero.live, canvas, iframe, video, .dtv, .pvw > :not(.lg), .spin, [hidden]";
/** What takes up room and isn't seen: the labels of the closed rail, and titles that their posters cover. */
const UNSEEN =
  "#rail .it > :not(.ic), #rail .brand > span, #pg-home:not(.home-wait) > .home-coming, .po.ld > .t";
/** Rows, cards and what stands in them, of which there are many more than fit on the screen. */
const MANY = ".row, .cell, .rw, .cardw, .card > *";
/** These follow the first picture, which is there sooner without them. */
const LATER = "svg, img, .po.ld";

/** What the body's classes say of this moment only. */
const PASSING = new Set(["railon", "hid", "ready"]);

/** Another screen opens the next start, or somebody is asked for first. */
const useless = (): boolean => opt("tvStart") !== "home" || (opt("askProfile") && profiles().length > 1);

type Beyond = (el: HTMLElement) => boolean;

/**
 * Tells whether a row, a card or a part of it isn't rendered, or lies outside the screen when every row stands at its
 * beginning.
 */
function edges(): Beyond {
  const view = $("#view")!;
  const { clientHeight, clientWidth } = view;
  const { bottom: end } = view.getBoundingClientRect();
  const places = new Map<Element | null, [x: number, y: number]>([
    [view, [0, 0]],
    [null, [0, 0]],
  ]);
  const place = (el: HTMLElement): [number, number] => {
    const known = places.get(el);
    if (known) return known;
    const [x, y] = place(el.offsetParent as HTMLElement);
    const here: [number, number] = [x + el.offsetLeft, y + el.offsetTop];
    places.set(el, here);
    return here;
  };
  return (el) => {
    // These have a place of their own, the others follow each other below what stands above them.
    if (el.matches(".row, .cell")) {
      const { top, bottom } = el.getBoundingClientRect();
      return bottom < 0 || top > end;
    }
    // Not rendered, or inside an icon, which has no `offsetParent` either.
    if (!el.offsetParent) return true;
    const [x, y] = place(el);
    return y > clientHeight || x > clientWidth;
  };
}

/** The markup of a part of the page, as it looks when nothing is selected and nothing has moved. */
function still(part: Element, beyond: Beyond): string {
  // In a document of its own: the page would ask for the pictures of a copy again.
  const copy = document.implementation.createHTMLDocument().importNode(part, true) as HTMLElement;
  const many = $$(MANY, copy);
  const later = $$(LATER, copy);
  let gone: Element | undefined;
  for (const [i, el] of $$(MANY, part).entries()) {
    if (gone?.contains(el) || !beyond(el)) continue;
    gone = el;
    many[i]!.remove();
  }
  for (const el of $$(`${LIVELY}, ${UNSEEN}`, copy)) el.remove();
  for (const el of [copy, ...$$(".on, .f", copy)]) el.classList.remove("on", "f");
  for (const el of $$(".rin, .tr", copy)) el.style.transform = "";
  for (const [i, now] of $$(LATER, part).entries()) {
    const el = later[i]!;
    // Gone, or inside another one.
    if (!copy.contains(el)) continue;
    const place = copy.ownerDocument.createElement("template");
    // What covers its surroundings takes no room in them.
    const { position, margin } = getComputedStyle(now);
    if (position !== "absolute")
      place.style.cssText = `width: ${now.clientWidth}px; height: ${now.clientHeight}px; margin: ${margin}`;
    el.replaceWith(place);
    place.content.append(el);
  }
  if (copy.classList.contains("page")) copy.classList.add("vis");
  return copy.outerHTML;
}

/** Keeps the first screen for the next start, while the user rests on it. What a code protects is never kept. */
function saveSnap(): void {
  note("capture de l'accueil");
  if (useless()) return localStorage.removeItem(SNAP_KEY);
  const page = current();
  const rail = $("#rail");
  if (page?.id !== HOME || !rail || depth() > 1 || playing() || unlocked() || $("#saver")) return;
  const beyond = edges();
  const html = still(rail, beyond) + still(page.el, beyond);
  if (html.length > MOST) return;
  const cls = [...document.body.classList].filter((c) => !PASSING.has(c)).join(" ");
  const css = document.documentElement.style.cssText;
  const data = { ...document.body.dataset };
  const snap: Snapshot = { v: 1, at: Date.now(), css, cls, data, z: sizeFactor(), p: page.id, html };
  try {
    localStorage.setItem(SNAP_KEY, JSON.stringify(snap));
  } catch {
    // The storage is full: the next start does without.
  }
}

async function after(ms: number, rest: number): Promise<void> {
  await sleep(ms);
  await whenIdle(rest);
  saveSnap();
}

export function installSnap(): void {
  void after(8000, 3000);
  setInterval(after, 10 * MINUTE, 0, 5000);
  hear("hidden", saveSnap);
  // What is kept has the old colours, or shows what may no longer be seen.
  const forget = () => {
    localStorage.removeItem(SNAP_KEY);
    void after(0, 8000);
  };
  hear(["look", "profile", "hide", "language"], forget);
  hear("option", (k) => (k === "kidsMode" || k === "tvAdult") && forget());
}

/** What the screen in front still lacks: programmes, and pictures. */
async function complete(): Promise<void> {
  await D.epgReady;
  // The screen follows the guide soon after.
  await sleep(120);
  const missing = $$<HTMLImageElement>(".page.vis img[src]", $("#view")!).filter((img) => {
    if (img.complete) return false;
    const { top, left } = img.getBoundingClientRect();
    return top < innerHeight && left < innerWidth;
  });
  await Promise.all(missing.map((img) => img.decode().catch(() => {})));
}

/** The picture of the last time gives way to the screen itself: once that is as complete, or at the first key. */
export function dropSnap(): void {
  let snap = $("#snap");
  if (!snap) return;
  const drop = () => {
    const el = snap;
    // `onAnyKey` keeps this function for good, which must not keep the removed element in memory.
    snap = null;
    if (!el) return;
    el.classList.add("out");
    add("snapReal", performance.now() - (globalThis.__snapAt ?? 0));
    setTimeout(() => el.remove(), 450);
  };
  onAnyKey(drop);
  void Promise.race([complete(), sleep(2500)]).then(drop);
}
