/** Pictures fetched ahead of time: what is running, what waits, and for how long one may hang. */
const RUNNING = 3;
const WAITING = 24;
const PATIENCE = 8000;

const known = new Set<string>();
let queue: string[] = [];
let running = 0;

/** Fetches and decodes a picture that the user is about to reach. Each address counts once. */
export function preImg(url?: string | null): void {
  if (!url || known.has(url)) return;
  if (known.size > 800) known.clear();
  known.add(url);
  queue = [...queue, url].slice(-WAITING);
  pump();
}

function pump(): void {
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

/** Lets go of the pictures that a card which leaves the list was still waiting for: those in view come first. */
export function dropImgs(card: HTMLElement): void {
  for (const img of card.getElementsByTagName("img")) if (!img.complete) img.removeAttribute("src");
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
