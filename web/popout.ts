import "./js/trust";
import "./js/webfonts";
import { answerFor, isShut } from "./js/detached";
import { stoppedFor } from "./js/lib/recrules";
import { relayOf } from "./js/lib/streams";
import { isOver, Player, type PlayerSignals } from "./js/player";
import { S } from "./js/store";
import type { HostEvents } from "./js/types/host";
import type { PopoutItem, Reason } from "./js/types/playback";
import { $, draw, fmtT, html, hydrate, ic, type Markup } from "./js/util";

/* The detached player: a window of its own for one title, which can go back to where it came from. */

const VOLUME = "vynPopVol";
/** Where a film is, for the window that it came from. */
const PLACE = "vynPopPos";

/** The storage may be closed or full. */
function store(key: string, value: string): void {
  try {
    localStorage.setItem(key, value);
  } catch {}
}

/**
 * What the application opened this window for: an address that somebody typed has passed no lock. It leaves the address,
 * where everybody would read the subscription's password, and stays at hand for a reload.
 */
function given(): Partial<PopoutItem> {
  try {
    const text = opener && decodeURIComponent(location.hash.slice(1));
    const item = text ? JSON.parse(text) : history.state;
    history.replaceState(item, "", location.pathname);
    return item ?? {};
  } catch {
    return {};
  }
}

let item: Partial<PopoutItem> = {};
/** When the viewer last asked for it. What starts again by itself isn't asked for. */
let chosen = Date.now();
const v = $<HTMLVideoElement>("#v")!;
const player = new Player(v);
const seek = $<HTMLInputElement>("#seek")!;

const say = (text: string | Markup): void => {
  draw($("#msg")!, text);
};
/** A provider sends what is shown, and not this device's recorder. */
const reads = (): boolean => !item.url?.startsWith(`${location.origin}/`);

function start(): void {
  item = given();
  play();
}

function play(): void {
  const { id = "", name = "", url, live = false, pos = 0 } = item;
  $("#name")!.textContent = name;
  document.title = name ? `${name} – Vyn TV` : "Vyn TV";
  seek.hidden = $("#time")!.hidden = !url || live;
  if (url) player.load({ id, name, url, live, type: live ? "live" : "film" }, { pos: pos > 5 ? pos : 0 });
  else say("Rien à lire");
}

/**
 * Goes to the channel itself, once the recording from which it is watched has ended. Any other failure mends itself:
 * a second connection might take that of the recording.
 */
function toOwn(why: Reason): void {
  const { id = "", name = "", own } = item;
  if (!own || (why !== "eof" && player.lastCode !== 503)) return;
  item = { ...item, url: own, own: "" };
  player.load({ id, name, url: own, live: true, type: "live" });
}

/**
 * A recording has no other connection than that of this window, which can show it in exchange. Only the application knows
 * whether its channel is locked.
 */
function yieldTo({ id, name, of, byHand }: HostEvents["rec:crowded"]): void {
  if (item.of !== of || !reads()) return;
  stop();
  const unnamed = () => say(stoppedFor("", byHand));
  if (isShut()) return unnamed();
  say(html`<span>${stoppedFor(name, byHand)}</span>
    <button type="button">Regarder</button>`);
  $("#msg button")!.onclick = () => {
    // The lock may have closed since.
    if (isShut()) return unnamed();
    const url = relayOf(location.origin, id);
    item = { ...item, id, name, url, own: "", live: true };
    $("#name")!.textContent = name;
    seek.hidden = $("#time")!.hidden = true;
    player.load({ id, name, url, live: true, type: "live" });
  };
}
globalThis.rec?.onCrowded?.(yieldTo);

/** The application was asked for a title later, and there is one connection for both. */
function rest(): void {
  if (!player.item) return;
  item = { ...item, pos: player.live ? 0 : Math.floor(player.time()) };
  stop();
  say(html`<span>Votre fournisseur n'accepte qu'un flux à la fois, et la fenêtre principale l'utilise</span>
    <button type="button">Regarder ici</button>`);
  $("#msg button")!.onclick = play;
}

