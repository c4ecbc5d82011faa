import { noteFailure } from "../../common/care/cuts";
import { bannerOf, hostPicture, onPlayer, tellPlayer, zapAhead } from "../../common/playing/hostplayer";
import { usedElsewhere } from "../../common/sources";
import { hear } from "../../js/changes";
import { shortDayName } from "../../js/lib/locale";
import { note } from "../../js/lib/perf";
import { TIED } from "../../js/lib/playerinfo";
import { isDue, srcLabel } from "../../js/lib/sources";
import { HOUR } from "../../js/lib/units";
import type { CatalogItem, ItemId, Source } from "../../js/types/catalog";
import type { Programme } from "../../js/types/guide";
import type { PlayerEvent, PlayerInfo } from "../../js/types/playback";
import { hours, timeFr } from "../../js/util";
import { pct } from "../cards";
import { C } from "../ctx";
import {
  addHist,
  byNumber,
  connLimit,
  D,
  ensureShort,
  epgOf,
  getPos,
  isFav,
  lockHook,
  mayShow,
  nameOf,
  nextOf,
  noteHealth,
  nowOf,
  opt,
  pastOf,
  refreshSource,
  S,
  saveNow,
  setOpt,
  setPos,
  srcOf,
  toggleFav,
  zapFrom,
} from "../data";
import { curId } from "../profiles";
import { hasRoom, heldWith, isShared, programmeActs, recordedWith } from "../rec";
import { say } from "../say";
import { forgetPos } from "../sync";
import { keyed, toast } from "../ui";
import { following, isMoved, redate, startOf, zapped } from "./play";
import { current, wholeList } from "./shell";
import { guarded, type Playing, playing, setPlaying } from "./state";
import { refreshing, warmSoon } from "./upkeep";

declare module "../ctx" {
  interface TvCtx {
    /** Why channels of a subscription cut, in words for the user; nothing when it can't be told. */
    explainCut(c: CatalogItem): Promise<string | null | undefined>;
    /** Starts the next film of the evening. False when there is none. */
    nextOfEvening(): boolean;
    /** True when the recording of the programme was scheduled. These three are absent without a recorder. */
    scheduleRec?(c: CatalogItem, p: Programme): boolean;
    unscheduleRec?(c: CatalogItem, p: Programme): void;
    isScheduled?(c: CatalogItem, p: Programme): boolean;
    /** The player was closed. */
    watchEnded(): void;
    /** Absent on a host without an account. */
    syncSoon?(ms: number): void;
  }
}

declare global {
  var __andPl: ((event: PlayerEvent) => void) | undefined;
  var __andInfo: ((id: ItemId) => PlayerInfo | null) | undefined;
  var __andFav: ((id: ItemId) => void) | undefined;
  var __andGuide: (id: ItemId) => string[];
  var __andGuidePick: (id: ItemId, i: number) => string;
  /** What can be done with a programme of that list that is to come, for a player that can show a menu. */
  var __andGuideMenu: (id: ItemId, i: number) => ReturnType<typeof programmeActs> | undefined;
  /** Whether a channel can be watched beside what is recorded. The list of a player is as old as its title. */
  var __andRoom: (id: ItemId) => boolean;
  /** Telemetry sees the player's events first. */
  var __telemPl: ((event: PlayerEvent) => void) | undefined;
}

/** Goes on with the series. False when this was its last episode. */
function nextEpisode(p: Playing & { kind: "ep" }): boolean {
  const next = following(p.info, p.si, p.ei);
  if (next) C.playEpisode(p.c, p.info, ...next);
  return !!next;
}

/** Who watches: the place where a title is left is his, though the account may bring another profile meanwhile. */
let viewer = "";
hear("playing", () => {
  viewer = curId();
});
hear("passed", ({ from, to }) => {
  if (viewer === from) viewer = to;
});

const seriesOf = (p: Playing | null) => (p?.kind === "ep" ? { sid: p.c.id } : undefined);

async function explainCut(): Promise<void> {
  const p = playing();
  if (p?.kind !== "live") return;
  const msg = await C.explainCut(p.c);
  if (msg && playing()?.c.id === p.c.id) tellPlayer({ note: true, msg });
}

/** The player, or its several pictures, left the screen. */
export function closed({ back = false } = {}): void {
  const p = playing();
  // The user was busy with the player's own keys, and goes on here.
  keyed();
  globalThis.__vynCinema = false;
  saveNow();
  C.syncSoon?.(3000);
  setPlaying(null);
  C.watchEnded();
  warmSoon(90_000);
  if (D.quick)
    setTimeout(() => {
      if (!playing()) void D.loadFull?.();
    }, 1200);
  if (back && p?.kind === "live" && p.from) C.playMany?.(p.from, true);
  // Before the screens are drawn again: the preview then picks up the stream that is still open.
  else if (((p?.kind === "live" && !p.all) || p?.kind === "replay") && current()?.id === "live")
    C.selectLive?.(p.c);
  C.changed();
}

