import { hear } from "../../../web/js/changes";
import { TIED } from "../../../web/js/lib/playerinfo";
import type { PlayerStateMsg } from "../../../web/js/types/playback";
import * as lists from "./lists";
import * as mosaic from "./mosaic";
import * as osd from "./osd";
import { on, player } from "./stage";
import * as subs from "./subs";
import {
  afterIntro,
  behind,
  isStale,
  type News,
  next,
  type Phase,
  pauseOrPlay,
  phaseOf,
  showOn,
  type Title,
  title,
  toLive,
  untilNext,
  zapTo,
} from "./title";

/* What stands over the picture: the bar with its buttons, waits and failures, and what else a title has to say. */

declare global {
  /** The television's recorder, where there is one. */
  var __andRecToggle: ((id: string) => string) | undefined;
}

/** The bar goes by itself after this long without a key. */
const SHOWN = 6000;
/** Seconds for which an episode's opening can be skipped without the bar. */
const OFFERED = 10;

/** Hidden, shown for a moment, or under the viewer's fingers. */
let bar: "" | "shown" | "used" = "";
/** The selected button; -1 is the film's own line. */
let focus = 0;
/** The buttons as they are drawn: what they stand for may have changed since. */
let shown: readonly osd.Button[] = [];
let hiding: ReturnType<typeof setTimeout> | undefined;

export const hasButtons = (): boolean => bar === "used";
export const onLine = (): boolean => focus < 0;

/** What the page tells about the channel. */
const info = ({ item }: Title) => (item.live ? (globalThis.__andInfo?.(item.id) ?? null) : null);

function buttons(t: Title): osd.Button[] {
  const { item, asked, paused } = t;
  const pause = {
    icon: paused ? "play" : "pause",
    label: paused ? "Reprendre" : "Pause",
    run: () => pauseOrPlay(t),
  };
  const looks = { icon: "sliders", label: "Son et image", run: () => lists.looks(asked) };
  const tongues = { icon: "subs", label: "Langues", run: () => lists.languages(t) };
  const others = globalThis.__handoffTargets?.() ?? [];
  const elsewhere = others.length
    ? [{ icon: "cast", label: "Continuer sur…", run: () => lists.devices(others) }]
    : [];
  const intro = afterIntro(t);
  if (!item.live)
    return [
      pause,
      intro
        ? { icon: "fwd", label: "Passer l'intro", run: () => player.seek(intro) }
        : { icon: "rewind", label: "Depuis le début", run: () => player.seek(0) },
      ...(asked.hasNext ? [{ icon: "fwd", label: "Épisode suivant", run: () => next(t) }] : []),
      tongues,
      looks,
      ...elsewhere,
    ];
  const recording = !!globalThis.__andRecOn?.(item.id);
  const rec = { icon: "rec", label: recording ? "Arrêter l'enregistrement" : "Enregistrer", on: recording };
  return [
    ...(asked.list.length > 1 ? [{ icon: "list", label: "Chaînes", run: () => channels(t) }] : []),
    { icon: "cal", label: "Programme", run: () => lists.programme(item) },
    { icon: "star", label: "Favori", on: info(t)?.fav, run: () => favourite(t) },
    ...(globalThis.__andRecToggle ? [{ ...rec, run: () => record(t) }] : []),
    pause,
    ...(behind(t) ? [{ icon: "zap", label: "Direct", run: () => toLive(t) }] : []),
    ...(player.audioTracks().length || player.hls?.subtitleTracks.length ? [tongues] : []),
    looks,
    ...elsewhere,
  ];
}

export function channels(t: Title): void {
  if (t.item.relay && t.asked.list.length < 2) osd.say(TIED);
  else lists.channels(t, (to) => zapTo(t, to));
}

function favourite({ item }: Title): void {
  osd.say(globalThis.__andFav?.(item.id) ? "★ Ajouté aux favoris" : "Retiré des favoris");
}

export function record({ item }: Title): void {
  osd.say(globalThis.__andRecToggle?.(item.id) ?? "");
  drawButtons();
}

// The bar

function draw(): void {
  if (!title || !bar) return;
  const { asked, item } = title;
  osd.banner(asked.showNum ? item : { ...item, num: "" }, info(title));
  drawButtons();
}

function drawButtons(): void {
  if (!title || !bar) return;
  const list = bar === "used" ? buttons(title) : [];
  // Another one may have come before it.
  const same = list.findIndex((b) => b.label === shown[focus]?.label);
  focus = same < 0 ? Math.min(focus, list.length - 1) : same;
  shown = list;
  osd.row(list, bar === "used" ? focus : title.item.live ? 0 : -1);
}

