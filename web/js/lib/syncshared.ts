import type { ItemId, Source } from "../types/catalog";
import type { Reminder } from "../types/state";
import type { DatedValue, Parental, ReminderMark, SharedData, SourceFields, SourceMark } from "../types/sync";
import { accountOf } from "./deleted";
import { after, dateOf, isPast, without } from "./gestures";
import { hash } from "./hash";
import { alike, type Bag, bare, isBag, same } from "./objects";
import { sealPw } from "./seal";
import { hostName } from "./sources";
import { hostOf, type KeyIndex } from "./synckeys";
import { DAY } from "./units";

/*
 * What belongs to the account as a whole: subscriptions, settings, the parental block, reminders. It travels as dated
 * gestures too. A date of 0 says that a device merely found the value there: it asks for nothing.
 */

export { openPw, sealPw } from "./seal";

/** What a device knows an account by: its address itself is nobody else's matter. Empty without one. */
export function accountTag(email: string): string {
  const name = email.trim().toLowerCase();
  return name && hash(name);
}

// Subscriptions

/** What names a subscription on every device; empty for what can't be shared, such as a playlist from a file. */
export function srcKey({ kind, h, u, url, p }: Source): string {
  const text = (v?: string) => (v ?? "").trim();
  if (kind === "xt") return text(h) && text(u) ? `X|${hostOf(h)}|${text(u).toLowerCase()}` : "";
  if (kind === "stk") return text(url) && text(p) ? `K|${hostOf(url)}|${text(p).toLowerCase()}` : "";
  return text(url) ? `M|${text(url)}` : "";
}

export function srcData({ kind, h = "", u = "", url = "", name }: Source): SourceFields {
  if (kind === "xt") return { kind, h, u, name: name || "" };
  return { kind: kind === "stk" ? "stk" : "m3u", url, name: name || "" };
}

/** Whether sources of a kind have a secret: the password, or a portal's MAC address. */
export const hasPw = (kind?: string): boolean => kind === "xt" || kind === "stk";

/** Whether the account's other devices lose the subscription when this source is removed: it may be here twice. */
export function leavesAll(source: Source, list: readonly Source[]): boolean {
  const key = srcKey(source);
  return !!key && !list.some((other) => other !== source && srcKey(other) === key);
}

/** Tells that a secret has changed, without keeping it. */
export const pwTag = (p: string): string => hash(p);
const tagOf = (s: Source): string => (hasPw(s.kind) ? pwTag(s.p ?? "") : "");

type Mark = { at: number; del: number };
export const alive = (m?: Mark | null): boolean => !!m && m.at > m.del;

/** The first source of each key: one that was added twice is one subscription. */
export function byKey(list: readonly Source[]): Map<string, Source> {
  const out = new Map<string, Source>();
  for (const s of list) {
    const key = srcKey(s);
    if (key && !out.has(key)) out.set(key, s);
  }
  return out;
}

/** The marks with what was done to the sources here since. Without `removals`, none is taken for removed. */
export function reconcileSrcs(
  list: readonly Source[],
  marks: Readonly<Record<string, SourceMark>> | undefined,
  now = Date.now(),
  removals = true,
): Record<string, SourceMark> {
  const out = bare<SourceMark>();
  for (const [key, mark] of Object.entries(marks ?? {})) if (mark) out[key] = { ...mark };
  const here = byKey(list);
  for (const [key, s] of here) {
    const [m, d, pt] = [out[key], srcData(s), tagOf(s)];
    if (!m || !alive(m) || !same(m.d, d) || (m.pt ?? "") !== pt) {
      const kept = m && (m.pt ?? "") === pt;
      out[key] = {
        ...m,
        at: after(now, m?.at, m?.del),
        del: m?.del || 0,
        d,
        pt,
        pe: (kept && m.pe) || "",
        dirty: hasPw(s.kind) ? 1 : 0,
      };
    }
    out[key]!.here = 1;
  }
  // What this device never had, it can't have removed.
  for (const [key, m] of Object.entries(out))
    if (removals && m.here && !here.has(key) && alive(m))
      Object.assign(m, { del: after(now, m.at), here: 0 });
  return out;
}

/** What to do here, so that the sources are those of the account. */
export interface SourcePlan {
  add: { k: string; m: SourceMark }[];
  remove: Source[];
  update: { s: Source; m: SourceMark }[];
}

export function planSrcs(
  list: readonly Source[],
  merged: Readonly<Record<string, SourceMark>>,
  localMarks: Readonly<Record<string, SourceMark>> = {},
): SourcePlan {
  const plan: SourcePlan = { add: [], remove: [], update: [] };
  const first = byKey(list);
  for (const [k, m] of Object.entries(merged)) {
    const [s, mine] = [first.get(k), localMarks[k]];
    if (!alive(m)) {
      // What was removed there and changed here at the same moment is gone for both.
      if (s && dateOf(m.del) >= (dateOf(mine?.at) || 1))
        plan.remove.push(...list.filter((other) => srcKey(other) === k));
    } else if (!s) plan.add.push({ k, m });
    else if (mine && dateOf(m.at) > dateOf(mine.at) && (!same(m.d, mine.d) || (m.pe && m.pe !== mine.pe)))
      plan.update.push({ s, m });
  }
  return plan;
}

