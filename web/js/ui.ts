import { tell } from "./changes";
import { apply } from "./i18n";
import { placeOf } from "./lib/notice";
import { pageZoom } from "./page/zoom";
import type { AskOptions, DialogSlice, MenuItem, MenuPlace, ToastKind, ToastOptions } from "./types/ctx";
import { $, $$, draw, html, ic, type Markup, make } from "./util";

export { pageZoom } from "./page/zoom";

/*
 * How the PC and phone face speaks to its user and asks back. A page behind an open dialog is inert, so menus
 * and notices live in the dialog on top and float above it.
 */

const EDGE = 8;

/** The full-screen locks and questions. */
const LOCKS = "#alock, #curfew, #stime, #dProf.who[open]";

/** True while a full-screen lock or question covers the page. Nothing behind it may open, play or answer a key. */
export const lockShown = (): boolean => !!$(LOCKS);

const topDialog = (): HTMLDialogElement | undefined => $$<HTMLDialogElement>("dialog[open]").pop();

/** Above everything, placed from the window even inside a dialog with a filter. Older engines keep its fixed place. */
function float(el: HTMLElement): void {
  if (!el.showPopover) return;
  el.popover ??= "manual";
  if (!el.matches(":popover-open")) el.showPopover();
}

// Warning bar

let warnTimer: ReturnType<typeof setTimeout> | undefined;

/** One line over the picture, for 3.5 s. */
export function warnBar(text: string): void {
  const bar = $("#warnb");
  if (!bar) return;
  draw(bar, text);
  bar.classList.add("on");
  clearTimeout(warnTimer);
  warnTimer = setTimeout(() => bar.classList.remove("on"), 3500);
}

// Notices

const ICONS: Record<ToastKind, string> = {
  ok: "check",
  err: "warn",
  warn: "warn",
  info: "info",
  bell: "bell",
};

/** Notices on screen, until they start to leave. */
const notices = new Map<HTMLElement, { text: string; timer: ReturnType<typeof setTimeout> }>();
let column: HTMLElement | null = null;

/** Brings the notices where they can be seen and pressed. */
function placeNotices(): void {
  column = $("#toasts") ?? column;
  if (!column) return;
  const home = topDialog() ?? document.body;
  if (column.parentElement !== home) {
    for (const el of column.children) el.classList.add("still");
    home.append(column);
  }
  if (document.fullscreenElement && home === document.body) column.removeAttribute("popover");
  else float(column);
  clearOf(home);
}

/** The least room for notices beside a dialog. */
const NARROW = 240;

/** Moves the notices where they don't cover a dialog. */
function clearOf(home: HTMLElement): void {
  const { style, lastElementChild: last } = column!;
  column!.removeAttribute("style");
  if (home === document.body || !last) return;
  const z = pageZoom();
  const { top, right, bottom } = home.getBoundingClientRect();
  const page = { w: innerWidth / z, h: innerHeight / z };
  const own = { w: (last as HTMLElement).offsetWidth, h: column!.offsetHeight };
  const place = placeOf({ top: top / z, right: right / z, bottom: bottom / z }, page, own, 2 * EDGE, NARROW);
  if (place === "top") style.inset = `${2 * EDGE}px 0 auto`;
  else if (place !== "own") style.left = `${right / z}px`;
}

function leave(el: HTMLElement): void {
  clearTimeout(notices.get(el)?.timer);
  notices.delete(el);
  el.classList.add("out");
  setTimeout(() => el.remove(), 300);
}

function stay(el: HTMLElement, text: string, ms: number): void {
  clearTimeout(notices.get(el)?.timer);
  notices.set(el, { text, timer: setTimeout(leave, ms, el) });
}

export const toast: DialogSlice["toast"] = (text, kind = "info", { action, ms }: ToastOptions = {}) => {
  if (document.fullscreenElement) warnBar(text);
  placeNotices();
  if (!column) return;
  const same = [...notices].find(([el, shown]) => shown.text === text && el.isConnected)?.[0];
  if (same && !action) return stay(same, text, ms ?? 3400);

  const el = make(
    html`<div class="toast ${kind}" role="${kind === "err" ? "alert" : "status"}">${ic(ICONS[kind] ?? "info", 16)}<span>${text}</span>${
      action && html`<button type="button" class="btn pri">${action.label}</button>`
    }</div>`,
  );
  $("button", el)?.addEventListener("click", () => {
    leave(el);
    action!.fn();
  });
  column.append(el);
  while (column.childElementCount > 4) {
    const oldest = column.firstElementChild as HTMLElement;
    clearTimeout(notices.get(oldest)?.timer);
    notices.delete(oldest);
    oldest.remove();
  }
  stay(el, text, ms ?? (action ? 9000 : 3400));
  clearOf(column.parentElement!);
};

/** Takes all notices away: they were for somebody else. */
export const dropNotices = (): void => [...notices.keys()].forEach(leave);

// Dialogs

/** The head of a dialog: its title, which names it, what else stands there, and the way out. */
export const dlgHead = (id: string, title = "", more?: Markup): Markup => html`<header>
  <h2 id="${id}">${title}</h2>${more}
  <button type="button" data-close title="Fermer" aria-label="Fermer">${ic("x", 20)}</button>
</header>`;

