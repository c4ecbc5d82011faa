/*
 * Connects the page with the host's own player, in both directions. On its way out an item passes
 * through `show`, which stops the page's player, gathers a request from `st` and the options, and
 * hands it to `globalThis.android`. What comes back arrives through the `__and…` globals that
 * `init` fills, and is turned into changes of `st`, `S` and the telemetry. `__andPlaying` ties
 * both halves together: `show` raises it, `onClosed` lowers it, and other code reads it to know
 * which player is in use. Without `globalThis.android`, `init` sets up nothing.
 */
import { nextOf, nowOf } from "../../common/guide/programmes";
import { bannerOf, onPlayer, playerOptions, tellPlayer, zapAhead } from "../../common/playing/hostplayer";
import { query } from "../lib/opensubs";
import { srcLabel } from "../lib/sources";
import { HOUR } from "../lib/units";
import { isRec, lastRecErr, startRec, stopRec } from "../recui";
import { opt, S, save, saveNow, setPos, srcOf } from "../store";
import type { CatalogItem, ItemId } from "../types/catalog";
import type { PlayerEvent, PlayerInfo, PlayerRequest, PlayItem, ZapEntry } from "../types/playback";
import { timeFr } from "../util";
import { hiddenByLock, isRadio, numOf } from "./catalog";
import { later } from "./ctx";
import { liveCut, markDead } from "./deadchannels";
import { nextUp } from "./epg";
import { afterFav, favAll, inList, setInList } from "./favs";
import {
  isHis,
  itemFor,
  leaveTitle,
  liteOf,
  liveUrls,
  nextEpisode,
  play,
  playElsewhere,
  refresh,
  remember,
  setCurrent,
} from "./play";
import { isLive, name, seriesOf, st } from "./state";
import { player } from "./video";
import { warmSoon } from "./warm";
import { zapList } from "./zap";

/* On a phone the picture is the host's own player, laid over the page: what it is asked, and what it tells. */

declare global {
  // Declared with `var`, because `let` or `const` would not make them properties of `globalThis`
  // for the type checker.
  var __andPl: ((event: PlayerEvent) => void) | undefined;
  var __andInfo: ((id: ItemId) => PlayerInfo | null) | undefined;
  var __andNow: ((ids: ItemId[]) => Record<ItemId, string>) | undefined;
  var __andFav: ((id: ItemId) => void) | undefined;
  var __andRec: ((id: ItemId) => Promise<void>) | undefined;
}

const LIST = 8000;

// What is asked

const numText = (c: CatalogItem): string => String(numOf(c) || "");

/**
 * Several listed versions may lead to the same item through `liteOf`. The first one keeps its
 * place, and the map's insertion order becomes the order of zapping.
 */
function zapEntries(): ZapEntry[] {
  const entries = new Map<ItemId, ZapEntry>();
  for (const listed of zapList(LIST)) {
    const c = liteOf(listed) ?? listed;
    if (entries.has(c.id)) continue;
    const [url, alt] = liveUrls(c);
    entries.set(c.id, { id: c.id, name: name(c), num: numText(c), url, alt: alt ?? "", logo: c.logo || "" });
  }
  return [...entries.values()];
}

/** Has the host's player show an item. False when it is the page's. */
function show(item: PlayItem, pos: number): boolean {
  // Must stay ahead of everything below: on false the page's player takes the item, so nothing may
  // have been stopped by then.
  if (opt("andEngine") === "web" || item.radio) return false;
  saveNow();
  player.stop();
  document.body.classList.remove("pl");
  const { cur, epCtx } = st;
  // Also decides `hasNext`: with ten episodes, index 8 has a next one (9 < 10) and index 9 has
  // none. A film is never given one, even while `epCtx` is set.
  const episode = !item.live && !!epCtx && item.group === "Série";
  const subs = opt("subAuto");
  const options = playerOptions();
  // The options are spread first, so that the fields named after them win: the item's own audio
  // language goes before the general one, and a stability of "low" is sent as "latency".
  const request: PlayerRequest = {
    ...options,
    item: {
      ...item,
      num: cur ? numText(cur) : "",
      ...(episode && { type: "serie" }),
      ...(!item.live && { osq: query(item.name), dur: item.dur || 0 }),
    },
    pos,
    list: item.live ? zapEntries() : [],
    hasNext: episode && epCtx.i + 1 < epCtx.list.length,
    audioLang: item.aLang || options.audioLang,
    stability: options.stability === "low" ? "latency" : options.stability,
    // On a second connection: only where the account has some to spare.
    zapPre: item.live && zapAhead(cur && srcOf(cur), later.recCount()),
    osLang: subs && subs !== "off" ? subs : document.documentElement.lang || "fr",
    orient: opt("plOrient"),
  };
  // Raised before the call, so that an event sent at once already finds it.
  globalThis.__andPlaying = true;
  globalThis.android?.play(request);
  return true;
}

// What it tells

const buttons = (c: CatalogItem) => ({
  id: c.id,
  rec: later.isRec(c),
  fav: favAll().has(c.id),
  canRec: !!globalThis.rec && isLive(c) && !isRadio(c),
});

const tellButtons = (c: CatalogItem, msg = ""): void => tellPlayer({ ...buttons(c), msg });

