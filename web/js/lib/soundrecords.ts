import type { Profile } from "../types/state";
import { type Bag, isBag } from "./objects";

/*
 * Records that a damaged file or another device left: one entry that can't be read would stop all that reads the
 * others. It is left out.
 */

type Test = (v: unknown) => boolean;

export const isText = (v: unknown): v is string => typeof v === "string";
const hasId = (v: unknown): v is Bag & { id: string } => isBag(v) && isText(v["id"]) && !!v["id"];

/** A planned recording is for a channel, and has a time. */
const isPlan: Test = (v) =>
  hasId(v) && isText(v["cid"]) && Number.isFinite(v["s"]) && Number.isFinite(v["e"]);

const ENTRIES = { fav: isText, hg: isText, hist: hasId, lists: hasId, sch: isPlan } satisfies Record<
  string,
  Test
>;
type ListName = keyof typeof ENTRIES;

/** The list under a name without what can't be read; the list itself when all can. Empty for what is no list. */
export function soundList<T>(name: ListName, list: readonly T[] | undefined): T[] {
  if (!Array.isArray(list)) return [];
  const test: Test = ENTRIES[name];
  return list.every(test) ? list : list.filter(test);
}

/** Profiles are never left out for their looks: with one, all that somebody marked would go. */
export const soundProfiles = (list: unknown): Profile[] =>
  (Array.isArray(list) ? list : []).filter(hasId).map((p) => {
    const { name, color } = p as Bag;
    if (isText(name) && isText(color)) return p as Bag & Profile;
    return {
      ...p,
      name: isText(name) ? name : "Principal",
      color: isText(color) ? color : "#ff8a3d",
    } as Bag & Profile;
  });