export const openDlg: DialogSlice["openDlg"] = (target) => {
  const dialog = typeof target === "string" ? $<HTMLDialogElement>(target)! : target;
  if (dialog.open) return dialog;
  closePop();
  // The one on top is looked for at the end of the page.
  const below = topDialog();
  if (below && below.compareDocumentPosition(dialog) & Node.DOCUMENT_POSITION_PRECEDING) below.after(dialog);
  dialog.showModal();
  changed = true;
  // Without any, moving them would cost a layout for nothing.
  if (notices.size) placeNotices();
  tell("over");
  return dialog;
};

/** Closes the dialog on top as its user would, unless it is a lock or wants to stay. */
export function closeTopDlg(): void {
  const dialog = topDialog();
  if (!dialog || dialog.matches(LOCKS)) return;
  if (dialog.dispatchEvent(new Event("cancel", { cancelable: true }))) dialog.close();
}

/** Closes every dialog, for what is to be seen on the page behind them. */
export function closeDlgs(): void {
  for (const dialog of $$<HTMLDialogElement>("dialog[open]").reverse()) dialog.close();
}

document.addEventListener("click", (e) => {
  (e.target as Element).closest("[data-close]")?.closest("dialog")?.close();
});

let asking: Promise<unknown> | undefined;
/** Questions of before have nobody left to answer them. */
let dropped = 0;

/**
 * Asks for a text, a PIN or a confirmation, or says something. Null when it was closed any way but OK. One
 * question at a time: the next waits for its turn.
 */
export const ask = ((options: AskOptions): Promise<string | true | null> => {
  const before = dropped;
  const inTurn = (): Promise<string | true | null> => {
    if (asking) return asking.then(inTurn);
    if (before !== dropped) return Promise.resolve(null);
    const answer = prompt(options);
    asking = answer;
    return answer;
  };
  return inTurn();
}) as DialogSlice["ask"];

/** Answers the questions that wait for their turn with null, once the open one is closed. */
export const dropAsked = (): void => void dropped++;

function prompt(o: AskOptions): Promise<string | true | null> {
  const dialog = $<HTMLDialogElement>("#dAsk")!;
  const form = $<HTMLFormElement>("#askF")!;
  const title = $("#askT")!;
  const message = $("#askM")!;
  const input = $<HTMLInputElement>("#askI")!;
  const ok = $<HTMLButtonElement>("#askO")!;
  const cancel = $<HTMLButtonElement>("#askC")!;
  const typed = typeof o.value === "string";

  draw(title, o.title ?? "");
  title.hidden = !o.title;
  draw(message, (o.html as Markup | undefined) || o.msg || "");
  message.hidden = !o.html && !o.msg;
  input.hidden = !typed;
  input.value = o.value ?? "";
  input.type = o.secret ? "password" : "text";
  input.inputMode = o.secret === true ? "numeric" : "text";
  input.placeholder = o.ph ?? "";
  input.ariaLabel = o.ph || o.title || o.msg || "";
  ok.textContent = o.ok ?? "OK";
  ok.className = o.danger ? "btn dg" : "btn pri";
  cancel.textContent = o.cancel ?? "Annuler";
  cancel.hidden = !!o.info;
  cancel.onclick = () => dialog.close();

  return new Promise((resolve) => {
    let answer: string | true | null = null;
    form.onsubmit = (e) => {
      e.preventDefault();
      // The second press of Enter that sent the code before.
      if (o.secret === true && !input.value) return input.focus();
      answer = typed ? input.value : true;
      dialog.close();
    };
    dialog.onclose = () => {
      asking = undefined;
      input.value = "";
      resolve(answer);
    };
    openDlg(dialog);
    if (typed) input.select();
    // What can't be undone takes more than a second press of the key that led here.
    (typed ? input : o.danger && !o.kept ? cancel : ok).focus();
  });
}

// Menus

let menu: HTMLElement | undefined;
let opener: Element | null = null;
let closed = () => {};
/** How wide the window is, also on phones, which show a page that is too wide smaller. */
const windowWidth = (): number => document.documentElement.clientWidth;
/** As it was when the menu got its place. */
let width = 0;

export const popOpen = (): boolean => !!menu?.isConnected;

/** Closes the open menu; the focus goes back to where it was. */
export const closePop = (): void => {
  if (!menu) return;
  const hadFocus = menu.contains(document.activeElement);
  menu.remove();
  menu = undefined;
  if (hadFocus && opener instanceof HTMLElement) opener.focus({ preventScroll: true });
  tell("over");
  closed();
};

function entry(item: MenuItem, i: number): Markup {
  if ("sep" in item) return html`<hr>`;
  if ("hdr" in item) return html`<div class="hdr" role="presentation">${item.hdr}</div>`;
  const { label, icon, on, cls } = item;
  return html`<button type="button" role="menuitem" data-i="${i}" class="${cls} ${on && "on"}" ${
    on && html`aria-current="true"`
  }>${icon && ic(icon, 16)}<span>${label}</span>${on && ic("check", 16)}</button>`;
}

