import type { FavList, ItemId, ItemType } from "../types/catalog";
import type { HistoryEntry, ResumePoint } from "../types/playback";
import type { RecordingRule } from "../types/recording";
import type { SeriesMarks } from "../types/series";
import type { ParkedProfile, Reminder, RenameMarks, StateOf } from "../types/state";
import type { DatedValue, Parental, PortableKey } from "../types/sync";
import { guideOffset, guideTime, shownTime } from "./epg";
import { normName } from "./names";
import { type Bag, bare, isBag, same } from "./objects";
import { dropGone, entryText } from "./profile";
import { epIdOf } from "./resume";
import { soundProfiles } from "./soundrecords";
import { gKey, hiddenKeys, parseG, TYPES } from "./synchide";
import { isTitle } from "./syncmerge";
import { titleKey } from "./title";

/*
 * A television keeps some things in other places and by other names than a PC or phone. Here the state that a backup of
 * one makes becomes the other's. What both keep alike stays, what only the first one reads goes: else its own next
 * backup would be taken for the other's. Nothing given is changed.
 */

type State = StateOf<Bag>;

/** The dates of a profile's gestures: beside its records on a PC, among the options on a television. */
export const MARKS = {
  favAt: "gFavAt",
  favDel: "gFavDel",
  favOrd: "gFavOrd",
  posDel: "gPosDel",
  histDel: "gHistDel",
  hidAt: "gHidAt",
  shwAt: "gShwAt",
  lm: "gLm",
  li: "gLi",
} as const;
const MARKED = Object.entries(MARKS) as [keyof typeof MARKS, string][];

const ON_PC = ["renAt", "grenK", "profK", "profF", "profGone", "queue", ...Object.keys(MARKS)];
const ON_TV = ["tvh", "tvHid", "tvHidK", "tvPd", "sp"];
const TV_OPTIONS = [
  ...["gRenK", "gGrenK", "gProfiles", "gProf", "gProfEd", "gDated", ...Object.values(MARKS)],
  ...["tvhT", "tvhAt", "tvLast", "recRules", "recPad", "queue", "tvRecentQ"],
];

/** How many recent channels a television keeps, and what lies between those that were never dated, ms. */
const RECENT = 30;
const STEP = 1000;

/** Whether a state is a television's. */
export const isTelevisions = (state: object): boolean => "tvHid" in state;

const without = (from: object, keys: readonly string[]): Bag =>
  Object.fromEntries(Object.entries(from).filter(([k]) => !keys.includes(k)));
const list = <T>(v: unknown): T[] => (Array.isArray(v) ? v : []);
const map = <T>(v: unknown): Record<string, T> => bare(isBag(v) ? (v as Record<string, T>) : {});
const present = (fields: Bag): Bag =>
  Object.fromEntries(Object.entries(fields).filter(([, v]) => v !== undefined));
const unique = (names: readonly string[]): string[] => [...new Set(names)];

// Names of categories

/** The ways between the provider's names and those that the user gave. */
function naming(names: RenameMarks) {
  const given = new Map<string, string[]>();
  for (const [own, mark] of Object.entries(names))
    if (mark?.[0]) given.set(mark[0], [...(given.get(mark[0]) ?? []), own]);
  return {
    shown: (own: string): string => names[own]?.[0] || own,
    own: (name: string): string[] => given.get(name) ?? [name],
  };
}
type Naming = ReturnType<typeof naming>;

/** Names from the state, as the provider has them. Whoever shared them knew the catalogue: `held` are those of then. */
const owned = (
  names: readonly string[],
  { own, shown }: Naming,
  held?: readonly string[] | null,
): string[] => (held && same(unique(held.map(shown)), names) ? [...held] : unique(names.flatMap(own)));

// One profile

/** What a television keeps of each series, made of the positions in its episodes. */
function series(from: ParkedProfile["pos"]) {
  const pos = bare(from);
  const sp: SeriesMarks = bare();
  for (const [url, p] of Object.entries(pos)) {
    const id = typeof p === "object" && p ? p.m?.id : undefined;
    if (typeof p !== "object" || !id) continue;
    pos[url] = { ...p, sid: id };
    if (sp[id] && sp[id].at >= p.at) continue;
    const [s, n] = [Number(p.m?.["s"]) || 0, Number(p.m?.["e"]) || 0];
    sp[id] = { at: p.at, ep: { id: epIdOf(url), url, s, n, title: String(p.m?.["et"] ?? "") } };
  }
  return { pos, sp };
}

