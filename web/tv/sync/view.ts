import { sourceId } from "../../js/lib/sources";
import { finish } from "../../js/lib/steps";
import { gKey } from "../../js/lib/synchide";
import { indexing, type KeyIndex, remembering } from "../../js/lib/synckeys";
import { inTurns } from "../../js/slices";
import type { CatalogItem, ItemId } from "../../js/types/catalog";
import { D, groupOf, nameOf, S, srcOf } from "../data";
import type { TvView } from "./records";

/*
 * The catalogue as the account's records see it. What the lock hides for a while is there; what belongs to a source
 * that is off isn't.
 */

interface Indexed {
  of: readonly CatalogItem[];
  n: number;
  on: string;
  idx: KeyIndex;
  /** The marks of all categories, also of those whose items are all hidden. */
  groups: ReadonlySet<string>;
}

const sourcesOn = (): string[] => S.srcs.flatMap((s) => (s.on === false ? [] : [s.id]));

let held: Indexed | undefined;
const isNow = (it: Indexed | undefined): it is Indexed =>
  it?.of === S.ch && it.n === S.ch.length && it.on === sourcesOn().join();

function* index(): Generator<void, Indexed> {
  const [of, on] = [S.ch, sourcesOn()];
  const items = of.filter((c) => on.includes(sourceId(c)));
  const idx = yield* indexing(items, srcOf);
  const groups = new Set<string>();
  let last: CatalogItem | undefined;
  for (const c of items) {
    // Neighbours are mostly in one category.
    if (c.group !== last?.group || c.type !== last.type) groups.add(gKey(c.type, groupOf(c)));
    last = c;
  }
  return { of, n: of.length, on: on.join(), idx, groups };
}

/** The index, at once. */
function indexNow(): KeyIndex {
  if (!isNow(held)) held = finish(index());
  return held.idx;
}

/** The same in short turns. Right after it, `indexNow` costs nothing. */
export async function readIndex(): Promise<KeyIndex> {
  while (!isNow(held)) held = await inTurns(index());
  return held.idx;
}

/** What records need to know of the catalogue; `ks` are the keys of what they cite. */
export function viewFor(ks: Readonly<Record<ItemId, string>> = {}): TvView {
  const rev = indexNow();
  const { groups } = held!;
  return {
    rev,
    idx: remembering(rev, ks),
    hasCategory: (type, name) => groups.has(gKey(type, name)),
    nameOf(id) {
      const c = D.byId.get(id);
      return c && { n: nameOf(c), logo: c.logo || "" };
    },
  };
}
