import { placeOf } from "../../js/lib/notice";
import { note } from "../../js/lib/perf";
import { $, $$, draw, html, ic, insert, type Markup } from "../../js/util";
import { KEYS } from "../press";
import { askText, type PromptRequest } from "./field";
import { inField, popLayer, pushLayer } from "./nav";
import { Menu } from "./rows";
import { Layer } from "./screen";

export interface ChoiceItem<V = unknown> {
  l: string;
  /** The label is a name, the same in every language. */
  own?: true;
  v: V;
  /** A line under the label. */
  d?: string;
  icon?: string;
  /** A round picture, else a coloured dot, before the label. */
  img?: string;
  color?: string;
  danger?: boolean;
}

export interface ChooseOptions {
  text?: string;
  wide?: boolean;
  /** The title is a name, the same in every language. It is one beside a poster too. */
  own?: true;
  /** Shown beside the title, with `sub` under it: the poster of what is asked about. */
  head?: Markup;
  sub?: string;
  /** The choice selected at first. Without, it is the one in force, else the first that can be undone. */
  at?: number;
  /** Told the place of each choice that the selection passes. */
  move?: ((i: number) => void) | undefined;
  /** Closes the dialog, when nobody has answered and the question is no longer one. */
  signal?: AbortSignal;
}

/** Choices drawn at once; of a longer list the others follow in portions, while the dialog is in use. */
const AT_ONCE = 50;
const FIRST = 40;
const PORTION = 60;

const choice =
  (cur: unknown) =>
  (c: ChoiceItem): Markup =>
    html`
  <div class="it ${c.v === cur && "cur"} ${c.danger && "danger"}">
    ${
      c.img
        ? html`<img class="av" src="${c.img}" alt="" loading="lazy" referrerpolicy="no-referrer">`
        : c.color && html`<i class="dot" style="--c:${c.color.split(";")[0]}"></i>`
    }${c.icon && ic(c.icon, 30)}
    <span><b ${c.own && html`translate="no"`}>${c.l}</b>${c.d && html`<small>${c.d}</small>`}</span>
    ${c.v === cur && ic("check", 30)}
  </div>`;

/** Shows a layer until `end` is called, once. The answer comes when the layer is gone. */
export function ask<T>(layer: Layer, show: (end: (value?: T) => void) => void): Promise<T | undefined> {
  return new Promise((answer) => {
    let over = false;
    const end = (value?: T) => {
      if (over) return;
      over = true;
      popLayer(layer);
      answer(value);
    };
    layer.onBack = () => {
      end();
      return true;
    };
    show(end);
    // Layers are also closed from elsewhere, all at once.
    const { hidden } = layer;
    layer.hidden = () => {
      hidden?.call(layer);
      end();
    };
  });
}

/** A list of choices. It answers the chosen value, or nothing when closed. */
export function choose<V>(
  title: string,
  items: readonly ChoiceItem<V>[],
  cur?: unknown,
  o: ChooseOptions = {},
): Promise<V | undefined> {
  note(`fenêtre de choix (${items.length})`);
  const at = o.at ?? items.findIndex((c) => c.v === cur);
  let shown = items.length > AT_ONCE ? Math.max(FIRST, at + 20) : items.length;
  const row = choice(cur);

  const layer = new Layer(
    "dlg",
    html`<div class="box ${o.wide && "wide"} ${o.head && "hd"}">
      <header>${o.head}<div><h2 ${(o.own || o.head) && html`translate="no"`}>${title}</h2>${o.sub && html`<p class="sub">${o.sub}</p>`}</div></header>
      ${o.text && html`<p class="tx">${o.text}</p>`}
      <div class="list">${items.slice(0, shown).map(row)}</div>
    </div>`,
  );
  const list = $(".list", layer.el)!;

  return ask<V>(layer, (end) => {
    const menu = layer.zone(
      "list",
      new Menu(list, { ok: (i) => end(items[i]!.v), move: (i) => o.move?.(i) }),
    );
    let later: ReturnType<typeof setTimeout>;
    const more = () => {
      insert(list, "beforeend", html`${items.slice(shown, shown + PORTION).map(row)}`);
      shown += PORTION;
      if (shown < items.length) later = setTimeout(more, 16);
    };
    if (shown < items.length) later = setTimeout(more, 60);
    layer.hidden = () => clearTimeout(later);
    o.signal?.addEventListener("abort", () => end());
    pushLayer(layer);
    menu.i = at < 0 ? KEYS.question.first(items) : at;
    layer.focus("list");
  });
}

/** True for yes, false for no, nothing for Back. */
export const confirm = (
  title: string,
  text = "",
  yes = "Confirmer",
  no = "Annuler",
  danger = false,
  signal?: AbortSignal,
): Promise<boolean | undefined> =>
  choose(
    title,
    [
      { l: yes, v: true, icon: danger ? "trash" : "check", danger },
      { l: no, v: false, icon: "x" },
    ],
    undefined,
    { text, ...(signal && { signal }) },
  );

/** The first element, of `root` and all inside it, whose text is longer than its box. */
const scrollable = (root: Element): Element | undefined =>
  [root, ...root.querySelectorAll("*")].find(
    (el) => el.scrollHeight > el.clientHeight + 4 && /auto|scroll/.test(getComputedStyle(el).overflowY),
  );

