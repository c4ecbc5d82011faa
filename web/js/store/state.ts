import { type Bag, isBag } from "../lib/objects";
import { unpackState } from "../lib/packkeys";
import { UNNAMED } from "../lib/profile";
import { soundList, soundProfiles } from "../lib/soundrecords";
import { forget, sourceId } from "../lib/sources";
import type { CatalogItem, Source } from "../types/catalog";
import type { Profile } from "../types/state";
import { readCopy, readEntry } from "./copy";
import { KEY } from "./db";
import { DEF_OPT, type OptionKey, type Options, ROWS, SECRET_OPTS, type State } from "./options";
import { decPw, isWrapped, openSource, sharedSecrets } from "./secrets";

/** Where an entry that could not be read is kept for a rescue. */
export const BROKEN = `${KEY}.broken`;

const firstProfile = (): Profile => ({ id: "p0", name: UNNAMED, color: "#ff8a3d", kids: false });

const def = (): State => ({
  ch: [],
  hg: [],
  hidK: [],
  fav: [],
  ren: {},
  ord: [],
  acc: "#ff8a3d",
  bg: "#0e1322",
  tx: "#e8ebf5",
  z: 1,
  w1: 250,
  w2: 370,
  eu: "",
  ei: 6,
  elast: 0,
  sch: [],
  done: [],
  pad: 2,
  rdir: "",
  sort: "o",
  gsort: "o",
  pos: {},
  hist: [],
  o: { ...DEF_OPT, keymap: {} },
  srcs: [],
  lists: [],
  profiles: [firstProfile()],
  prof: "p0",
  pd: {},
  pin: "",
  lock: [],
  lockAuto: true,
  rem: [],
  rules: [],
  stats: { ch: {}, day: {} },
  trk: {},
  tmdb: "",
  afx: {},
  syn: {},
});

/** Episode names once read "Série X.S1E1". */
function fixNames(v: unknown, depth = 0): unknown {
  if (typeof v === "string") return v.replace(/(\s)X\.(?=S\d+E\d)/g, "$1");
  if (depth < 4 && typeof v === "object" && v) {
    for (const [k, x] of Object.entries(v)) {
      const fixed = fixNames(x, depth + 1);
      if (fixed !== x) (v as Bag)[k] = fixed;
    }
  }
  return v;
}

/** A state that is only being built: nobody has to be told what changes in it. */
type Draft = Omit<State, "o"> & { o: { -readonly [K in OptionKey]?: unknown } };

/**
 * Changes made once to what older versions stored, in this order. Each leaves its name in the options. A new state goes
 * through them as well: that is why its `merge` is "show", although the option's row says "hide".
 */
const ONCE: [flag: string, change: (s: Draft) => void][] = [
  // Whoever changed channels while a second stream was tried had taught the wrong thing.
  ["dual1", (s) => (s.o.dualOk = {})],
  ["v5410", (s) => (s.o.mergeVod = false)],
  ["v548", (s) => (!s.o.startTab || s.o.startTab === "last") && (s.o.startTab = "home")],
  ["v524", (s) => (s.o.merge = "hide")],
  ["v510", (s) => (s.o.sdHide = true)],
  ["v520", (s) => fixNames([s.pos, s.sp, s.hist, (s as unknown as Bag).later], -1)],
  ["v503", (s) => (s.o.showNum = false)],
  ["v502", (s) => (s.o.radioTab = false)],
  ["v500", (s) => s.o.merge === "hide" && (s.o.merge = "show")],
  [
    "v441",
    (s) => {
      if (!s.sort || s.sort === "a") s.sort = "o";
      s.gsort ||= "o";
    },
  ],
  ["v44", (s) => s.o.zapFast === "auto" && (s.o.zapFast = "off")],
  [
    "v31",
    (s) => {
      s.o.xtFmt = "ts";
      s.o.useAlt = false;
      if (s.o.stability === "balanced") s.o.stability = "stable";
    },
  ],
];

/** The marks of these changes. */
export const DONE_ONCE: readonly string[] = ONCE.map(([flag]) => flag);

