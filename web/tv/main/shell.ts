import { hear, timesTold } from "../../js/changes";
import { note } from "../../js/lib/perf";
import { MINUTE } from "../../js/lib/units";
import { draw, html, ic, mark, timeFr } from "../../js/util";
import { C } from "../ctx";
import { D, opt } from "../data";
import type { Page } from "../pages";
import { type ScreenRecord, screens } from "../screens";
import { lowMem } from "../theme";
import { dropTip, tip } from "../tips";
import { $, depth, hooks, Menu, onAnyKey, placeToast, popLayer, setBase, toast, top, whenIdle } from "../ui";
import { logErr, playing } from "./state";

declare module "../ctx" {
  interface TvCtx {
    /** Who watches needs the parental code for the settings, and hasn't given it lately. */
    settingsLocked(): boolean;
    /** True once he did. */
    openSettings(): Promise<boolean>;
  }
}

declare global {
  var __vynPages: Record<string, Page>;
  var __vynGo: (page: string) => void;
}

/** The screen that Back ends on. Without a subscription it welcomes. */
export const HOME = "home";

/** So long the selection of the rail rests on a screen before that is shown, ms. */
const CHOSEN = 260;
/** A screen that is looked at from the rail is brought up to date later, when the keys rest; ms. */
const LOOKED_AT = 650;
const RESTS = 800;
/** A small box gets back the memory of a screen that was left so long ago. */
const LEFT = 2 * MINUTE;

/** The screens that were built. */
export const PAGES: Record<string, Page> = {};
/** Those whose module is being loaded. */
const coming = new Map<string, Promise<Page>>();

let rail: Menu;
let shown: Page | undefined;
/** The screen about to be shown. Once the user has entered it, `keys` holds what he presses until it is there. */
let next: { id: string; keys?: string[] } | undefined;
let moving: ReturnType<typeof setTimeout> | undefined;
let deferred: ReturnType<typeof setTimeout> | undefined;
const releasing = new Map<Page, ReturnType<typeof setTimeout>>();

export const current = (): Page | undefined => shown;
/** Some screen is shown, or on its way. */
export const begun = (): boolean => !!(shown || next);

/** What is known of a screen, when this device has it. */
export const screenOf = (id: string): ScreenRecord | undefined => screens().find((s) => s.id === id);

const closed = (id: string): boolean => !!screenOf(id)?.pin && C.settingsLocked();

/** Somebody else watches. A child doesn't stay where only a code leads. */
export function newViewer(): void {
  if (shown && closed(shown.id)) go(HOME);
}

function buildRail(): void {
  const el = $("#rail")!;
  draw(
    el,
    html`<div class="brand">${mark()}<span>Vyn <em>TV</em></span></div>
      <div class="items">${screens().map(
        ({ id, label, icon }) =>
          html`<div class="it" data-s="${id}">${ic(icon, 34)}<span>${label}</span></div>`,
      )}</div>`,
  );
  rail = new Menu($(".items", el)!, {
    scroll: false,
    move: (_, item) => {
      clearTimeout(moving);
      const id = item.dataset["s"]!;
      next = { id };
      moving = setTimeout(go, CHOSEN, id, false);
    },
    ok: (_, item) => go(item.dataset["s"]!),
  });
  onAnyKey((k) => {
    if (next?.keys) return !!next.keys.push(k);
    if (k !== "right" || depth() > 1 || shown?.cur !== "rail") return false;
    // The one that is selected, not the one still shown: he may be quicker than the rail, or it wants a code.
    const id = next?.id ?? rail.list()[rail.i]!.dataset["s"]!;
    if (id === shown.id && !next && !closed(id)) return false;
    go(id);
    return true;
  });
}

// Building and loading

function place(id: string, page: Page): Page {
  PAGES[id] = page;
  page.attach(rail);
  $("#view")!.append(page.el);
  page.dirty = true;
  return page;
}

/** The screen `id`, built at its first use; a promise while its module is on its way. */
export function getPage(id: string): Page | Promise<Page> {
  const known = PAGES[id] ?? coming.get(id);
  if (known) return known;
  const made = screenOf(id)!.make();
  if (!(made instanceof Promise)) return place(id, made);
  const page = made.then((p) => place(id, p)).finally(() => coming.delete(id));
  coming.set(id, page);
  return page;
}

