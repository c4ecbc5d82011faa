import { Player, type PlayerSignals } from "../../../web/js/player";
import { getTrk, opt } from "../../../web/js/store";
import type { ItemId } from "../../../web/js/types/catalog";
import type { PlayItem, PreviewRequest } from "../../../web/js/types/playback";
import { $, html, make } from "../../../web/js/util";
import css from "./player.css?inline";

/*
 * One picture for the preview and for the whole screen: a channel that is already running grows out of its small
 * window without a new connection, and shrinks back into it. Behind it the next channel may be kept ready.
 */
document.head.append(Object.assign(document.createElement("style"), { textContent: css }));

export const root = make(html`
  <div class="tvp" hidden>
    <div class="pic"><div class="last"></div></div>
    <div class="ui"></div>
  </div>`);
document.body.append(root);

const picture = $(".pic", root)!;
const last = $(".last", root)!;

type Signal = keyof PlayerSignals;
const listeners = new Map<Signal, ((data: never) => void)[]>();

/** What the player on the screen tells, whichever it is. */
export function on<K extends Signal>(name: K, f: (data: PlayerSignals[K]) => void): void {
  listeners.set(name, [...(listeners.get(name) ?? []), f]);
}

/** Channels whose sound the host must convert. They start so the next time. */
const converted = new Set<ItemId>();
const known = (item: PlayItem): PlayItem => ({ ...item, afx: item.afx || converted.has(item.id) });

function newPlayer(): Player {
  const video = make<HTMLVideoElement>(html`<video playsinline></video>`);
  picture.prepend(video);
  const p = new Player(video, { backups: true });
  p.on("afx", (id) => void converted.add(id));
  p.elsewhere = ({ id }) => globalThis.__andElsewhere?.(id, Number(!!spare && !!plays(spare)));
  const heard: Signal[] = ["state", "time", "tracks", "ended", "warn", "freeze", "recover", "dead"];
  for (const name of heard)
    p.on(name, (data: unknown) => {
      if (p === player) for (const f of listeners.get(name) ?? []) f(data as never);
      else if (name === "recover") spare?.stop();
    });
  return p;
}

/** The player on the screen. */
export let player = newPlayer();
/** Plays a neighbour channel without sound or picture, on a connection of its own. */
let spare: Player | undefined;

/** The address that runs, whoever asked for it. */
let running = "";
/** "many": the pictures on the screen are others. */
let mode: "off" | "preview" | "held" | "full" | "many" = "off";
let expiring: ReturnType<typeof setTimeout> | undefined;
/** Failures of the preview since a picture that held, and how many it may have. */
let failures = 0;
let most = 0;
/** Since when there is a picture; 0 while there is none. */
let since = 0;
/** A picture that lasts so long, ms, wasn't taken from another device, which would have it back by now. */
const HOLDS = 20_000;

export const full = (): boolean => mode === "full";

/** The sound that the viewer has set, for the next channel or episode. Previews have their own. */
export const sound = { volume: 1, muted: false };

function show(next: typeof mode): void {
  clearTimeout(expiring);
  mode = next;
  root.hidden = next === "off";
  root.className = `tvp ${next}`;
  // The remote has no key for what a phone has silenced: that ends with the title.
  if (next !== "full") Object.assign(sound, { volume: 1, muted: false });
  player.v.muted = next === "held";
}

const plays = (p = player) => p.item && p.state !== "error" && p.state !== "idle";

/** Loads an item, or goes on with it where it runs already. True when it went on. */
function load(item: PlayItem, pos = 0): boolean {
  const runs = item.live && running === item.url && plays();
  const ready = !runs && item.live && spare?.item?.url === item.url && plays(spare);
  if (ready) {
    player.stop();
    [player, spare] = [spare!, player];
    player.v.muted = false;
    player.goLive();
  }
  for (const p of [player, spare]) p?.v.classList.toggle("spare", p === spare);
  running = item.url;
  last.replaceChildren();
  if (runs || ready) Object.assign(player.item!, { ...item, url: player.item!.url });
  else player.load(known(item), { pos });
  return !!(runs || ready);
}