/** Whether what the account has is the subscription that a source was: its provider moved, or gave another login. */
function succeeds(d: SourceFields, s: Source): boolean {
  const was = srcData(s);
  if (d.kind !== was.kind) return false;
  if (d.kind === "m3u") return accountOf({ ...s, ...d }) === accountOf(s);
  const server = ({ h, url }: SourceFields) => hostName(h ?? url);
  const login = ({ u = "" }: SourceFields) => u.trim().toLowerCase();
  return (!!server(d) && server(d) === server(was)) || (!!login(d) && login(d) === login(was));
}

/**
 * Sources that the plan removes while it adds the same subscription at another address, and what it adds: where just
 * one fits. What cites the source's id is to stay.
 */
export function movedSrcs({ add, remove }: SourcePlan): { s: Source; k: string; m: SourceMark }[] {
  return add.flatMap(({ k, m }) => {
    const [s, other] = remove.filter((old) => succeeds(m.d, old));
    const isOnly = s && !other && add.every((rival) => rival.k === k || !succeeds(rival.m.d, s));
    return isOnly ? { s, k, m } : [];
  });
}

/** Seals, in place, the secrets that changed; `pw` gives that of a key. */
export async function sealSrcs(
  marks: Record<string, SourceMark>,
  pw: (key: string) => string | undefined,
  email: string,
): Promise<Record<string, SourceMark>> {
  for (const [key, m] of Object.entries(marks)) {
    if (!alive(m) || !hasPw(m.d?.kind) || (m.pe && !m.dirty)) continue;
    const p = pw(key);
    if (p) m.pe = await sealPw(p, email);
    delete m.dirty;
  }
  return marks;
}

// Settings and other values

/** The marks with the settings that were changed here since. */
export function reconcileSet(
  o: Readonly<Bag>,
  marks: Readonly<Record<string, DatedValue>> | undefined,
  keys: readonly string[],
  now = Date.now(),
): Record<string, DatedValue> {
  const out = bare(marks);
  for (const key of keys) {
    const mark = reconcileVal(o[key], out[key], now);
    if (mark) out[key] = mark;
  }
  return out;
}

export function reconcileVal<T>(
  v: T | null | undefined,
  mark?: DatedValue<T> | null,
  now = Date.now(),
): DatedValue<T> | null {
  if (v === undefined || v === null) return mark ?? null;
  if (!mark) return [v, 0];
  return same(mark[0], v) ? mark : [v, after(now, mark[1])];
}

/** Whether the account's value replaces the one here: when it is newer, and when neither was ever chosen. */
export function wins(mine?: DatedValue | null, theirs?: DatedValue | null): boolean {
  if (!theirs) return false;
  const [a, b] = [dateOf(mine?.[1]), dateOf(theirs[1])];
  return !mine || b > a || (!a && !b);
}

// The parental block

export interface ParentalState {
  pin: string;
  lock: string[];
  lockAuto: boolean;
  o: Readonly<Bag>;
}

export const parOf = ({ pin, lock, lockAuto, o }: ParentalState): Parental => ({
  pin: pin || "",
  lock: lock ?? [],
  lockAuto: lockAuto !== false,
  curfew: !!o?.["curfew"],
  curfewFrom: String(o?.["curfewFrom"] || "21:00"),
  curfewTo: String(o?.["curfewTo"] || "07:00"),
  unlockMin: Number(o?.["unlockMin"]) || 30,
  askProfile: !!o?.["askProfile"],
});

/**
 * The account's parental block with what parents set on a device that joins: the locks of both sides count, and its code
 * and its bedtime where the account has none. It is but a moment younger: any gesture made since holds.
 */
export function joinPar([theirs, at]: DatedValue<Parental>, own: Parental): DatedValue<Parental> {
  const { pin, lockAuto, curfew, curfewFrom, curfewTo } = own;
  const held = theirs?.lock ?? [];
  const lock = [...new Set([...held, ...own.lock])];
  const more: Partial<Parental> = {
    ...(pin && !theirs?.pin && { pin }),
    // Without a code nobody has locked anything by it.
    ...(pin && lockAuto && theirs?.lockAuto === false && { lockAuto }),
    ...(lock.length > held.length && { lock }),
    ...(curfew && !theirs?.curfew && { curfew, curfewFrom, curfewTo }),
  };
  return Object.keys(more).length ? [{ ...theirs, ...more }, after(0, at)] : [theirs, at];
}

/**
 * Puts a parental block in place, but for what it doesn't name: versions differ in that. Its options go through `set`,
 * which is the store's own way to change them.
 */
export function setPar(
  S: ParentalState,
  p: Partial<Parental> | null | undefined,
  set: (options: Bag) => void,
): void {
  if (!p) return;
  const lock = Array.isArray(p.lock) ? p.lock : [];
  const whole = parOf({ pin: p.pin ?? "", lock, lockAuto: p.lockAuto !== false, o: { ...p } });
  const { pin, lock: _, lockAuto, ...options } = whole;
  const named = (fields: Bag) => Object.fromEntries(Object.entries(fields).filter(([k]) => k in p));
  Object.assign(S, named({ pin, lock, lockAuto }));
  set(named(options));
}