/** The positions with the names of the series that they belong to. */
function episodes(from: ParkedProfile["pos"], sp: SeriesMarks): NonNullable<ParkedProfile["pos"]> {
  const pos = bare(from);
  for (const [url, p] of Object.entries(pos)) {
    if (typeof p !== "object" || !p?.sid) continue;
    const { sid, ...point } = p;
    const ep = sp[sid]?.ep;
    const of = ep?.url === url ? present({ s: ep.s, e: ep.n, et: ep.title }) : {};
    pos[url] = { ...point, m: { n: "", logo: "", ...p.m, ...of, id: sid } } as ResumePoint;
  }
  return pos;
}

/** A television's records of a profile, and the options that go with them. */
function toTv(r: ParkedProfile, names: Naming, ks: Readonly<Record<ItemId, PortableKey>>): [Bag, Bag] {
  const channels = (r.hist ?? []).filter((h) => !isTitle(h.k ?? ks[h.id])).slice(0, RECENT);
  // The marks also name what the trash hides.
  const marks = new Set(hiddenKeys(r.hidAt, r.shwAt));
  for (const key of r.hidK ?? []) marks.add(`C|${key}`);
  for (const key of r.hg ?? []) {
    const g = parseG(`G|${key}`);
    const own = g ? names.own(g.name).map((name) => gKey(g.t, name)) : [];
    if (!own.some((mark) => marks.has(mark))) for (const mark of own) marks.add(mark);
  }
  const tvHid: Record<ItemType, string[]> = { live: [], film: [], serie: [] };
  const tvHidK: PortableKey[] = [];
  for (const mark of marks) {
    const g = parseG(mark);
    const type = TYPES.find((t) => t === g?.t);
    if (g && type) tvHid[type].push(g.name);
    else if (mark.startsWith("C|")) tvHidK.push(mark.slice(2));
  }
  const records = {
    ...{ fav: r.fav ?? [], lists: r.lists ?? [], ...series(r.pos) },
    ...{ tvh: channels.map((h) => h.id), tvHid, tvHidK, ks },
  };
  const options = {
    ...Object.fromEntries(MARKED.map(([k, name]) => [name, r[k]])),
    tvhT: Object.assign(bare<number>(), Object.fromEntries(channels.map((h) => [h.id, h.at]))),
    tvhAt: channels[0]?.at ?? 0,
    gDated: !!r.hidAt,
    tvRecentQ: r.qhist ?? [],
  };
  return [records, present(options)];
}

/** Whether a television has dated what was done in a profile. Older versions noted nothing but the dates. */
const isDated = (o: Bag): boolean =>
  !!o["gDated"] || ["gHidAt", "gShwAt", "gLm", "gLi"].some((k) => Object.keys(map(o[k])).length > 0);

/** A PC's records of a profile, made of those of a television and of the options that go with them. */
function toPc(r: Bag, o: Bag, { shown }: Naming): ParkedProfile {
  const dates = map<number>(o["tvhT"]);
  const latest = Number(o["tvhAt"]) || 0;
  const hist = list<ItemId>(r["tvh"]).map(
    (id, i): HistoryEntry => ({ id, at: dates[id] || Math.max(0, latest - i * STEP) }),
  );
  const hidden = map<string[]>(r["tvHid"]);
  const sp = map<SeriesMarks[string]>(r["sp"]);
  const marks = MARKED.map(([k, name]) => [k, o[name]]);
  // Who never shared anything has dated nothing, and its absence says so.
  const undated = { hidAt: undefined, shwAt: undefined, lm: undefined, li: undefined };
  return {
    ...{ fav: list<ItemId>(r["fav"]), lists: list<FavList>(r["lists"]), hist },
    pos: episodes(map<ResumePoint | number>(r["pos"]), sp),
    hg: unique(TYPES.flatMap((type) => list<string>(hidden[type]).map((name) => `${type}|${shown(name)}`))),
    hidK: list<PortableKey>(r["tvHidK"]),
    ...present({ ...Object.fromEntries(marks), ...(!isDated(o) && undated) }),
    ...{ lastId: hist[0]?.id ?? null, lastAt: hist[0]?.at ?? 0, qhist: list<string>(o["tvRecentQ"]) },
  };
}

// The device

