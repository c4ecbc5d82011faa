import type { ItemId } from "../types/catalog";

const KEY = "vyn-robday";
const KEEP = 200;

type Store = Pick<Storage, "getItem" | "setItem">;

const utcDay = (now: number) => new Date(now).toISOString().slice(0, 10);

function read(store: Store | undefined, now: number): ItemId[] {
  try {
    const { d, ids } = JSON.parse(store?.getItem(KEY) ?? "{}") ?? {};
    return d === utcDay(now) && Array.isArray(ids) ? ids : [];
  } catch {
    return [];
  }
}

/** This channel cut today: it starts with the largest buffer until the UTC date changes. */
export const robToday = (id: ItemId, store: Store = globalThis.localStorage, now = Date.now()): boolean =>
  read(store, now).includes(id);

export function robAdd(id: ItemId, store: Store = globalThis.localStorage, now = Date.now()): void {
  const ids = read(store, now);
  if (!id || !store || ids.includes(id)) return;
  try {
    store.setItem(KEY, JSON.stringify({ d: utcDay(now), ids: [...ids, id].slice(-KEEP) }));
  } catch {}
}
