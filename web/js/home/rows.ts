import { sportNow } from "../../common/guide/sport";
import { type HomeRecs, homeRecs, type News, newTitles, type Offer } from "../../common/titles/recs";
import { dayLabel } from "../../common/titles/upcoming";
import { told } from "../changes";
import { titleYear } from "../fiche";
import { guideTime } from "../lib/epg";
import { hiddenSet, isEvening, plan, type RowId } from "../lib/homeplan";
import { laterIds } from "../lib/later";
import { isSep } from "../lib/names";
import { cleanTitle } from "../lib/title";
import { tonight } from "../lib/tonight";
import { opt, S } from "../store";
import type { CatalogItem, ItemId } from "../types/catalog";
import type { TabId } from "../types/ctx";
import { html, timeFr } from "../util";
import { type Card, channelCard, clock, eventCard, live, titleCard } from "./cards";
import { queued } from "./evening";
import { newEpisodes, upcoming } from "./followed";
import { programmeMenu } from "./menus";
import { chosen, fits, isTitle, kids, offer, shown } from "./offer";
import { type ResumeEntry, resumable, watched } from "./resume";
import { shell } from "./shell";

/* What each row holds, and where it comes from. */

export interface Row {
  id: RowId;
  title: string;
  /** None while what it shows is on its way. */
  cards: readonly Card[];
  /** Where there is more of it. */
  all?: { tab: TabId; group?: string } | undefined;
}

/** What the rows of one drawing share. */
export interface Sight {
  offer: Offer;
  resume: ResumeEntry[];
  news: News;
  recs: HomeRecs;
}

/** Cards in a row, at most. The others are cut where their items are found. */
const MOST = { live: 24, later: 30, tonight: 20, mylist: 24, upc: 16 };

const choice = () => ({ homeHide: opt("homeHide"), homeShow: opt("homeShow") });

export function look(): Sight {
  const all = offer();
  const alone = opt("discreet");
  return {
    offer: all,
    resume: alone ? [] : resumable(),
    news: newTitles(all, { own: 20, newest: 16, isNew: shell.isNew }),
    recs: homeRecs(alone ? [] : watched(), all),
  };
}

/** The items of some ids that belong on this home. */
const fitting = (ids: Iterable<ItemId>): CatalogItem[] => shown(ids, (c) => isTitle(c) && fits(c));
/** The same for channels, in the version that the user marked. */
const marked = (ids: Iterable<ItemId>): CatalogItem[] => chosen(ids, (c) => isChannel(c) && fits(c));

// Channels

/** One that would play now. */
const isChannel = (c: CatalogItem): boolean => shell.isLive(c) && !isSep(c) && !shell.isDeadCh(c);

/** The first channels for children, for those who have watched nothing yet. */
let forKids = { rev: "" as Offer["rev"], ids: [] as ItemId[] };
function childrensChannels({ kids, rev }: Offer): ItemId[] {
  if (!kids || forKids.rev === rev) return kids ? forKids.ids : [];
  forKids = { rev, ids: [] };
  for (const c of shell.ensureIdx().live)
    if (shell.visible(c) && fits(c) && isChannel(c) && forKids.ids.push(c.id) === MOST.live) break;
  return forKids.ids;
}

function channels({ offer }: Sight): CatalogItem[] {
  const lately = opt("discreet") ? [] : [opt("lastId") ?? "", ...S.hist.map((h) => h.id)];
  return marked([...lately, ...shell.favAll(), ...childrensChannels(offer)]).slice(0, MOST.live);
}

const loved = (): CatalogItem[] => marked(shell.favAll());

/** A channel that is out of service must not stand for the others that show the same. */
const programmesOf = (c: CatalogItem) =>
  shell.visible(c) && fits(c) && !shell.isDeadCh(c) ? shell.rawEpg(c) : [];

function sport({ offer }: Sight): Card[] {
  const guide = [told("guide"), offer.rev].join();
  const matches = sportNow(shell.ensureIdx().live, programmesOf, guide, shell.eo()).filter(
    ({ c }) => offer.find(c.id) === c && isChannel(c),
  );
  return matches.map((match) =>
    eventCard(
      match,
      (on) => (on ? live("En direct") : clock("clock", match.p.s)),
      () => void shell.play(match.c),
    ),
  );
}

