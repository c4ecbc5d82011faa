import { sportNow } from "../../common/guide/sport";
import { type HomeRecs, homeRecs, type News, newTitles, type Offer } from "../../common/titles/recs";
import { dayLabel } from "../../common/titles/upcoming";
import { tell } from "../../js/changes";
import { hiddenSet, isEvening, plan, type RowChoice, type RowId } from "../../js/lib/homeplan";
import { isLive } from "../../js/lib/itemrules";
import { kidsContent } from "../../js/lib/kids";
import { laterIds } from "../../js/lib/later";
import { tonight } from "../../js/lib/tonight";
import { upToDate } from "../../js/slices";
import type { CatalogItem, ItemId } from "../../js/types/catalog";
import type { ChannelProgramme, Programme } from "../../js/types/guide";
import type { Markup } from "../../js/util";
import { liveCard, posterCard } from "../cards";
import { C } from "../ctx";
import {
  type ContinueEntry,
  continueList,
  D,
  epgOf,
  getPos,
  isDead,
  off,
  opt,
  rawEpg,
  S,
  shownItems,
  watched,
} from "../data";
import { queued, queueStart } from "../evening";
import { newEpisodes, seenNew, upcoming } from "../followed";
import { becT, progCard } from "../pages";
import { long, ok } from "../press";
import type { RowSpec } from "../ui";
import { first, isTitle, offer, shown } from "./offer";
import { BEGUN, episode, removeMenu, WATCHED } from "./remove";

/* What each row holds, and where it comes from. */

/** What a card is about. */
export interface Spot {
  c: CatalogItem;
  /** Something that is on, or will be. */
  p?: Programme;
  /** Where the title goes on. */
  begun?: ContinueEntry;
  /** A line of its own. */
  sub?: string;
  /** Its place in a top. */
  rank?: number;
}

export interface HomeRow extends RowSpec<Spot> {
  id: RowId;
  /** Something stands there until better is known. */
  early?: boolean | undefined;
}

/** What the rows of one drawing share. */
export interface Sight {
  offer: Offer;
  news: News;
  recs: HomeRecs;
  begun: ContinueEntry[];
  /** The channels of who watches, those seen lately first, and whether there are any of his own. */
  channels: CatalogItem[];
  own: boolean;
}

const MOST = { live: 24, own: 100, recent: 20, sport: 16, tonight: 20, news: 30, upc: 16 };

export const choice = (): RowChoice => ({ homeHide: opt("homeHide"), homeShow: opt("homeShow") });

// Channels

/** The first channels for children, for those who have watched nothing yet. */
const forKids = upToDate(
  function* (live: readonly CatalogItem[]): Generator<void, ItemId[]> {
    const found: ItemId[] = [];
    for (const [i, c] of live.entries()) {
      if (i % 100 === 99) yield;
      if (kidsContent(c) && found.push(c.id) === MOST.own) break;
    }
    return found;
  },
  () => tell("home"),
);

/** The channels among some ids that who watches may be offered, each in the version that was chosen. */
const channels = ({ find, kids }: Offer, ids: readonly ItemId[]): CatalogItem[] =>
  first(shownItems(ids), MOST.own, (c) => isLive(c) && (!kids || find(c.id)));

const loved = (now: Offer): CatalogItem[] => channels(now, S.fav);
const lately = (now: Offer): CatalogItem[] => channels(now, S.tvh ?? []).slice(0, MOST.recent);

function own(now: Offer): CatalogItem[] {
  const ids = [opt("tvLast"), ...(S.tvh ?? []), ...S.fav, ...((now.kids && forKids(D.live)) || [])];
  const list = channels(now, ids).slice(0, MOST.live);
  // Those out of service are found, but not in the way.
  return [...list.filter((c) => !isDead(c)), ...list.filter(isDead)];
}

/** All that a drawing needs to know. */
export function look(): Sight {
  const now = offer();
  const mine = own(now);
  return {
    offer: now,
    news: newTitles(now, { own: MOST.news, newest: MOST.news, isNew: (c) => !!c.added }),
    recs: homeRecs(watched(), now),
    begun: continueList(),
    channels: mine.length || now.kids ? mine : first(D.live, MOST.live),
    own: mine.length > 0,
  };
}

// Titles

const titles = (items: readonly CatalogItem[] = []): Spot[] => items.map((c) => ({ c }));
const later = (): CatalogItem[] => shown(laterIds(S)).filter(isTitle);

/** What the user put aside, but for what its own row shows. */
function myList({ offer: { find, kids } }: Sight): Spot[] {
  const apart = !hiddenSet(choice()).has("later");
  const above = new Set(apart ? later() : []);
  const fav = shown(S.fav).filter((c) => !kids || find(c.id));
  const all = [
    ...(apart ? [] : later()),
    ...fav.filter((c) => c.type === "film"),
    ...fav.filter((c) => c.type === "serie"),
  ];
  return titles([...new Set(all)].filter((c) => !above.has(c)));
}

/** What is new; a catalogue that dates nothing begins with its first titles. */
function fresh(type: "film" | "serie", { news, offer: { kids } }: Sight): CatalogItem[] {
  const { items } = news[type];
  return items.length || kids ? items : first(D[type], MOST.news);
}
/** Nothing is new, or it isn't known yet: the first titles stand there. */
const isPlain = (type: "film" | "serie", { news, offer: { kids } }: Sight): boolean =>
  !kids && !news[type].items.length;

