import { yearTold } from "../../js/lib/fiche";
import { hold } from "../../js/lib/objects";
import { titleInfo } from "../../js/lib/title";
import type { Row } from "../../js/lib/told";
import type { CatalogItem } from "../../js/types/catalog";
import { cached } from "./synopsis";
import type { About } from "./titlecache";

/*
 * By what films that share a name are told apart: their year. Where a name has none, the one that the provider tells
 * counts. Series go without: providers tell the year of the last season.
 */

/** Asks the provider about a title. */
type Ask = () => Promise<Row | null | undefined>;

/** The year to look a title up with. `year`: the one in its name. */
export const yearFor = async (year: string, serie: boolean, ask: Ask): Promise<string> =>
  year || (serie ? "" : yearTold((await ask().catch(() => null)) ?? {}));

const MOST = 800;
/** What providers told since the start; empty for a film whose year they don't know. */
const years = new Map<string, string>();
const keyOf = ({ id, name }: CatalogItem): string => `${id}:${name}`;

/** A title as the services are asked for it; nothing while its provider has to be asked first. */
export function aboutNow(c: CatalogItem): Required<About> | undefined {
  const serie = c.type === "serie";
  const year = titleInfo(c.name).year || (serie ? "" : years.get(keyOf(c)));
  return year === undefined ? undefined : { year, serie };
}

/** The same for whoever can wait. The provider is only asked where that is needed. */
export async function aboutOf(c: CatalogItem, ask: Ask): Promise<Required<About>> {
  const now = aboutNow(c);
  if (now?.year || now?.serie) return now;
  const year = await yearFor("", false, ask);
  hold(years, keyOf(c), year, MOST);
  return { year, serie: false };
}

/** A plot that others told before, as far as it is sure to be that of this title. */
export function plotNow(c: CatalogItem): string {
  const about = aboutNow(c);
  return (about && cached(c.name, about)?.plot) || "";
}