/** The user changed channels inside the host's player. */
function onZap(id: ItemId): void {
  // The host has already switched by itself, so the page only follows with its own state. `play`
  // is called just in the two cases where the picture has to be started differently.
  const c = st.byId.get(id);
  if (!c) return;
  // Its list is as old as the first channel: the lock may have closed since.
  if (hiddenByLock(c)) {
    globalThis.android?.stop();
    return void play(c);
  }
  // What is being recorded is watched from there.
  if (globalThis.rec?.relay && isRec(c)) return void play(c);
  // A relay belongs to the channel just left. `hostReads` counts no connection while an id stands
  // here, so a stale one would make `activeConns` one too low.
  globalThis.__relayId = null;
  setCurrent(c);
  remember(c);
  S.lastSeen = { id, at: Date.now(), n: name(c) };
  save();
  refresh();
}

function keep(url: string, t: number, d: number): void {
  // It tells the last place once it has closed, and somebody else may be there by then.
  if (isHis() && opt("rememberPos")) setPos(url, t, d, seriesOf(url));
}

/**
 * `afterEnd` goes first and may take over entirely. Past the last episode, or without a series,
 * the lookup gives undefined and the player is closed.
 */
function ended(): void {
  if (later.afterEnd()) return;
  if (st.epCtx?.list[st.epCtx.i + 1] && opt("autoNext")) nextEpisode();
  else globalThis.android?.stop();
}

function onClosed(): void {
  globalThis.__andPlaying = false;
  warmSoon(90_000);
  saveNow();
  leaveTitle(() => {
    st.epCtx = null;
  });
}

const onEvent = onPlayer({
  keep,
  ended,
  closed: onClosed,
  zap: ({ id }) => onZap(id),
  perf({ k, ms }) {
    if (k === "zap" && ms > 0) later.tel?.ev("zap", { ms });
  },
  q: ({ t: _, ...sample }) => later.tel?.qual(sample),
  // Sent for a channel without a mark, this costs no save: `markDead` returns early then.
  ok: ({ id }) => markDead(id, false),
  // The mark is set even for an id that `byId` doesn't know; only the telemetry needs the channel.
  dead({ id }) {
    const c = st.byId.get(id);
    const source = c && srcOf(c);
    if (c) later.tel?.ev("dead", { ch: name(c), src: source ? srcLabel(source) : "" });
    markDead(id);
  },
  // A restart counts apart from a cut, but both lead to `liveCut`. Its message goes to the host,
  // whose picture covers the page.
  cut({ why }) {
    if (why === "restart") later.tel?.restart("relance au direct");
    else later.tel?.cut(why ?? "");
    if (st.cur && isLive(st.cur)) liveCut(st.cur, (msg) => tellPlayer({ note: true, msg }));
  },
  // Asked for by hand, so `autoNext` has no say here, unlike in `ended`.
  next() {
    if (st.epCtx?.list[st.epCtx.i + 1]) nextEpisode();
  },
});

function info(id: ItemId): PlayerInfo | null {
  const c = st.byId.get(id);
  if (!c) return null;
  const now = nowOf(c);
  const next = now ? nextOf(c) : nextUp(c);
  return {
    now: now ? `${timeFr(now.s)} · ${now.t}` : "",
    ...bannerOf(now, next),
    ...buttons(c),
  };
}

function nowTexts(ids: ItemId[]): Record<ItemId, string> {
  // Without a prototype any id is a plain key. Ids with nothing on are left out, not given an
  // empty text.
  const texts: Record<ItemId, string> = Object.create(null);
  for (const id of ids) {
    const c = st.byId.get(id);
    const now = c && nowOf(c);
    if (now) texts[id] = `${timeFr(now.s)} · ${now.t}`;
  }
  return texts;
}

function toggleFav(id: ItemId): void {
  const c = st.byId.get(id);
  if (!c) return;
  const on = !inList(id, "");
  setInList(id, "", on);
  afterFav(id);
  // Comes last, since the state of the buttons is read at the moment of telling.
  tellButtons(c, on ? "★ Ajouté aux favoris" : "Retiré des favoris");
}

async function toggleRec(id: ItemId): Promise<void> {
  const c = st.byId.get(id);
  if (!c || !globalThis.rec) return;
  // If `stopRec` reports no success the message stays empty, but the buttons are still brought up
  // to date.
  if (isRec(c)) return tellButtons(c, (await stopRec(id)) ? "Enregistrement arrêté" : undefined);
  if (!(await startRec(id, itemFor(c).url, name(c), opt("recMax") * HOUR))) {
    const full = lastRecErr?.reason === "disk";
    return tellButtons(
      c,
      full ? "Espace de stockage insuffisant" : "Impossible de démarrer l'enregistrement",
    );
  }
  // The player moves to the recording: one connection serves both.
  const watched = () => !!globalThis.__andPlaying && st.cur?.id === id;
  const shared = globalThis.rec.relay && watched();
  // Asked again after the delay: the user may have zapped or closed the player meanwhile, and must
  // not be pulled back.
  if (shared) setTimeout(() => watched() && void play(c), 300);
  tellButtons(c, `● Enregistrement lancé${shared ? " · même flux, la lecture continue" : ""}`);
}

export function init(): void {
  if (!globalThis.android) return;
  playElsewhere(show);
  globalThis.__andPl = onEvent;
  globalThis.__andInfo = info;
  globalThis.__andNow = nowTexts;
  globalThis.__andFav = toggleFav;
  globalThis.__andRec = toggleRec;
  globalThis.rec?.onEnd?.(({ id }) => {
    const c = st.byId.get(id);
    // The timer passes `c` on, so the buttons are told again without a message.
    if (c) setTimeout(tellButtons, 300, c);
  });
}