function onState({ s, msg }: PlayerSignals["state"]): void {
  if (s === "loading") chosen = Date.now();
  if (s === "loading" || s === "buffering") say("Chargement…");
  else if (s === "reconnecting") say(msg);
  else if (s === "error") say("Lecture impossible dans cette fenêtre");
  else if (s === "playing") say("");
}

function notePlace(): void {
  const t = Math.floor(player.time());
  if (player.live || player.item?.endless || t <= 5) return;
  store(PLACE, JSON.stringify({ id: item.id, t, d: player.duration(), at: Date.now() }));
  // A reload goes on from here.
  history.replaceState({ ...item, pos: t }, "", location.pathname);
}

let noted = 0;

function onTime(): void {
  if (player.live || !player.item) return;
  const [t, d] = [player.time(), player.duration()];
  if (!seek.matches(":active")) {
    seek.max = String(Math.floor(d));
    seek.value = String(Math.floor(t));
  }
  $("#time")!.textContent = d ? `${fmtT(t)} / ${fmtT(d)}` : fmtT(t);
  if (Date.now() - noted < 5000) return;
  noted = Date.now();
  notePlace();
}

// Controls

const toggle = (): void => {
  if (v.paused) v.play().catch(() => {});
  else v.pause();
};
const full = (): void =>
  void (
    document.fullscreenElement ? document.exitFullscreen() : document.documentElement.requestFullscreen()
  ).catch(() => {});

function drawPlay(): void {
  draw(
    $("#play")!,
    v.paused ? html`${ic("play")}<span>Lecture</span>` : html`${ic("pause")}<span>Pause</span>`,
  );
}

function stop(): void {
  notePlace();
  player.stop();
}

/** Hands the title back, once the provider has seen that it is free: the account may allow one connection. */
async function back(): Promise<void> {
  stop();
  await isOver();
  await globalThis.appx?.popBack?.(item.id ?? "").catch(() => {});
  window.close();
}

let resting: ReturnType<typeof setTimeout> | undefined;
function wake(): void {
  document.body.classList.add("on");
  clearTimeout(resting);
  resting = setTimeout(() => document.body.classList.remove("on"), 2500);
}

function close(): void {
  stop();
  window.close();
}

const CLICKS: Record<string, () => unknown> = { play: toggle, full, back, close };

const KEYS: Record<string, () => void> = { " ": toggle, f: full, F: full };

hydrate();
document.documentElement.style.setProperty("--a", S.acc);
for (const [id, act] of Object.entries(CLICKS)) $(`#${id}`)!.addEventListener("click", () => void act());
addEventListener("keydown", (e) => {
  const act = !e.ctrlKey && !e.altKey && !e.metaKey && Object.hasOwn(KEYS, e.key) && KEYS[e.key];
  // A button that has the focus is pressed by the space bar.
  if (!act || (e.key === " " && (e.target as Element).matches("button"))) return;
  e.preventDefault();
  act();
});
v.addEventListener("dblclick", full);
for (const near of ["pointermove", "pointerdown", "keydown"]) addEventListener(near, wake, { passive: true });
for (const change of ["play", "pause"]) v.addEventListener(change, drawPlay);
seek.addEventListener("change", () => player.seek(Number(seek.value)));

const volume = $<HTMLInputElement>("#vol")!;
volume.addEventListener("input", () => {
  v.volume = Number(volume.value);
  store(VOLUME, volume.value);
});
try {
  const kept = localStorage.getItem(VOLUME);
  const level = Number(kept);
  if (kept && level >= 0 && level <= 1) {
    v.volume = level;
    volume.value = kept;
  }
} catch {}

player.on("state", onState).on("time", onTime).on("recover", toOwn);
addEventListener("pagehide", stop);
// Another title was sent to the window that is open already.
addEventListener("hashchange", () => location.hash && start());
wake();
start();
answerFor(v, {
  at: () => item.at ?? performance.timeOrigin,
  since: () => chosen,
  reads,
  of: () => item.of,
  close,
  rest,
});