/** With buttons, or for a moment without. `to` is the one selected; -1 for the film's own line. */
export function showBar(how: "shown" | "used", to = focus): void {
  bar = how;
  focus = to;
  osd.show("bar", true);
  osd.show("btns", how === "used");
  draw();
  rest();
  drawState();
}

/** A film is moved: its line has the keys. */
export const selectLine = (): void => showBar(bar || "shown", -1);
export const selectButtons = (): void => showBar("used", Math.max(0, focus));

export function hideBar(): void {
  clearTimeout(hiding);
  bar = "";
  shown = [];
  osd.show("bar", false);
  osd.show("btns", false);
  drawState();
}

/** A film that waits keeps its bar: one sees where it stands. */
export function rest(): void {
  clearTimeout(hiding);
  hiding = setTimeout(() => (title?.paused && !title.item.live ? rest() : hideBar()), SHOWN);
}

export function move(by: 1 | -1): void {
  focus = Math.max(0, Math.min(focus + by, shown.length - 1));
  drawButtons();
  rest();
}

export function press(): void {
  shown[focus]?.run();
  drawButtons();
  rest();
}

// The picture itself

/** An episode's opening can be skipped by OK, and the screen says so. */
export const offersSkip = (): boolean =>
  !!title &&
  bar !== "used" &&
  (bar === "shown" || title.offered < OFFERED) &&
  phaseOf(title) === "plays" &&
  afterIntro(title) > 0;

/** Seconds until the announced episode; 0 when OK and Back have something else to do. */
export const announces = (): number =>
  title && bar !== "used" && phaseOf(title) === "plays" ? untilNext(title) : 0;

const announce = () => osd.follow(announces(), title?.asked.next);

const AGAIN = "OK : réessayer";
const RENEW = "OK : actualiser la source";

/** What stands in the middle of the screen. */
const MIDDLE: {
  [P in Phase]?: (t: Title) => [kind: "wait" | "start" | "error", message: string, hint?: string];
} = {
  loads: () => ["wait", player.msg],
  waits: () => ["wait", player.msg, AGAIN],
  error: (t) => [
    "error",
    player.msg,
    isStale(t) ? RENEW : t.asked.list.length > 1 ? `▲▼ : autre chaîne · ${AGAIN}` : AGAIN,
  ],
  asks: () => ["start", "Appuyez sur OK pour lancer la lecture"],
};

/** Brings what stands over the picture in line with how the title does. */
function drawState(): void {
  const t = title;
  const phase = t && phaseOf(t);
  osd.show("pause", phase === "paused");
  osd.show("intro", offersSkip());
  announce();
  const [kind = "", message, hint] = (phase && MIDDLE[phase]?.(t)) ?? [];
  const name = t?.item.name ?? "";
  osd.centre(kind, {
    name: bar || message?.startsWith(name) ? "" : name,
    message,
    hint,
    over: t?.item.live && t.seen,
  });
  const radio = t?.radio && (phase === "plays" || phase === "paused");
  osd.radio(radio ? t.item : undefined, radio ? info(t) : null);
}

const NEWS: Record<News, () => void> = {
  opened() {
    osd.side.close();
    osd.hush();
    osd.tick();
    lists.scaleSubtitles(title!.asked.subSize);
    showBar("shown", title!.item.live ? 0 : -1);
  },
  zapped: () => showBar("shown"),
  tied: () => osd.say(TIED),
  changed() {
    osd.typed(title?.digits ?? "");
    // Why there is no picture matters more than what would be on it.
    if (title && phaseOf(title) === "error" && bar === "shown") hideBar();
    else drawButtons();
    drawState();
  },
  second() {
    osd.tick();
    const t = title!;
    if (t.item.live && bar && t.seconds % 20 === 0) draw();
    if (offersSkip()) t.offered++;
    drawState();
  },
  closed() {
    osd.side.close();
    osd.hush();
    osd.typed("");
    hideBar();
  },
};
showOn((news) => NEWS[news]());
hear("epgsync", draw);

on("time", () => {
  if (!title || title.item.live) return;
  subs.tick();
  if (bar) osd.position();
  announce();
});
on("tracks", () => {
  drawButtons();
  if (osd.side.list) osd.side.draw();
});
on("warn", (message) => {
  if (title) osd.say(message, 6000);
});

/** A message of the page over the title. It may tell what a button has done, which then looks different. */
export function say(message: PlayerStateMsg): void {
  drawButtons();
  if (title || mosaic.isOpen()) osd.say(message.msg, "long" in message && message.long ? 15_000 : 5000);
}
