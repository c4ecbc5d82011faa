import "./css/remote.css";
import "./js/polyfills";
import { blobText } from "./js/lib/decode";
import { phoneRows } from "./js/lib/remotelist";
import { get, isStale, post } from "./js/phoneapi";
import type { RemoteChannel, RemoteState } from "./js/types/remote";
import { $, $$, draw, html, hydrate, ic } from "./js/util";

/* The remote control on a phone. It asks the device how it does, and tells it what to do. */

/** How often the device is asked, ms. */
const STATE = 1500;
const LIST = 10_000;
/** What a command changed is there after so long, ms; a channel takes a little more. */
const EFFECT = [250, 700];
/** Bytes. */
const MOST_SUBS = 2_000_000;

const field = (id: string) => $<HTMLInputElement>(`#${id}`)!;
const text = (id: string, value: string): void => {
  const at = $(`#${id}`)!;
  if (at.textContent !== value) at.textContent = value;
};

// What plays

let now: Partial<RemoteState> = {};
const locked = ({ state }: Partial<RemoteState>): boolean => state === "locked";

/** What there is to say of a player that shows nothing yet, or no more. */
const STATES: Partial<Record<string, string>> = {
  loading: "Chargement…",
  buffering: "Chargement…",
  reconnecting: "Reconnexion…",
  error: "Lecture impossible",
  locked: "Verrouillé : continuez sur l'écran",
};

function drawState(): void {
  const { title, sub, state = "", live, t = 0, d = 0, playing, muted } = now;
  text("title", title || "Aucune lecture");
  text("sub", sub || STATES[state] || "");
  $<HTMLProgressElement>("#at")!.value = live || !d ? 0 : Math.min(100, (t / d) * 100);
  draw($("#pp")!, ic(playing ? "pause" : "play", 26));
  draw($("#mute")!, muted ? html`${ic("vol")}Son` : html`${ic("mute")}Muet`);
}

function connected(on: boolean): void {
  const dot = $("#dot")!;
  dot.classList.toggle("on", on);
  dot.ariaLabel = on ? "Connecté" : "Déconnecté";
}

async function askState(): Promise<void> {
  try {
    const next: RemoteState = await (await get("state")).json();
    // The host runs, and the application is closed.
    if (!("title" in next)) throw new Error("fermé");
    connected(true);
    const isCovered = locked(now);
    now = next;
    drawState();
    if (locked(now) === isCovered) markRow();
    else drawList();
    // The device hands its channels over only when it knows of a phone.
    if (!channels.length) void askList();
  } catch (e) {
    connected(false);
    text("sub", isStale(e) ? "Code invalide – rescannez le QR" : "Connexion perdue…");
  }
}

// Channels

/** Those that can be seen, and those that the device gave last. */
let channels: RemoteChannel[] = [];
let told = channels;
/** The `etag` of `told`: the same list isn't read twice. */
let version = "";

/** A list that moved under the finger would play another channel: it waits until none has been there for so long, ms. */
const CALM = 2000;
let fingers = 0;
let touched = -CALM;
function noteFingers({ touches }: TouchEvent): void {
  fingers = touches.length;
  touched = performance.now();
}
document.addEventListener(
  "touchstart",
  (e) => {
    noteFingers(e);
    // Only what was touched hears of the end, when it has left the page meanwhile.
    for (const end of ["touchend", "touchcancel"] as const)
      e.target!.addEventListener(end, noteFingers as EventListener);
  },
  { passive: true },
);

function drawList(): void {
  const rows = locked(now) ? [] : phoneRows(channels, field("filter").value);
  draw(
    $("#list")!,
    rows.length
      ? html`${rows.map(
          ({ id, n, f, no }) =>
            html`<button type="button" data-c="play:${id}"><i>${no || ""}</i><span>${f ? "★ " : ""}${n}</span></button>`,
        )}`
      : html`${!locked(now) && html`<p>Aucune chaîne</p>`}`,
  );
  markRow();
}

/** Shows which channel plays. The rows stay: a finger may be on one. */
function markRow(): void {
  for (const row of $$("#list [data-c]"))
    row.ariaCurrent = row.dataset["c"] === `play:${now.id}` ? "true" : null;
}

