import {
  accountOf,
  type Deleted,
  entryOf,
  goesOn,
  isList,
  renumber,
  settle,
  shareNames,
  whereOf,
} from "../../js/lib/deleted";
import { sameSet } from "../../js/lib/objects";
import { Refusal } from "../../js/lib/refusals";
import { canReload, mergeSteps, removedTwin, sourceId } from "../../js/lib/sources";
import { ofNow } from "../../js/lib/xtream";
import { inTurns } from "../../js/pacing";
import {
  idbSetMany,
  isSealed,
  provenSource,
  quickList,
  rememberGone,
  S,
  saveCh,
  writes,
} from "../../js/store";
import type { CatalogItem, Source, SourceKind } from "../../js/types/catalog";
import { addressChanges } from "./begun";
import { hadOtherLink, isKnownByNames, isMoved, nameEntries, toNames } from "./byname";
import { categoryChanges } from "./categories";
import { type Cited, formerOf, namesIn, streamAt, withCited } from "./cited";
import { deletedOf, hold, isSame, KEY, memory } from "./deleted";
import { hiddenChanges } from "./hidden";

/** The catalogue as a face of the program keeps it. */
export interface Shelf {
  /** Settles when the whole catalogue is in place: a start may stand on a part of it. */
  whole(): Promise<unknown>;
  trash: CatalogItem[];
  /** An id that no source has or had. */
  newId(): string;
  /**
   * Works out what the face will want to know of a catalogue, and of the `sources` that there will be with it. False
   * when it is not worth putting in place.
   */
  ready(items: CatalogItem[], sources: () => Source[]): Promise<boolean>;
  /** Asked right before the items are put in place. With false everything stays as it is. */
  accept(): boolean;
  put(items: CatalogItem[]): void;
}

const itemsOf = ({ id }: Source): CatalogItem[] => S.ch.filter((c) => sourceId(c) === id);

/**
 * The accounts that have the titles of a new one, under the same numbers. A provider who gives a new server and a new
 * login leaves the old one beside it for a while: what was begun there goes on here once that is gone.
 */
async function twinsOf(source: Source, list: readonly CatalogItem[]): Promise<string[]> {
  const found: string[] = [];
  for (const other of S.srcs)
    if (other.id !== source.id && other.kind === "xt" && source.kind === "xt")
      if (await inTurns(shareNames(itemsOf(other), list, source))) found.push(accountOf(other));
  return found;
}

/**
 * Whether what hangs on a source's id is still its own. Else `left` is the source as it was with its last account. `twins`
 * are those of a source that never had one.
 */
async function whose(
  source: Source,
  list: readonly CatalogItem[],
  { owners, cited }: Deleted,
): Promise<{ stays: boolean; left?: Source; twins?: string[] }> {
  const account = owners.get(source.id);
  if (!account) return { stays: true, twins: await twinsOf(source, list) };
  if (account === accountOf(source)) return { stays: true };
  const { host, user } = whereOf(account);
  const known = [provenSource(source), ...S.srcs].find(
    (s) => s?.id === source.id && accountOf(s) === account,
  );
  const items = itemsOf(source);
  // A new source with the id of a removed one. Providers move.
  if (!known && !source.at && !items.length)
    return { stays: !!user && user === whereOf(accountOf(source)).user };
  if (goesOn(account, source, [...S.srcs, ...(S.srcGone ?? [])])) return { stays: true };
  // After a backup was restored, a playlist has no items but those that the records cite.
  const old = items.length ? items : formerOf(cited, source, account);
  if (await inTurns(shareNames(old, list, source))) return { stays: true };
  if (known) return { stays: false, left: { ...known } };
  // Another device has changed it.
  const kind = account.replace(/\|.*/s, "") as SourceKind;
  return { stays: false, left: { ...source, kind, h: `http://${host}`, u: user, url: `http://${host}` } };
}

/** The accounts that a source had, with the last one when that was another. */
const earlier = (source: Source, account = accountOf(source)): Source["was"] =>
  account === accountOf(source) ? source.was : [account, ...(source.was ?? [])].slice(0, 5);

/** What is remembered once these entries of the source are `lost`, and all of it as it was with the account that `left`. */
async function missed(
  cited: Cited,
  source: Source,
  lost: readonly CatalogItem[],
  left?: Source,
): Promise<Cited> {
  const others = new Map(cited);
  others.delete(accountOf(source));
  const now = await withCited(others, lost, [source]);
  return left ? withCited(now, S.ch, [left]) : now;
}

/**
 * Puts a source's new items in the place of the old ones, without those that the user deleted. False when they were
 * no longer wanted by then. With another provider's account it becomes another source, as if the old one were removed:
 * what the user said of its items isn't meant for those that have their numbers now.
 */
