import { type Rgb, toHex } from "./color";
import { note } from "./perf";

/** How the tile of a logo suits it. */
export interface Look {
  /** The picture fills the tile, lies on the colour of its own border, or is too dark for a dark tile. */
  k: "fill" | "pad" | "light" | "";
  bg?: string;
  /** More than twice as wide as high. */
  wide?: boolean;
  /** The logo's vivid colour as "r,g,b". */
  tint?: string;
}

/** The vivid colour of RGBA pixels as "r,g,b"; empty when they have next to none. */
export function tintOf(pixels: ArrayLike<number>, w: number, h: number): string {
  const sum: Rgb = [0, 0, 0];
  let weight = 0;
  for (let i = 0; i + 3 < pixels.length; i += 4) {
    const rgb: Rgb = [pixels[i]!, pixels[i + 1]!, pixels[i + 2]!];
    const max = Math.max(...rgb);
    const sat = max && (max - Math.min(...rgb)) / max;
    if (pixels[i + 3]! < 140 || sat < 0.35 || max < 60) continue;
    weight += sat * sat;
    for (const c of [0, 1, 2] as const) sum[c] += rgb[c] * sat * sat;
  }
  return weight && weight >= w * h * 0.02 ? sum.map((c) => Math.round(c / weight)).join(",") : "";
}

function borderColor(pixels: ArrayLike<number>, w: number, h: number): string {
  const sum: Rgb = [0, 0, 0];
  let n = 0;
  for (let y = 0; y < h; y++)
    for (let x = 0; x < w; x++) {
      if (x && y && x < w - 1 && y < h - 1) continue;
      n++;
      for (const c of [0, 1, 2] as const) sum[c] += pixels[(y * w + x) * 4 + c]!;
    }
  return toHex(sum.map((c) => Math.round(c / n)) as Rgb);
}

/** The look that suits a logo, from the RGBA pixels of a small drawing of it and its real width over its height. */
export function classify(pixels: ArrayLike<number>, w: number, h: number, ratio = 1): Look {
  const n = w * h;
  if (!n || pixels.length < n * 4) return { k: "" };
  let clear = 0;
  let light = 0;
  let weight = 0;
  for (let i = 0; i < n * 4; i += 4) {
    const alpha = pixels[i + 3]! / 255;
    if (alpha < 0.78) clear++;
    if (alpha <= 0.1) continue;
    light += (alpha * (0.2126 * pixels[i]! + 0.7152 * pixels[i + 1]! + 0.0722 * pixels[i + 2]!)) / 255;
    weight += alpha;
  }
  const tint = tintOf(pixels, w, h);
  const more = { ...(ratio > 2 && { wide: true }), ...(tint && { tint }) };
  if (clear < n * 0.04)
    return { k: ratio >= 0.72 && ratio <= 1.4 ? "fill" : "pad", bg: borderColor(pixels, w, h), ...more };
  if (weight < n * 0.02) return { k: "" };
  return { k: light / weight < 0.42 ? "light" : "", ...more };
}

// Logos on the page

export const LOOKS_KEY = "vynLogoTone";
const TILE = ".lg, .bn-lg";
const SIZE = 16;

type Idle = Pick<IdleDeadline, "timeRemaining"> & Partial<IdleDeadline>;

interface Waiting {
  img: HTMLImageElement;
  src: string;
  /** The same picture, asked for in a way that lets the page read it. */
  copy?: HTMLImageElement;
}

/** Looks by address, the oldest first; null for a picture that can't be read. */
let looks = new Map<string, Look | null>();
let queue: Waiting[] = [];
let asked = false;
let saving = false;
let surface: CanvasRenderingContext2D | undefined;

function restore(): void {
  try {
    looks = new Map(JSON.parse(localStorage.getItem(LOOKS_KEY) ?? "[]"));
  } catch {
    // Damaged: the logos are measured again.
  }
}

function save(): void {
  saving = false;
  // A picture that is its own address would fill the storage.
  const kept = [...looks].filter(([src]) => !src.startsWith("data:")).slice(-3000);
  try {
    localStorage.setItem(LOOKS_KEY, JSON.stringify(kept));
  } catch {
    // Full: the looks stay in memory.
  }
}

