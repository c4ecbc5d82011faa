import { timesTold } from "../../js/changes";
import { searchNames, spelt, type Title } from "../../js/lib/names";
import { opt, S } from "../../js/store";
import type { CatalogItem } from "../../js/types/catalog";

/** On an item: its names as the search compares them, and what they were made from. Never stored. */
const TITLE = Symbol("title");
interface Kept extends Title {
  from: string;
  own: string;
  clean: boolean;
  /** How often `catalogue` had been told when this was true: a search asks every item. */
  at: number;
}
type Titled = CatalogItem & { [TITLE]?: Kept };

/**
 * What an item is found by: the name that the user gave it, and its provider's. It is made once, until the item is called
 * otherwise.
 */
export function searched(c: Titled): Title {
  const at = timesTold("catalogue");
  const kept = c[TITLE];
  if (kept?.at === at) return kept;
  const own = (Object.hasOwn(S.ren, c.id) && S.ren[c.id]) || "";
  const clean = opt("cleanNames");
  if (kept?.from === c.name && kept.own === own && kept.clean === clean) {
    kept.at = at;
    return kept;
  }
  const n = own ? searchNames(own, c.name) : searchNames(c.name);
  // Whoever sees the tags in front of names may look for them.
  const title: Kept = { n: clean ? n : `${n}\n${spelt(c.name)}`, from: c.name, own, clean, at };
  c[TITLE] = title;
  return title;
}
