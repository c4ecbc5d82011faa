import type { ResumePoint } from "../types/playback";
import type { DatedMarks, ListItems, ListNames, RenameMarks } from "../types/state";
import type { DatedValue, ProfileData, SharedData, SyncDoc } from "../types/sync";
import { after, without } from "./gestures";
import { bare } from "./objects";
import { profilesBack } from "./profile";
import { hiddenKeys, listAlive } from "./synchide";
import { inTermsOf, keyStart } from "./synckeys";
import { mergeProfile, regained } from "./syncmerge";
import { alive, mergeShared, VALUES } from "./syncshared";

/*
 * An older version of the account's document would lose against the newer marks that every device still holds. So what
 * it says is said again, as gestures of now.
 */

type Marks<T> = Readonly<Record<string, T>> | undefined;

/** What was on in the copy is on since now; what is on only at present is off since now. */
function again<T>(
  copy: readonly string[],
  present: readonly string[],
  on: (key: string) => T,
  off: (key: string) => T,
) {
  const out = bare<T>();
  for (const key of copy) out[key] = on(key);
  for (const key of present) if (!(key in out)) out[key] = off(key);
  return out;
}

const keysWhere = <T>(marks: Marks<T>, test: (v: T) => unknown): string[] =>
  Object.keys(marks ?? {}).filter((key) => test(marks![key]!));

function renamed(copy: RenameMarks | undefined, present: RenameMarks | undefined, now: number): RenameMarks {
  const named = (marks?: RenameMarks) => keysWhere(marks, ([name]) => name);
  const at = (key: string) => after(now, copy?.[key]?.[1], present?.[key]?.[1]);
  return again(
    named(copy),
    named(present),
    (key): RenameMarks[string] => [copy![key]![0], at(key)],
    (key) => ["", at(key)],
  );
}

/** Lists and their items are ordered by date: each gets one a moment after that of the one before. */
function rising<T>(
  copy: Marks<T>,
  present: Marks<T>,
  at: (v: T) => number,
  now: number,
): (key: string) => number {
  const order = Object.keys(copy ?? {}).sort((a, b) => at(copy![a]!) - at(copy![b]!));
  const first = after(now, ...[copy, present].flatMap((marks) => Object.values(marks ?? {}).map(at)));
  return (key) => first + order.indexOf(key) + 1;
}

function relisted(copy: ProfileData, present: ProfileData, now: number): { lm: ListNames; li: ListItems } {
  const listAt = rising(copy.lm, present.lm, (l: ListNames[string]) => Math.max(l.at, l.del), now);
  const itemAt = rising(copy.li, present.li, (mark: ListItems[string]) => mark[1], now);
  return {
    lm: again(
      keysWhere(copy.lm, listAlive),
      keysWhere(present.lm, listAlive),
      (id) => ({ ...copy.lm![id]!, at: listAt(id) }),
      (id) => ({ ...present.lm![id]!, del: listAt(id) }),
    ),
    li: again(
      keysWhere(copy.li, ([on]) => on),
      keysWhere(present.li, ([on]) => on),
      (key): ListItems[string] => [1, itemAt(key)],
      (key) => [0, itemAt(key)],
    ),
  };
}

/**
 * Tells of a mark whether it goes by the name of a playlist's entry, and the copy knew the playlist by addresses that are
 * others by now. It can't say anything of that entry: what is said now stays.
 */
function isBeyond({ data }: SyncDoc): (mark: string) => boolean {
  const known = new Set(Object.values(data).flatMap(({ ks }) => Object.keys(ks ?? {})));
  return (mark) => {
    const start = /^W\|\w+\|/.exec(mark.slice(keyStart(mark)));
    return !!start && !known.has(`@${start[0]}`);
  };
}

type Test = ReturnType<typeof isBeyond>;

