import { hear } from "../changes";
import { clock } from "../clock";
import { resumable } from "../home";
import { onOtherServer, sameStream } from "../lib/streams";
import { pictures } from "../pictures";
import { boot, opt, S, srcOf, unasked } from "../store";
import { loadFile as loadSub } from "../subs";
import type { CatalogItem } from "../types/catalog";
import type { HostEvents } from "../types/host";
import { lockShown, toast } from "../ui";
import { hash } from "../util";
import { catLabel } from "./categories";
import { later } from "./ctx";
import { refreshEPG } from "./guide/run";
import { setTab } from "./nav";
import { openItem } from "./open";
import { liveUrls, nextEpisode, play, stopAll } from "./play";
import { checkAccounts, refreshSource } from "./refresh";
import { isLive, st } from "./state";
import { tabOn } from "./tabs";
import { isPlaying, player, togglePlay, V } from "./video";
import { runCmd, zap } from "./zap";

/* What reaches the application from outside its page: media keys, the host, phones and other devices. */

const skip = (): number => opt("skip");

/** Nothing from outside drives anything while a lock covers the page. */
const unlocked =
  <A extends unknown[]>(f: (...args: A) => unknown) =>
  (...args: A): void => {
    if (!lockShown()) f(...args);
  };

/** For how long what was asked for waits behind a lock, ms: whoever is let in later came for something else. */
const PATIENCE = 5 * 60_000;
let started = false;
let asked: { go(): unknown; at: number; whole: boolean } | undefined;

/** Leads there as soon as the page is at work, and whoever has the code was let in. */
function goThere(): void {
  if (!asked || !started || lockShown() || (asked.whole && boot.partial)) return;
  const { go, at } = asked;
  asked = undefined;
  if (Date.now() - at < PATIENCE) go();
}

/** Does what was asked for once that is possible; of several, only the last. `whole`: it needs the whole catalogue. */
const way =
  <A extends unknown[]>(f: (...args: A) => unknown, whole = false) =>
  (...args: A): void => {
    asked = { go: () => f(...args), at: Date.now(), whole };
    goThere();
  };

// Media keys

const seek = (by: number) => () => player.step(by * skip());

const MEDIA: Partial<Record<MediaSessionAction, () => void>> = {
  play: togglePlay,
  pause: togglePlay,
  stop: stopAll,
  nexttrack: () => (st.epCtx ? nextEpisode() : zap(1)),
  previoustrack: () => st.epCtx || zap(-1),
  seekforward: seek(1),
  seekbackward: seek(-1),
};

function mediaKeys(session: MediaSession): void {
  for (const [action, act] of Object.entries(MEDIA)) {
    try {
      session.setActionHandler(action as MediaSessionAction, unlocked(act));
    } catch {
      // This engine doesn't know the key.
    }
  }
  player.on("meta", () => {
    const { item } = player;
    const { cur } = st;
    const src = cur?.logo && new URL(pictures.src(cur.logo), location.href).href;
    session.metadata = item
      ? new MediaMetadata({
          title: item.name,
          artist: (cur && catLabel(cur.group)) || "Vyn TV",
          artwork: src ? [{ src }] : [],
        })
      : null;
  });
  // The system would go on naming it, also to whoever watches next.
  hear("playing", () => {
    if (!player.item) session.metadata = null;
  });
}

// The PC

/** The network needs a moment after a standby. */
const NETWORK = 15_000;

function onPower(event: string): void {
  if (event === "resume") clock.slept();
  else if (event !== "unlock") return;
  // What the user has paused stays paused.
  if (player.item && !(V.readyState > 0 && V.paused)) player.resume("veille");
  setTimeout(() => {
    if (opt("srcRefreshH") && !st.loading && !isPlaying()) void refreshSource();
    void refreshEPG("auto");
    void checkAccounts();
  }, NETWORK);
}

function onNotify(tag: string): void {
  const [, what, id = ""] = /^(play|ep):(.+)$/s.exec(tag) ?? [];
  const c = st.byId.get(id);
  if (!c) return;
  if (what === "play") void play(c);
  else openItem(c);
}

// Other devices

function onOpen(o: HostEvents["remote:open"]): void {
  const { url, live, type, name = "", from, pos = 0, logo = "" } = o ?? {};
  if (!url) return;
  const elsewhere = onOtherServer(url);
  const known = S.ch.find(
    (c) =>
      c.url === url ||
      (!!c.url && elsewhere(c.url, srcOf(c))) ||
      (!!live && isLive(c) && !!c.url && sameStream(liveUrls(c)[0], url)),
  );
  // What the catalogue doesn't hold may be anything: players get addresses of the web, and portals' references.
  if (!known && !/^(https?:\/\/|stalker:)/i.test(url)) return;
  toast(`Reçu${from ? ` de ${from}` : ""} : ${name}`, "ok");
  const other: CatalogItem = {
    id: `h${hash(url)}`,
    url,
    name,
    logo,
    // The age of an episode is that of its series.
    type: live ? "live" : type === "serie" ? "serie" : "film",
    group: live ? "Reçu" : "Série",
    tvg: "",
  };
  void play(known ?? other, { pos });
}

// Shortcuts of the launcher

/** Android delivers a shortcut twice. */
const TWICE = 6000;
let goAt = 0;

function resume(): void {
  const last = st.byId.get(opt("lastId") ?? "");
  const [title] = resumable();
  const seen = Math.max(opt("lastAt"), S.lastSeen?.at ?? 0);
  if (title && (!last || title.p.at > seen)) {
    if (title.it.type === "film") void play(title.it);
    else openItem(title.it);
  } else if (last) void play(last);
  else setTab("home");
}

/** What the launcher may ask for, besides a tab. */
const GO: Record<string, () => void> = {
  search: () => later.openPalette(""),
  guide: () => later.openGrid(),
  resume,
};

function onGo(what: string): void {
  const go = Object.hasOwn(GO, what) ? GO[what]! : tabOn(what) && (() => setTab(what));
  if (!go || Date.now() - goAt < TWICE) return;
  goAt = Date.now();
  go();
}

/** The search and menu keys of a device, which never come to the page as a keyboard's do. */
function onDeviceKey(key: string): void {
  if (key === "search") later.openPalette("");
  else if (key === "menu") later.openSettings();
}

export function init(): void {
  globalThis.__andKey = unlocked(onDeviceKey);
  if (navigator.mediaSession) mediaKeys(navigator.mediaSession);
  const { appx } = globalThis;
  if (!appx) return;
  appx.onPower?.(unasked(onPower));
  appx.onTray?.(unlocked(runCmd));
  appx.onNotify?.(way(onNotify, true));
  appx.onGo?.(way(onGo));
  // All open tabs hear a phone: only the one that is in use obeys, or a channel would play twice.
  const { remote } = appx;
  remote?.onCmd?.(unasked(unlocked(runCmd)));
  remote?.onOpen?.(unasked(way(onOpen, true)));
  remote?.onSearch?.(unasked(way(({ q }) => q && later.openPalette(q.slice(0, 80)))));
  if (appx.onGo)
    remote?.onSub?.(
      unasked(unlocked(({ name, text }) => text && void loadSub({ name, text: async () => text }))),
    );
}

export function start(): void {
  started = true;
  goThere();
  // One lock may follow another, and an adult who lets a child stay gives back first what was cut.
  hear(["cover", "catalogue"], () => void setTimeout(goThere));
}
