import { pauseLive } from "../../../web/js/player";
import type { PlayerEvent, PlayerRequest, PlayerStateMsg, PlayItem } from "../../../web/js/types/playback";
import * as lists from "./lists";
import * as osd from "./osd";
import { full, leave, on, player, playFull, prepare } from "./stage";
import * as subs from "./subs";

declare global {
  /** The television's recorder, where there is one. */
  var __andRecToggle: ((id: string) => unknown) | undefined;
}

/** The bar goes by itself after this long without a key. */
const SHOWN = 6000;
/** Digits of a channel's number come at most this far apart. */
const TYPING = 1500;
/** Zaps closer than this are a search: only the channel that it ends on is loaded. */
const SEARCH = 320;
/** Cuts within this time make a channel one that needs the largest buffer. */
const UNSTEADY = 10 * 60_000;
/** The provider knows no such channel. Any other refusal may be over soon. */
const GONE = new Set([404, 410]);

type Timer = ReturnType<typeof setTimeout>;
const tell = (event: PlayerEvent) => globalThis.__andPl?.(event);

let asked: PlayerRequest | undefined;
let item: PlayItem;
/** Place in the zapping list, and the one before the last zap. */
let at = 0;
let before = -1;

/** When the present start began; 0 once its first picture was there. */
let since = 0;
let seen = false;
let paused = false;
let cuts: number[] = [];
/** The stream is away after a cut: further attempts are the same cut. */
let away = false;
/** The page was told that the channel no longer exists. */
let gone = false;
let opened = 0;
let stuck = 0;
let ticks = 0;
let ticking: Timer | undefined;

const live = () => item.live;

/** Hidden, shown for a moment, or under the user's fingers. */
let bar: "" | "shown" | "used" = "";
/** The selected button; -1 is the film's own line. */
let focus = 0;
let hiding: Timer | undefined;

/** What the page tells about the channel. */
const info = () => (live() ? (globalThis.__andInfo?.(item.id) ?? null) : null);

function buttons(): osd.Button[] {
  const { id } = item;
  const pause = { icon: paused ? "play" : "pause", label: paused ? "Reprendre" : "Pause", run: pauseOrPlay };
  const looks = { icon: "sliders", label: "Son et image", run: appearance };
  const tongues = { icon: "subs", label: "Langues", run: languages };
  if (!live())
    return [
      pause,
      { icon: "rewind", label: "Depuis le début", run: () => player.seek(0) },
      ...(asked?.hasNext ? [{ icon: "fwd", label: "Épisode suivant", run: next }] : []),
      tongues,
      looks,
    ];
  const recording = !!globalThis.__andRecOn?.(id);
  const rec = { icon: "rec", label: recording ? "Arrêter l'enregistrement" : "Enregistrer", on: recording };
  return [
    ...(asked!.list.length > 1 ? [{ icon: "list", label: "Chaînes", run: channels }] : []),
    { icon: "cal", label: "Programme", run: programme },
    { icon: "star", label: "Favori", on: info()?.fav, run: favourite },
    ...(globalThis.__andRecToggle ? [{ ...rec, run: record }] : []),
    pause,
    ...(behind() ? [{ icon: "zap", label: "Direct", run: toLive }] : []),
    ...(player.audioTracks().length || player.hls?.subtitleTracks.length ? [tongues] : []),
    looks,
  ];
}

function draw(): void {
  if (!bar) return;
  osd.banner(asked?.showNum ? item : { ...item, num: "" }, info());
  drawButtons();
}

function drawButtons(): void {
  const list = bar === "used" ? buttons() : [];
  focus = Math.min(focus, list.length - 1);
  osd.row(list, bar === "used" ? focus : live() ? 0 : -1);
}

function showBar(how: "shown" | "used", to = focus): void {
  bar = how;
  focus = to;
  osd.show("bar", true);
  osd.show("btns", how === "used");
  draw();
  rest();
}

function hideBar(): void {
  clearTimeout(hiding);
  bar = "";
  osd.show("bar", false);
  osd.show("btns", false);
}

