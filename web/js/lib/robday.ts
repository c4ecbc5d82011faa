import type { ItemId } from "../types/catalog";

const KEY = "vyn-robday";
const KEEP = 200;

type Store = Pick<Storage, "getItem" | "setItem">;

const utcDay = (now: number) => new Date(now).toISOString().slice(0, 10);

/** A zapping list asks for thousands of channels in a row. */
let known = { text: "{}", d: "", ids: new Set<ItemId>() };

function read(store: Store | undefined, now: number): ReadonlySet<ItemId> {
  try {
    const text = store?.getItem(KEY) ?? "{}";
    if (text !== known.text) {
      const { d, ids } = JSON.parse(text) ?? {};
      known = { text, d, ids: new Set(Array.isArray(ids) ? ids : []) };
    }
    if (known.d === utcDay(now)) return known.ids;
  } catch {}
  return new Set();
}

/** This channel cut today: it starts with the largest buffer until the UTC date changes. */
export const robToday = (id: ItemId, store: Store = globalThis.localStorage, now = Date.now()): boolean =>
  read(store, now).has(id);

export function robAdd(id: ItemId, store: Store = globalThis.localStorage, now = Date.now()): void {
  const ids = read(store, now);
  if (!id || !store || ids.has(id)) return;
  try {
    store.setItem(KEY, JSON.stringify({ d: utcDay(now), ids: [...ids, id].slice(-KEEP) }));
  } catch {}
}