/** Back, pressed before the screen that was entered is there: the user stays where he is. */
export function stay(): boolean {
  if (!next?.keys) return false;
  if (shown) go(shown.id, false);
  return true;
}

/** Shows a screen once it has been loaded, unless the user has gone elsewhere meanwhile. */
async function goLater(id: string, enter: boolean, page: Promise<Page>): Promise<void> {
  const keys: string[] = [];
  const mine = (next = enter && depth() < 2 ? { id, keys } : { id });
  const there = await page.catch((e) => logErr(`écran ${id} : ${e}`));
  if (next !== mine) return;
  next = undefined;
  if (there) {
    go(id, enter);
    for (const k of keys) globalThis.__tvKey(k, 0);
    return;
  }
  toast("Cet écran ne s'ouvre pas : relancez Vyn TV", "err");
  if (!shown && id !== HOME) go(HOME);
}

// Going from one to the other

export function go(name: string, enter = true): void {
  const n = screenOf(name) ? name : HOME;
  const { tip: hint } = screenOf(n)!;
  clearTimeout(moving);
  next = undefined;
  note("changement de page");
  if (closed(n)) {
    if (enter) void C.openSettings().then((right) => right && go(n, enter));
    return;
  }
  if (D.quick && n !== HOME) void D.loadFull?.();

  const page = getPage(n);
  if (page instanceof Promise) return void goLater(n, enter, page);
  if (page !== shown) show(page, enter);
  rail.i = rail.list().findIndex((el) => el.dataset["s"] === n);
  rail.draw();
  if (depth() > 1) return;
  if (!enter) {
    page.focus("rail");
    return;
  }
  page.enter();
  // A screen with nothing to select leaves the focus where keys still lead somewhere.
  if (!page.z[page.cur]?.can()) page.focus("rail");
  if (hint) tip(hint, () => !!playing());
}

function show(page: Page, enter: boolean): void {
  const left = shown;
  shown = page;
  if (left) {
    left.el.classList.remove("vis");
    left.left?.();
    left.minute = timesTold("minute");
    if (screenOf(left.id)?.lively) left.dirty = true;
    relLater(left);
  }
  page.el.classList.add("vis");
  clearTimeout(deferred);
  if (page.dirty && (enter || !page.drawn)) page.renew();
  else if (page.dirty)
    deferred = setTimeout(async () => {
      await whenIdle(RESTS);
      if (page === shown && page.dirty) page.renew();
    }, LOOKED_AT);
  else if (page.minute !== timesTold("minute")) page.tick?.();
  setBase(page);
  document.body.dataset["page"] = page.id;
  for (const el of rail.list()) el.classList.toggle("cur", el.dataset["s"] === page.id);
}

function relLater(page: Page): void {
  if (!lowMem() || page.id === HOME) return;
  clearTimeout(releasing.get(page));
  releasing.set(
    page,
    setTimeout(() => {
      const over = top();
      if (page !== shown && !(over && page.el.contains(over.el))) page.release();
    }, LEFT),
  );
}

function clock(): void {
  const el = $("#clock")!;
  el.hidden = !opt("tvClock");
  el.textContent = timeFr(Date.now());
}

/**
 * Waits for the whole catalogue, which what was asked for right after the start needs. False when the user has opened
 * something else meanwhile.
 */
export async function wholeList(): Promise<boolean> {
  const layer = top();
  const id = playing()?.c.id;
  await D.loadFull?.();
  return layer === top() && id === playing()?.c.id;
}

/** Every layer closes, one by one, so that each can put its things away. */
export function closeLayers(): void {
  for (let left = depth(); left > 1; left--) popLayer();
}

export function installShell(): void {
  buildRail();
  Object.assign(C, { go, home: () => HOME, clock });
  hear(["minute", "shown"], clock);
  hear("option", (k) => k === "tvClock" && clock());
  hooks.layer = ({ el }) => {
    dropTip();
    requestAnimationFrame(placeToast);
    if (!el.matches(".dlg:not(.busy)")) C.previewStop();
  };
  globalThis.__vynPages = PAGES;
  globalThis.__vynGo = (n) => go(n);
}
