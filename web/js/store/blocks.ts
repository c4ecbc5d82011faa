import { mix } from "../lib/hash";
import { sourceId } from "../lib/sources";
import { finish } from "../lib/steps";
import { tidySoon } from "../lib/tidy";
import { inTurns } from "../pacing";
import type { CatalogItem } from "../types/catalog";
import { answer, lists, stop } from "./db";
import { isLeaving, isOwner } from "./page";
import { failedBefore, note } from "./sealed";

/*
 * The catalogue rests in blocks of some hundred items, each of one source: in one piece, hundreds of thousands of
 * items would stop the page for a second. Under "ch" stands which blocks there are; older versions kept the items
 * themselves there.
 */

interface Block {
  id: number;
  s: string;
  n: number;
  /** What `sum` said of its items. */
  sum: number;
}
type Run = [source: string, items: number];

/** What rests of the catalogue. */
interface Shelf {
  /** Those of a source stand in its order. */
  blocks: readonly Block[];
  /** How many items of which source follow each other in the catalogue. */
  runs: readonly Run[];
}

/** Items of a block. */
const LEAST = 500;
const MOST = 1000;
/** Items compared between two stops. */
const STEP = 250;
/** Blocks that are asked for while the page takes in another. */
const AHEAD = 2;
/** After so much writing the page goes on, ms. */
const SLICE = 4;

const keyOf = (id: IDBValidKey): IDBValidKey => ["ch", id];
const after = (id: number): IDBKeyRange => IDBKeyRange.bound(keyOf(id), keyOf([]), true);

// What the page knows

const NONE: Shelf = { blocks: [], runs: [] };
/** Something rests that can't be read, and it isn't in blocks. */
const SEALED: Shelf = { blocks: [], runs: [] };
let shelf: Shelf | undefined;
const isKnown = (): boolean => !!shelf && shelf !== SEALED;
/** Sources that are in memory with all that rests of them. */
let whole = new Set<string>();
/** What was read last, until the page is seen to have taken it: some of the items, and their sources. */
let offered: { some: Set<CatalogItem>; sources: Set<string> } | undefined;
/** Items that stand for a source of which more rests. */
const standIns = new WeakSet<CatalogItem>();

/** These are no whole catalogue: what rests of their sources stays until they are loaded anew. */
export function standIn(items: unknown): void {
  if (Array.isArray(items)) for (const c of items) if (typeof c === "object" && c) standIns.add(c);
}

/** True for a source of which a part couldn't be read. */
export const isPart = (source: string): boolean =>
  !whole.has(source) && !!shelf?.blocks.some((b) => b.s === source);

// Reading

/** Notes what is being read, from these sources. */
function offer(items: readonly CatalogItem[], sources: Iterable<string>): void {
  const some = new Set<CatalogItem>();
  for (let i = 0; i < items.length; i += 50) some.add(items[i]!);
  offered = { some, sources: new Set(sources) };
}

type Found = Shelf | CatalogItem[] | undefined;

/** Finds out what there is. It fails when that can't be read. */
async function look(store: IDBObjectStore): Promise<Found> {
  const found = await answer<Found>(store.get("ch"));
  const blocks = found && "blocks" in found;
  shelf = blocks ? found : NONE;
  note("ch", false);
  if (found && !blocks) offer(found, found.map(sourceId));
  return found;
}

/** Makes the index anew: each block holds items of one source. It fails when one can't be read. */
async function remake(store: IDBObjectStore): Promise<Found> {
  const keys = (await answer(store.getAllKeys(after(0)))) as [string, number][];
  const found: { block: Block; seq: number }[] = [];
  for (const [, id] of keys) {
    const items = await answer<CatalogItem[]>(store.get(keyOf(id)));
    found.push({ block: { id, s: sourceId(items[0]!), n: items.length, sum: 0 }, seq: items[0]!.seq ?? 0 });
  }
  // Blocks that were written again have later numbers. A playlist's entries know their places.
  const blocks = found.sort((a, b) => a.seq - b.seq).map(({ block }) => block);
  const sources = new Set(blocks.map(({ s }) => s));
  shelf = blocks.length
    ? { blocks, runs: Array.from(sources, (s) => [s, Number.POSITIVE_INFINITY]) }
    : SEALED;
  note("ch", !blocks.length);
  return blocks.length ? shelf : undefined;
}

/** Does something with what is found. The database may lose a request, and an index may be damaged. */
async function find<T>(work: (found: Found, store: IDBObjectStore) => T | Promise<T>): Promise<T | null> {
  const by = (how: typeof look) => lists.read(async (store) => work(await how(store), store));
  return by(look)
    .catch(() => by(look))
    .catch(() => by(remake));
}

/** The whole catalogue, or nothing when there is none. What can't be read of it is left out. */
export const readCatalogue = (): Promise<CatalogItem[] | undefined | null> =>
  find((found, store) => (found && "blocks" in found ? readBlocks(store, found) : found));

