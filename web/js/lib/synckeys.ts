import type { CatalogItem, ItemId, Source } from "../types/catalog";
import type { DatedMarks } from "../types/state";
import type { PortableKey, ProfileData } from "../types/sync";

/*
 * The id of an item depends on the order in which a device's sources were added. Between devices an item is named
 * by its key, which depends on the provider only.
 */

/** A server's address without scheme and final slashes, in lower case. */
export const hostOf = (h?: string | null): string =>
  String(h ?? "")
    .trim()
    .replace(/^[a-z]+:\/\//i, "")
    .replace(/\/+$/, "")
    .toLowerCase();

const CREDENTIALS = /^([a-z]+:\/\/[^/]+\/(?:live|movie|series|timeshift)\/)[^/]+\/[^/]+\//i;

const given = (n: unknown): boolean => n !== undefined && n !== null && n !== "";

/** What names an item on every device, the same whoever's account it comes from. Empty when nothing does. */
export function portableKey(c?: CatalogItem | null, s?: Pick<Source, "kind" | "h"> | null): PortableKey {
  if (!c) return "";
  const live = !c.type || c.type === "live";
  const host = s?.kind === "xt" ? hostOf(s.h) : "";
  if (host) {
    const [letter, number] = live ? ["L", c.x] : c.type === "film" ? ["F", c.vid] : ["S", c.sid];
    if (given(number)) return `${letter}|${host}|${number}`;
  }
  if (live && c.tvg) return `T|${c.tvg.toLowerCase()}|${(c.name ?? "").trim().toLowerCase()}`;
  return c.url ? `U|${c.url.replace(CREDENTIALS, "$1")}` : "";
}

export interface KeyIndex {
  /** The key of a local id, or an empty text. */
  k(id: ItemId): PortableKey;
  /** The first local id that has the key, or an empty text. */
  id(key: PortableKey): ItemId;
  readonly size: number;
}

export function keyIndex(
  items: readonly CatalogItem[],
  srcOf: (c: CatalogItem) => Pick<Source, "kind" | "h"> | null | undefined,
): KeyIndex {
  const keys = new Map<ItemId, PortableKey>();
  const ids = new Map<PortableKey, ItemId>();
  for (const c of items) {
    const key = portableKey(c, srcOf(c));
    if (!key) continue;
    keys.set(c.id, key);
    if (!ids.has(key)) ids.set(key, c.id);
  }
  return { k: (id) => keys.get(id) ?? "", id: (key) => ids.get(key) ?? "", size: keys.size };
}

const bare = <T>(from?: Record<string, T>): Record<string, T> => Object.assign(Object.create(null), from);
const own = <T>(o: Record<string, T> | undefined, k: string): T | undefined =>
  o && Object.hasOwn(o, k) ? o[k] : undefined;
const changed = <T, U>(o: Record<string, T>, f: (v: T) => U): Record<string, U> => {
  const out = bare<U>();
  for (const [k, v] of Object.entries(o)) out[k] = f(v);
  return out;
};

/** The same record with every id replaced by what `rule` makes of it and of its key. */
function translate(d: ProfileData, rule: (id: ItemId, key: PortableKey) => ItemId): ProfileData {
  const to = (id: ItemId, k?: PortableKey) => rule(id, k || own(d.ks, id) || "");
  const ids = (list: readonly ItemId[]) => [...new Set(list.map((id) => to(id)))];
  const marks = (m: DatedMarks) => {
    const out = bare<number>();
    for (const [id, at] of Object.entries(m)) {
      const k = id.includes("|") ? id : to(id);
      if (!(k in out) || (Number(at) || 0) > (Number(out[k]) || 0)) out[k] = at;
    }
    return out;
  };
  const out = { ...d };
  if (d.fav) out.fav = ids(d.fav);
  for (const f of ["favAt", "favDel", "histDel"] as const) if (d[f]) out[f] = marks(d[f]);
  if (d.lists) out.lists = d.lists.map((l) => ({ ...l, ids: ids(l.ids ?? []) }));
  if (d.hist) out.hist = d.hist.map((h) => ({ ...h, id: to(h.id, h.k) }));
  if (d.last?.id) out.last = { ...d.last, id: to(d.last.id, d.last.k) };
  if (d.pos) {
    out.pos = changed(d.pos, (p) => (p?.m?.id ? { ...p, m: { ...p.m, id: to(p.m.id, p.m.k) } } : p));
  }
  if (d.ks) {
    out.ks = bare();
    for (const [id, key] of Object.entries(d.ks)) out.ks[rule(id, key)] = key;
  }
  return out;
}

/** A received record in this device's ids. An item that this device lacks keeps the sender's. */
export function localize(d: ProfileData | null | undefined, idx?: KeyIndex | null): ProfileData {
  if (!d) return {};
  return idx ? translate(d, (id, key) => (key && idx.id(key)) || id) : d;
}

/**
 * A record about to be written, in the ids that the file's record `rp` uses already: devices of versions without
 * keys so keep finding theirs.
 */
export function delocalize<D extends ProfileData | null | undefined>(
  d: D,
  idx: KeyIndex | null | undefined,
  rp: ProfileData | null | undefined,
): D {
  if (!d || !rp?.ks) return d;
  const ids = new Map<PortableKey, ItemId>();
  for (const [id, key] of Object.entries(rp.ks)) if (key && !ids.has(key)) ids.set(key, id);
  if (!ids.size) return d;
  return translate(d, (id, key) => ids.get(key || idx?.k(id) || "") ?? id) as D;
}

/** The record with the keys of the ids that it cites, as far as this device knows them. */
export function withKeys<D extends ProfileData | null | undefined>(d: D, idx?: KeyIndex | null): D {
  if (!d || !idx) return d;
  const ks = bare(d.ks);
  const cite = (id?: ItemId) => {
    const key = id && !(id in ks) ? idx.k(id) : "";
    if (id && key) ks[id] = key;
  };
  const keyed = <T extends { id?: ItemId; k?: PortableKey }>(e: T): T => {
    cite(e.id);
    const k = e.k || (e.id && idx.k(e.id));
    return k ? { ...e, k } : e;
  };
  d.fav?.forEach(cite);
  for (const id of Object.keys({ ...d.favAt, ...d.favDel })) if (!id.includes("|")) cite(id);
  for (const l of d.lists ?? []) l.ids?.forEach(cite);
  const out: ProfileData = { ...d, ks };
  if (d.hist) out.hist = d.hist.map(keyed);
  if (d.last) out.last = keyed(d.last);
  if (d.pos) out.pos = changed(d.pos, (p) => (p?.m ? { ...p, m: keyed(p.m) } : p));
  return out as D;
}
