import { finish } from "../../../js/lib/steps";
import { gKey } from "../../../js/lib/synchide";
import { indexing, type KeyIndex } from "../../../js/lib/synckeys";
import { inTurns } from "../../../js/pacing";
import { srcOf } from "../../../js/store";
import type { CatalogItem } from "../../../js/types/catalog";
import { playlistsIn, renamings } from "../../sources";

/** Something made of the catalogue for a run, and kept until another catalogue takes its place. */
export interface Keeper<T> {
  isReady(): boolean;
  /** Settles once it is that of the present catalogue. Whoever waits for anything else in between asks again. */
  ready(): Promise<void>;
  /** Makes it anew at once, for who can't wait. */
  renew(): void;
  /** The last one. */
  now(): T;
}

export function keeper<T>(isNow: (held: T) => boolean, make: () => Generator<void, T>): Keeper<T> {
  let held: T | undefined;
  /** By which keys its items went. */
  let by = 0;
  let making: Promise<void> | undefined;
  const isReady = () => held !== undefined && by === renamings() && isNow(held);
  const hold = (made: T, keys = renamings()): T => {
    by = keys;
    return (held = made);
  };
  return {
    isReady,
    async ready() {
      while (!isReady()) {
        const keys = renamings();
        making ??= inTurns(make()).then((made) => {
          hold(made, keys);
          making = undefined;
        });
        await making;
      }
    },
    renew() {
      if (!isReady()) hold(finish(make()));
    },
    now: () => held ?? hold(finish(make())),
  };
}

/** Items by their keys, and the marks of the categories that they are in, by the provider's names. */
export function* indexed(
  items: readonly CatalogItem[],
  nameOf: (c: CatalogItem) => string,
): Generator<void, { idx: KeyIndex; groups: Set<string> }> {
  const idx = { ...(yield* indexing(items, srcOf)), playlists: yield* playlistsIn(items) };
  const groups = new Set<string>();
  let last: string | undefined;
  let n = 0;
  for (const c of items) {
    if (++n % 1000 === 0) yield;
    const mark = gKey(c.type, nameOf(c));
    // Neighbours are mostly of one category.
    if (mark !== last) groups.add((last = mark));
  }
  return { idx, groups };
}