/** A film that waits keeps its bar: one sees where it stands. */
function rest(): void {
  clearTimeout(hiding);
  hiding = setTimeout(() => (paused && !live() ? rest() : hideBar()), SHOWN);
}

function pauseOrPlay(): void {
  paused = !player.v.paused;
  if (paused && live() && asked?.tshift) pauseLive(player);
  else if (paused) player.v.pause();
  else {
    player.v.play().catch(() => {});
    if (live() && !asked?.tshift) player.goLive();
  }
  osd.centre("");
  osd.show("pause", paused);
  drawButtons();
}

/** Seconds behind the newest picture that a pause, not the buffer, explains. */
let late = 0;
const behind = () => live() && late > 5;
function toLive(): void {
  late = 0;
  if (paused) pauseOrPlay();
  player.goLive();
  draw();
}

function next(): void {
  position();
  tell({ t: "next" });
}

function favourite(): void {
  const on = !!globalThis.__andFav?.(item.id);
  osd.say(on ? "★ Ajouté aux favoris" : "Retiré des favoris");
  drawButtons();
}

function record(): void {
  void Promise.resolve(globalThis.__andRecToggle?.(item.id)).then(drawButtons);
}

const channels = () => browse(() => lists.channels(asked!, at, zapTo));
const programme = () => browse(() => lists.programme(item));
const languages = () => browse(() => lists.languages(asked!));
const appearance = () => browse(() => lists.looks(asked!));

/** A list takes the place of the bar. */
function browse(open: () => void): void {
  open();
  if (osd.side.list) hideBar();
}

let zapped = Number.NEGATIVE_INFINITY;
let zapping: Timer | undefined;
let way = 1;
/** Seconds that the present channel has played. */
let steady = 0;

/** The name is there at once; the picture follows, when the user has stopped searching. */
function zapTo(to: number): void {
  const { list } = asked!;
  if (!zapping) before = at;
  at = to;
  item = { ...list[to]!, live: true, type: "live", aLang: asked!.audioLang };
  cuts = [];
  const now = performance.now();
  const quick = now - zapped < SEARCH;
  zapped = now;
  since = 0;
  osd.centre("");
  showBar("shown");
  clearTimeout(zapping);
  zapping = setTimeout(land, quick ? SEARCH : 0);
}

function land(): void {
  zapping = undefined;
  begin();
  tell({ t: "zap", id: item.id });
}

function zap(step: 1 | -1): void {
  const n = asked!.list.length;
  way = step;
  if (n > 1) zapTo((at + step + n) % n);
  else showBar("shown");
}

/** The user mostly goes on in the same direction. */
function prepareNext(): void {
  const { list } = asked!;
  const next = list.length > 1 && list[(at + way + list.length) % list.length];
  if (next) prepare({ ...next, live: true, type: "live", aLang: asked!.audioLang });
}

let digits = "";
let typing: Timer | undefined;
function digit(d: string): void {
  digits = (digits + d).slice(-4);
  osd.typed(digits);
  clearTimeout(typing);
  typing = setTimeout(() => {
    const n = Number(digits);
    forget();
    const to = asked!.list.findIndex((c) => c.num && Number(c.num) === n);
    if (to < 0) tell({ t: "num", n });
    else if (to !== at) zapTo(to);
  }, TYPING);
}
function forget(): void {
  clearTimeout(typing);
  digits = "";
  osd.typed("");
}

function begin(pos = 0): void {
  since = performance.now();
  seen = paused = away = gone = false;
  stuck = late = steady = 0;
  osd.show("pause", false);
  osd.centre("");
  if (!playFull(item, pos)) return;
  // It was running already: there is no start to time.
  since = 0;
  if (player.state === "playing") picture();
}

