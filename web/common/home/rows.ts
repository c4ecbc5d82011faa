import { tell, timesTold } from "../../js/changes";
import { shiftP } from "../../js/lib/epg";
import { placeAt } from "../../js/lib/epgtidy";
import { hiddenSet, isEvening, plan, type RowChoice, type RowId } from "../../js/lib/homeplan";
import { isLive } from "../../js/lib/itemrules";
import { kidsContent } from "../../js/lib/kids";
import { laterIds } from "../../js/lib/later";
import { isSep } from "../../js/lib/names";
import type { NewRules } from "../../js/lib/pnew";
import { cleanTitle, titleInfo } from "../../js/lib/title";
import { tonight } from "../../js/lib/tonight";
import { DAY } from "../../js/lib/units";
import { upToDate } from "../../js/pacing";
import { opt, S } from "../../js/store";
import type { CatalogItem, ItemId, ItemType } from "../../js/types/catalog";
import type { ChannelProgramme, Programme } from "../../js/types/guide";
import { catalogue } from "../catalogue";
import { eo, guideNow } from "../guide/programmes";
import { sportNow } from "../guide/sport";
import {
  type HomeRecs,
  homeRecs,
  type News,
  newTitles,
  type Offer,
  offerTo,
  type WatchedEntry,
} from "../titles/recs";
import { dayLabel, type UpcomingEpisode } from "../titles/upcoming";
import type { Begun } from "./begun";
import { first, isTitle, shown } from "./offer";

/* What each row of a home holds, and where it comes from. */

/** What a card is about. */
export interface Spot {
  c: CatalogItem;
  /** Something that is on, or will be. */
  p?: Programme;
  /** Where the title goes on. */
  begun?: Begun;
  /** A line of its own. */
  sub?: string;
  /** Its place in a top. */
  rank?: number;
}

export interface Row {
  id: RowId;
  title: string;
  /** None while what it shows is on its way. */
  items: readonly Spot[];
  /** Something stands there until better is known. */
  early: boolean;
}

/** What the rows of one drawing share. */
export interface Sight {
  offer: Offer;
  news: News;
  recs: HomeRecs;
  begun: readonly Begun[];
}

/** What the faces do each in their own way. */
export interface Way {
  /** Children watch. */
  kids(): boolean;
  /** Favourites, in their order. */
  loved(): Iterable<ItemId>;
  /** Channels watched lately, the latest first. */
  lately(): Iterable<ItemId>;
  /** What to go on with: the `continueList` of the face. */
  begun(): readonly Begun[];
  watched(): WatchedEntry[];
  /** The user wants no suggestions here, not even because of what he likes. */
  discreet?(): boolean;
  newEpisodes(): CatalogItem[];
  upcoming(): UpcomingEpisode[];
  queued(): CatalogItem[];
  news: NewRules;
  isDead(c: CatalogItem): boolean;
  /** Channels out of service stay, behind the others. */
  keepsDead?: true;
  /** Cards in the rows of what was put aside, at most. */
  most?: { later: number; mylist: number };
  /** What a child put aside to watch later stands there, whatever it is labelled. */
  allLater?: true;
  /** Favourite films stand before series. */
  filmsFirst?: true;
  /** The catalogue's first items stand where nothing is new, or one's own. */
  fills?: true;
}

/** Cards in a row, at most. The others are cut where their items are found. */
const MOST = { live: 24, own: 100, tonight: 20, upc: 16, fill: 30 };

const FILL: { [K in RowId]?: [title: string, type: ItemType, most: number] } = {
  live: ["Chaînes", "live", MOST.live],
  newf: ["Films", "film", MOST.fill],
  news: ["Séries", "serie", MOST.fill],
};
const FOR_KIDS: { [K in RowId]?: string } = {
  live: "Chaînes pour les enfants",
  newf: "Films et dessins animés",
  news: "Séries pour les enfants",
};

export const choice = (): RowChoice => ({ homeHide: opt("homeHide"), homeShow: opt("homeShow") });

const titles = (items: readonly CatalogItem[] = []): Spot[] => items.map((c) => ({ c }));
const programmes = (list: readonly ChannelProgramme[]): Spot[] => list.map(({ c, p }) => ({ c, p }));

/** What a channel has on in the next 24 hours. */
function ofToday(c: CatalogItem): Programme[] {
  const list = catalogue.programmes(c);
  const [from, to] = [placeAt(list, guideNow()), placeAt(list, guideNow() + DAY)];
  return list.slice(from, to + 1).map((p) => shiftP(p, eo()));
}

/** What a watched title is called where others are proposed because of it. */
export function becT(c: CatalogItem): string {
  const name = catalogue.name(c);
  return cleanTitle(titleInfo(name).title) || name;
}

/** What a row is called in place of its name in the plan. */
function titleOf(id: RowId, { offer, recs }: Sight, early: boolean): string | undefined {
  if (early) return FILL[id]![0];
  const about = recs.because[["because", "because2"].indexOf(id)];
  if (!about) return offer.kids ? FOR_KIDS[id] : undefined;
  return `Parce que vous avez regardé « ${becT(about.it)} »`;
}

