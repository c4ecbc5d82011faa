import { accountOf, entryOf, isList, settle } from "../lib/deleted";
import { Refusal } from "../lib/refusals";
import { canReload, mergeSteps } from "../lib/sources";
import { inTurns } from "../slices";
import { idbSetMany, quickList, S, saveCh, writes } from "../store";
import type { CatalogItem, Source } from "../types/catalog";
import { addressChanges } from "./begun";
import { deletedOf, hold, KEY, memory } from "./deleted";
import { hiddenChanges } from "./hidden";

/** The catalogue as a face of the program keeps it. */
export interface Shelf {
  /** Settles when the whole catalogue is in place: a start may stand on a part of it. */
  whole(): Promise<unknown>;
  trash: CatalogItem[];
  /** Works out what the face will want to know of a catalogue. False when it is not worth putting in place. */
  ready(items: CatalogItem[]): Promise<boolean>;
  /** Asked right before the items are put in place. With false everything stays as it is. */
  accept(): boolean;
  put(items: CatalogItem[]): void;
}

/**
 * Puts a source's new items in the place of the old ones, without those that the user deleted. False when they were
 * no longer wanted by then.
 */
export async function place(source: Source, list: CatalogItem[], shelf: Shelf): Promise<boolean> {
  await shelf.whole();
  for (;;) {
    const { ch } = S;
    const { trash } = shelf;
    const before = await memory();
    const taken = new Set(S.srcs.map((s) => s.id));
    const settled = settle(before, source, taken, { trash, names: S.ren });
    const deleted = await deletedOf(source, settled?.have.trash ?? trash, settled?.deleted ?? before);
    const [hidden, begun] = [hiddenChanges(source), addressChanges()];
    // By a clock that lost its date, all items would be dated in the future.
    const steps = mergeSteps(ch, list, source.id, Math.max(Date.now(), source.at), {
      deleted,
      again(c, old) {
        hidden.see(c, old);
        begun.see(c, old);
      },
      // The ids of its entries are made of their addresses.
      mark: isList(accountOf(source)) ? entryOf : undefined,
    });
    const items = await inTurns(steps);
    // Nothing can bring a list from a file back: it must be on the disk before it counts as loaded.
    if (!canReload(source) && !(await fits(items))) throw new Refusal("room");
    // What is worked out of a catalogue leaves out what is hidden.
    hidden.apply();
    const ready = await shelf.ready(items);
    const same = (await memory()) === before;
    // Something was loaded, deleted or restored while this went on: it would be undone.
    if (!ready || !same || S.ch !== ch || shelf.trash !== trash) continue;
    // Names may have been given meanwhile. Once accepted, the source counts as loaded.
    const last = settled && settle(before, source, taken, { trash, names: S.ren });
    if (!shelf.accept()) return false;

    begun.apply();
    if (last) {
      S.ren = last.have.names;
      shelf.trash = last.have.trash;
      saveCh({ trash: shelf.trash, [KEY]: hold(last.deleted) });
    }
    shelf.put(items);
    return true;
  }
}

/** Writes the catalogue. False when there is no room for it. */
async function fits(items: CatalogItem[]): Promise<boolean> {
  for (;;) {
    const before = writes();
    if (await idbSetMany({ ch: items, chq: quickList(items) })) return true;
    // Another write took the place of this one: that says nothing of the room.
    if (writes() > before + 1) continue;
    // A page that another one has taken over from may write nothing at all.
    return !(await idbSetMany({}));
  }
}
