import type { Source } from "../types/catalog";
import { hold } from "./objects";
import { together } from "./pending";
import { isRow, type Row } from "./told";
import { HOUR } from "./units";

/** Where answers rest between starts. Reads may fail, and writes are not waited for. */
export interface Shelf {
  get(key: string): Promise<unknown>;
  /** Writes all of the map, or nothing. */
  put(map: Record<string, unknown>): unknown;
  del(key: string): unknown;
}

/** How long an answer is good: a film hardly changes, a series gets new episodes, an actor a film now and then. */
const LASTS = { v: 7 * 24 * HOUR, s: 6 * HOUR, a: 14 * 24 * HOUR };
/** After so long a provider that had no answer is asked again. */
const AGAIN = HOUR / 12;
const IN_MEMORY = 800;
const STORED = 400;
const INDEX = "iidx";

/** Changes with the account behind a source: the answers of another one are of no use. */
export function sigOf(source?: Pick<Source, "h" | "u" | "p" | "url"> | null): string {
  const account = source ? `${source.h ?? ""}|${source.u ?? ""}|${source.p ?? ""}` : "";
  const text = source?.url ? `${account}|${source.url}` : account;
  let h = 5381;
  for (let i = 0; i < text.length; i++) h = (Math.imul(h, 33) + text.charCodeAt(i)) | 0;
  return (h >>> 0).toString(36);
}

/**
 * The provider's answer, when it is the sheet of a film ("v") or series ("s"), however empty. An account that ran out
 * is answered with what it was, and with status 200: that must not take the place of a sheet.
 */
export function sheetIn(kind: "v" | "s", answer: unknown): Row {
  if (isRow(answer) && ("info" in answer || (kind === "s" && "episodes" in answer))) return answer;
  throw new Error("cet abonnement ne donne pas accès à la fiche");
}

interface Kept {
  at: number;
  r: unknown;
}
const isKept = (v: unknown): v is Kept => typeof v === "object" && !!v && (v as Kept).r != null;
/** What is known, newest first. */
const newest = (...all: unknown[]): Kept | undefined => all.filter(isKept).sort((a, b) => b.at - a.at)[0];

type Kind = keyof typeof LASTS;
type Fetcher<T> = () => Promise<T | null | undefined>;

export interface CachedInfo {
  /**
   * The answer for a film ("v"), a series ("s") or an actor ("a"): from memory or the device while it is fresh, else
   * from `fetcher`. When that fails or has nothing, the last known answer stands in, however old. `keepNull`:
   * remember also that there is nothing.
   */
  <T>(kind: Kind, id: string, fetcher: Fetcher<T>, keepNull?: boolean): Promise<T | null>;
  /** Asks in any case, and puts what comes in the place of what was known. It fails when `fetcher` does. */
  anew<T>(kind: Kind, id: string, fetcher: Fetcher<T>): Promise<T | null>;
}

export function infoCache(shelf: Shelf, now: () => number = Date.now): CachedInfo {
  const memory = new Map<string, Kept>();
  const once = together<unknown>();
  let index: Promise<[key: string, at: number][]> | undefined;

  const read = (key: string): Promise<unknown> => shelf.get(key).catch(() => undefined);

  async function store(key: string, kept: Kept): Promise<void> {
    const list = await (index ??= read(INDEX).then((v) => (Array.isArray(v) ? v : [])));
    const before = list.findIndex(([k]) => k === key);
    if (before >= 0) list.splice(before, 1);
    list.push([key, kept.at]);
    while (list.length > STORED) shelf.del(list.shift()![0]);
    shelf.put({ [key]: kept, [INDEX]: list });
  }

  const isFresh = ({ at }: Kept, lasts: number): boolean => Math.abs(now() - at) < lasts;

  async function find(key: string, lasts: number, fetcher: () => Promise<unknown>): Promise<Kept> {
    const kept = newest(await read(key), memory.get(key));
    if (kept && isFresh(kept, lasts)) return kept;
    const old = ({ r }: Kept): Kept => ({ r, at: now() - lasts + AGAIN });
    try {
      const r = (await fetcher()) ?? null;
      if (r === null && kept) return old(kept);
      const fresh = { at: now(), r };
      if (r !== null) void store(key, fresh).catch(() => {});
      return fresh;
    } catch (e) {
      if (kept) return old(kept);
      throw e;
    }
  }

  const remember = (key: string, kept: Kept): void => hold(memory, key, kept, IN_MEMORY);

  const cached = (kind: Kind, id: string, fetcher: Fetcher<unknown>, keepNull = true): Promise<unknown> => {
    const key = `i${kind}:${id}`;
    const known = memory.get(key);
    if (known && (known.r === null || isFresh(known, LASTS[kind]))) return Promise.resolve(known.r);
    return once(key, async () => {
      const kept = await find(key, LASTS[kind], fetcher);
      if (kept.r !== null || keepNull) remember(key, kept);
      return kept.r;
    });
  };
  const anew = async (kind: Kind, id: string, fetcher: Fetcher<unknown>): Promise<unknown> => {
    const key = `i${kind}:${id}`;
    const r = (await fetcher()) ?? null;
    if (r === null) return r;
    const fresh = { at: now(), r };
    remember(key, fresh);
    void store(key, fresh).catch(() => {});
    return r;
  };
  return Object.assign(cached, { anew }) as CachedInfo;
}
