/*
 * Feeds this device's lists to the shared home rows, then gives each row its class, cards, keys
 * and what OK and Menu do. `look` is handed out for callers to take a Sight, and `rows` turns one
 * into rows, passing it on to the menus. KEYS holds the exceptions by row id; without one, `ok`
 * and `long` serve.
 */
import { isTitle } from "../../common/home/offer";
import { homeRows, type Row, type Sight, type Spot } from "../../common/home/rows";
import type { RowId } from "../../js/lib/homeplan";
import { isLive } from "../../js/lib/itemrules";
import type { Markup } from "../../js/util";
import { liveCard, posterCard } from "../cards";
import { C } from "../ctx";
import { continueList, D, isDead, opt, S, watched } from "../data";
import { queued, queueStart } from "../evening";
import { newEpisodes, seenNew, upcoming } from "../followed";
import { progCard } from "../pages";
import { long, ok } from "../press";
import { kids } from "../profiles";
import type { RowSpec } from "../ui";
import { BEGUN, episode, removeMenu, WATCHED } from "./remove";

/* The rows of this home, with their cards and what the remote does with them. */

export interface HomeRow extends RowSpec<Spot> {
  id: RowId;
  early: boolean;
}

const RECENT = 20;
const NEW = 30;

const home = homeRows({
  loved: () => S.fav,
  lately: () => [opt("tvLast"), ...(S.tvh ?? [])],
  begun: continueList,
  news: { own: NEW, newest: NEW, isNew: (c) => !!c.added },
  ...{ kids, watched, newEpisodes, upcoming, queued, isDead },
  ...{ keepsDead: true, allLater: true, filmsFirst: true, fills: true },
});
export const { look } = home;

/** Goes on in the version that was begun. */
function goOn({ begun, c }: Spot): void {
  // An episode resumes through its series; else the begun item plays from its saved time, or `c`
  // from 0.
  if (begun?.ep) C.resumeSeries(c);
  else C.playVod(begun?.it ?? c, begun?.p.t ?? 0);
}

/** What OK and Menu do, where it isn't what they do with every such card. */
const KEYS: {
  [K in RowId]?: { ok?(spot: Spot, row: Row): unknown; menu?(spot: Spot, now: Sight): unknown };
} = {
  cont: {
    ok: goOn,
    // `spot.begun` must be the very object listed in `begun`: `removeSome` finds it with indexOf.
    menu: (spot, { begun }) => removeMenu(BEGUN, spot.begun!, begun, () => long(spot)),
  },
  newep: {
    ok({ c }) {
      seenNew(c);
      C.details(c);
    },
  },
  live: {
    ok: (spot, { early, items }) => ok(spot, early ? D.live : items.map(({ c }) => c)),
    menu(spot) {
      // Read again at each press, so a channel that has left the recent ones gets the ordinary
      // menu.
      const recent = home.channels(S.tvh ?? []).slice(0, RECENT);
      return recent.includes(spot.c) ? removeMenu(WATCHED, spot.c, recent, () => long(spot)) : long(spot);
    },
  },
  queue: { ok: queueStart },
};

/**
 * `p` is tested first, since a programme's spot carries its channel in `c` too.
 */
function card({ c, p, begun, sub, rank }: Spot): Markup {
  if (p) return progCard({ c, p });
  if (isLive(c)) return liveCard(c);
  if (!begun) return posterCard(c, { sub, rank });
  const { t, d } = begun.p;
  // With t = 600 and d = 2400, `pr` is 0.25. A length of zero gives 0.02 instead of a division by
  // zero.
  return posterCard(c, { pr: d ? t / d : 0.02, sub: begun.ep && (episode(begun) || "Reprendre") });
}

/** The queue begins with its first title, whichever card is selected. */
const evening = ({ items }: Row): Pick<HomeRow, "title" | "items"> => ({
  title: `Ma soirée (${items.length})`,
  items: items.map((spot, i) => (i ? spot : { ...spot, sub: "OK : lancer la soirée" })),
});

/** The rows to show, in their order. */
export const rows = (now: Sight): HomeRow[] =>
  home.rows(now).map((row) => {
    const { id } = row;
    const keys = KEYS[id];
    // A row needs at least one spot: the first decides the class for the whole row.
    return {
      ...row,
      ...(id === "queue" && evening(row)),
      cls: `${isTitle(row.items[0]!.c) ? "pr" : "lv"} ${id === "top10" ? id : ""}`,
      card,
      // One channel may come with several programmes, so the start tells them apart.
      key: ({ c, p }) => (p ? `${c.id}|${p.s}` : c.id),
      ok: (spot) => (keys?.ok ? keys.ok(spot, row) : ok(spot)),
      menu: (spot) => (keys?.menu ? keys.menu(spot, now) : long(spot)),
    };
  });