/** The first picture of a start. */
function picture(): void {
  away = false;
  if (!seen) {
    seen = true;
    const ms = Math.round(performance.now() - since);
    if (since) tell({ t: "perf", k: live() ? "zap" : "vod", ms });
    if (live()) tell({ t: "ok", id: item.id });
    else if (asked?.vostFr && item.vost) void subs.french();
  }
  osd.centre("");
}

function position(): void {
  if (live() || !seen) return;
  tell({
    t: "pos",
    url: item.url,
    pos: Math.round(player.time()),
    dur: Math.round(player.duration()),
  });
}

function quality(): void {
  const { dropped } = player.stats();
  tell({ t: "q", drop: dropped, frz: stuck, h: player.v.videoHeight, dec: player.mode, t0: opened });
}

/** Plays a request, in place of what plays. */
export function play(request: PlayerRequest): void {
  clearTimeout(zapping);
  zapping = undefined;
  forget();
  osd.side.close();
  osd.hush();
  asked = request;
  item = { ...request.item, aLang: request.audioLang };
  at = Math.max(
    0,
    request.list.findIndex((c) => c.id === item.id),
  );
  before = -1;
  cuts = [];
  opened = Date.now();
  subs.reset();
  lists.scaleSubtitles(request.subSize);
  begin(request.pos);
  osd.tick();
  showBar("shown", live() ? 0 : -1);
  clearInterval(ticking);
  ticks = 0;
  ticking = setInterval(second, 1000);
}

/** Ends the title. The page is told once, after everything else. */
export function close(): void {
  if (!asked) return;
  position();
  quality();
  asked = undefined;
  for (const timer of [zapping, typing, hiding]) clearTimeout(timer);
  clearInterval(ticking);
  zapping = undefined;
  forget();
  hideBar();
  osd.side.close();
  osd.hush();
  osd.centre("");
  leave();
  tell({ t: "closed" });
}

/** Every second of an open title. */
function second(): void {
  const { v, state } = player;
  ticks++;
  osd.tick();
  if (seen && state === "buffering") stuck++;
  if (paused) late++;
  if (ticks % 5 === 0) {
    tell({ t: "stat", kbps: player.kbps() });
    if (!paused) position();
  }
  if (ticks % 60 === 0) quality();
  if (live() && bar && ticks % 20 === 0) draw();
  if (asked?.zapPre && state === "playing" && ++steady === 3) prepareNext();
  const refused =
    v.paused && !paused && !v.ended && !globalThis.__vynHidden && v.readyState > 2 && state !== "error";
  if (refused) {
    since = 0;
    osd.centre("start", "Appuyez sur OK pour lancer la lecture");
  }
  const { introSkip = 0 } = asked ?? {};
  osd.show("intro", canSkip(introSkip));
}

const canSkip = (to: number) =>
  item.type === "serie" && to > 0 && seen && !bar && player.time() < to - 5 && player.duration() > to * 3;

/** What the engine tells is about this title, not about a preview or the channel that a zap is leaving. */
const mine = () => full() && asked && !zapping;

on("state", ({ s, msg }) => {
  if (!mine()) return;
  if (s === "playing") {
    if (paused) {
      paused = false;
      osd.show("pause", false);
    }
    picture();
  } else if (s === "error") {
    osd.centre("error", msg, live() ? "▲▼ : autre chaîne · OK : réessayer" : "OK : réessayer");
    if (live() && !gone && GONE.has(player.lastCode)) {
      gone = true;
      tell({ t: "dead", id: item.id });
    }
  } else if (s !== "idle") osd.centre("wait", msg);
});
on("time", () => {
  if (!asked || live()) return;
  subs.tick();
  if (bar) osd.position();
});
on("recover", (reason) => {
  if (!mine()) return;
  late = 0;
  if (!seen || away) return;
  away = true;
  const back = reason === "loop" || reason === "freeze";
  tell({ t: "cut", why: back ? "restart" : reason, id: item.id });
  if (!live()) return;
  const now = Date.now();
  cuts = [...cuts.filter((t) => now - t < UNSTEADY), now];
  if (cuts.length < 2 || item.robust) return;
  item.robust = player.item!.robust = true;
  const listed = asked!.list[at];
  if (listed) listed.robust = true;
  tell({ t: "robust", id: item.id });
});
on("dead", (id) => {
  if (mine()) tell({ t: "dead", id });
});
on("warn", (message) => {
  if (mine()) osd.say(message, 6000);
});
on("ended", () => {
  if (mine()) tell({ t: "ended", url: item.url });
});
on("tracks", () => {
  if (bar) drawButtons();
  if (osd.side.list) osd.side.draw();
});