function redateProfile(
  copy: ProfileData,
  current: ProfileData | undefined,
  beyond: Test,
  now: number,
  age: number,
): ProfileData {
  const all = inTermsOf(current ?? {}, copy);
  const present: ProfileData = {
    ...all,
    ...(all.fav && { fav: all.fav.filter((id) => !beyond(all.ks?.[id] ?? id)) }),
    ...(all.hidAt && { hidAt: without(all.hidAt, beyond) }),
    ...(all.li && { li: without(all.li, beyond) }),
    ...(all.renK && { renK: without(all.renK, beyond) }),
  };
  const later =
    (...marks: (DatedMarks | undefined)[]) =>
    (key: string) =>
      after(now, ...marks.map((m) => m?.[key]));
  const date = <T>(to: DatedMarks | undefined, keys: readonly T[], at: (key: T) => number) =>
    Object.assign(bare(to), Object.fromEntries(keys.map((key) => [key, at(key)])));

  const fav = copy.fav ?? [];
  const hidden = hiddenKeys(copy.hidAt, copy.shwAt);
  const pos = bare<ResumePoint>();
  for (const [url, p] of Object.entries(copy.pos ?? {}))
    pos[url] = { ...p, at: after(p.at, present.posDel?.[url]) };
  const hist = copy.hist?.map((h) => regained(h, present.histDel));
  const again: ProfileData = {
    ...copy,
    favAt: date(copy.favAt, fav, later(copy.favDel, present.favAt, present.favDel)),
    favDel: date(
      copy.favDel,
      (present.fav ?? []).filter((id) => !fav.includes(id)),
      later(copy.favAt, present.favAt),
    ),
    hidAt: date(copy.hidAt, hidden, later(copy.shwAt, present.hidAt, present.shwAt)),
    shwAt: date(
      copy.shwAt,
      hiddenKeys(present.hidAt, present.shwAt).filter((key) => !hidden.includes(key)),
      later(copy.hidAt, present.hidAt),
    ),
    ...((copy.favOrd || present.favOrd) && { favOrd: after(now, copy.favOrd, present.favOrd) }),
    ...relisted(copy, present, now),
    renK: renamed(copy.renK, present.renK, now),
    grenK: renamed(copy.grenK, present.grenK, now),
    pos,
    ...(hist && { hist }),
  };
  return mergeProfile(again, all, age);
}

function redateShared(
  copy: SharedData,
  present: Partial<SharedData>,
  beyond: Test,
  now: number,
  age: number,
): SharedData {
  const marks = <M extends { at: number; del: number }>(a: Marks<M>, b: Marks<M>) =>
    again(
      keysWhere(a, alive),
      keysWhere(b, alive),
      (key) => ({ ...a![key]!, at: after(now, a![key]!.del, b?.[key]?.at, b?.[key]?.del) }),
      (key) => ({ ...b![key]!, del: after(now, b![key]!.at) }),
    );
  const value = (a?: DatedValue | null, b?: DatedValue | null): DatedValue | null =>
    a ? [a[0], after(now, a[1], b?.[1])] : null;
  const set = bare<DatedValue>();
  for (const key of Object.keys(copy.set ?? {})) {
    const held = present.set?.[key];
    // The family's list.
    const stays = Array.isArray(held?.[0]) && held[0].some((id) => beyond(String(id)));
    set[key] = stays ? held! : value(copy.set[key], held)!;
  }
  const values = Object.fromEntries(VALUES.map((k) => [k, value(copy[k], present[k])]));
  const out = { set, srcs: marks(copy.srcs, present.srcs), rem: marks(copy.rem, present.rem), ...values };
  return mergeShared(out, present, age);
}

/**
 * The document to write so that every device returns to `copy`. Resume points and recent channels that are newer
 * stay. Both documents are unpacked ones. What it says again is dated `now`, and `age` is the true time.
 */
export function redate(
  copy: SyncDoc,
  present: SyncDoc | null | undefined,
  now = Date.now(),
  age = now,
): SyncDoc {
  const known = new Set([...copy.profiles.map((p) => p.id), ...Object.keys(copy.data)]);
  const beyond = isBeyond(copy);
  const data = bare(present?.data);
  for (const id of known) data[id] = redateProfile(copy.data[id] ?? {}, present?.data[id], beyond, now, age);
  const back = profilesBack(copy.profiles, present?.profiles ?? [], now);
  const held = new Set(back.map((p) => p.id));
  const profiles = [...back, ...(present?.profiles ?? []).filter((p) => !held.has(p.id))];
  const shared = copy.shared
    ? redateShared(copy.shared, present?.shared ?? {}, beyond, now, age)
    : present?.shared;
  return { ...copy, ...present, at: age, profiles, data, ...(shared && { shared }) };
}