async function readBlocks(store: IDBObjectStore, { blocks, runs }: Shelf): Promise<CatalogItem[]> {
  const ask = async (block?: Block) => {
    try {
      return block && (await answer<CatalogItem[]>(store.get(keyOf(block.id))));
    } catch {}
  };
  const coming = blocks.slice(0, AHEAD).map(ask);
  const bySource = new Map<string, CatalogItem[]>(blocks.map(({ s }) => [s, []]));
  const lost = new Set<string>();
  for (const [i, { s }] of blocks.entries()) {
    const items = await coming.shift();
    coming.push(ask(blocks[i + AHEAD]));
    if (!items) lost.add(s);
    for (const c of items ?? []) bySource.get(s)!.push(c);
    tidySoon();
  }
  for (const s of lost) standIn(bySource.get(s));
  whole = new Set([...bySource.keys()].filter((s) => !lost.has(s)));
  const items = inOrder(bySource, runs);
  const isThere = (s: string) => bySource.get(s)!.length > 0;
  offer(items, [...bySource.keys()].filter(isThere));
  return items;
}

function inOrder(bySource: ReadonlyMap<string, CatalogItem[]>, runs: readonly Run[]): CatalogItem[] {
  if (runs.length === 1) return bySource.get(runs[0]![0]) ?? [];
  const all: CatalogItem[] = [];
  const places = new Map<string, number>();
  for (const [s, n] of runs) {
    const from = places.get(s) ?? 0;
    places.set(s, from + n);
    const items = bySource.get(s) ?? [];
    for (let i = from; i < from + n && i < items.length; i++) all.push(items[i]!);
  }
  return all;
}

// What has changed

/** What every start works out anew: it doesn't rest with the item. */
const PASSING = new Set(["_dups", "_alts", "_n"]);
/** An item as it rests. */
function bare(c: CatalogItem): CatalogItem {
  if (!c._dups && !c._alts && !c._n) return c;
  const { _dups, _alts, _n, ...rest } = c;
  return rest;
}

const PRIME = 0x01000193;
const double = new Float64Array(1);
const halves = new Int32Array(double.buffer);
/** The sum so far. Numbers of 32 bits that functions hand to each other are objects each: of a catalogue, 100 MB. */
const state = new Int32Array(1);

/** Goes on as `mix` does. */
function add(text: string): void {
  let h = state[0]!;
  for (let i = 0; i < text.length; i++) h = Math.imul(h ^ text.charCodeAt(i), PRIME);
  state[0] = h;
}

/** A number that changes with anything these items say: many parts of the program change them in place. */
function sum(items: readonly CatalogItem[], so = 0): number {
  state[0] = so;
  for (const c of items) {
    const fields = c as unknown as Record<string, unknown>;
    for (const k in fields) {
      const v = fields[k];
      if (v === undefined || PASSING.has(k)) continue;
      add(k);
      if (typeof v === "number") {
        double[0] = v;
        state[0] = Math.imul(Math.imul(state[0]! ^ halves[0]!, PRIME) ^ halves[1]!, PRIME);
      } else add(typeof v === "string" ? v : JSON.stringify(v));
    }
  }
  return state[0]!;
}

interface Cut {
  parts: [source: string, items: CatalogItem[]][];
  runs: Run[];
  /** Sources that have stand-ins here. */
  stoodFor: Set<string>;
}

function* cut(items: readonly CatalogItem[]): Generator<void, Cut> {
  const parts: Cut["parts"] = [];
  const runs: Run[] = [];
  const stoodFor = new Set<string>();
  const open = new Map<string, CatalogItem[]>();
  let run: Run | undefined;
  let n = 0;
  for (const c of items) {
    if (++n % 1000 === 0) yield;
    const s = sourceId(c);
    if (run?.[0] !== s) runs.push((run = [s, 0]));
    run[1]++;
    let part = open.get(s);
    if (!part) {
      open.set(s, (part = []));
      parts.push([s, part]);
    }
    part.push(c);
    // The items themselves say where a block ends: one that comes or goes doesn't move the others.
    if (part.length === MOST || (part.length >= LEAST && mix(c.id) % 500 === 0)) open.delete(s);
    if (standIns.has(c)) stoodFor.add(s);
  }
  return { parts, runs, stoodFor };
}

/** What comes with a catalogue. The page may hold only a part of it. */
export interface Own {
  /** Ids of the sources that there are now. */
  sources: ReadonlySet<string>;
  /** Makes the quick list. Without it, nothing is written along with a catalogue that must wait. */
  quick?: Generator<void, CatalogItem[]>;
}

interface Change {
  next: Shelf;
  fresh: readonly [Block, readonly CatalogItem[]][];
  gone: ReadonlySet<number>;
  /** Sources that will rest as they are in memory. */
  whole: Set<string>;
  quick?: CatalogItem[];
}