/** Plays an item over the whole page. True when its stream was already there. */
export function playFull(item: PlayItem, pos = 0): boolean {
  const from = mode === "preview" ? picture.getBoundingClientRect() : undefined;
  show("full");
  picture.removeAttribute("style");
  const there = load(item, pos);
  Object.assign(player.v, sound);
  if (from && there) grow(from);
  return there;
}

/** Keeps a channel ready behind the one that plays. When it fails it is left alone. */
export function prepare(item: PlayItem): void {
  if (!full() || spare?.item?.url === item.url || item.url === running) return;
  spare ??= newPlayer();
  spare.v.classList.add("spare");
  spare.v.muted = true;
  spare.load(known(item));
}

/** Lets go of that channel. */
export const unprepare = (): void => spare?.stop();

function grow(from: DOMRect): void {
  const to = picture.getBoundingClientRect();
  const still = document.body.matches(".noanim, .lite") || matchMedia("(prefers-reduced-motion)").matches;
  if (still || !to.width) return;
  const scale = from.width / to.width;
  // Translations count in the page's own, enlarged pixels.
  const zoom = to.width / picture.offsetWidth || 1;
  picture.animate(
    [
      { transform: `translate(${from.x / zoom}px, ${from.y / zoom}px) scale(${scale})` },
      { transform: "none" },
    ],
    { duration: 260, easing: "cubic-bezier(0.2, 0.8, 0.25, 1)" },
  );
}

/** Hidden and silent at once, with the stream kept for `ms`: what follows often asks for it again. */
function hold(ms: number): void {
  show("held");
  expiring = setTimeout(stop, ms);
}

export function stop(): void {
  show("off");
  running = "";
  last.replaceChildren();
  player.stop();
  spare?.stop();
}

/** Ends what runs, for pictures that take the whole screen. */
export function makeRoom(): void {
  stop();
  show("many");
}

/** The title is left. A channel stays for a moment, for the preview that the page is about to show: unless it is late. */
export function leave(): void {
  spare?.stop();
  if (player.live && plays() && !player.v.paused && !player.kept) hold(2500);
  else stop();
}

const covered = () => full() || mode === "many";
const tell = (state: "playing" | "error") => globalThis.__andEmit("preview", state);

/** Puts the picture where the page measured. The two may count in different pixels. */
function place({ x, y, w, h, r }: PreviewRequest): void {
  const put = (k: number) =>
    Object.assign(picture.style, {
      left: `${x * k}px`,
      top: `${y * k}px`,
      width: `${w * k}px`,
      height: `${h * k}px`,
      borderRadius: `${r}px`,
    });
  put(1);
  const there = picture.getBoundingClientRect().width;
  if (there && Math.abs(there - w) > 1) put(w / there);
}

export const preview = {
  start(request: PreviewRequest): void {
    if (covered()) return;
    const { id, name, url, alt, vol, once } = request;
    failures = 0;
    most = once ? 0 : 2;
    show("preview");
    place(request);
    player.v.volume = vol;
    // Before the first key or click a browser plays without sound only.
    player.v.muted = !vol || navigator.userActivation?.hasBeenActive === false;
    // It may grow to the whole page, in the language chosen there.
    const aLang = opt("rememberTracks") ? getTrk(id)?.a : undefined;
    const same = load({ id, name, url, alt, live: true, type: "live", aLang });
    if (same && player.state === "playing") tell("playing");
  },
  hold(): void {
    if (mode === "preview" || mode === "held") hold(2500);
  },
  stop(): void {
    if (!covered()) stop();
  },
};

/** A preview that doesn't come leaves the provider alone: nobody asked for this channel yet. Under a menu nobody sees it. */
function give(): void {
  if (covered() || mode === "off") return;
  const seen = mode === "preview";
  stop();
  if (seen) tell("error");
}

on("state", ({ s }) => {
  if (s === "playing") {
    last.replaceChildren();
    since ||= performance.now();
    if (mode === "preview") tell("playing");
  } else if (s === "error") give();
});
on("recover", () => {
  if (since && performance.now() - since > HOLDS) failures = 0;
  since = 0;
  if (++failures > most) give();
});
on("freeze", (canvas) => last.replaceChildren(canvas));