/** An address with its scheme in lower case: the players refuse "Http://". */
const address = (v: string): string =>
  String(v ?? "")
    .trim()
    .replace(/^https?:\/\//i, (scheme) => scheme.toLowerCase());

/** Maps whose keys come from providers: a key such as "__proto__" must be a key like any other. */
const OUTSIDE = ["pos", "ren", "trk", "afx", "syn", "pd"] as const;

/** Brings a stored or imported state to the present form, in place: one list of sources, secrets clear. */
export function migrate<T extends object>(state: T): T {
  const s = state as unknown as State & { src?: Bag | null; xt?: Bag | null };
  s.srcs = Array.isArray(s.srcs) ? s.srcs.filter(isBag as (v: unknown) => boolean) : [];
  const text = (v: unknown) => (typeof v === "string" ? v : "");
  const { src, xt } = s;
  if (!s.srcs.length && (src || xt)) {
    const kind = src?.kind || (xt ? "xt" : "m3u");
    const one = { id: "a", name: "Principale", at: 0, on: true };
    if (kind === "xt") {
      const from = { ...src, ...xt };
      const [h, u, p, tz] = [from.h, from.u, from.p, from.tz].map(text) as [string, string, string, string];
      s.srcs.push({ ...one, kind, h, u, p, tz });
    } else if (kind === "m3u") s.srcs.push({ ...one, kind, url: text(src?.url) });
  }
  delete s.src;
  delete s.xt;
  for (const source of s.srcs) {
    source.on ??= true;
    openSource(source);
  }
  const o = s.o as unknown as Bag | undefined;
  for (const k of SECRET_OPTS) if (isWrapped(o?.[k])) o![k] = decPw(o![k] as string) || o![k];
  if (isBag(o?.["shared"])) o["shared"] = sharedSecrets(o["shared"], decPw);
  if (isWrapped(s.tmdb)) s.tmdb = decPw(s.tmdb) || s.tmdb;
  for (const k of OUTSIDE) if (isBag(s[k])) Object.setPrototypeOf(s[k], null);
  return state;
}

/** A state of the present version, from the fields of a stored one. Throws when they can't be read as one. */
export function build(stored: unknown): State {
  if (!isBag(stored)) throw new TypeError("not a state");
  const s = def();
  const { ch, __proto__: _, o, ...fields } = unpackState(stored);
  for (const [k, first] of Object.entries(s)) {
    const list = Array.isArray(first);
    if (k in fields && (list || isBag(first)) && !(list ? Array.isArray : isBag)(fields[k])) delete fields[k];
  }
  Object.assign(s, fields);
  Object.assign(s.o, o);
  for (const d of Object.values(s.pd)) unpackState(d);
  // A damaged one would keep all the others from being shown.
  for (const r of [s, ...Object.values(s.pd)]) {
    if (!isBag(r)) continue;
    if (r.hist) r.hist = soundList("hist", r.hist);
    if (r.hg) r.hg = soundList("hg", r.hg);
    if (!r.lists) continue;
    const lists = Array.isArray(r.lists) ? r.lists.filter(isBag) : [];
    r.lists = lists.map((l) => (Array.isArray(l.ids) ? l : { ...l, ids: [] }));
  }
  s.sch = soundList("sch", s.sch);
  s.profiles = soundProfiles(s.profiles);
  const flags = s.o as unknown as Bag;
  for (const [flag, change] of ONCE) {
    if (flag in flags) continue;
    flags[flag] = 1;
    change(s);
  }
  if (!s.profiles.length) s.profiles = [firstProfile()];
  if (!s.profiles.some((p) => p.id === s.prof)) s.prof = s.profiles[0]!.id;
  s.stats.ch ??= {};
  s.stats.day ??= {};
  migrate(s);
  for (const source of s.srcs) {
    if (source.h) source.h = address(source.h);
    if (source.url) source.url = address(source.url);
    if (Array.isArray(source.epg)) source.epg = source.epg.map(address);
  }
  s.eu = address(s.eu);
  return s;
}

function restore(text?: string | null): State | undefined {
  try {
    if (text) return build(JSON.parse(text));
  } catch {
    // The next save replaces it: what it held stays within reach.
    try {
      localStorage.setItem(BROKEN, text!);
    } catch {}
  }
}

async function load(): Promise<State> {
  let state: State | undefined;
  const copy = readCopy(() => !state);
  // While the database looks for its own.
  state = restore(readEntry());
  return restore(await copy) ?? state ?? build({});
}

/**
 * All that this device remembers, the same object for the whole run: read it and change it in place, then call
 * `save`. It is read in a turn of its own, for the reason that `app.ts` gives.
 */
export const S: State = await Promise.resolve().then(load);

/** The value of an option, of the kind that its row names: the default where nothing of use is stored. */
export function opt<K extends OptionKey>(k: K): Options[K] {
  const row = ROWS[k];
  return (row.read(S.o[k]) ?? row.def) as Options[K];
}

export const srcById = (id: string): Source | undefined => S.srcs.find((s) => s.id === id);

/** The source that an item came from. */
export const srcOf = (c: Pick<CatalogItem, "s">): Source | undefined => srcById(sourceId(c));

/** Remembers a source that leaves: the same account finds its id again for a while, and no other one ever gets it. */
export function rememberGone(source: Source): void {
  S.srcIds = [...new Set([...(S.srcIds ?? []), ...(S.srcGone ?? []).map((s) => s.id), source.id])];
  S.srcGone = forget(S.srcGone, source);
}

/** Ids that no new source may have: what the records still cite of a removed one would become its own. */
export function takenIds(): Set<string> {
  const taken = new Set([...[...S.srcs, ...(S.srcGone ?? [])].map((s) => s.id), ...(S.srcIds ?? [])]);
  for (const id in S.ks) taken.add(/^([a-z][a-z\d]*):/.exec(id)?.[1] ?? "a");
  return taken;
}

/** An id for a new source: "a", "b", "b1", "b2"… */
export function newSrcId(): string {
  const taken = takenIds();
  if (!taken.has("a")) return "a";
  let id = "b";
  for (let n = 1; taken.has(id); n++) id = `b${n}`;
  return id;
}