export function homeRows(way: Way) {
  /** What may be proposed in the present drawing. Its lists would keep the catalogue that they are of. */
  let offer: Omit<Offer, ItemType>;

  // Channels

  /** The first channels for children, for those who have watched nothing yet. */
  const forKids = upToDate(
    function* (live: readonly CatalogItem[], _rev: Offer["rev"]): Generator<void, ItemId[]> {
      const found: ItemId[] = [];
      for (const [i, c] of live.entries()) {
        if (i % 100 === 99) yield;
        if (kidsContent(c) && catalogue.shown(c.id) === c && found.push(c.id) === MOST.own) break;
      }
      return found;
    },
    () => tell("home"),
  );

  /** A child's home is about what is made for children. Whatever else he has begun goes on all the same. */
  const fits = (c: CatalogItem): boolean => !offer.kids || kidsContent(c);
  const isChannel = (c: CatalogItem): boolean =>
    isLive(c) && !isSep(c) && (way.keepsDead || !way.isDead(c)) && fits(c);

  function* versions(ids: Iterable<ItemId>): Generator<CatalogItem> {
    for (const id of ids) {
      const c = [catalogue.marked(id), catalogue.shown(id)].find((v) => v && isChannel(v));
      if (c) yield c;
    }
  }
  /** The channels of some ids, in the versions that the user chose, where these may be shown. */
  const channels = (ids: Iterable<ItemId>): CatalogItem[] => first(versions(ids), MOST.own);

  function own(): CatalogItem[] {
    const children = offer.kids && forKids(catalogue.list("live"), offer.rev);
    const list = channels([...way.lately(), ...way.loved(), ...(children || [])]).slice(0, MOST.live);
    // Those out of service are found, but not in the way.
    return [...list.filter((c) => !way.isDead(c)), ...list.filter(way.isDead)];
  }

  /** A channel that is out of service must not stand for the others that show the same. */
  const isOn = (c: CatalogItem): boolean => !way.isDead(c) && !isSep(c) && offer.find(c.id) === c;
  const programmesOf = (c: CatalogItem) => (isOn(c) ? catalogue.programmes(c) : []);

  function sport(): Spot[] {
    const guide = `${timesTold("guide")} ${offer.rev}`;
    const matches = sportNow(catalogue.list("live"), programmesOf, guide, eo());
    return programmes(matches.filter(({ c }) => isOn(c)));
  }

  // Titles

  const mine = (ids: Iterable<ItemId>): CatalogItem[] => shown(ids, (c) => isTitle(c) && fits(c));
  const aside = (): CatalogItem[] => (way.allLater ? shown(laterIds(S)) : mine(laterIds(S)));
  const later = (): CatalogItem[] => aside().slice(0, way.most?.later);

  /** What the user put aside, but for what its own row shows. */
  function myList(): CatalogItem[] {
    const apart = !hiddenSet(choice()).has("later");
    const above = new Set(apart ? later() : []);
    const loved = mine(way.loved());
    if (way.filmsFirst) loved.sort((a, b) => Number(a.type === "serie") - Number(b.type === "serie"));
    return [...new Set([...(apart ? [] : aside()), ...loved])]
      .filter((c) => !above.has(c))
      .slice(0, way.most?.mylist);
  }

  /** Asked for when the row is shown. */
  const ROWS: Record<RowId, (now: Sight) => Spot[]> = {
    cont: ({ begun }) => begun.map((b) => ({ c: b.c, begun: b })),
    newep: () => titles(way.newEpisodes()),
    later: () => titles(later()),
    live: () => titles(own()),
    sport,
    tonight: () => programmes(tonight(channels(way.loved()), ofToday).slice(0, MOST.tonight)),
    because: ({ recs }) => titles(recs.because[0]?.items),
    top10: ({ news }) => news.top.map((c, i) => ({ c, rank: i + 1 })),
    foryou: ({ recs }) => titles(recs.forYou),
    newf: ({ news }) => titles(news.film.items),
    news: ({ news }) => titles(news.serie.items),
    because2: ({ recs }) => titles(recs.because[1]?.items),
    mylist: () => titles(myList()),
    queue: () => titles(way.queued()),
    upc: () =>
      way
        .upcoming()
        .slice(0, MOST.upc)
        .map(({ c, next }) => ({ c, sub: `S${next.s} E${next.e} · ${dayLabel(next.d)}` })),
  };

  function* offered(type: ItemType): Generator<CatalogItem> {
    for (const c of catalogue.list(type)) if (offer.find(c.id) === c) yield c;
  }

  return {
    channels,

    look(): Sight {
      const now = offerTo(way.kids());
      offer = { find: now.find, rev: now.rev, kids: now.kids };
      return {
        offer: now,
        news: newTitles(now, way.news),
        recs: { ...homeRecs(way.watched(), now), ...(way.discreet?.() && { because: [], forYou: [] }) },
        begun: way.begun(),
      };
    },

    /** The rows to show, in their order. Those of `awaited` have their place before there is anything in them. */
    rows(now: Sight, awaited: ReadonlySet<string> = new Set()): Row[] {
      const hidden = hiddenSet(choice());
      const content: { [K in RowId]?: Partial<Pick<Row, "items" | "early">> } = {};
      for (const id of Object.keys(ROWS) as RowId[]) {
        if (hidden.has(id)) continue;
        const items = ROWS[id](now);
        const [, type, most] = (!items.length && way.fills && !offer.kids && FILL[id]) || [];
        if (type) content[id] = { items: titles(first(offered(type), most!)), early: true };
        else content[id] = items.length || !awaited.has(id) ? { items } : {};
      }
      return plan(content, choice(), opt("homeEve") && isEvening()).map(
        ({ id, t, v: { items = [], early = false } }) => ({
          ...{ id, items, early },
          title: titleOf(id, now, early) || t,
        }),
      );
    },
  };
}