function dress(tile: HTMLElement, look?: Look | null): void {
  const plain = tile.className.replace(/ ?lt-\w+/g, "");
  const cls = plain + (look?.wide ? " lt-wide" : "") + (look?.k ? ` lt-${look.k}` : "");
  if (cls !== tile.className) tile.className = cls;
  if (look?.bg) tile.style.setProperty("--lbg", look.bg);
  else if (tile.style.getPropertyValue("--lbg")) tile.style.removeProperty("--lbg");

  const card = tile.closest<HTMLElement>(".card.lc");
  card?.classList.toggle("tinted", !!look?.tint);
  if (look?.tint) card?.style.setProperty("--tint", look.tint);
  else card?.style.removeProperty("--tint");
}

function measure(img: HTMLImageElement): Look | null {
  note("couleur des logos");
  try {
    surface ??= Object.assign(document.createElement("canvas"), { width: SIZE, height: SIZE }).getContext(
      "2d",
      { willReadFrequently: true },
    )!;
    surface.clearRect(0, 0, SIZE, SIZE);
    surface.drawImage(img, 0, 0, SIZE, SIZE);
    const { data } = surface.getImageData(0, 0, SIZE, SIZE);
    return classify(data, SIZE, SIZE, img.naturalWidth / Math.max(1, img.naturalHeight));
  } catch {
    // Another site's picture. The surface that it touched can't be read any more, whatever is drawn next.
    surface = undefined;
    return null;
  }
}

/** The host sends the page elsewhere for a picture that it doesn't have yet: shown so, it can't be read. */
async function askCopy({ img, src }: Waiting): Promise<void> {
  const copy = Object.assign(new Image(), { crossOrigin: "anonymous", decoding: "async", src });
  await copy.decode().catch(() => {});
  add({ img, src, copy });
}

function add(waiting: Waiting): void {
  // Only the logos shown last matter.
  if (queue.length > 400) queue = queue.slice(-400);
  queue.push(waiting);
  ask();
}

function ask(): void {
  if (!asked) atIdle(pass);
  asked = true;
}

function atIdle(work: (idle: Idle) => void): void {
  const moving = 300 - (performance.now() - (globalThis.__scrollAt ?? Number.NEGATIVE_INFINITY));
  if (moving > 0) setTimeout(atIdle, moving + 20, work);
  else if ("requestIdleCallback" in globalThis) requestIdleCallback(work, { timeout: 2500 });
  else setTimeout(work, 60, { timeRemaining: () => 8 });
}

function pass(idle: Idle): void {
  asked = false;
  let measured = 0;
  // A page that is never idle measures them one at a time.
  const free = () => (idle.didTimeout ? !measured : idle.timeRemaining() > 4);
  while (queue.length && measured < 3 && free()) {
    const next = queue.shift()!;
    const { img, src, copy } = next;
    // A picture that changed meanwhile has come again.
    if (!img.isConnected || img.currentSrc !== src) continue;
    if (!looks.has(src)) {
      measured++;
      const look = measure(copy ?? img);
      if (!look && !copy && src.startsWith(`${location.origin}/`)) {
        void askCopy(next);
        continue;
      }
      looks.set(src, look);
      if (!saving) setTimeout(atIdle, 8000, save);
      saving = true;
    }
    const tile = img.parentElement;
    if (tile?.matches(TILE)) dress(tile, looks.get(src));
  }
  if (queue.length) ask();
}

function onLoad({ target: img }: Event): void {
  if (!(img instanceof HTMLImageElement) || !img.parentElement?.matches(TILE)) return;
  const src = img.currentSrc;
  if (looks.has(src)) return dress(img.parentElement, looks.get(src));
  if (looks.size > 4000) for (const old of [...looks.keys()].slice(0, 1000)) looks.delete(old);
  add({ img, src });
}

/**
 * From now on every logo that arrives in a tile under `root` gives the tile its look: at once when it is known, else
 * at an idle moment, and never within 300 ms of `__scrollAt`.
 */
export function watchLogos(root: EventTarget): void {
  restore();
  root.addEventListener("load", onLoad, true);
}