/** Left and top of a menu in the window: on its anchor, at its point, or in the middle. */
function menuPlace(el: HTMLElement, place?: MenuPlace): [number, number] {
  const z = pageZoom();
  const [w, h] = [el.offsetWidth, el.offsetHeight];
  const right = innerWidth / z - w;
  const bottom = innerHeight / z - h;
  let [x, y] = [right / 2, bottom / 2];
  if (place && "anchor" in place) {
    let { anchor } = place;
    // A button that isn't shown lends its menu the place of what is around it.
    while (!anchor.getClientRects().length && anchor.parentElement) anchor = anchor.parentElement;
    const a = anchor.getBoundingClientRect();
    x = a.right / z - w;
    y = a.top / z - h - EDGE;
    if (y < EDGE) y = a.bottom / z + EDGE;
  } else if (place && Number.isFinite(place.x) && Number.isFinite(place.y)) {
    [x, y] = [place.x / z, place.y / z];
  }
  return [Math.max(EDGE, Math.min(x, right - EDGE)), Math.max(EDGE, Math.min(y, bottom - EDGE))];
}

function onMenuKey(this: HTMLElement, e: KeyboardEvent): void {
  if (e.ctrlKey || e.altKey || e.metaKey) return;
  e.stopPropagation();
  const entries = $$("button", this);
  const at = entries.indexOf(document.activeElement as HTMLElement);
  const go = (i: number) => {
    e.preventDefault();
    entries[(i + entries.length) % entries.length]?.focus();
  };
  if (e.key === "ArrowDown") go(at + 1);
  else if (e.key === "ArrowUp") go(at < 0 ? -1 : at - 1);
  else if (e.key === "Home") go(0);
  else if (e.key === "End") go(-1);
  else if (e.key === "Escape") {
    // A dialog around the menu would close with it.
    e.preventDefault();
    closePop();
  } else if (e.key === "Tab") closePop();
}

export const pop: DialogSlice["pop"] = (items, place) => {
  closePop();
  opener = document.activeElement;
  const el = make(html`<div class="pop" role="menu" tabindex="-1">${items.map(entry)}</div>`);
  menu = el;
  (topDialog() ?? document.fullscreenElement ?? document.body).append(el);
  float(el);
  // Its place depends on how long its words are.
  apply(el);
  const [x, y] = menuPlace(el, place);
  width = windowWidth();
  el.style.left = `${x}px`;
  el.style.top = `${y}px`;

  el.addEventListener("keydown", onMenuKey);
  el.addEventListener("click", (e) => {
    const chosen = (e.target as Element).closest<HTMLElement>("[data-i]");
    if (!chosen) return;
    const item = items[Number(chosen.dataset["i"])]!;
    closePop();
    if ("fn" in item) item.fn?.();
  });
  const first = $("button.on", el) ?? $("button", el) ?? el;
  first.focus({ preventScroll: true });
  if (el.scrollHeight > el.clientHeight) first.scrollIntoView({ block: "nearest" });
  tell("over");
  return new Promise((done) => {
    closed = done;
  });
};

/**
 * For a menu that has to be waited for: asked before, it tells afterwards whether the menu may open. The user may have
 * opened something else by then, or be writing.
 */
export function whileHere(): () => boolean {
  const [dialog, at] = [topDialog(), document.activeElement];
  return () => {
    const now = document.activeElement;
    if (popOpen() || lockShown() || topDialog() !== dialog) return false;
    return now === at || !now?.matches("input, textarea");
  };
}

/** Of a mouse's buttons, these press what is on the page. Those at its side go back and forth. */
const PRESSES = 3;

/** A finger has closed the menu. That is all its tap does: what it lands on lay behind. */
let tapped = false;
/** A dialog has come or gone since the first of several clicks in a row. The others were for what was there before. */
let changed = false;
addEventListener(
  "pointerdown",
  (e) => {
    const outside = !!menu && e.button < PRESSES && !menu.contains(e.target as Node);
    tapped = outside && e.pointerType === "touch";
    if (outside) closePop();
  },
  true,
);
// Nor do they move the focus there.
addEventListener("mousedown", (e) => changed && e.detail > 1 && e.preventDefault(), true);
addEventListener(
  "click",
  (e) => {
    if (e.detail === 1) changed = false;
    // Keys and programs press without a click to count.
    if (!e.detail || !(tapped || changed)) return;
    tapped = false;
    e.preventDefault();
    e.stopPropagation();
  },
  true,
);
addEventListener("blur", closePop);
// Its place is another one now. A keyboard on the screen changes the height alone.
addEventListener("resize", () => menu && windowWidth() !== width && closePop());
document.addEventListener("fullscreenchange", () => {
  closePop();
  placeNotices();
});
document.addEventListener(
  "close",
  (e) => {
    const dialog = e.target as Element;
    changed = true;
    if (menu && dialog.contains(menu)) closePop();
    // One that goes for good must not take them along.
    if (notices.size || dialog.contains(column)) placeNotices();
  },
  true,
);

/** What the shell hands on to its features. */
export const dialogs: DialogSlice = { toast, ask, pop, closePop, openDlg };
