import { hear } from "../../../web/js/changes";
import { inCredits } from "../../../web/js/lib/credits";
import { Jobs, pauseLive } from "../../../web/js/player";
import { getTrk, opt } from "../../../web/js/store";
import type { Picture, PlayerEvent, PlayerRequest, PlayItem } from "../../../web/js/types/playback";
import { full, leave, on, player, playFull, prepare, unprepare } from "./stage";
import * as subs from "./subs";

/* The title that the viewer has in hand: how it starts, changes and ends, and what the page is told of it. */

/** One start of a title, until the next: another channel, or another title, begins anew. */
interface Start {
  /** When it began; 0 when there is nothing to time: it was running already, or waited for a key. */
  since: number;
  /** It played. A channel that did so without a picture is a radio. */
  seen: boolean;
  radio: boolean;
  /** Since when there has been none; 0 while it plays. */
  dark: number;
  /** The viewer paused it, and is behind a live channel by so many seconds for that. */
  paused: boolean;
  late: number;
  /** Seconds that it stood still. */
  stuck: number;
  /** Seconds that it played: from `READY` on, all that pass. */
  steady: number;
  /** The stream is away after a cut: further attempts are the same cut. */
  away: boolean;
  /** The page was told that the channel no longer exists. */
  gone: boolean;
}

export interface Title extends Start {
  readonly asked: PlayerRequest;
  /** When it was asked for, and for how many seconds it has been open. */
  readonly opened: number;
  seconds: number;
  item: PlayItem;
  /** Place in the zapping list, and the one before the last zap or search. */
  at: number;
  before: number;
  /** The last zap: its direction, and when it was. */
  way: 1 | -1;
  zapped: number;
  /** When the channel was cut lately. */
  cuts: number[];
  /** Seconds for which the end of an episode's opening was offered. */
  offered: number;
  /** The viewer wants this episode's end, and nothing after it. */
  refused: boolean;
  /** The page was told that it is over, and decides what follows. */
  over: boolean;
  /** Digits of a channel's number, as far as they are typed. */
  digits: string;
}

/** Zaps closer than this are a search: after its first channel, only the one that it ends on is loaded. */
const SEARCH = 320;
/** A channel that has played for so many seconds leaves time for the next one. */
const READY = 3;
/** Who has watched a channel for so many seconds doesn't search any more. */
const SETTLED = 60;
/** Digits of a channel's number come at most this far apart. */
const TYPING = 1500;
/** Cuts within this time make a channel one that needs the largest buffer. */
const UNSTEADY = 10 * 60_000;
/** The provider knows no such channel. Any other refusal may be over soon. */
const GONE = new Set([404, 410]);
/** A start that takes longer than this is felt as a wait. */
const PATIENCE = 4000;

export let title: Title | undefined;

const jobs = new Jobs<"second" | "zap" | "number">();
const tell = (event: PlayerEvent) => globalThis.__andPl?.(event);

/**
 * What the screen follows: a title or another channel began, another one would end a recording, something changed, a
 * second passed, the end.
 */
export type News = "opened" | "zapped" | "tied" | "changed" | "second" | "closed";
let show: (news: News) => void = () => {};
/** Hands the title to the screen, which draws it. */
export function showOn(screen: typeof show): void {
  show = screen;
}

const started = (): Start => ({
  since: performance.now(),
  dark: performance.now(),
  seen: false,
  radio: false,
  paused: false,
  late: 0,
  stuck: 0,
  steady: 0,
  away: false,
  gone: false,
});

/** Where the viewer's language for a title is remembered: once for a whole series. */
export const keyOf = ({ id, type }: PlayItem): string =>
  type === "serie" ? id.slice(0, id.lastIndexOf(":")) : id;

const inLanguage = (item: PlayItem, { audioLang }: PlayerRequest): PlayItem => ({
  ...item,
  aLang: (opt("rememberTracks") && getTrk(keyOf(item))?.a) || audioLang,
});

/** Plays a request, in place of what plays. */
export function play(asked: PlayerRequest): void {
  jobs.stop();
  title = {
    ...started(),
    asked,
    opened: Date.now(),
    seconds: 0,
    item: inLanguage(asked.item, asked),
    at: Math.max(
      0,
      asked.list.findIndex((c) => c.id === asked.item.id),
    ),
    before: -1,
    way: 1,
    zapped: Number.NEGATIVE_INFINITY,
    cuts: [],
    offered: 0,
    refused: false,
    over: false,
    digits: "",
  };
  begin(title, asked.pos);
  show("opened");
  jobs.every(1000, "second", () => second(title!));
}

/** Ends the title for something that takes its place. */
export function drop(): void {
  if (!title) return;
  position(title);
  quality(title);
  title = undefined;
  jobs.stop();
  show("closed");
}

