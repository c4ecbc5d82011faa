import { forgetKeys } from "../../js/lib/names";
import { inSlices } from "../../js/pacing";
import { idbGet, idbSet, S, saveCh } from "../../js/store";
import type { CatalogItem } from "../../js/types/catalog";
import { sleep } from "../../js/util";

/** Under it stands, beside the catalogue, by which rules the `_dk` of its items were worked out (`liveKeyOf`, `vodKeyOf`). */
const KEY = "keys";
/** Raise it whenever names come to be read otherwise. */
const RULES = 4;

/**
 * Works the keys of the whole catalogue out anew when earlier rules made them: each load of a source takes them over.
 * `index` does so while it makes the face's index, in short turns, and answers what puts the items in place, or nothing
 * when others came in between. It waits while the face is `busy`.
 */
export async function renewKeys(
  busy: () => boolean,
  index: (items: CatalogItem[]) => Promise<(() => void) | undefined>,
): Promise<void> {
  const known = await idbGet(KEY);
  if (known === RULES || known === null) return;
  // What comes into an empty one has no keys yet.
  if (!S.ch.length) return idbSet(KEY, RULES);
  for (;;) {
    while (busy()) await sleep(10_000);
    const { ch } = S;
    await inSlices(ch, forgetKeys);
    const put = await index([...ch]);
    if (!put || S.ch !== ch) continue;
    put();
    return saveCh({ [KEY]: RULES });
  }
}
