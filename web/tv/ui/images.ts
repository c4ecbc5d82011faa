import { $$ } from "../../js/util";
import { isFast, whenIdle } from "./nav";

declare global {
  /** Cards drawn meanwhile name their pictures in `data-src`, without asking for them. */
  var __imgHold: boolean | undefined;
}

/** Pictures fetched ahead of time: what is running, what waits, and for how long one may hang. */
const RUNNING = 3;
const WAITING = 24;
const PATIENCE = 8000;

const known = new Set<string>();
let queue: string[] = [];
let running = 0;
let later: ReturnType<typeof setTimeout> | undefined;

/** Fetches and decodes a picture that the user is about to reach. Each address counts once. */
export function preImg(url?: string | null): void {
  if (!url || known.has(url)) return;
  if (known.size > 800) known.clear();
  known.add(url);
  queue = [...queue, url].slice(-WAITING);
  pump();
}

function pump(): void {
  // Who holds an arrow has passed them before they come, and each request costs a picture of the way.
  if (isFast()) {
    clearTimeout(later);
    later = setTimeout(pump, REST);
    return;
  }
  while (running < RUNNING && queue.length) {
    // The newest first: it is where the user is now.
    const url = queue.pop()!;
    running++;
    let over = false;
    const end = () => {
      if (over) return;
      over = true;
      clearTimeout(limit);
      running--;
      pump();
    };
    const limit = setTimeout(end, PATIENCE);
    load(url).then(end, end);
  }
}

async function load(url: string): Promise<void> {
  if (globalThis.VynAndroid && url.startsWith("/img?")) {
    // The host answers requests with this mark after those of the screen.
    const answer = await fetch(url, { headers: { "x-pre": "1" } });
    await answer.arrayBuffer();
    return;
  }
  const img = new Image();
  img.decoding = "async";
  img.src = url;
  await img.decode();
}

/** Pictures asked for late: without a key for this long, ms, and so many before a key that waits has its turn. */
const REST = 180;
const AT_ONCE = 3;
const asks = new Map<Element, () => unknown>();
let asking = false;

/** Lets go of the pictures that a card which leaves the list was still waiting for: those in view come first. */
export function dropImgs(card: HTMLElement): void {
  for (const img of card.getElementsByTagName("img")) {
    asks.delete(img);
    if (!img.complete) img.removeAttribute("src");
  }
}

/**
 * Runs `ask`, which gives an element its picture, once the remote rests and if the element is still there. To ask is
 * what costs most in a new row, and while an arrow is held most rows are gone before their picture has come.
 * Without `ask`, an earlier one is taken back.
 */
export function askLater(el: Element, ask?: () => unknown): void {
  if (!ask) return void asks.delete(el);
  asks.set(el, ask);
  if (asking) return;
  asking = true;
  void askAll().finally(() => (asking = false));
}

async function askAll(): Promise<void> {
  while (asks.size) {
    await whenIdle(REST);
    const next = [...asks].filter(([el]) => el.isConnected).slice(0, AT_ONCE);
    if (!next.length) asks.clear();
    for (const [el, ask] of next) {
      asks.delete(el);
      ask();
    }
    await new Promise((done) => setTimeout(done));
  }
}

/**
 * Draws cards in `owner` whose pictures are asked for once the remote rests: those wanted don't queue behind those of
 * every card passed on the way.
 */
export function holdImgs(owner: { readonly el: Element }, show: () => void): void {
  const held = globalThis.__imgHold;
  globalThis.__imgHold = true;
  try {
    show();
  } finally {
    globalThis.__imgHold = held;
  }
  for (const img of $$<HTMLImageElement>("img[data-src]", owner.el)) {
    const src = img.dataset["src"]!;
    delete img.dataset["src"];
    askLater(img, () => (img.src = src));
  }
}

/** Draws cards for a user who moves: their pictures wait when he only passes by. */
export function addCards(owner: { readonly el: Element }, show: () => void): void {
  if (isFast()) holdImgs(owner, show);
  else show();
}

const seen = new Set<string>();

/** The picture was shown already. A card drawn again shows it at once, without the fade. */
export const wasSeen = (src: string): boolean => seen.has(src);

/*
 * Cards learn from their pictures: `ld` on the parent of one that arrived, `bad` on one that failed, whose parent
 * loses `li` and shows the initials again.
 */
document.addEventListener(
  "load",
  (e) => {
    if (!(e.target instanceof HTMLImageElement)) return;
    e.target.parentElement?.classList.add("ld");
    if (seen.size > 3000) seen.clear();
    seen.add(e.target.getAttribute("src") ?? "");
  },
  true,
);
document.addEventListener(
  "error",
  (e) => {
    if (!(e.target instanceof HTMLImageElement)) return;
    e.target.classList.add("bad");
    e.target.parentElement?.classList.remove("li", "ld");
    seen.delete(e.target.getAttribute("src") ?? "");
  },
  true,
);

/** Asks once more for pictures that failed while the network was away. */
export function askAgain(): void {
  for (const img of $$<HTMLImageElement>("img.bad")) {
    const { src } = img;
    img.classList.remove("bad");
    img.parentElement?.classList.add("li");
    img.src = src;
  }
}