/** What a row shows, and which one it is. */
const SEEN = ["id", "n", "f", "no"] as const;

let waiting: ReturnType<typeof setTimeout> | undefined;
/** Shows the list that was told last, as soon as it disturbs nobody. */
function takeList(): void {
  clearTimeout(waiting);
  const left = fingers ? CALM : touched + CALM - performance.now();
  if (left > 0 && $("#list [data-c]")) {
    waiting = setTimeout(takeList, left);
    return;
  }
  const before = channels;
  channels = told;
  const isSame =
    told.length === before.length && told.every((c, i) => SEEN.every((k) => c[k] === before[i]![k]));
  if (!isSame) drawList();
}

async function askList(): Promise<void> {
  try {
    const answer = await get("list");
    const tag = answer.headers.get("etag") ?? "";
    if (tag && tag === version) return;
    told = await answer.json();
    version = tag;
    takeList();
  } catch {
    // The state says what is wrong.
  }
}

// Commands

async function command(c: string): Promise<void> {
  navigator.vibrate?.(15);
  try {
    // One that arrives much later is no longer meant.
    await post("cmd", JSON.stringify({ c }), 2000);
    for (const ms of EFFECT) setTimeout(askState, ms);
  } catch {
    // The next state tells the truth.
  }
}

/** Held, a key is pressed again and again, as on any remote control. */
const HELD = 450;
const AGAIN = 160;
let holding: ReturnType<typeof setTimeout> | undefined;
let repeated = false;

/** Each press outdates the one before. */
let press = 0;

function hold(c: string): void {
  repeated = false;
  const mine = ++press;
  const again = async () => {
    repeated = true;
    const next = performance.now() + AGAIN;
    await command(c);
    if (mine === press) holding = setTimeout(again, next - performance.now());
  };
  holding = setTimeout(again, HELD);
}
function letGo(): void {
  press++;
  clearTimeout(holding);
}

const pressed = (e: Event) => (e.target as Element).closest<HTMLElement>("[data-c]");

document.addEventListener("pointerdown", (e) => {
  letGo();
  const key = pressed(e);
  if (key && "held" in key.dataset) hold(key.dataset["c"]!);
  else repeated = false;
});
for (const end of ["pointerup", "pointercancel", "blur"]) addEventListener(end, letGo);
document.addEventListener("contextmenu", (e) => pressed(e) && e.preventDefault());
document.addEventListener("click", (e) => {
  const key = pressed(e);
  // The end of a long press is no press of its own.
  if (key && !repeated) void command(key.dataset["c"]!);
  repeated = false;
});

$("#find")!.addEventListener("submit", async (e) => {
  e.preventDefault();
  const q = field("q").value.trim();
  if (!q) return;
  try {
    await post("search", JSON.stringify({ q }));
    // He has gone on typing.
    if (field("q").value.trim() !== q) return;
    field("q").value = "";
    field("q").blur();
  } catch {
    // What was typed stays, to be sent again.
  }
});

async function sendSubs(file: File): Promise<void> {
  const at = $("#said")!;
  const say = (message: string, ok = false) => {
    at.hidden = false;
    draw(at, message);
    at.classList.toggle("ok", ok);
  };
  if (file.size > MOST_SUBS) return say("Fichier trop gros");
  try {
    await post("sub", JSON.stringify({ name: file.name, text: await blobText(file) }));
    say(`Sous-titres envoyés ✓ (${file.name})`, true);
  } catch (e) {
    say(`Envoi impossible : ${(e as Error).message}`);
  }
}

field("subs").addEventListener("change", () => {
  const file = field("subs").files?.[0];
  field("subs").value = "";
  if (file) void sendSubs(file);
});
field("filter").addEventListener("input", drawList);

// A phone that sleeps asks nothing, and asks at once when it wakes up.

const whileSeen = (ask: () => unknown) => () => document.hidden || ask();
const both = (): void => {
  void askState();
  void askList();
};
setInterval(whileSeen(askState), STATE);
setInterval(whileSeen(askList), LIST);
document.addEventListener("visibilitychange", whileSeen(both));
addEventListener("online", both);

hydrate();
drawList();
both();
