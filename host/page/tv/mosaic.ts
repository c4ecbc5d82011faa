import { MOST, standing } from "../../../web/js/lib/mvitems";
import { inTurn, Player } from "../../../web/js/player";
import type { MvItem } from "../../../web/js/types/playback";
import { $, draw, html, ic, make, nameLine } from "../../../web/js/util";
import { hush, say } from "./osd";
import { makeRoom, root, stop } from "./stage";
import { close, drop } from "./title";

/* Several channels side by side. The arrows carry the sound from one to the next; OK wants that one alone. */

interface Cell {
  item: MvItem;
  el: HTMLElement;
  player: Player;
}

const box = make(html`<div class="mosaic"></div>`);
$(".pic", root)!.after(box);

/** Names leave the pictures after this long without a key. */
const SHOWN = 6000;

let cells: readonly Cell[] = [];
/** The one with the sound. */
let at = 0;
/** The channel that was wanted alone: whoever comes back hears it again. */
let last = "";
/** The keys were explained. */
let explained = false;
let hiding: ReturnType<typeof setTimeout> | undefined;

export const isOpen = (): boolean => cells.length > 0;
export const heard = (): Player | undefined => cells[at]?.player;

/** The others that play, for whoever asks why this one gets no connection. */
const others = (mine: Player): string[] =>
  cells.filter(({ player }) => player !== mine && player.state === "playing").map(({ item }) => item.id);

function start(item: MvItem): Cell {
  const el = make(html`<article class="wait">
    <video playsinline></video>
    <div class="why"><i class="spin"></i><p></p><small class="alone">OK : la regarder seule</small></div>
    <footer>${ic("vol", 30)}<b translate="no" class="nl">${nameLine(item.name)}</b></footer>
  </article>`);
  const player = new Player($<HTMLVideoElement>("video", el)!, { quiet: true });
  player.elsewhere = ({ id }) => globalThis.__andElsewhere?.(id, 0, others(player));
  player.on("state", (state) => {
    const { wait, failed, text } = standing(state);
    el.classList.toggle("wait", wait);
    el.classList.toggle("failed", failed);
    draw($("p", el)!, text);
  });
  player.on("warn", (text) => say(text, SHOWN));
  return { item, el, player };
}

function listen(to: number): void {
  const volume = heard()?.v.volume ?? 1;
  at = to;
  for (const [i, { el, player }] of cells.entries()) {
    player.listen(i === at);
    player.v.volume = volume;
    el.classList.toggle("on", i === at);
  }
  clearTimeout(hiding);
  box.classList.add("names");
  hiding = setTimeout(() => box.classList.remove("names"), SHOWN);
}

/** Ends the pictures. Nobody is told: something else takes their place. */
export function end(): void {
  if (!isOpen()) return;
  for (const { player } of cells) player.dispose();
  cells = [];
  clearTimeout(hiding);
  box.replaceChildren();
  hush();
}

/** Shows channels in place of whatever plays. It answers how many there is room for. */
export function open(items: readonly MvItem[]): number {
  // Opened anew, one goes on hearing the same.
  last = cells[at]?.item.id ?? last;
  end();
  drop();
  makeRoom();
  cells = items.slice(0, MOST).map(start);
  box.dataset["n"] = String(cells.length);
  box.replaceChildren(...cells.map(({ el }) => el));
  listen(
    Math.max(
      0,
      cells.findIndex(({ item }) => item.id === last),
    ),
  );
  // Where connections are scarce, the one that is heard comes first.
  const first = cells[at]!;
  const order = [first, ...cells.filter((c) => c !== first)];
  void inTurn(order.map(({ item, player }) => [player, { ...item, type: "live" }]));
  if (!explained) say("Flèches : le son · OK : plein écran · Retour : quitter", SHOWN);
  explained = true;
  return cells.length;
}

/** The page is told once, as with a title. */
function leave(alone?: MvItem): void {
  end();
  stop();
  last = alone?.id ?? "";
  globalThis.__andEmit("mv:closed", { full: !!alone, id: alone?.id });
}

/** Leaves whatever is on the screen. */
export const quit = (): void => (isOpen() ? leave() : close());

/** Two stand in a row. A third has the second row for itself. */
const WAYS: Partial<Record<string, (i: number, n: number) => number>> = {
  left: (i) => i - (i % 2),
  right: (i, n) => Math.min(i - (i % 2) + 1, n - 1),
  up: (i) => i % 2,
  down: (i, n) => (n > 2 ? Math.min((i % 2) + 2, n - 1) : i),
};

export function key(name: string): void {
  const to = WAYS[name]?.(at, cells.length);
  if (to !== undefined) listen(to);
  else if (name === "ok") leave(cells[at]!.item);
}
