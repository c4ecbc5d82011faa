import { eo } from "../../common/guide/programmes";
import { begun, watched } from "../../common/home/begun";
import { homeRows, type Sight, type Spot } from "../../common/home/rows";
import { catalogue } from "../catalogue";
import { hasRem } from "../epgui";
import { guideTime } from "../lib/epg";
import type { RowId } from "../lib/homeplan";
import { isLive } from "../lib/itemrules";
import { kids } from "../profiles";
import { opt, S } from "../store";
import type { TabId } from "../types/ctx";
import { html, timeFr } from "../util";
import { type Card, channelCard, clock, eventCard, live, titleCard } from "./cards";
import { queued } from "./evening";
import { newEpisodes, upcoming } from "./followed";
import { programmeMenu } from "./menus";
import { resumable, subOf } from "./resume";
import { shell } from "./shell";

/* The rows of this home, with their cards. */

export interface Row {
  id: RowId;
  title: string;
  /** None while what it shows is on its way. */
  cards: readonly Card[];
  /** Where there is more of it. */
  all?: { tab: TabId; group?: string } | undefined;
}

const home = homeRows({
  kids,
  loved: () => catalogue.favAll(),
  // In discreet mode nothing tells what was watched.
  lately: () => (opt("discreet") ? [] : [opt("lastId") ?? "", ...S.hist.map((h) => h.id)]),
  begun: () => (opt("discreet") ? [] : resumable()),
  discreet: () => opt("discreet"),
  watched: () => (opt("discreet") ? [] : watched(begun(), catalogue.favAll())),
  news: { own: 20, newest: 16, isNew: (c) => catalogue.isNew(c) },
  isDead: (c) => catalogue.isDead(c),
  most: { later: 30, mylist: 24 },
  ...{ newEpisodes, upcoming, queued },
});
export const { look } = home;

/** Rows of what is new: nobody has to be told so. */
const PLAIN: readonly RowId[] = ["top10", "newf", "news"];

function card(row: RowId, { c, p, begun, sub, rank }: Spot): Card {
  if (begun) return titleCard(begun.it, { sub: subOf(begun), plain: true, p: begun.p });
  if (!p) return isLive(c) ? channelCard(c) : titleCard(c, { sub, rank, plain: PLAIN.includes(row) });
  const match = { c, p };
  const play = () => void shell.play(c);
  if (row === "sport") return eventCard(match, (on) => (on ? live("En direct") : clock("clock", p.s)), play);
  const bell = hasRem(c, guideTime(p.s, eo())) ? "bell" : "";
  return eventCard(
    match,
    (on) => html`${on ? live("En cours") : clock(bell, p.s)} – ${timeFr(p.e)}`,
    (at) => (p.s <= Date.now() ? play() : programmeMenu(match, at)),
  );
}

const ALL: { [K in RowId]?: (now: Sight) => NonNullable<Row["all"]> } = {
  live: () => ({ tab: home.channels(catalogue.favAll()).length ? "fav" : "live" }),
  sport: () => ({ tab: "live" }),
  newf: ({ news }) => ({ tab: "film", group: news.film.group }),
  news: ({ news }) => ({ tab: "serie", group: news.serie.group }),
  mylist: () => ({ tab: "fav" }),
};

/** The rows to draw, in their order. Those of `awaited` have their place before there is anything in them. */
export const rows = (now: Sight, awaited: ReadonlySet<string>): Row[] =>
  home.rows(now, awaited).map(({ id, title, items }) => ({
    ...{ id, title },
    cards: items.map((spot) => card(id, spot)),
    all: items.length ? ALL[id]?.(now) : undefined,
  }));
