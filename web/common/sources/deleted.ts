import {
  accountOf,
  added,
  type Deleted,
  entryOf,
  goesOn,
  isList,
  markOf,
  nothingDeleted,
  olderMarks,
} from "../../js/lib/deleted";
import { UNSORTED } from "../../js/lib/m3u";
import { isBag } from "../../js/lib/objects";
import { mergeSteps, sourceId } from "../../js/lib/sources";
import { inSlices, inTurns } from "../../js/pacing";
import {
  boot,
  exportData,
  idbGet,
  idbSetMany,
  rememberGone,
  S,
  save,
  saveCh,
  whenFull,
} from "../../js/store";
import type { CatalogItem, ItemId, Source } from "../../js/types/catalog";
import { sleep } from "../../js/util";
import { addressChanges } from "./begun";
import { keyedAsIn } from "./byname";
import { type Cited, citedText, formerOf, joined, namesIn, readCited, streamAt, withCited } from "./cited";
import { hiddenChanges } from "./hidden";

/** Key of the record in the list database. */
export const KEY = "deleted";

let held: Promise<Deleted> | undefined;
/** Stands for what can't be read. Always the same: a change of the memory is told by its identity. */
const UNKNOWN = nothingDeleted();

/** What the device remembers of deletions. */
export async function memory(): Promise<Deleted> {
  held ??= idbGet<Deleted>(KEY).then((known) =>
    known === null ? UNKNOWN : { ...nothingDeleted(), ...known },
  );
  const asked = held;
  const deleted = await asked;
  // The next one asks again.
  if (deleted === UNKNOWN && held === asked) held = undefined;
  return deleted;
}

/** Holds what is about to be written under `KEY`. */
export function hold(deleted: Deleted): Deleted {
  held = Promise.resolve(deleted);
  return deleted;
}

/** Marks of items, by the account that their source is of. */
async function marksOf(
  items: readonly CatalogItem[],
  sources: readonly Source[],
): Promise<Map<string, number[]>> {
  const accounts = new Map((await memory()).owners);
  for (const source of sources) accounts.set(source.id, accountOf(source));
  const found = new Map<string, number[]>();
  await inSlices(items, (c) => {
    const account = accounts.get(sourceId(c));
    if (!account) return;
    const marks = found.get(account);
    if (marks) marks.push(markOf(c, account));
    else found.set(account, [markOf(c, account)]);
  });
  return found;
}

/**
 * Remembers for good what is in the trash, and gives the record to be written together with the emptied one. `trash`
 * is asked again when that takes a while, for items may go back meanwhile.
 */
export async function deleteForGood(trash: () => readonly CatalogItem[]): Promise<Deleted> {
  for (;;) {
    const items = trash();
    const found = await marksOf(items, S.srcs);
    const now = await memory();
    if (trash() !== items) continue;
    const marks = new Map(now.marks);
    for (const [account, more] of found) marks.set(account, added(marks.get(account), more));
    return hold({ ...now, marks });
  }
}

/**
 * Remembers what the records cite of the entries of a playlist that leaves. Added again, it may have other names and
 * addresses. `items` are those of the catalogue as it was.
 */
export async function keepCited(items: readonly CatalogItem[], source: Source): Promise<void> {
  if (!isList(accountOf(source))) return;
  for (;;) {
    const known = await memory();
    const cited = await withCited(known.cited, items, [source]);
    if ((await memory()) === known) return saveCh({ [KEY]: hold({ ...known, cited }) });
  }
}

const trashed = async (): Promise<CatalogItem[]> => (await idbGet<CatalogItem[]>("trash")) ?? [];

/** A start that stands on a part of the catalogue soon has the whole, ms. */
const PATIENCE = 5000;

/**
 * The backup of this device, with what was deleted here: a new one would show all of it again. So that it finds the
 * playlists' entries that the records cite, their last form comes along. `clear` as for `exportData`.
 */
export async function backupText(clear?: boolean): Promise<string> {
  const all = await marksOf(await trashed(), S.srcs);
  for (const [account, marks] of (await memory()).marks)
    all.set(account, [...(all.get(account) ?? []), ...marks]);
  // There may be hundreds of thousands.
  const text = (marks: number[]) => Array.from(new Set(marks), (m) => m.toString(36)).join(" ");
  const deleted = Array.from(all, ([account, marks]) => [account, text(marks)]);
  if (boot.partial) await Promise.race([whenFull(), sleep(PATIENCE)]);
  const cited = await citedText(await withCited((await memory()).cited, S.ch, S.srcs));
  return exportData(clear, { deleted: Object.fromEntries(deleted), cited });
}

/** The marks that a backup brings, but for those of what can still be taken out of the trash here. */
async function broughtBy(deleted: unknown, before: readonly Source[]): Promise<Map<string, number[]>> {
  const here = await marksOf(await trashed(), before);
  return new Map(
    Object.entries(isBag(deleted) ? deleted : {}).map(([account, text]) => {
      const trash = new Set(here.get(account));
      const marks = String(text)
        .split(" ")
        .map((m) => Number.parseInt(m, 36));
      return [account, marks.filter((m) => Number.isSafeInteger(m) && !trash.has(m))];
    }),
  );
}

/** True when something was deleted for good. */
export const anyDeleted = async (): Promise<boolean> => (await memory()).marks.size > 0;

