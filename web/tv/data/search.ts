import { type AllNames, allNames, longestWord, lookUp } from "../../js/lib/lookup";
import { normName, prepMatch, type Title } from "../../js/lib/names";
import { origHits } from "../../js/lib/origtitles";
import { note } from "../../js/lib/perf";
import { finish } from "../../js/lib/steps";
import { titleInfo, titleKey } from "../../js/lib/title";
import { nameKey } from "../../js/lib/vod";
import { S } from "../../js/store";
import type { CatalogItem, ItemType } from "../../js/types/catalog";
import { byText, sleep } from "../../js/util";
import { whenIdle } from "../ui";
import { D, typeOf } from "./catalog";
import { nameOf, titleOf } from "./names";

export type Found = Record<ItemType, CatalogItem[]>;

/** Fewer hits than this, and the user probably mistyped. */
const FEW = 6;
/** Time that the search for mistyped names may take, ms. */
const TYPO_MAX = 400;
/** Level of what only its original title found: after all the rest. */
const ORIGINAL = 50;

const title = (c: CatalogItem): Title => (c._m ??= { n: nameKey(c) }) as Title;

/** The titles of a catalogue that was prepared, as one text. */
const prepared = new WeakMap<readonly CatalogItem[], AllNames>();

/** Titles that are known under another name: see `origHits`. */
function originals(query: string): ((c: CatalogItem) => boolean) | undefined {
  const hits = new Set(origHits(S, query));
  if (!hits.size) return undefined;
  // Taking a title apart is slow: only names that hold the longest word of a hit are worth it.
  const words = [...hits].map((hit) => longestWord(normName(hit)));
  return (c) => {
    const renamed = Object.hasOwn(S.ren, c.id);
    const { n } = title(c);
    if (!renamed && !words.some((w) => n.includes(w))) return false;
    return hits.has(titleKey(titleInfo(c.name).title)) || hits.has(titleKey(titleOf(c)));
  };
}

/** Looks a name up in all that can be seen: at most `max` channels, films and series each, the closest first. */
export function search(query: string, max = 40): Found {
  const { found, levels } = finish(
    lookUp(D.all, normName(query), {
      max: { live: max, film: max, serie: max },
      few: FEW,
      typoMs: TYPO_MAX,
      title,
      names: prepared.get(D.all),
    }),
  );
  const known = originals(query);
  if (known)
    for (const c of D.all) {
      const list = found[typeOf(c)];
      if (typeOf(c) === "live" || list.length >= max || levels.has(c) || !known(c)) continue;
      levels.set(c, ORIGINAL);
      list.push(c);
    }

  for (const list of Object.values(found))
    list.sort((a, b) => levels.get(a)! - levels.get(b)! || byText(nameOf(a), nameOf(b)));
  return found;
}

/**
 * Prepares every title for the search, a little whenever `wait` allows it. It ends by itself when the catalogue is
 * replaced.
 */
export async function warmSearch(wait: () => Promise<unknown> = () => whenIdle(1500)): Promise<void> {
  const { all } = D;
  const names: string[] = [];
  for (let i = 0; i < all.length; await sleep(16)) {
    await wait();
    if (D.all !== all) return;
    note("recherche préparée");
    const end = performance.now() + 12;
    while (i < all.length && performance.now() < end) {
      const c = all[i++]!;
      names.push(prepMatch(title(c)).nc!);
      // Alphabetical lists then open at once.
      nameOf(c);
    }
  }
  prepared.set(all, allNames(names));
}
