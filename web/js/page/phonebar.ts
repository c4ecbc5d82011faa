import type { DialogSlice, LaterSlice, MenuItem, ShellSlice, SourceSlice } from "../types/ctx";
import { pageZoom } from "./zoom";

/** Below this width the page is laid out for a phone held upright. */
const NARROW = 700;
/** But a window wider than `PHONE`, and lower than so many times its width, has the list beside the picture. */
const PHONE = 560;
const UPRIGHT = 1.1;
/** Below this one names need the room of the categories, which then open over the list. */
const FOLDED = 900;
/** Below this height there is no room under the picture of a phone, and below the other one none beside anything. */
const SHORT = 640;
const LOW = 480;
/** Widths at which style sheets change something more: below 560 the root element has the class `w560`. */
const STEPS = [300, 360, 560, 700, 800, 1000, 1100, 1280, 1300];

/** So long a keyboard on the screen takes to go after the focus. */
const KEYBOARD = 500;

declare global {
  interface WindowEventMap {
    /** The page is laid out for another room. */
    "vyn:room": Event;
  }
}

const isField = (el: EventTarget | null): boolean =>
  el instanceof Element && el.matches("textarea, input:not([type=range], [type=checkbox], [type=radio])");
const MOVED = ["bFlt", "bSort", "bSrc", "bGrid", "bEpg", "bEdit", "bRec", "bPal"];

const byId = (id: string) => document.getElementById(id);

/** The Android bridge runs this before the modules of the page: there is no shell to import yet. */
type Shell = DialogSlice & ShellSlice & LaterSlice & Partial<SourceSlice>;
const shell = () => (globalThis as { __vyn?: { ctx: Shell } }).__vyn?.ctx;

function moreMenu(this: HTMLElement): void {
  const ctx = shell();
  if (!ctx) return;
  const press = (id: string, icon: string, label?: string | null): MenuItem[] => {
    const button = byId(id);
    return button && label ? [{ label, icon, fn: () => button.click() }] : [];
  };
  const { report, account } = ctx;
  ctx.pop(
    [
      ...press("bGrid", "layout", "Programme TV (grille)"),
      ...press("bEpg", "cal", "Sources du guide"),
      ...press("bSrc", "db", "Sources"),
      ...press("bRec", "rec", "Enregistrements"),
      ...press("bEdit", "edit", byId("bEdit")?.textContent?.trim()),
      ...press("bPal", "cmd", "Recherche globale et commandes"),
      ...(account ? [{ label: "Mon abonnement", icon: "shield", fn: () => account() }] : []),
      ...(report ? [{ label: "Signaler un problème", icon: "warn", fn: () => report() }] : []),
    ],
    { anchor: this },
  );
}

/** The button of the categories, and a press beside them, where they are folded. */
function onFolded(e: Event): void {
  if (!document.body.classList.contains("fold")) return;
  if (e.currentTarget === byId("groups") && e.target !== e.currentTarget) return;
  e.stopImmediatePropagation();
  shell()?.catSheet();
}

/**
 * Keeps the page fit for the room that there is: the size of the window, which `size` tells, divided by the one that
 * the user chose for what is in it. On a narrow page the search and the buttons have a row of their own, and the body
 * the class `narrow`; between that and a wide one it has the class `fold`. A page of little height is `short`, or even
 * `low`: a phone on its side. The answer lays it out again; call it when the window has another size.
 */
export function phoneBar(size: () => [width: number, height: number]): () => void {
  /** What stands in the first row for each element that went to the second. */
  const places = new Map<Element, Comment>();
  let watched: Element | undefined;
  let upright = true;

  function secondRow(top: Element): void {
    const row = Object.assign(document.createElement("div"), { id: "tb2" });
    const search = byId("q")?.closest("#top > *");
    for (const el of [search, ...MOVED.map(byId)]) {
      if (!el) continue;
      const place = document.createComment("");
      el.replaceWith(place);
      places.set(el, place);
      row.append(el);
    }
    const more = Object.assign(document.createElement("button"), {
      id: "bMore",
      type: "button",
      className: "tb",
      title: "Plus d'actions",
      ariaLabel: "Plus d'actions",
      textContent: "⋯",
      onclick: moreMenu,
    });
    row.append(more);
    top.append(row);
  }

  function layOut(): void {
    const top = byId("top");
    if (!top) return;
    const zoom = pageZoom();
    const [width, height] = size().map((px) => px / zoom) as [number, number];
    const { classList } = document.body;
    const before = classList.value;
    // A keyboard on the screen takes half of the height, and changes nothing else.
    if (!isField(document.activeElement)) {
      classList.toggle("short", height < SHORT);
      classList.toggle("low", height < LOW);
      upright = height >= UPRIGHT * width;
    }
    for (const step of STEPS) document.documentElement.classList.toggle(`w${step}`, width < step);
    // On its side a phone has no height for two bars.
    const narrow =
      width < NARROW && (upright || width <= PHONE) && !(classList.contains("low") && width > height);
    const folded = !narrow && width < FOLDED;
    const row = byId("tb2");
    if (narrow && !row) secondRow(top);
    if (!narrow && row) {
      for (const [el, place] of places) place.replaceWith(el);
      places.clear();
      row.remove();
    }
    classList.toggle("narrow", narrow);
    classList.toggle("fold", folded);
    if (!narrow && !folded) classList.remove("gsheet");
    if (classList.value !== before) dispatchEvent(new Event("vyn:room"));

    const measure = () => {
      const { offsetHeight } = top as HTMLElement;
      if (offsetHeight) document.documentElement.style.setProperty("--toph", `${offsetHeight}px`);
    };
    measure();
    if (watched === top || !globalThis.ResizeObserver) return;
    watched = top;
    for (const id of ["bGrp", "groups"]) byId(id)?.addEventListener("click", onFolded, true);
    new ResizeObserver(measure).observe(top);
  }

  addEventListener("focusout", ({ target }) => isField(target) && setTimeout(layOut, KEYBOARD));
  return layOut;
}
