import { redact } from "../lib/redact";
import { titleInfo } from "../lib/title";
import { pictures } from "../pictures";
import { log } from "../player";
import { keepError } from "../report";
import { opt } from "../store";
import { $$ } from "../util";
import { later } from "./ctx";
import { isLive, st } from "./state";

// Pictures appear whole, and a broken one leaves its place to the name

function onLoad(e: Event): void {
  if (e.target instanceof HTMLImageElement) e.target.classList.add("ld");
}

/** Pictures that were there before their load event could be heard. */
function markLoaded(): void {
  for (const img of $$<HTMLImageElement>(
    '.po > img[loading="lazy"]:not(.ld), .lg > img[loading="lazy"]:not(.ld)',
  ))
    if (img.complete && img.naturalWidth) img.classList.add("ld");
}

function onBroken(e: Event): void {
  const box = e.target instanceof HTMLImageElement && e.target.parentElement;
  if (box && [...box.children].some((x) => x.classList.contains("ini"))) box.classList.add("noimg");
}

/** Asks once more for pictures that failed while the network was away. */
export function askAgain(): void {
  for (const img of $$<HTMLImageElement>(".noimg > img")) {
    const { src } = img;
    img.parentElement!.classList.remove("noimg");
    img.src = src;
  }
}

// Missing posters, one at a time and only those on screen

const FETCHES = 80;
const queue: Element[] = [];
let fetches = 0;
let fetching = false;

const wanted = (): boolean =>
  opt("cleanPoster") && navigator.onLine && !globalThis.__lowBat && fetches < FETCHES;

const isMissing = (box: Element): boolean => box.isConnected && box.classList.contains("noimg");

async function fetchPoster(box: Element): Promise<void> {
  const c = st.byId.get(box.closest<HTMLElement>("[data-id]")?.dataset["id"] ?? "");
  if (!c || isLive(c) || !isMissing(box)) return;
  fetches++;
  const about = { year: titleInfo(c.name).year, serie: c.type === "serie" || c.sid !== undefined };
  const { po } = await later.tmdbWebArt(c.name, about);
  if (!po || !isMissing(box)) return;
  const img = Object.assign(new Image(), { decoding: "async", referrerPolicy: "no-referrer", alt: "" });
  img.src = pictures.src(po, 220);
  await img.decode();
  if (!box.isConnected) return;
  const old = [...box.children].find((x) => x.localName === "img");
  if (old) old.replaceWith(img);
  else box.prepend(img);
  box.classList.remove("noimg");
}

async function nextPoster(): Promise<void> {
  if (fetching || !queue.length || !wanted()) return;
  fetching = true;
  // The tile that came into view last is the one being looked at.
  await fetchPoster(queue.pop()!).catch(() => {});
  fetching = false;
  if (queue.length) setTimeout(nextPoster, 350);
}

function watchPosters(): void {
  const seen = new IntersectionObserver(
    (entries) => {
      for (const { isIntersecting, target } of entries) {
        if (!isIntersecting) continue;
        seen.unobserve(target);
        queue.push(target);
        void nextPoster();
      }
    },
    { rootMargin: "150px" },
  );
  setInterval(() => {
    if (document.hidden || !wanted()) return;
    for (const box of $$(".po.noimg:not([data-af])")) {
      box.dataset["af"] = "1";
      seen.observe(box);
    }
  }, 1500);
}

// Errors that nobody caught, for whoever has to understand a report

let notes = 0;

/** A line for the journal; a burst of errors stops filling it. */
export function note(text: string): void {
  keepError(text);
  if (notes++ < 40) log(`Erreur : ${redact(text).slice(0, 300)}`);
}

function onError(e: ErrorEvent): void {
  // A resource that failed to load is no fault of ours.
  if (e.target instanceof Element) return;
  const file = e.filename ? ` @${e.filename.split(/[?#]/)[0]!.split("/").pop()}:${e.lineno}` : "";
  note((e.message || "erreur") + file);
}

function onRejection({ reason }: PromiseRejectionEvent): void {
  if (/AbortError|TimeoutError/.test(String(reason?.name))) return;
  const { message, stack } = reason ?? {};
  // Only Chromium's stack begins with what went wrong.
  const where = stack && !stack.includes(message) ? `${reason}\n${stack}` : stack;
  note(`promesse : ${where || message || reason}`);
}

export function init(): void {
  document.addEventListener("load", onLoad, true);
  document.addEventListener("error", onBroken, true);
  setInterval(markLoaded, 1000);
  watchPosters();
  addEventListener("error", onError);
  addEventListener("unhandledrejection", onRejection);
}
