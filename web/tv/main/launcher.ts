import { hear } from "../../js/changes";
import { epPlace } from "../../js/lib/fiche";
import { note } from "../../js/lib/perf";
import type { CatalogItem } from "../../js/types/catalog";
import type { ChannelCard, IndexedTitle, NextCard, SaverPoster } from "../../js/types/launcher";
import { sleep, timeFr } from "../../js/util";
import { calm } from "../calm";
import { C } from "../ctx";
import {
  type ContinueEntry,
  continueList,
  D,
  epgOf,
  favs,
  nameOf,
  nowOf,
  opt,
  recent,
  titleOf,
  yearOf,
} from "../data";
import { unlocked } from "../profiles";
import { whenIdle } from "../ui";
import { guarded } from "./state";

/*
 * What the television shows of Vyn TV outside of it: rows of its home screen, its screensaver, its own search. Nobody
 * locks these: they get nothing while the lock is open.
 */

declare module "../ctx" {
  interface TvCtx {
    /** Gives the host posters for its screensaver, and titles for its search. Absent where it has no screensaver. */
    pushSaver?(): void;
  }
}

/** Sends a list only when it says something else than the last one. */
function whenNew<T>(send: (list: T[]) => unknown, says: (x: T) => unknown): (list: T[]) => void {
  let last: string | undefined;
  return (list) => {
    const now = JSON.stringify(list.map(says));
    if (now !== last) send(list);
    last = now;
  };
}

const ms = (s = 0): number => Math.round(s * 1000);

// Titles to go on with

function nextCard({ c, p, ep }: ContinueEntry): NextCard {
  const place = epPlace(ep);
  return {
    id: c.id,
    title: titleOf(c),
    ep: c.type === "serie",
    sub: [place, place && ep?.title].filter(Boolean).join(" – "),
    poster: c.logo,
    pos: ms(p?.t),
    dur: ms(p?.d),
    at: p?.at ?? Date.now(),
  };
}

const sendNext = whenNew<NextCard>(
  (list) => globalThis.appx?.watchNext?.(list).catch(() => {}),
  ({ id, sub, pos }) => [id, sub, Math.floor(pos / 60_000)],
);

// Favourite channels

/** What a channel shows at nine this evening; empty once that is past. */
function evening(c: CatalogItem, now = new Date()): string {
  if (now.getHours() >= 22) return "";
  const nine = new Date(now).setHours(21, 0, 0, 0);
  // Where a channel closes for the night, the next programme is one of tomorrow.
  const midnight = new Date(now).setHours(24, 0, 0, 0);
  const p = epgOf(c, 48).find(({ s, e }) => e > nine && s < midnight);
  return p?.t ? `${timeFr(p.s).replace(":", "h")} · ${p.t}` : "";
}

const channelCard = (c: CatalogItem): ChannelCard => ({
  ...{ id: c.id, name: nameOf(c), sub: nowOf(c)?.t ?? "", soir: evening(c), logo: c.logo },
});

const sendChannels = whenNew<ChannelCard>(
  (list) => globalThis.appx?.favRow?.(list).catch(() => {}),
  ({ id, name, sub, soir }) => [id, name, sub, soir],
);

function channels(): void {
  if (!opt("tvFavRow") || unlocked()) return;
  note("rangée Google TV");
  const list = favs("live").slice(0, 20).map(channelCard);
  // Lists are empty while they load.
  if (list.length) sendChannels(list);
}

// Posters and titles

const POSTERS = 120;
const NEWEST = 60;
const TITLES = 30_000;

const hasPoster = ({ logo }: CatalogItem): boolean => /^https?:/.test(logo);

/** What this household likes and watches, then what is new, then a bit of everything. */
function posters(): SaverPoster[] {
  const own = [...favs("film"), ...favs("serie"), ...continueList().map(({ c }) => c)];
  const fresh = [...recent("film", NEWEST), ...recent("serie", NEWEST)]
    .sort((a, b) => (b.added ?? 0) - (a.added ?? 0))
    .slice(0, NEWEST);
  const chosen = new Set([...own, ...fresh].filter(hasPoster));
  for (const c of [...D.film, ...D.serie]) {
    if (chosen.size >= POSTERS) break;
    if (Math.random() < 0.15 && hasPoster(c)) chosen.add(c);
  }
  return [...chosen].slice(0, POSTERS).map((c) => ({
    img: c.logo,
    t: titleOf(c),
    s: [c.type === "serie" ? "Série" : "Film", yearOf(c)].filter(Boolean).join(" · "),
  }));
}

const indexed = (c: CatalogItem): IndexedTitle => {
  const y = yearOf(c);
  return {
    id: c.id,
    t: titleOf(c),
    k: c.type as IndexedTitle["k"],
    ...(y && { y }),
    ...(hasPoster(c) && { img: c.logo }),
  };
};

/** Every title as JSON, worked out while the remote rests. */
async function titles(): Promise<string> {
  const all = [...D.film, ...D.serie].slice(0, TITLES);
  const parts: string[] = [];
  while (parts.length < all.length) {
    await whenIdle(1500);
    await sleep(16);
    note("index de recherche");
    const end = performance.now() + 12;
    while (parts.length < all.length && performance.now() < end)
      parts.push(JSON.stringify(indexed(all[parts.length]!)));
  }
  await whenIdle(2000);
  return `[${parts.join()}]`;
}

let turn = 0;

async function push(): Promise<void> {
  const { appx } = globalThis;
  const mine = ++turn;
  if (D.quick) await D.fullP;
  await whenIdle(4000);
  if (mine !== turn || unlocked()) return;
  note("économiseur d'écran");
  await appx?.saverSet?.(JSON.stringify(posters()));
  if (!appx?.searchSet || mine !== turn) return;
  const index = await titles();
  if (mine === turn) await appx.searchSet(index);
}

export function installFeeds(): void {
  const { appx } = globalThis;
  if (appx?.favRow) hear("minute", () => void guarded("rangée Google TV", channels));
  if (appx?.watchNext) {
    let soon: ReturnType<typeof setTimeout> | undefined;
    const follow = () => {
      clearTimeout(soon);
      // The short list of a start lacks what was begun last.
      const send = () => D.quick || unlocked() || sendNext(continueList().slice(0, 15).map(nextCard));
      soon = setTimeout(guarded, 8000, "reprises", send);
    };
    hear(["history", "index"], follow);
  }
  if (!appx?.saverSet) return;
  C.pushSaver = () => void guarded("économiseur d'écran", push);
  setTimeout(async () => {
    await calm(4000);
    C.pushSaver?.();
    // Another one watches, or may see less.
    hear("profile", () => C.pushSaver?.());
    hear("option", (k) => (k === "kidsMode" || k === "tvAdult") && C.pushSaver?.());
  }, 90_000);
}