/** Sources whose lists are loaded again for what plays. */
const renewing = new Set<Source>();

/** True once the list is there: not when it can't be had, or is on its way already. */
async function reload(src: Source): Promise<boolean> {
  if (renewing.has(src)) return false;
  renewing.add(src);
  tellPlayer({ note: true, msg: "Actualisation de la source…", long: true });
  try {
    await refreshSource(src);
    return true;
  } catch (e) {
    tellPlayer({ note: true, msg: `« ${srcLabel(src)} » : ${(e as Error).message}` });
    return false;
  } finally {
    renewing.delete(src);
  }
}

/** Plays on as the catalogue has it now. */
function goOn(p: Playing): void {
  const c = D.byId.get(p.c.id) ?? p.c;
  if (p.kind === "film") C.playVod(c, startOf(c.url));
  else if (p.kind === "ep") void C.resumeSeries(c);
  else if (p.kind === "replay") C.playReplay(c, p.p, getPos(p.url)?.t);
  else C.playLive(c, [], p.from);
}

/** Loads the list of what plays again, and plays it as the list has it now. */
async function renew(): Promise<void> {
  const p = playing();
  const src = p && srcOf(p.c);
  if (src && (await reload(src)) && playing() === p) goOn(p);
}

/**
 * Called every few seconds while the picture is cut off. A playlist's links run out: what is watched goes on from its
 * new one, and an old list is loaded again for it. One that can't be had is asked for again after an hour.
 */
async function mend(): Promise<void> {
  const p = playing();
  const c = p && D.byId.get(p.c.id);
  // The viewer has asked for nothing: the lock may have closed, or bedtime begun.
  if (!c || (p.kind === "live" && p.all) || !mayShow(c) || C.barred()) return;
  if (p.kind === "live" ? isMoved(c) : c.url !== p.c.url) return goOn(p);
  const src = srcOf(c);
  const isOld = src?.kind === "m3u" && isDue(src, 3 * HOUR);
  if (isOld && navigator.onLine && !refreshing() && (await reload(src)) && hostPicture() === "cut")
    await mend();
}

/** The viewer has zapped, inside the player, to a channel that he may not watch. */
function shut(): void {
  globalThis.android?.stop();
  toast("Cette chaîne est verrouillée", "warn");
}

const onEvent = onPlayer({
  closed,
  ok: ({ id }) => noteHealth(id, true),
  dead({ id }) {
    noteHealth(id, false);
    const c = D.byId.get(id);
    if (c) noteFailure({ name: nameOf(c), reason: "network", code: 503 });
  },
  cut: () => void guarded("coupure", explainCut),
  stat: ({ picture }) => picture === "cut" && void guarded("liens", mend),
  keep(url, t, d) {
    if (viewer !== curId()) return;
    const p = playing();
    setPos(url, t, d, seriesOf(p));
    if (p?.kind === "ep") redate(p.c);
  },
  endless({ url }) {
    if (viewer === curId() && Object.hasOwn(S.pos, url)) forgetPos([url]);
  },
  zap({ id }) {
    // Its list is as old as the first channel: the lock may have closed, or bedtime begun.
    const c = D.byId.get(id);
    // A refresh has taken it out: it plays on.
    if (!c && !C.barred() && !lockHook.active()) return;
    if (!c || !mayShow(c)) return shut();
    if (C.barred()) return C.playLive(c, zapFrom(c));
    const p = playing();
    const was = p?.kind === "live" ? p : undefined;
    if (isMoved(c)) return C.playLive(c, zapped(), was?.from);
    setPlaying({ ...was, kind: "live", c });
    void setOpt("tvLast", id);
    addHist(c);
  },
  async num({ n }) {
    if (D.quick && !(await wholeList())) return;
    const c = byNumber(Number(n));
    const p = playing();
    if (c && p?.kind === "live" && isShared(p.c.id) && !hasRoom(c)) tellPlayer({ note: true, msg: TIED });
    else if (c) C.playLive(c, D.live);
    else say(`Aucune chaîne n° ${n}`, "warn");
  },
  renew,
  next() {
    const p = playing();
    if (p?.kind === "ep" && !nextEpisode(p)) say("Dernier épisode de la série");
  },
  ended() {
    const p = playing();
    if (p?.kind === "ep" && opt("autoNext")) {
      if (nextEpisode(p)) return;
    } else if (C.nextOfEvening()) return;
    globalThis.android?.stop();
  },
});

