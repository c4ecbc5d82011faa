import { searched } from "../../common/titles/searched";
import { longestWord, lookUp, type NameBlock, nameBlock } from "../../js/lib/lookup";
import { prepMatch, searchName } from "../../js/lib/names";
import { origHits } from "../../js/lib/origtitles";
import { note } from "../../js/lib/perf";
import { finish } from "../../js/lib/steps";
import { titleInfo, titleKey } from "../../js/lib/title";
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

/** The titles of a catalogue that was prepared, as a few texts. */
const prepared = new WeakMap<readonly CatalogItem[], readonly NameBlock[]>();

/** Titles that are known under another name: see `origHits`. */
function originals(query: string): ((c: CatalogItem) => boolean) | undefined {
  const hits = new Set(origHits(S, query));
  if (!hits.size) return undefined;
  // Taking a title apart is slow: only names that hold the longest word of a hit are worth it.
  const words = [...hits].map(longestWord);
  return (c) => {
    const { n } = searched(c);
    return (
      words.some((w) => n.includes(w)) &&
      (hits.has(titleKey(titleInfo(c.name).title)) || hits.has(titleKey(titleOf(c))))
    );
  };
}

/** Looks a name up in all that can be seen: at most `max` channels, films and series each, the closest first. */
export function search(query: string, max = 40): Found {
  const { found, levels } = finish(
    lookUp(D.all, searchName(query), {
      max: { live: max, film: max, serie: max },
      few: FEW,
      typoMs: TYPO_MAX,
      title: searched,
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
  const blocks: NameBlock[] = [];
  for (let i = 0; i < all.length; await sleep(16)) {
    await wait();
    if (D.all !== all) return;
    note("recherche préparée");
    const end = performance.now() + 12;
    const names: string[] = [];
    while (i < all.length && performance.now() < end) {
      const c = all[i++]!;
      names.push(prepMatch(searched(c)).nc!);
      // Alphabetical lists then open at once.
      nameOf(c);
    }
    blocks.push(nameBlock(names));
  }
  prepared.set(all, blocks);
}
