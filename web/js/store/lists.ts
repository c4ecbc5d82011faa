import { finish } from "../lib/steps";
import { TextMap } from "../lib/textmap";
import type { CatalogItem } from "../types/catalog";
import { writeCatalogue } from "./blocks";
import { isLeaving, onLeave } from "./page";
import { isSealed } from "./sealed";
import { S } from "./state";

let partial = false;
let full = Promise.resolve();
let settle = () => {};

/**
 * `partial` is true while `S.ch` holds only the quick list. The start-up sets it, and clears it once the full list
 * is in place or couldn't be read.
 */
export const boot = {
  get partial(): boolean {
    return partial;
  },
  set partial(v: boolean) {
    if (v === partial) return;
    partial = v;
    if (v) {
      full = new Promise((done) => (settle = done));
    } else {
      settle();
      if (Object.keys(more).length) saveCh();
    }
  },
};

/**
 * Settles when the full list is in place. Whoever replaces items or the trash waits for it first, or the list read
 * meanwhile undoes the work: `if (boot.partial) await whenFull()`.
 */
export const whenFull = (): Promise<void> => full;

const NEW = /nouveaut|new|latest|récent|recent/i;
const NEW_MAX = 80;
const RECENT_MAX = 60;
/** Channels at the top of the list: more than a screen shows. */
const FIRST_MAX = 60;

/**
 * A few hundred light copies of the catalogue's items: enough to draw a home screen, or the beginning of the
 * channels, before the rest is read.
 */
export const quickList = (list: readonly CatalogItem[] = S.ch): CatalogItem[] => finish(quickSteps(list));

function* quickSteps(list: readonly CatalogItem[]): Generator<void, CatalogItem[]> {
  const ids = [
    ...S.fav,
    ...S.lists.flatMap((l) => l.ids),
    ...S.hist.map((h) => h.id),
    S.o.lastId,
    // What the television's home begins with.
    ...(S.tvh ?? []),
    ...Object.keys(S.sp ?? {}),
    ...(S.o.queue ?? S.queue ?? []),
    ...Object.values(S.pos).map((p) => (typeof p === "object" ? p?.m?.id : null)),
  ];
  const wanted = new TextMap(ids.map((id) => [id ?? "", true]));
  const taken: CatalogItem[] = [];
  const types = {
    film: { group: null as string | null, seen: "", n: 0, recent: [] as CatalogItem[] },
    serie: { group: null as string | null, seen: "", n: 0, recent: [] as CatalogItem[] },
  };
  let channels = 0;
  let n = 0;
  for (const c of list) {
    if (++n % 1000 === 0) yield;
    const t = c.type === "film" || c.type === "serie" ? types[c.type] : null;
    if (t && t.group === null && c.group !== t.seen) {
      t.seen = c.group;
      if (NEW.test(c.group)) t.group = c.group;
    }
    const begun = t && c.url && Object.hasOwn(S.pos, c.url);
    if (wanted.has(c.id) || begun || (!t && channels++ < FIRST_MAX)) taken.push(c);
    else if (!t) continue;
    else if (c.group === t.group && t.n < NEW_MAX) {
      t.n++;
      taken.push(c);
    } else if (c.added) keepNewest(t.recent, c);
  }
  return [...taken, ...types.film.recent, ...types.serie.recent].map(({ _dups, _alts, ...c }) => c);
}

/** Puts `c` at its place in a short list, newest first; equal dates keep their order. */
function keepNewest(list: CatalogItem[], c: CatalogItem): void {
  const added = c.added!;
  if (list.length === RECENT_MAX && list[RECENT_MAX - 1]!.added! >= added) return;
  let i = list.length;
  while (i && list[i - 1]!.added! < added) i--;
  list.splice(i, 0, c);
  if (list.length > RECENT_MAX) list.pop();
}

const SOON = 400;
let timer: ReturnType<typeof setTimeout> | undefined;
const more: Record<string, unknown> = {};
/** Writes that were asked for, and how many of them are done. */
let asked = 0;
let done = 0;

/**
 * Writes the catalogue soon, with its quick list. Whatever must agree with it, such as the trash, goes along in
 * `extra`: all of it is written, or nothing. Nothing is written while only the quick list is loaded. What has time,
 * and so more `ms`, goes with a write that is on its way.
 */
export function saveCh(extra: Record<string, unknown> = {}, ms = SOON): void {
  if (!Object.keys(extra).some(isSealed)) Object.assign(more, extra);
  asked++;
  if (timer && ms > SOON) return;
  clearTimeout(timer);
  if (isLeaving()) void write();
  else timer = setTimeout(write, ms);
}

async function write(): Promise<void> {
  clearTimeout(timer);
  timer = undefined;
  const now = asked;
  if (partial) {
    done = now;
    return;
  }
  const extra = { ...more };
  const sources = new Set(S.srcs.map((s) => s.id));
  if (!(await writeCatalogue(S.ch, extra, { sources, quick: quickSteps(S.ch) }))) return;
  done = Math.max(done, now);
  for (const k of Object.keys(extra)) if (more[k] === extra[k]) delete more[k];
}

onLeave(() => {
  if (done < asked) void write();
});
