import type { AlphabetMessage } from "../alpha.worker";
import { cleanOnce } from "../lib/names";
import { traceOf } from "../lib/trace";
import { inSlices } from "../pacing";
import { opt, S } from "../store";
import type { CatalogItem } from "../types/catalog";
import { col, name } from "./state";

/*
 * Sorting a hundred thousand names takes the collator a third of a second. So a worker learns the alphabet of the
 * catalogue whenever it has changed, each item keeps its place in it, and lists are put in order by numbers. Items
 * without a place yet, and those that the user named, are fitted in.
 */

/** Below this the collator is fast enough. */
const FEW = 1000;
/** Names that go to the worker together. */
const BLOCK = 4000;
/** On an item: its place. Neither copied nor stored with it. */
const PLACE = Symbol("place");
type Placed = CatalogItem & { [PLACE]?: number };

/** How many items have a place, and whether that goes by their clean names. */
let learnt = { places: 0, clean: false };

/** A list in alphabetical order, or from the end; equal names keep theirs. */
export function byName(items: readonly CatalogItem[], backwards = false): CatalogItem[] {
  if (items.length < FEW) return fitIn([], [...items], backwards);
  const { places } = learnt;
  const known = places > 0 && learnt.clean === opt("cleanNames");
  const hasOwnNames = Object.keys(S.ren).length > 0;
  // Items by place, each with the next one of the same place.
  const first = new Int32Array(places).fill(-1);
  const next = new Int32Array(items.length);
  const fresh: CatalogItem[] = [];
  for (let i = items.length - 1; i >= 0; i--) {
    const c = items[i] as Placed;
    const place = known ? c[PLACE] : undefined;
    // Not `c.id in S.ren`: that leaves every id in a table that the browser goes through when it tidies its memory.
    if (place === undefined || place >= places || (hasOwnNames && Object.hasOwn(S.ren, c.id))) fresh.push(c);
    else {
      next[i] = first[place]!;
      first[place] = i;
    }
  }
  const sorted: CatalogItem[] = [];
  for (let p = 0; p < places; p++)
    for (let i = first[backwards ? places - 1 - p : p]!; i >= 0; i = next[i]!) sorted.push(items[i]!);
  return fresh.length ? fitIn(sorted, fresh.reverse(), backwards) : sorted;
}

function fitIn(sorted: CatalogItem[], fresh: CatalogItem[], backwards: boolean): CatalogItem[] {
  const names = new Map(fresh.map((c) => [c, name(c)]));
  const sign = backwards ? -1 : 1;
  const { compare } = col();
  const order = (a: string, b: string) => sign * compare(a, b);
  fresh.sort((a, b) => order(names.get(a)!, names.get(b)!));
  if (!sorted.length) return fresh;
  const out: CatalogItem[] = [];
  let done = 0;
  for (const c of fresh) {
    let to = sorted.length;
    for (let from = done; from < to; ) {
      const mid = (from + to) >> 1;
      if (order(name(sorted[mid]!), names.get(c)!) <= 0) from = mid + 1;
      else to = mid;
    }
    while (done < to) out.push(sorted[done++]!);
    out.push(c);
  }
  while (done < sorted.length) out.push(sorted[done++]!);
  return out;
}

let run = 0;
let worker: Worker | undefined;

/** The places of the items in the alphabet. Their names leave in blocks: all at once would stop the page. */
async function askWorker(items: readonly CatalogItem[]): Promise<Uint32Array> {
  const mine = new Worker(new URL("../alpha.worker.ts", import.meta.url), { type: "module" });
  worker = mine;
  const post = (message: AlphabetMessage) => mine.postMessage(message);
  const answer = new Promise<Uint32Array>((done, failed) => {
    mine.onmessage = ({ data }: MessageEvent<Uint32Array>) => done(data);
    mine.onerror = failed;
  });
  let names: string[] = [];
  let left = items.length;
  const clean = opt("cleanNames");
  const sent = inSlices(items, ({ name }) => {
    names.push((clean ? cleanOnce(name) : name).replaceAll("\n", " "));
    if (--left && names.length < BLOCK) return;
    post(names.join("\n"));
    names = [];
  });
  const [places] = await Promise.all([answer, sent.then(() => post(null))]);
  mine.terminate();
  return places;
}

/** The catalogue that was learnt last, and whether under clean names. */
let isLearnt = traceOf(null);

/** Learns the catalogue when it is another one than the last time, or shown under other names. */
export function followNames(): void {
  if (!isLearnt(S.ch, opt("cleanNames"))) void learnNames();
}

/** Learns the catalogue as it is now. A newer call takes the place of one under way. */
export async function learnNames(): Promise<void> {
  const mine = ++run;
  worker?.terminate();
  const items = S.ch;
  const clean = opt("cleanNames");
  isLearnt = traceOf(items, clean);
  if (items.length < FEW) return;
  const found = await askWorker(items).catch(() => null);
  if (!found) return;
  // Until all have their new places, the old ones are of no use.
  learnt = { places: 0, clean };
  let i = 0;
  await inSlices(items, (c: Placed) => {
    c[PLACE] = found[i++]!;
  });
  if (mine === run) learnt = { places: items.length, clean };
}
