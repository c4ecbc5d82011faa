export interface Best<T> {
  /** The best so far, in order. */
  items(): T[];
  /**
   * Puts an item in its place, unless there are enough better ones, or one with the same key. `keep` is asked last,
   * and answers the item to take, or nothing.
   */
  add(item: T, keep: (item: T) => T | null | undefined): void;
}

/** The first `most` of a long list, by `order` and each key once, without sorting the list. Equal ones keep their order. */
export function best<T>(most: number, order: (a: T, b: T) => number, keyOf: (item: T) => string): Best<T> {
  const list: { key: string; item: T }[] = [];
  return {
    items: () => list.map(({ item }) => item),
    add(item, keep) {
      const last = list[most - 1];
      if (last && order(item, last.item) >= 0) return;
      const kept = keep(item);
      if (!kept) return;
      const key = keyOf(kept);
      const other = list.findIndex((held) => held.key === key);
      if (other >= 0) {
        if (order(kept, list[other]!.item) >= 0) return;
        list.splice(other, 1);
      }
      let at = list.length;
      while (at && order(kept, list[at - 1]!.item) < 0) at--;
      list.splice(at, 0, { key, item: kept });
      if (list.length > most) list.pop();
    },
  };
}