// Reminders

/** The marks with the reminders that were set or dropped here since. `list` has the starts as shown. */
export function reconcileRem(
  list: readonly Reminder[],
  idx: KeyIndex,
  marks: Readonly<Record<string, ReminderMark>> | undefined,
  now = Date.now(),
): Record<string, ReminderMark> {
  const out = bare<ReminderMark>();
  for (const [id, mark] of Object.entries(marks ?? {})) if (mark) out[id] = { ...mark };
  const here = new Set<string>();
  for (const { id, cid, s, t, name } of list) {
    if (!id) continue;
    here.add(id);
    const m = out[id];
    if (!alive(m)) out[id] = { ck: idx.k(cid), s, t: t || "", n: name || "", at: after(now, m?.del), del: 0 };
    out[id]!.here = 1;
  }
  // One that is over went by itself.
  for (const [id, m] of Object.entries(out))
    if (m.here && !here.has(id) && alive(m))
      Object.assign(m, { here: 0 }, m.s > now && { del: after(now, m.at) });
  return out;
}

export function planRem(
  list: readonly Reminder[],
  merged: Readonly<Record<string, ReminderMark>>,
  idx: KeyIndex,
  now = Date.now(),
): { add: Reminder[]; remove: string[] } {
  const plan: { add: Reminder[]; remove: string[] } = { add: [], remove: [] };
  const here = new Set(list.map((r) => r.id));
  for (const [id, m] of Object.entries(merged)) {
    if (!alive(m)) {
      if (here.has(id)) plan.remove.push(id);
      continue;
    }
    const cid: ItemId = here.has(id) || m.s <= now ? "" : idx.id(m.ck);
    if (cid) plan.add.push({ id, cid, s: m.s, t: m.t, name: m.n });
  }
  return plan;
}

// Two devices

function mergeDated<M extends Mark & { here?: 0 | 1; dirty?: 0 | 1 }>(
  a: Readonly<Record<string, M>> | undefined,
  b: Readonly<Record<string, M>> | undefined,
  now: number,
): Record<string, M> {
  const out = bare<M>();
  for (const marks of [a, b]) {
    for (const [key, m] of Object.entries(marks ?? {})) {
      if (!m) continue;
      const [held, at] = [out[key], dateOf(m.at)];
      const del = Math.max(dateOf(m.del), held?.del ?? 0);
      out[key] = !held || at > held.at ? { ...held, ...m, at, del } : { ...held, del };
    }
  }
  for (const [key, m] of Object.entries(out)) {
    delete m.dirty;
    delete m.here;
    if (!alive(m) && isPast(m.del, now)) delete out[key];
  }
  return out;
}

export type Values = Pick<SharedData, "ord" | "par" | "tmdb" | "lookTv" | "lookApp">;
export const VALUES = [
  "ord",
  "par",
  "tmdb",
  "lookTv",
  "lookApp",
] as const satisfies readonly (keyof Values)[];

/** What a device that was never asked holds: it must not take a PIN, a key or an order from the others. */
function isEmpty(k: keyof Values, v: unknown): boolean {
  if (k === "par") return !(v as Parental)?.pin && !(v as Parental)?.lock?.length;
  return (k === "tmdb" || k === "ord") && !(v as string | string[] | null)?.length;
}

function value<K extends keyof Values>(k: K, a: SharedData[K], b: SharedData[K]): SharedData[K] {
  if (!a || !b) return a || b || null;
  const keeps = !dateOf(a[1]) && !dateOf(b[1]) && isEmpty(k, b[0]) && !isEmpty(k, a[0]);
  return wins(a, b) && !keeps ? b : a;
}

/** The shared data of this device (`a`) and of the account's document, each thing as its latest gesture left it. */
export function mergeShared(
  a: Partial<SharedData> | null | undefined,
  b: Partial<SharedData> | null | undefined,
  now = Date.now(),
): SharedData {
  const rem = mergeDated(a?.rem, b?.rem, now);
  for (const [id, m] of Object.entries(rem)) if (now - dateOf(m.s) > DAY) delete rem[id];
  const set = bare(a?.set);
  for (const [key, v] of Object.entries(b?.set ?? {}))
    if (Array.isArray(v) && v.length > 1 && wins(set[key], v)) set[key] = v;
  const values = bare<unknown>();
  for (const k of VALUES) values[k] = value(k, a?.[k] ?? null, b?.[k] ?? null);
  // Whoever reads one that names no subscription would stop there.
  const srcs = without(mergeDated(a?.srcs, b?.srcs, now), (_, m) => !isBag(m.d));
  return { srcs, set, ...(values as unknown as Values), rem };
}

/** Whether the document that was read lacks something of what this device would write: see `lacks`. */
export const lacksShared = (
  file: Partial<SharedData> | null | undefined,
  mine: SharedData,
  now = Date.now(),
) => !alike(mergeShared(file, null, now), mine);