/**
 * Works out what to write for a catalogue, stopping now and then. A source that it holds only in part stays as it
 * rests; nothing comes back when it holds no other.
 */
function* changeFor(items: readonly CatalogItem[], own: Own): Generator<void, Change | undefined> {
  const { blocks: before, runs: order } = shelf ?? NONE;
  const { parts, runs, stoodFor } = yield* cut(items);
  const here = new Set(parts.map(([s]) => s));
  const resting = [...new Set(before.map((b) => b.s))];
  const inPart = (s: string) => (here.has(s) ? stoodFor.has(s) : stoodFor.size > 0 || !whole.has(s));
  const kept = new Set(resting.filter((s) => own.sources.has(s) && inPart(s)));
  if (offered && items.some((c) => offered!.some.has(c))) offered = undefined;
  if (offered || !isKnown()) {
    // What rests isn't in memory: it goes when its sources have all been loaded anew, and sooner when no start can read it.
    const anew = (s: string) => here.has(s) && !stoodFor.has(s);
    const theirs = [...own.sources].filter((s) => !offered || offered.sources.has(s));
    if (!(shelf === SEALED && failedBefore("ch") ? theirs.some(anew) : theirs.every(anew))) return undefined;
  }
  if (stoodFor.size === here.size && (here.size || kept.size)) return undefined;

  const blocks = before.filter((b) => kept.has(b.s));
  const old = before.filter((b) => !kept.has(b.s));
  const gone = new Set(old.map((b) => b.id));
  const fresh: [Block, CatalogItem[]][] = [];
  let id = lastId();
  for (const [s, part] of parts) {
    if (kept.has(s)) continue;
    const like = old.filter((b) => b.s === s && b.n === part.length && gone.has(b.id));
    let now = 0;
    for (let i = 0; like.length && i < part.length; i += STEP) {
      now = sum(part.slice(i, i + STEP), now);
      yield;
    }
    const same = like.find((b) => b.sum === now);
    const block = same ?? { id: ++id, s, n: part.length, sum: 0 };
    if (same) gone.delete(same.id);
    else fresh.push([block, part]);
    blocks.push(block);
    yield;
  }
  const stays = ([s]: Run) => kept.has(s);
  return {
    next: { blocks, runs: [...order.filter(stays), ...runs.filter((run) => !stays(run))] },
    fresh,
    gone,
    whole: new Set([...here].filter((s) => !kept.has(s))),
    quick: own.quick && (yield* own.quick),
  };
}

const lastId = (): number => (shelf ?? NONE).blocks.reduce((last, b) => Math.max(last, b.id), 0);

// Writing

/** Writes a change, with pauses for the user unless the page is closing. */
async function put(store: IDBObjectStore, { next, fresh, gone, quick }: Change): Promise<void> {
  // Nothing names those behind the last one: they are left from before an older version was at work.
  store.delete(after(lastId()));
  for (const id of gone) store.delete(keyOf(id));
  let end = performance.now() + SLICE;
  for (const [block, items] of fresh) {
    const kept = items.map(bare);
    block.sum = 0;
    for (let i = 0; i < kept.length; i += STEP) {
      block.sum = sum(kept.slice(i, i + STEP), block.sum);
      if (isLeaving() || performance.now() < end) continue;
      // Only what it is asked keeps the transaction open.
      await answer(store.getKey("ch"));
      end = performance.now() + SLICE;
    }
    store.put(kept, keyOf(block.id));
  }
  store.put(next, "ch");
  if (quick) store.put(quick, "chq");
}

/** Raised by every write: one that finds another number was overtaken. */
let turn = 0;
let writing: IDBTransaction | undefined;

export const writes = (): number => turn;

function overtake(): number {
  if (writing) stop(writing);
  return ++turn;
}

/**
 * Writes a catalogue and what must agree with it, all or nothing. It takes the place of a write that is on its way.
 */
export async function writeCatalogue(
  items: readonly CatalogItem[],
  along: Record<string, unknown>,
  own: Own,
): Promise<boolean> {
  if (!isOwner()) return false;
  const mine = overtake();
  if (!isKnown() && !isLeaving()) await find(() => {}).catch(() => {});
  const task = changeFor(items, own);
  const change = isLeaving() ? finish(task) : await inTurns(task);
  if (mine !== turn || !isOwner() || !(change || own.quick)) return false;

  const before = shelf;
  const done = await lists.write(async (store) => {
    writing = store.transaction;
    for (const [key, value] of Object.entries(along)) store.put(value, key);
    if (!change) return;
    await put(store, change);
    // Not once the database has answered: the page may write again before that.
    shelf = change.next;
    whole = change.whole;
  }, "strict");
  if (!done && shelf === change?.next) shelf = before;
  return done;
}

export async function deleteCatalogue(): Promise<void> {
  overtake();
  const gone = await lists.write((store) => {
    store.delete("ch");
    store.delete(after(0));
  });
  if (gone) shelf = NONE;
}