/** Forgets all of it: the next load of each source brings its items back. Gives the record to be written. */
export async function forgetDeleted(): Promise<Deleted> {
  return hold({ ...(await memory()), marks: new Map() });
}

/**
 * Gives playlists' entries, in place, the ids by which a backup's records cite them: this device may have met them under
 * other names and addresses.
 */
async function reunite(all: readonly CatalogItem[], cited: Cited): Promise<void> {
  for (const source of S.srcs) {
    const former = formerOf(cited, source);
    const items = all.filter((c) => sourceId(c) === source.id);
    await inTurns(keyedAsIn(source, items));
    if (!former.length || !items.length) continue;
    const [hidden, begun] = [hiddenChanges(source), addressChanges()];
    const again = (c: CatalogItem, old: CatalogItem) => {
      hidden.see(c, old);
      begun.see(c, old);
    };
    const mark = (c: CatalogItem) => entryOf(c);
    const how = { former, again, anew: hidden.meet, mark, names: namesIn(source), stream: streamAt(source) };
    await inTurns(mergeSteps([], items, source.id, Date.now(), how));
    await inTurns(hidden.part());
    hidden.apply();
    begun.apply();
  }
}

/** The sources that a backup lacks leave as if removed by hand: no other one may get their ids. */
function letGo(before: readonly Source[]): void {
  for (const source of before) {
    if (S.srcs.some((s) => s.id === source.id)) continue;
    rememberGone(source);
    // Added again, an account that is there under another id has that one.
    if (S.srcs.some((s) => accountOf(s) === accountOf(source)))
      S.srcGone = S.srcGone?.filter((gone) => gone.id !== source.id);
  }
}

/**
 * A backup has replaced the sources `before`, and the names of their items: what has their ids is theirs now. Their
 * lists aren't in a backup: what this device has of them is as old as it was, and what it has of others goes. `deleted`
 * and `cited` came along.
 */
export async function claimIds(before: readonly Source[], deleted?: unknown, cited?: unknown): Promise<void> {
  const known = await memory();
  const ownersOf = (sources: readonly Source[]) => sources.map((s) => [s.id, accountOf(s)] as const);
  const owners = new Map([...ownersOf(before), ...known.owners, ...ownersOf(S.srcs)]);
  const strays = new Map<string, string>();
  const stay = new Set<string>();
  for (const source of S.srcs) {
    const same = before.find((s) => s.id === source.id && accountOf(s) === owners.get(s.id));
    if (same) stay.add(source.id);
    Object.assign(source, { at: same?.at ?? 0, err: null, warn: null });
    const last = known.strays.get(source.id) ?? known.owners.get(source.id);
    if (last && last !== accountOf(source) && !goesOn(last, source, S.srcs)) strays.set(source.id, last);
  }
  letGo(before);
  const entries = readCited(cited);
  // A part of the catalogue isn't written: the next start leaves out what has no source.
  if (!boot.partial) {
    const items = S.ch.filter((c) => stay.has(sourceId(c)));
    await reunite(items, entries);
    // Another list: who mapped the old one by its ids makes a new map.
    S.ch = items;
    saveCh();
  }
  save();
  const brought = await broughtBy(deleted, before);
  const now = await memory();
  const marks = new Map(now.marks);
  for (const [account, more] of brought)
    if (more.length) marks.set(account, Float64Array.from(new Set([...(marks.get(account) ?? []), ...more])));
  const all = new Map(now.cited);
  for (const [account, forms] of entries) all.set(account, joined(forms, all.get(account)));
  const next = hold({ ...now, owners, strays, marks, cited: all });
  // A load that has just ended may have an older one waiting, which would be written after this one.
  saveCh({ [KEY]: next });
  await idbSetMany({ [KEY]: next });
}

/** Whether the source has the provider that its items came from, as far as its account tells. */
export function isSame(source: Source, { owners }: Deleted): boolean {
  const last = owners.get(source.id);
  return !last || last === accountOf(source) || goesOn(last, source, [...S.srcs, ...(S.srcGone ?? [])]);
}

type Test = (c: CatalogItem) => boolean;

/** Knows the items of a source that the user has deleted: those in the trash, and those that have left it. */
export async function deletedOf(
  source: Source,
  trash: readonly CatalogItem[],
  deleted: Deleted,
): Promise<Test | undefined> {
  const account = accountOf(source);
  const marks = new Set<number>();
  const ids = new Set<ItemId>();
  await inSlices(deleted.marks.get(account) ?? [], (mark) => marks.add(mark));
  await inSlices(trash, (c) => {
    if (sourceId(c) !== source.id) return;
    ids.add(c.id);
    // An id made of an address ends with it.
    if (isList(account)) marks.add(markOf(c, account));
  });
  if (!marks.size) return ids.size ? (c) => ids.has(c.id) : undefined;
  // An entry may have been deleted before its list had categories.
  const groups = isList(account) ? [undefined, UNSORTED] : [undefined];
  const older = isList(account) && deleted.marks.get(account)?.some((mark) => mark > 0);
  const isMarked = (c: CatalogItem, group?: string) =>
    marks.has(markOf(c, account, group)) || (older && olderMarks(c, group).some((mark) => marks.has(mark)));
  return (c) =>
    ids.has(c.id) || !!c._was?.some((mark) => marks.has(mark)) || groups.some((group) => isMarked(c, group));
}