/** The categories' order and locks as the account has them, where there is one. */
function agreed({ o }: State): { ord?: string[] | undefined; lock?: string[] | undefined } {
  const { ord, par } = map<DatedValue>(o["shared"]);
  return { ord: ord?.[0] as string[] | undefined, lock: (par?.[0] as Parental | undefined)?.lock };
}

/** Rules rest with their title as the face compares it. */
const rekeyed = (rules: readonly RecordingRule[], keyOf: (title: string) => string): RecordingRule[] =>
  rules.map((rule) => ({ ...rule, key: keyOf(rule.title) }));

/** A PC has the starts of reminders by the guide, a television as they are shown. */
function moved(rem: readonly Reminder[], o: Bag, to: typeof guideTime): Reminder[] {
  const by = guideOffset(o);
  return rem.map((r) => ({ ...r, s: to(r.s, by) }));
}

/** The state of a backup as a television keeps it. That of a television is it already. */
export function televisionState<T extends State>(state: T): T {
  if (isTelevisions(state)) return state;
  const { grenK = {}, renAt, profiles, profGone = [], profK, prof, pd, ks = {}, o } = state;
  const names = naming(map(grenK));
  const { ord, lock } = agreed(state);
  const [records, options] = toTv({ ...state, qhist: list<string>(o["qhist"]) }, names, ks);
  const tvPd = bare<Bag>();
  for (const [id, parked] of Object.entries(pd)) {
    if (id === prof || !isBag(parked)) continue;
    const [r, own] = toTv(parked as ParkedProfile, names, ks);
    tvPd[id] = { ...r, o: own };
  }
  const edited = profiles.filter((p) => profK?.[p.id] !== undefined && profK[p.id] !== entryText(p));
  return {
    ...without(state, ON_PC),
    ...{ hist: [], hg: [], hidK: [], pd: {}, rules: [] },
    ...{ ...records, tvPd },
    ord: owned(state.ord, names, ord),
    lock: owned(state.lock, names, lock),
    rem: moved(state.rem, o, shownTime),
    o: {
      ...without(o, [...TV_OPTIONS, "qhist"]),
      ...options,
      ...{ gGrenK: grenK, gRenK: renAt ?? {} },
      ...{ gProfiles: [...profiles, ...profGone], gProf: prof, gProfEd: edited.map((p) => p.id) },
      tvLast: o["lastId"] ?? list(records["tvh"])[0] ?? "",
      queue: state.queue ?? [],
      recRules: rekeyed(state.rules, titleKey),
      recPad: state.pad,
    },
  } as unknown as T;
}

/** The state of a backup as a PC or phone keeps it. */
export function pcState<T extends State>(state: T): T {
  if (!isTelevisions(state)) return state;
  const { o } = state;
  const names = naming(map(o["gGrenK"]));
  const prof = String(o["gProf"] || "p0");
  const known = soundProfiles(o["gProfiles"]);
  const profiles = known.length ? known : state.profiles;
  const edited = new Set(list<string>(o["gProfEd"]));
  const { lastId, lastAt, qhist, ...records } = toPc(state as unknown as Bag, o, names);
  const pd = bare<ParkedProfile>();
  for (const [id, parked] of Object.entries(map<Bag>(state.tvPd)))
    if (id !== prof && isBag(parked)) pd[id] = toPc(parked, map(parked["o"]), names);
  const renAt = map<RenameMarks[string]>(o["gRenK"]);
  const next = {
    ...without(state, [...ON_TV, ...ON_PC]),
    ...records,
    ...{ pd, profiles, prof: profiles.some((p) => p.id === prof) ? prof : profiles[0]!.id },
    ...(isDated(o) && { renAt }),
    ...(edited.size && {
      profK: Object.fromEntries(profiles.map((p) => [p.id, edited.has(p.id) ? "" : entryText(p)])),
    }),
    grenK: map<RenameMarks[string]>(o["gGrenK"]),
    ord: unique(state.ord.map(names.shown)),
    lock: unique(state.lock.map(names.shown)),
    rem: moved(state.rem, o, guideTime),
    queue: list<ItemId>(o["queue"]),
    rules: rekeyed(list(o["recRules"]), normName),
    pad: typeof o["recPad"] === "number" ? o["recPad"] : state.pad,
    o: { ...without(o, TV_OPTIONS), lastId, lastAt, qhist },
  } as unknown as T;
  dropGone(next);
  return next;
}
