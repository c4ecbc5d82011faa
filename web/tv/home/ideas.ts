import type { Sight } from "../../common/home/rows";
import { NO_SURPRISE, nextSurprise, surprise } from "../../common/titles/recs";
import { tonight } from "../../js/lib/tonight";
import { asIs } from "../../js/lib/translate";
import type { CatalogItem, ItemId, ItemType } from "../../js/types/catalog";
import type { ChannelProgramme } from "../../js/types/guide";
import { hm } from "../cards";
import { C } from "../ctx";
import { D, epgOf, favs, nameOf, nowOf, recentLive, titleOf, yearOf } from "../data";
import { PAGES_SEARCH_PROG } from "../pages/programme";
import { type ChoiceItem, choose, toast } from "../ui";

/* For those who don't know what to watch. */

/** What was proposed so far doesn't come again. */
const offered = new Set<ItemId>();

const others = ({ news }: Sight): CatalogItem[] => [...news.top, ...news.film.items, ...news.serie.items];

/** Opens the sheet of a title that the user hasn't thought of. There he may ask for another one. */
export function surpriseMe(look: () => Sight): void {
  const now = look();
  const c = nextSurprise(now.recs, others(now), offered);
  if (!c) return toast(NO_SURPRISE, "warn");
  // The sheet that opens next offers it as a button.
  C.supNext = () => surpriseMe(look);
  C.details(c);
}

/**
 * A film or a series of those that "Surprends-moi" draws from. Once all were proposed there is none left: only that one
 * begins again.
 */
function one(type: ItemType, now: Sight): CatalogItem | undefined {
  const only = (items: readonly CatalogItem[]) => items.filter((c) => c.type === type);
  const { because, forYou, known } = now.recs;
  const recs = {
    because: because.map(({ it, items }) => ({ it, items: only(items) })),
    forYou: only(forYou),
    known,
  };
  return surprise(recs, only(others(now)), offered);
}

/** What is on tonight, else now, on the channels of who watches. */
function programme({ offer: { kids, find } }: Sight): {
  found?: ChannelProgramme | undefined;
  channels: CatalogItem[];
} {
  const allowed = (c: CatalogItem) => !kids || !!find(c.id);
  const first = (list: readonly CatalogItem[]) => list.filter(allowed).slice(0, 30);
  const channels = [favs("live"), recentLive(), D.live].map(first).find((list) => list.length) ?? [];
  const now = () => {
    for (const c of channels) {
      const p = nowOf(c);
      if (p) return { c, p };
    }
  };
  return { found: tonight(channels, (c) => epgOf(c, 60))[0] ?? now(), channels };
}

/** Proposes a film, a series and a programme for this evening. */
export async function tonightsThree(look: () => Sight): Promise<void> {
  const now = look();
  const [film, serie] = [one("film", now), one("serie", now)];
  const { found, channels } = programme(now);
  const items: ChoiceItem<() => unknown>[] = [];
  const add = (l: string, about: (string | number | false)[], v: () => unknown) =>
    items.push({ l, d: about.filter(Boolean).join(" · "), v });
  if (film) add(`🎬  ${titleOf(film)}`, ["Un film pour vous", yearOf(film)], () => C.details(film));
  if (serie) add(`📺  ${titleOf(serie)}`, ["Une série pour vous", yearOf(serie)], () => C.details(serie));
  if (found) {
    const { c, p } = found;
    const on = p.s <= Date.now();
    add(`📡  ${p.t}`, [asIs(nameOf(c)), on ? "en ce moment" : `à ${hm(p.s)}`], () =>
      on ? C.playLive(c, channels) : PAGES_SEARCH_PROG(found),
    );
  }
  if (!items.length) return toast("Rien à proposer pour le moment", "warn");
  items.push({ l: "Trois autres idées", icon: "refresh", v: () => tonightsThree(look) });
  const chosen = await choose("Ce soir, on regarde quoi ?", items, undefined, {
    text: "Choisi selon vos goûts et ce qui passe ce soir sur vos chaînes",
    wide: true,
  });
  for (const c of [film, serie]) if (c) offered.add(c.id);
  await chosen?.();
}