/** Goes on in the version that was begun. */
function goOn({ begun, c }: Spot): void {
  if (begun?.ep) return C.resumeSeries?.(c);
  const p = begun?.p;
  const version = [c, ...(c._alts ?? [])].find((v) => p && getPos(v.url ?? "") === p);
  C.playVod(version ?? c, p?.t ?? 0);
}

// Programmes

const programmes = (list: readonly ChannelProgramme[]): Spot[] => list.map(({ c, p }) => ({ c, p }));

interface Content {
  /** Asked for when the row is to be shown. */
  spots(now: Sight): readonly Spot[];
  /** In place of what the plan calls it. */
  title?(now: Sight): string | false | undefined;
  early?(now: Sight): boolean;
  /** What OK and Menu do, where it isn't what they do with every such card. */
  ok?(spot: Spot, now: Sight): unknown;
  menu?(spot: Spot, now: Sight): unknown;
}

const because = (i: 0 | 1): Content => ({
  spots: ({ recs }) => titles(recs.because[i]?.items),
  title: ({ recs }) => `Parce que vous avez regardé « ${becT(recs.because[i]!.it)} »`,
});

const ROWS: Record<RowId, Content> = {
  cont: {
    spots: ({ begun }) => begun.map((entry) => ({ c: entry.c, begun: entry })),
    ok: goOn,
    menu: (spot, { begun }) => removeMenu(BEGUN, spot.begun!, begun, () => long(spot)),
  },
  newep: {
    spots: () => titles(newEpisodes()),
    ok({ c }) {
      seenNew(c);
      C.details(c);
    },
  },
  later: { spots: () => titles(later()) },
  live: {
    spots: ({ channels }) => titles(channels),
    title: ({ offer, own }) => (offer.kids ? "Chaînes pour les enfants" : !own && "Chaînes"),
    ok: (spot, { channels, own }) => ok(spot, own ? channels : D.live),
    menu(spot, { offer }) {
      const recent = lately(offer);
      return recent.includes(spot.c) ? removeMenu(WATCHED, spot.c, recent, () => long(spot)) : long(spot);
    },
  },
  sport: {
    spots: ({ offer: { kids, find } }) =>
      programmes(sportNow(D.live, rawEpg, D.E, off()).filter(({ c }) => !kids || find(c.id))).slice(
        0,
        MOST.sport,
      ),
  },
  tonight: {
    spots: ({ offer }) => programmes(tonight(loved(offer), (c) => epgOf(c, 60)).slice(0, MOST.tonight)),
  },
  because: because(0),
  top10: { spots: ({ news }) => news.top.map((c, i) => ({ c, rank: i + 1 })) },
  foryou: { spots: ({ recs }) => titles(recs.forYou) },
  newf: {
    spots: (now) => titles(fresh("film", now)),
    title: (now) => (now.offer.kids ? "Films et dessins animés" : isPlain("film", now) && "Films"),
    early: (now) => isPlain("film", now),
  },
  news: {
    spots: (now) => titles(fresh("serie", now)),
    title: (now) => (now.offer.kids ? "Séries pour les enfants" : isPlain("serie", now) && "Séries"),
    early: (now) => isPlain("serie", now),
  },
  because2: because(1),
  mylist: { spots: myList },
  queue: {
    spots: () => queued().map((c, i) => (i ? { c } : { c, sub: "OK : lancer la soirée" })),
    title: () => `Ma soirée (${queued().length})`,
    ok: queueStart,
  },
  upc: {
    spots: () =>
      upcoming()
        .slice(0, MOST.upc)
        .map(({ c, next }) => ({ c, sub: `S${next.s} E${next.e} · ${dayLabel(next.d)}` })),
  },
};

function card({ c, p, begun, sub, rank }: Spot): Markup {
  if (p) return progCard({ c, p });
  if (isLive(c)) return liveCard(c);
  if (!begun) return posterCard(c, { sub, rank });
  const { t = 0, d = 0 } = begun.p ?? {};
  return posterCard(c, { pr: d ? t / d : 0.02, sub: begun.ep && (episode(begun) || "Reprendre") });
}

/** The rows to show, in their order. */
export function rows(now: Sight): HomeRow[] {
  const hidden = hiddenSet(choice());
  const content: { [K in RowId]?: readonly Spot[] } = {};
  for (const id of Object.keys(ROWS) as RowId[]) if (!hidden.has(id)) content[id] = ROWS[id].spots(now);
  return plan(content, choice(), opt("homeEve") && isEvening()).map(({ id, t, v }) => {
    const row = ROWS[id];
    const posters = isTitle(v[0]!.c);
    return {
      id,
      title: row.title?.(now) || t,
      early: row.early?.(now),
      items: v,
      cls: `${posters ? "pr" : "lv"} ${id === "top10" ? id : ""}`,
      card,
      key: ({ c, p }) => (p ? `${c.id}|${p.s}` : c.id),
      ok: (spot) => (row.ok ? row.ok(spot, now) : ok(spot)),
      menu: (spot) => (row.menu ? row.menu(spot, now) : long(spot)),
    };
  });
}