export async function place(source: Source, list: CatalogItem[], shelf: Shelf): Promise<boolean> {
  await shelf.whole();
  const was = source.id;
  /** The id that is in those of the new items. */
  let named = was;
  for (;;) {
    const { ch } = S;
    const { trash } = shelf;
    const before = await memory();
    const { stays, left, twins } = await whose(source, list, before);
    const id = left ? (removedTwin(S.srcGone, S.srcs, source)?.id ?? shelf.newId()) : was;
    const next = (): Source => (left ? { ...source, id } : source);
    if (id !== named) {
      // Old items were kept where a list didn't come.
      const old = new Set(ch);
      list = list.filter((c) => !old.has(c));
      await inTurns(renumber(list, named, next()));
      named = id;
    }
    // They stand at the end, and are to be had where the account is now.
    const kept = source.kind === "xt" && ch.includes(list.at(-1)!) ? new Set(ch) : undefined;
    const news = kept ? list.map((c) => (kept.has(c) ? ofNow(c, source) : c)) : list;
    const taken = new Set(S.srcs.map((s) => s.id));
    const have = () => ({ trash, names: S.ren });
    // What is put aside must be on the disk: while that can't be, all stays where it is.
    const sealed = [KEY, "trash"].some(isSealed);
    const settled = sealed ? undefined : settle(before, next(), taken, have(), stays || !!left);
    const deleted = await deletedOf(next(), settled?.have.trash ?? trash, settled?.deleted ?? before);
    const isFirst = stays && !ch.some((c) => sourceId(c) === was);
    const { host } = whereOf((isFirst && before.owners.get(was)) || "");
    const [hidden, begun] = [hiddenChanges(source, host), addressChanges()];
    // Old items that bear the numbers of other titles.
    const strange = !!left || before.strays.has(was);
    const others = strange ? ch.filter((c) => sourceId(c) !== was) : ch;
    const categories = categoryChanges(source);
    const account = accountOf(source);
    const { cited } = settled?.deleted ?? before;
    const former = formerOf(cited, next());
    const isFormer = new Set(former);
    const lost: CatalogItem[] = [];
    const { byName } = source;
    const isNamed = isList(account) && stays && (byName || (isFirst && isKnownByNames(source, list)));
    const mine = isList(account) && stays ? [...others, ...trash].filter((c) => sourceId(c) === was) : [];
    const isMoving = await inTurns(isMoved(news, mine));
    const isRenaming = isNamed ? hadOtherLink(source, mine) : isMoving;
    const olds: CatalogItem[] = [];
    const found: CatalogItem[] = [];
    // By a clock that lost its date, all items would be dated in the future.
    const steps = mergeSteps(others, news, id, Math.max(Date.now(), source.at), {
      order: S.srcs.map((s) => (s.id === was ? id : s.id)),
      deleted,
      again(c, old) {
        hidden.see(c, old);
        begun.see(c, old);
        if (isRenaming) found[olds.push(old) - 1] = c;
        // A few entries don't tell what became of a category.
        if (!isFormer.has(old)) categories.see(c, old);
      },
      anew: hidden.meet,
      // The ids of its entries are made of their addresses.
      mark: isList(account) ? (c) => entryOf(c) : undefined,
      names: namesIn(source),
      stream: isSame(source, before) ? streamAt(source) : undefined,
      byName: isNamed,
      former,
      lost: (old) => lost.push(old),
    });
    const items = await inTurns(steps);
    const missing = await missed(cited, next(), lost, left);
    const idsOf = (them: Cited) => them.get(accountOf(next()))?.map((c) => c.id);
    const isNew = !sealed && (!!left || !sameSet(idsOf(missing), idsOf(cited)));
    // Nothing can bring a list from a file back: it must be on the disk before it counts as loaded.
    if (!canReload(source) && !(await fits(items))) throw new Refusal("room");
    // What is worked out of a catalogue leaves out what is hidden.
    await inTurns(hidden.part());
    hidden.apply();
    const rename =
      isRenaming && (await inTurns(toNames(source, items, [...shelf.trash, ...lost], { olds, news: found })));
    if (isNamed && !rename) await inTurns(nameEntries(source, items));
    await inTurns(categories.apply(ch, items));
    const ready = await shelf.ready(items, () => [...S.srcs.filter((s) => s.id !== was), next()]);
    const same = (await memory()) === before;
    // Something was loaded, deleted or restored while this went on: it would be undone.
    if (!ready || !same || S.ch !== ch || shelf.trash !== trash || source.byName !== byName) continue;
    // Names may have been given meanwhile. Once accepted, the source counts as loaded.
    const last = settled && settle(before, next(), taken, have(), stays || !!left);
    const { was: accounts } = source;
    source.id = id;
    if (byName || isNamed) source.byName = isNamed;
    source.was = !stays ? undefined : twins?.length ? twins : earlier(source, before.owners.get(id));
    if (!shelf.accept()) {
      source.id = was;
      source.was = accounts;
      if (byName || isNamed) source.byName = byName;
      return false;
    }

    if (left) {
      rememberGone(left);
      S.srcGone = S.srcGone?.filter((gone) => gone.id !== id);
    }
    begun.apply();
    if (last) {
      S.ren = last.have.names;
      shelf.trash = last.have.trash;
    }
    if (last || isNew) {
      const deleted = { ...(last?.deleted ?? before), cited: missing };
      saveCh({ ...(last && { trash: shelf.trash }), [KEY]: hold(deleted) });
    }
    shelf.put(items);
    if (rename) {
      rename();
      // What is hidden has other keys now.
      await shelf.ready(items, () => S.srcs);
    }
    return true;
  }
}

/** Writes the catalogue. False when there is no room for it. */
async function fits(items: CatalogItem[]): Promise<boolean> {
  for (;;) {
    const before = writes();
    if (await idbSetMany({ ch: items, chq: quickList(items) })) return true;
    // Another write took the place of this one: that says nothing of the room.
    if (writes() > before + 1) continue;
    // A page that another one has taken over from may write nothing at all.
    return !(await idbSetMany({}));
  }
}
