import type { CatalogItem } from "../types/catalog";
import { deleteCatalogue, isPart, readCatalogue, standIn, writeCatalogue } from "./blocks";
import { forgetState, states } from "./copy";
import { lists } from "./db";
import { fallSilent, mine } from "./page";
import { resetHost } from "./persist";
import { isSealed, readKey } from "./sealed";
import { S } from "./state";

/*
 * The large lists, each under its key: "ch" the catalogue, "chq" its quick list, "trash", "epg" the guide, and what
 * features add.
 */

async function catalogue(): Promise<CatalogItem[] | undefined | null> {
  const items = await readCatalogue().catch(() => null);
  // What is missing comes from its provider at the next occasion.
  for (const source of S.srcs) if (!items || isPart(source.id)) source.at = 0;
  return items;
}

/** The value of a key. Undefined when there is none, null when that can't be told: it is then no reason to write one. */
export async function idbGet<T = unknown>(key: string): Promise<T | undefined | null> {
  if (key === "ch") return catalogue() as Promise<T>;
  const value = await readKey<T>(key);
  if (key === "chq") standIn(value);
  return value;
}

/** Writes every key of the map, or none of them. Answers whether it did. */
export async function idbSetMany({ ch, ...others }: Record<string, unknown>): Promise<boolean> {
  if (!mine() || Object.keys(others).some(isSealed)) return false;
  const sources = new Set(S.srcs.map((s) => s.id));
  if (ch) return writeCatalogue(ch as CatalogItem[], others, { sources });
  return lists.write((store) => {
    for (const [key, value] of Object.entries(others)) store.put(value, key);
  });
}

/** Writes one key, soon. What must not be lost goes through `idbSetMany`, which answers. */
export function idbSet(key: string, value: unknown): void {
  void idbSetMany({ [key]: value });
}

/** Deletes a key. Settles when it is gone, or can't be deleted. */
export async function idbDel(key: string): Promise<void> {
  if (!mine()) return;
  if (key === "ch") await deleteCatalogue();
  else await lists.write((store) => store.delete(key));
}

/** What the host still records, or is to record, has the address and the password of a subscription. */
async function endRecordings(): Promise<void> {
  const { rec } = globalThis;
  const [plans, running] = await Promise.all([rec?.sched?.().catch(() => []), rec?.list?.().catch(() => [])]);
  const ends = [
    ...(plans ?? []).map(({ id }) => rec?.schedDel?.(id)),
    ...(running ?? []).map(({ id }) => rec?.stop?.(id)),
  ];
  await Promise.allSettled(ends);
}

/**
 * Forgets everything that this device remembers. From then on this page writes nothing, so that its memory can't
 * bring anything back: reload it.
 */
export async function erase(): Promise<void> {
  fallSilent();
  const clear = (store: IDBObjectStore) => store.clear();
  await lists.write(clear);
  forgetState(await states.write(clear));
  await endRecordings();
  await resetHost();
  // Fetched pictures tell what was watched, also in locked categories.
  await globalThis.appx?.imgClear?.().catch(() => {});
}

if (typeof indexedDB !== "undefined") {
  // An imported playlist is nowhere else: the browser must not clear it for want of room.
  queueMicrotask(() => navigator.storage?.persist?.().catch(() => {}));
}