/** Ends the title. The page is told once, after everything else. `back`: the viewer took one step back. */
export function close(back = false): void {
  if (!title) return;
  drop();
  leave();
  tell({ t: "closed", back });
}

function begin(t: Title, pos = 0): void {
  subs.reset();
  Object.assign(t, started());
  if (!playFull(t.item, pos)) return;
  // It was running already: there is no start to time.
  t.since = 0;
  if (player.state === "playing") picture(t);
}

/** The first picture of a start. */
function picture(t: Title): void {
  t.away = false;
  t.dark = 0;
  if (t.seen) return;
  t.seen = true;
  t.radio = t.item.live && !player.v.videoWidth;
  const { item, since } = t;
  const ms = Math.round(performance.now() - since);
  if (since) tell({ t: "perf", k: item.live ? "zap" : "vod", ms });
  if (item.live) tell({ t: "ok", id: item.id });
  else if (t.asked.vostFr && item.vost) void subs.french();
}

function position({ item, seen }: Title): void {
  if (item.live || !seen) return;
  if (player.item?.endless) return tell({ t: "endless", url: item.url });
  tell({
    t: "pos",
    url: item.url,
    pos: Math.round(player.time()),
    dur: Math.round(player.duration()),
  });
}

function quality({ stuck, opened }: Title): void {
  const { dropped } = player.stats();
  tell({ t: "q", drop: dropped, frz: stuck, h: player.v.videoHeight, dec: player.mode, t0: opened });
}

const PICTURE: Partial<Record<Phase, Picture>> = { plays: "plays", waits: "cut", error: "cut" };

/** Every second of an open title. */
function second(t: Title): void {
  const { state } = player;
  t.seconds++;
  if (t.seen && state === "buffering") t.stuck++;
  if (t.paused) t.late++;
  if (t.seconds % 5 === 0) {
    tell({ t: "stat", kbps: player.kbps(), paused: t.paused, picture: PICTURE[phaseOf(t)] ?? "open" });
    if (!t.paused) position(t);
  }
  if (t.seconds % 60 === 0) quality(t);
  // What is kept ready has its time also where the channel breaks off meanwhile.
  if (state === "playing" || t.steady >= READY) t.steady++;
  if (t.steady === READY && (globalThis.__andZapAhead?.() ?? t.asked.zapPre)) prepareNext(t);
  if (t.steady === SETTLED) unprepare();
  if (phaseOf(t) === "asks") t.since = 0;
  show("second");
}

/** How a title does, as the viewer sees it. */
export type Phase =
  | "plays"
  | "paused"
  /** Its picture is about to come. */
  | "loads"
  /** It doesn't: the provider keeps the viewer waiting. */
  | "waits"
  | "error"
  /** The browser starts nothing by itself: it wants a key first. */
  | "asks";

export function phaseOf({ item, paused, dark }: Title): Phase {
  const { v, state } = player;
  if (jobs.has("zap")) return "loads";
  if (state === "error") return "error";
  if (paused) return "paused";
  if (v.paused && !v.ended && !globalThis.__vynHidden && v.readyState > 2) return "asks";
  if (!dark) return "plays";
  // Who steps through a film has it start anew each time.
  const waits = performance.now() - dark > PATIENCE && (item.live || Date.now() - player.seekAt > PATIENCE);
  return state === "reconnecting" || waits ? "waits" : "loads";
}

/** A pause, not the buffer, keeps the viewer behind the newest picture. */
export const behind = ({ item, late }: Title): boolean => item.live && late > 5;

export function pauseOrPlay(t: Title): void {
  const { v } = player;
  t.paused = !v.paused;
  if (!t.paused) {
    v.play().catch(() => {});
    if (t.item.live && !t.asked.tshift) {
      t.late = 0;
      player.goLive();
    }
  } else if (t.item.live && t.asked.tshift) pauseLive(player);
  else v.pause();
  show("changed");
}

export function toLive(t: Title): void {
  t.late = 0;
  if (t.paused) pauseOrPlay(t);
  player.goLive();
  show("changed");
}

export function next(t: Title): void {
  position(t);
  tell({ t: "next" });
}

/** The provider no longer has this film or episode under its address. The source's list may know another. */
export const isStale = ({ item }: Title): boolean => !item.live && GONE.has(player.lastCode);

export function again(t: Title): void {
  if (phaseOf(t) === "error" && isStale(t)) tell({ t: "renew" });
  else player.reconnect();
}

/** The title was seen. What follows is the page's to say, unless the viewer has refused it. */
export function finish(t: Title): void {
  if (t.refused) return close();
  if (t.over) return;
  t.over = true;
  tell({ t: "ended", url: t.item.url });
  show("changed");
}