// A channel that waited in the background is late, but not by the user's wish.
addEventListener("vyn:shown", () => {
  if (mine() && live() && !paused && !behind()) player.goLive();
});

export function say(message: PlayerStateMsg): void {
  if (asked) osd.say(message.msg, "long" in message && message.long ? 15_000 : 5000);
}

/** Held, a jump grows. */
function jump(dir: 1 | -1, repeat: number): void {
  const step = (asked?.skip || 10) * (repeat > 24 ? 12 : repeat > 8 ? 4 : 1);
  player.seek(player.time() + dir * step);
  showBar(bar || "shown", -1);
  osd.position();
}

function ok(): void {
  const to = asked?.introSkip ?? 0;
  if (player.state === "error") player.reconnect();
  else if (player.v.paused && !paused) player.v.play().catch(() => {});
  else if (canSkip(to)) player.seek(to);
  else if (bar === "used" && focus >= 0) {
    buttons()[focus]?.run();
    if (bar) rest();
  } else if (live()) showBar("used", 0);
  else {
    pauseOrPlay();
    showBar("used", -1);
  }
}

const LIVE: Record<string, (repeat: number) => void> = {
  up: () => zap(1),
  down: () => zap(-1),
  pgup: () => zap(1),
  pgdn: () => zap(-1),
  left: () => (bar === "used" ? move(-1) : channels()),
  right: () => (bar === "used" ? move(1) : programme()),
  guide: programme,
  green: programme,
  rec: record,
  red: record,
};
const FILM: Record<string, (repeat: number) => void> = {
  left: (repeat) => (focus < 0 || !bar ? jump(-1, repeat) : move(-1)),
  right: (repeat) => (focus < 0 || !bar ? jump(1, repeat) : move(1)),
  up: () => showBar("used", -1),
  down: () => showBar("used", Math.max(0, focus)),
  pgdn: () => jump(-1, 99),
  pgup: () => jump(1, 99),
};

function move(by: 1 | -1): void {
  focus = Math.max(0, Math.min(focus + by, buttons().length - 1));
  drawButtons();
  rest();
}

/** The page does what was said, and may close the player for it. */
async function hear(): Promise<void> {
  const listen = globalThis.appx?.voice;
  if (!listen) return;
  osd.say("Je vous écoute…", 8000);
  const heard = await listen();
  osd.hush();
  if (heard.ok && heard.text) globalThis.__voiceZap(heard.text, true);
  else if (heard.error) osd.say(`Recherche vocale : ${heard.error}`);
}

/** These act once, however long they are held. */
const ONCE = /^(ok|play|menu|voice|long|guide|green|rec|red|d\d)$/;

export function key(name: string, repeat: number): void {
  if (!asked || (repeat && ONCE.test(name))) return;
  if (osd.side.list) osd.side.key(name);
  else if (/^d\d$/.test(name)) live() && digit(name[1]!);
  else if (name === "ok") ok();
  else if (name === "play") pauseOrPlay();
  else if (name === "voice") void hear();
  else if (name === "menu" || name === "long") live() ? appearance() : languages();
  else (live() ? LIVE : FILM)[name]?.(repeat);
}

/** `long`: held, which always leaves. */
export function back(long: boolean): void {
  if (long) close();
  else if (osd.side.list) osd.side.close();
  else if (bar === "used") hideBar();
  else if (asked?.backPrev && live() && before >= 0 && before !== at) zapTo(before);
  else close();
}

export const isOpen = (): boolean => !!asked;