/** For the keys of a layer: Up and Down read on in a text that is longer than its box. */
export const readOn =
  (layer: Layer) =>
  (k: string): boolean => {
    const text = k === "up" || k === "down" ? scrollable($(".txt", layer.el)!) : undefined;
    text?.scrollBy({ top: (k === "up" ? -0.6 : 0.6) * text.clientHeight, behavior: "smooth" });
    return !!text;
  };

/** A message with one button. Up and Down read on in a long one. */
export const info = async (title: string, body: Markup, btn?: string): Promise<void> =>
  void (await agreed(title, body, btn));

/** The same. True when the button was pressed, and not Back. */
export async function agreed(title: string, body: Markup, btn = "OK"): Promise<boolean> {
  const layer = new Layer(
    "dlg",
    html`<div class="box wide">
      <header><div><h2>${title}</h2></div></header>
      <div class="txt">${body}</div>
      <div class="btns"><div class="btn pri it">${btn}</div></div>
    </div>`,
  );
  layer.onKey = readOn(layer);
  const read = await ask<true>(layer, (end) => {
    layer.zone("btns", new Menu($(".btns", layer.el)!, { dir: "h", ok: () => end(true) }));
    pushLayer(layer);
    layer.focus("btns");
  });
  return !!read;
}

export type InputOptions = Partial<Omit<PromptRequest, "live">> & {
  /** Told the text while it is typed. */
  live?(text: string): void;
};

interface Pending {
  answer(text: string | null): void;
  live?(text: string): void;
}
const prompts = new Map<string, Pending>();
let asked = 0;

/** Text from the device's own field, or one in the page. Null when cancelled; an empty text is an answer. */
export function input({ live, ...o }: InputOptions): Promise<string | null> {
  const request: PromptRequest = { label: "", value: "", type: "text", hint: "", ...o, live: !!live };
  const host = globalThis.VynAndroid;
  if (!host?.prompt) return inField(askText(request, live));
  return inField(
    new Promise((answer) => {
      const id = `p${++asked}`;
      prompts.set(id, { answer, live });
      host.prompt?.(id, JSON.stringify(request));
    }),
  );
}

globalThis.__andPrompt = (id, text) => {
  const prompt = prompts.get(id);
  prompts.delete(id);
  prompt?.answer(text ?? null);
};
globalThis.__andPromptLive = (id, text) => {
  try {
    prompts.get(id)?.live?.(text);
  } catch {
    // The prompt goes on.
  }
};

export interface BusyHandle {
  set(text: string): void;
  done(): void;
}

/**
 * Says that something takes time. After a moment Back sends it to the background, where the work goes on. With `stop`
 * it ends the work instead, at once.
 */
export function busy(text: string, stop?: () => void): BusyHandle {
  const layer = new Layer(
    "dlg busy",
    html`<div class="spin"></div><div class="bt">${text}</div>${stop && html`<small>Retour : arrêter</small>`}`,
  );
  const since = performance.now();
  let over = false;
  // Whoever goes elsewhere with a key that closes every layer no longer waits for it either.
  layer.hidden = () => over || stop?.();
  layer.onBack = () => {
    if (stop) return false;
    if (performance.now() - since < 1500) return true;
    popLayer(layer);
    toast("Chargement en arrière-plan…");
    return true;
  };
  pushLayer(layer);
  return {
    set(t) {
      draw($(".bt", layer.el)!, t);
    },
    done() {
      over = true;
      popLayer(layer);
    },
  };
}

export type ToastKind = "" | "ok" | "warn" | "err" | "info";
let hiding: ReturnType<typeof setTimeout> | undefined;

/**
 * A short message without focus, in place of the one before. During a film evening only errors are shown.
 */
export function toast(message: string, kind: ToastKind = "", ms = 3500): void {
  const el = document.getElementById("toast");
  if (!el || (globalThis.__vynCinema && kind !== "err")) return;
  clearTimeout(hiding);
  draw(el, message);
  el.className = kind ? `show ${kind}` : "show";
  placeToast();
  hiding = setTimeout(hush, ms);
}

/** Distance from the edges of the page beside a window, and the least room for a notice there. */
const EDGE = 24;
const NARROW = 300;
const ABOVE = { top: `${EDGE}px`, bottom: "auto" };

/** Moves the notice where it doesn't cover the window that is open: what it speaks of, and what has to be read there. */
export function placeToast(): void {
  const el = document.getElementById("toast");
  if (!el?.classList.contains("show")) return;
  el.removeAttribute("style");
  // A layer that has just closed stays in the page for a moment.
  const box = $$<HTMLElement>(".layer.dlg:not([inert]) > .box").pop();
  // Beside a trailer the buttons of its sheet stand at the lower edge.
  if (!box && $(".layer.cine:not([inert])")) Object.assign(el.style, ABOVE);
  if (!box) return;
  // Without the scale at which it grows.
  const { offsetLeft: left, offsetTop: top, offsetWidth: w, offsetHeight: h } = box;
  const page = { w: box.parentElement!.clientWidth, h: box.parentElement!.clientHeight };
  const own = { w: el.offsetWidth, h: el.offsetHeight };
  const place = placeOf({ top, right: left + w, bottom: top + h }, page, own, EDGE, NARROW);
  if (place === "top") Object.assign(el.style, ABOVE);
  else if (place !== "own") Object.assign(el.style, { right: `${EDGE}px`, maxWidth: `${place}px` });
}

/** Takes the notice away before its time: a picture begins there. */
export function hush(): void {
  clearTimeout(hiding);
  const el = document.getElementById("toast");
  if (el) el.className = "";
}