/** Seconds until the next episode begins by itself, while the credits lead to it; else 0. */
export function untilNext({ asked, seen, refused, over }: Title): number {
  const length = player.duration();
  const left = length - player.time();
  return asked.next && seen && !refused && !over && inCredits(left, length)
    ? Math.max(1, Math.floor(left))
    : 0;
}

/** Where an episode goes on after its opening, as long as that is ahead; else 0. */
export function afterIntro({ item, asked, seen }: Title): number {
  const { introSkip: to = 0 } = asked;
  const ahead = item.type === "serie" && seen && player.reached() < to - 5 && player.duration() > to * 3;
  return ahead ? to : 0;
}

// Channels

/** The viewer sees a recording, and another channel would take the connection from it. */
const tied = ({ item, asked }: Title, to: number): boolean =>
  !!item.relay && globalThis.__andRoom?.(asked.list[to]!.id) === false;

/** The name is there at once; the picture follows, when the viewer has stopped searching. */
export function zapTo(t: Title, to: number): void {
  if (tied(t, to)) return show("tied");
  const now = performance.now();
  const quick = now - t.zapped < SEARCH;
  // What a search passes was never watched.
  if (!quick || to === t.before) t.before = t.at;
  t.at = to;
  t.item = channel(t, to);
  t.cuts = [];
  t.zapped = now;
  t.since = 0;
  jobs.after(quick ? SEARCH : 0, "zap", () => {
    begin(t);
    show("changed");
    tell({ t: "zap", id: t.item.id });
  });
  show("zapped");
}

export function zap(t: Title, step: 1 | -1): void {
  const n = t.asked.list.length;
  t.way = step;
  if (n > 1) zapTo(t, (t.at + step + n) % n);
  else show(t.item.relay ? "tied" : "zapped");
}

/** Back to the channel before the last zap or search. False when there is none. */
export function toPrevious(t: Title): boolean {
  const { item, at, before } = t;
  const there = item.live && before >= 0 && before !== at && !tied(t, before);
  if (there) zapTo(t, before);
  return there;
}

const channel = ({ asked }: Title, at: number): PlayItem =>
  inLanguage({ ...asked.list[at]!, live: true, type: "live" }, asked);

/** The viewer mostly goes on in the same direction. */
function prepareNext(t: Title): void {
  const n = t.asked.list.length;
  if (n > 1) prepare(channel(t, (t.at + t.way + n) % n));
}

/** A digit of a channel's number. The channel comes when no other digit follows. */
export function digit(t: Title, d: string): void {
  t.digits = (t.digits + d).slice(-4);
  show("changed");
  jobs.after(TYPING, "number", () => dial(t));
}

/** The number that was typed no longer counts. */
export function hangUp(t: Title): void {
  jobs.stop("number");
  t.digits = "";
  show("changed");
}

/** Goes to the channel whose number was typed. */
export function dial(t: Title): void {
  const n = Number(t.digits);
  hangUp(t);
  const to = t.asked.list.findIndex((c) => c.num && Number(c.num) === n);
  if (to < 0) tell({ t: "num", n });
  else if (to !== t.at) zapTo(t, to);
}

// What the engine tells

/** The title that the engine speaks of: not a preview, nor the channel that a zap is leaving. */
const mine = () => (full() && !jobs.has("zap") ? title : undefined);

on("state", ({ s }) => {
  const t = mine();
  if (!t) return;
  if (s === "playing") {
    t.paused &&= player.v.paused;
    picture(t);
  } else t.dark ||= performance.now();
  if (s === "error" && t.item.live && !t.gone && GONE.has(player.lastCode)) {
    t.gone = true;
    tell({ t: "dead", id: t.item.id });
  }
  show("changed");
});
on("recover", (reason) => {
  const t = mine();
  if (!t) return;
  t.late = 0;
  if (!t.seen || t.away) return;
  t.away = true;
  const back = reason === "loop" || reason === "freeze";
  const { item, asked } = t;
  tell({ t: "cut", why: back ? "restart" : reason, id: item.id });
  if (!item.live) return;
  const now = Date.now();
  t.cuts = [...t.cuts.filter((at) => now - at < UNSTEADY), now];
  if (t.cuts.length < 2 || item.robust) return;
  item.robust = player.item!.robust = true;
  const listed = asked.list[t.at];
  if (listed) listed.robust = true;
  tell({ t: "robust", id: item.id });
});
on("dead", (id) => {
  if (mine()) tell({ t: "dead", id });
});
on("ended", () => {
  const t = mine();
  if (t) finish(t);
});

// A recording that begins may need the connection of the channel that is kept ready.
hear("recording", unprepare);

// A channel that waited in the background is late, but not by the viewer's wish.
hear("shown", () => {
  const t = mine();
  if (t?.item.live && !t.paused && !behind(t)) player.goLive();
});