const thisEvening = (): Card[] =>
  tonight(loved(), shell.epgOf)
    .slice(0, MOST.tonight)
    .map((one) => {
      const { c, p } = one;
      const bell = shell.hasRem(c, guideTime(p.s, shell.eo())) ? "bell" : "";
      return eventCard(
        one,
        (on) => html`${on ? live("En cours") : clock(bell, p.s)} – ${timeFr(p.e)}`,
        (at) => (p.s <= Date.now() ? void shell.play(c) : programmeMenu(one, at)),
      );
    });

// Titles

const titles = (items: readonly CatalogItem[] = []): Card[] => items.map((c) => titleCard(c));
const fresh = ({ items }: News["film"]): Card[] => items.map((c) => titleCard(c, { plain: true }));

const later = (): CatalogItem[] => fitting(laterIds(S)).slice(0, MOST.later);

/** What the user put aside, but for what its own row shows. */
function myList(): CatalogItem[] {
  const apart = !hiddenSet(choice()).has("later");
  const above = new Set(apart ? later() : []);
  return fitting([...(apart ? [] : laterIds(S)), ...shell.favAll()])
    .filter((c) => !above.has(c))
    .slice(0, MOST.mylist);
}

const because = (i: 0 | 1): Content => ({
  cards: ({ recs }) => titles(recs.because[i]?.items),
  title: ({ recs }) => `Parce que vous avez regardé « ${cleanTitle(titleYear(recs.because[i]!.it).tt)} »`,
});

interface Content {
  /** Asked for when the row is shown. */
  cards(now: Sight): Card[];
  /** In place of what the plan calls it. Asked when there are cards. */
  title?(now: Sight): string | false;
  all?(now: Sight): NonNullable<Row["all"]>;
}

const ROWS: Record<RowId, Content> = {
  cont: {
    cards: ({ resume }) => resume.map(({ it, p, sub }) => titleCard(it, { sub, plain: true, p })),
  },
  newep: { cards: () => newEpisodes().map((c) => titleCard(c)) },
  later: { cards: () => titles(later()) },
  live: {
    cards: (now) => channels(now).map(channelCard),
    title: () => kids() && "Chaînes pour les enfants",
    all: () => ({ tab: loved().length ? "fav" : "live" }),
  },
  sport: { cards: sport, all: () => ({ tab: "live" }) },
  tonight: { cards: thisEvening },
  because: because(0),
  top10: { cards: ({ news }) => news.top.map((c, i) => titleCard(c, { rank: i + 1, plain: true })) },
  foryou: { cards: ({ recs }) => titles(recs.forYou) },
  newf: {
    cards: ({ news }) => fresh(news.film),
    title: () => kids() && "Films et dessins animés",
    all: ({ news }) => ({ tab: "film", group: news.film.group }),
  },
  news: {
    cards: ({ news }) => fresh(news.serie),
    title: () => kids() && "Séries pour les enfants",
    all: ({ news }) => ({ tab: "serie", group: news.serie.group }),
  },
  because2: because(1),
  mylist: { cards: () => titles(myList()), all: () => ({ tab: "fav" }) },
  queue: { cards: () => titles(queued()) },
  upc: {
    cards: () =>
      upcoming()
        .slice(0, MOST.upc)
        .map(({ c, next }) => titleCard(c, { sub: `S${next.s} E${next.e} · ${dayLabel(next.d)}` })),
  },
};

const COMING = "coming";

/** The rows to draw, in their order. Those of `awaited` have their place before there is anything in them. */
export function rows(now: Sight, awaited: ReadonlySet<string>): Row[] {
  const hidden = hiddenSet(choice());
  const content: { [K in RowId]?: Card[] | typeof COMING } = {};
  for (const id of Object.keys(ROWS) as RowId[]) {
    if (hidden.has(id)) continue;
    const cards = ROWS[id].cards(now);
    content[id] = cards.length || !awaited.has(id) ? cards : COMING;
  }
  return plan(content, choice(), opt("homeEve") && isEvening()).map(({ id, t, v }) => {
    const { title, all } = ROWS[id];
    return v === COMING
      ? { id, title: t, cards: [] }
      : { id, title: title?.(now) || t, cards: v, all: all?.(now) };
  });
}