function banner(id: ItemId): PlayerInfo | null {
  const c = D.byId.get(id);
  if (!c) return null;
  const now = nowOf(c);
  return {
    now: now ? `${hours(now)} · ${now.t}` : "",
    ...bannerOf(now, nextOf(c)),
    pct: pct(now),
    fav: isFav(id),
  };
}

/** The programmes that the player lists. It names one by its place there, so the list is kept as it was sent. */
let listed: { c?: CatalogItem; list: Programme[] } = { list: [] };
/** Those of them that the viewer has chosen to record. */
let chosen = new Set<Programme>();

/** What can be seen again of a channel, then what is on and what comes. */
function lines(id: ItemId): string[] {
  const c = D.byId.get(id);
  const list = c ? [...pastOf(c).slice(-12), ...epgOf(c, 40)] : [];
  const now = Date.now();
  listed = { c, list };
  chosen = new Set();
  return list.map((p) => {
    const mark = p.e <= now ? "⟲ Revoir · " : p.s <= now ? "▶ " : C.isScheduled?.(c!, p) ? "● " : "";
    const day = shortDayName(p.s);
    return `${mark}${day} ${hours(p)}   ${p.t}`;
  });
}

function lineAt(id: ItemId, i: number): { c?: CatalogItem | undefined; p?: Programme | undefined } {
  if (listed.c?.id !== id) lines(id);
  return { c: listed.c, p: listed.list[i] };
}

function menuOf(id: ItemId, i: number) {
  const { c, p } = lineAt(id, i);
  return c && p && p.s > Date.now() ? programmeActs(c, p) : undefined;
}

function pick(id: ItemId, i: number): string {
  const { c, p } = lineAt(id, i);
  const now = Date.now();
  if (!c || !p) return "";
  if (p.e <= now) {
    setTimeout(() => C.playReplay(c, p), 50);
    return `Replay : ${p.t}`;
  }
  if (p.s <= now || !C.scheduleRec) return "";
  // Pressed twice, nothing has changed.
  if (chosen.delete(p)) {
    C.unscheduleRec?.(c, p);
    return "Programmation annulée";
  }
  if (C.isScheduled?.(c, p)) return `Déjà programmé : ${p.t}`;
  if (C.scheduleRec(c, p)) {
    chosen.add(p);
    return `Enregistrement programmé : « ${p.t} » à ${timeFr(p.s)}`;
  }
  say("Programmation impossible", "err");
  return "";
}

/** The banner tells what is on also where only the provider knows it. */
function askOnAir(): void {
  const p = playing();
  if (p?.kind === "live") ensureShort(p.c);
}

/** Connections that the subscription has left beside what plays; nothing when nobody knows. */
function left(): number | undefined {
  const c = playing()?.c;
  const most = c ? connLimit([srcOf(c)]) : 0;
  return c && most ? most - heldWith(c) : undefined;
}

/** Answers the host's player: its events and the questions of its banner. */
export function installHostPlayer(): void {
  hear("playing", askOnAir);
  globalThis.__andPl = (event) => {
    void guarded("télémétrie", () => globalThis.__telemPl?.(event));
    if (event.t !== "stat" && event.t !== "perf") note("lecteur vidéo");
    onEvent(event);
  };
  // Another tab has taken over: it has the connection to the provider now.
  hear("retired", () => {
    if (playing()) globalThis.android?.stop();
    C.previewStop();
  });
  globalThis.__andInfo = banner;
  globalThis.__andElsewhere = async (id, ours, beside = []) => {
    // An episode and a past programme have ids of their own.
    const p = playing();
    const c = D.byId.get(id) ?? (p && id.startsWith(p.c.id) ? p.c : undefined);
    if (!c) return;
    // Those of another subscription take nothing from this one, and the recorded ones count as recordings.
    const same = beside
      .flatMap((other) => D.byId.get(other) ?? [])
      .filter((other) => srcOf(other) === srcOf(c) && !isShared(other.id));
    return usedElsewhere(c, ours + same.length + recordedWith(c).length);
  };
  globalThis.__andRoom = (id) => {
    const c = D.byId.get(id);
    return !c || hasRoom(c);
  };
  globalThis.__andLeft = left;
  globalThis.__andZapAhead = () => {
    const c = playing()?.c;
    const recorded = c ? recordedWith(c).length : 0;
    // Also where the user wants it always, it is no reason to end a recording.
    return !!c && zapAhead(srcOf(c), recorded) && (!recorded || (left() ?? 0) > 0);
  };
  globalThis.__andGuide = lines;
  globalThis.__andGuidePick = pick;
  globalThis.__andGuideMenu = menuOf;
  globalThis.__andFav = (id) => {
    const on = toggleFav(id);
    C.changedSoon();
    return on;
  };
}
