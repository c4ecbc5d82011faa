import type { ItemId, Source } from "../types/catalog";
import type { GuideOffset } from "../types/guide";
import type { Reminder } from "../types/state";
import type { DatedValue, Parental, PortableKey, SharedData, SourceFields, SourceMark } from "../types/sync";
import { guideTime, shownTime } from "./epg";
import { dateOf } from "./gestures";
import { type Bag, bare, same } from "./objects";
import { maskUrl } from "./redact";
import { hostOf, type KeyIndex, keysOf, presentId, receivedIds, remembering, sentIds } from "./synckeys";
import {
  accountTag,
  alive,
  byKey,
  hasPw,
  joinPar,
  mergeShared,
  movedSrcs,
  openPw,
  type ParentalState,
  parOf,
  planRem,
  planSrcs,
  pwTag,
  reconcileRem,
  reconcileSet,
  reconcileSrcs,
  reconcileVal,
  type SourcePlan,
  sealSrcs,
  setPar,
  srcData,
  srcKey,
  VALUES,
  wins,
} from "./syncshared";

/** What the engine reads and changes of the state. */
export interface SharedState extends ParentalState {
  srcs: Source[];
  ord: string[];
  tmdb: string;
  rem: Reminder[];
}

/** What differs between the faces. */
export interface SharedHooks {
  S: SharedState;
  /** The time to date gestures by. */
  now(): number;
  /** The time by which reminders are over, and removals forgotten: this device's clock may be wrong by months. */
  trueNow(): number;
  /** Changes options, the store's way. The marks of this device are one of them: `shared`. */
  setOpts(values: Bag): void;
  /** The account's address, empty when there is none: without it no secret is sealed or opened. */
  email(): string;
  srcsOn(): boolean;
  setsOn(): boolean;
  /** The options that all devices share, with their defaults. */
  options: Readonly<Bag>;
  /** The appearance of this kind of device. */
  look?: { key: "lookTv" | "lookApp"; on(): boolean; get(): unknown; set(value: unknown): void };
  /** Rejects when the source was not added: the next run tries again. */
  addSrc(d: SourceFields, secret: string): Promise<unknown>;
  removeSrc(s: Source): unknown;
  updateSrc(s: Source, d: SourceFields, secret: string): Promise<unknown>;
  /** Whether the secret of a source couldn't be unwrapped at this start, and is only kept aside. */
  locked?(s: Source): boolean;
  /** Whether a new source, or what was changed of a known one, hasn't been loaded yet: it may be mistyped. */
  trying?(s: Source): boolean;
  /** The way from the stored starts of reminders to the shown ones. */
  shift?(): GuideOffset;
  /** Where categories are shown under names of the user's: the provider's names for those, and back. */
  names?: { own(shown: readonly string[]): string[]; shown(own: readonly string[]): string[] };
  toast(text: string): void;
  log?(line: string): unknown;
  /** Before the first exchange with another account than the last one. */
  onAccount?(): void;
  onSet?(): void;
  onPar?(): void;
}

/**
 * The marks of this device. `who` tells with which account they were exchanged, `met` which settings were looked at
 * before: what stands there without a mark since is somebody's choice, unless it is the default of a new version.
 * `first` tells that nothing was exchanged with that account yet, `alone` that this device joins its first: 2 once it has
 * met the people there. `ks` are the keys of the items in `FAMILY`: the catalogue may lose them.
 */
export type Marks = Partial<SharedData> & {
  who?: string;
  met?: readonly string[] | 1;
  first?: 1;
  alone?: 1 | 2;
  ks?: Record<ItemId, PortableKey>;
};

/**
 * The settings that versions looked at which noted no names. Their number is fixed. Three that came last are missing:
 * such devices have marks of them and never took the values.
 */
const MET =
  "lang audioLang autoNext skip normalize subAuto subSize subColor subBg subPos stability xtFmt zapFast tshift merge epgOffset remindLead wxCity mergeVod prefQuality nextCountdown introSkip osKey homeHide homeShow homeEve likes sportTeams progFav famIds".split(
    " ",
  );

/** The one setting that names items: a list that all profiles see. */
const FAMILY = "famIds";

export interface SharedRun {
  /** What to write into the document. */
  merged: SharedData;
  /** Something here is different. */
  changed: boolean;
  /** Sources came, went or changed: catalogue and guide are to be loaded. */
  reload: boolean;
}

export interface SharedEngine {
  /** Dates what was done here since the last time. Answers a copy of the marks. */
  stamp(idx: KeyIndex): Promise<Marks>;
  /**
   * Joins those marks with what the document holds, and brings this device to the result. Without marks the account
   * decides everything.
   */
  apply(local: Marks, remote: Partial<SharedData> | null | undefined, idx: KeyIndex): Promise<SharedRun>;
}

const copy = <T>(v: T): T => JSON.parse(JSON.stringify(v));
const isWrapped = (v: unknown): boolean => typeof v === "string" && v.startsWith("v1:");
const called = ({ name, h, url = "" }: SourceFields): string => `« ${name || h || maskUrl(url)} »`;

/** `mine`, a moment older wherever the account has a greater value of the same date: all devices then take that. */
function conceding(mine: Marks, theirs: Partial<SharedData>): Marks {
  const older = (a?: DatedValue | null, b?: DatedValue | null): DatedValue | null | undefined => {
    const tied = a && b && dateOf(a[1]) && dateOf(a[1]) === dateOf(b[1]);
    return tied && JSON.stringify(b[0]) > JSON.stringify(a[0]) ? [a[0], a[1] - 1] : a;
  };
  const out: Bag = { ...mine };
  for (const k of VALUES) out[k] = older(mine[k], theirs[k]);
  const set = bare(mine.set);
  for (const key in set) set[key] = older(set[key], theirs.set?.[key])!;
  const srcs = bare(mine.srcs);
  const said = ({ d, pe }: SourceMark) => JSON.stringify([d, pe]);
  for (const key in srcs) {
    const [a, b] = [srcs[key]!, theirs.srcs?.[key]];
    if (b && dateOf(b.at) === dateOf(a.at) && said(b) > said(a)) srcs[key] = { ...a, at: a.at - 1 };
  }
  return { ...out, set, srcs };
}

/** The engine that brings subscriptions, settings and reminders of an account to every device. */
export function makeShared(h: SharedHooks): SharedEngine {
  const { S } = h;
  const marks = (): Marks => (S.o["shared"] as Marks | undefined) ?? {};
  const keep = (next: Marks): void => {
    if (!same(next, marks())) h.setOpts({ shared: next });
  };
  const secretOf = (s?: Source) => (s && hasPw(s.kind) ? (s.p ?? "") : "");
  const tagOf = (s?: Source) => (s && hasPw(s.kind) ? pwTag(s.p ?? "") : "");
  const locked = () => S.srcs.filter((s) => h.locked?.(s));
  /** The sources but for the one that is being tried. */
  const settled = () => S.srcs.filter((s) => !h.trying?.(s));
  const shift = () => h.shift?.() ?? 0;

  /** Category names as the account has them: those held already, when they mean what is here. */
  const own = (here: string[], held?: string[] | null): string[] => {
    if (!h.names) return here;
    return held && same(h.names.shown(held), here) ? held : h.names.own(here);
  };
  const shown = (names: readonly string[]): string[] => h.names?.shown(names) ?? [...names];

  /** The parental block. What only a newer version knows of it stays as it came. */
  const parental = (): Parental => {
    const p = parOf(S);
    const held = marks().par?.[0];
    return { ...held, ...p, lock: own(p.lock, held?.lock) };
  };

  const family = (): ItemId[] | undefined => S.o[FAMILY] as ItemId[] | undefined;
  /** The settings as the account has them. */
  const settings = (idx: KeyIndex): Bag => {
    const ids = family();
    return ids ? { ...S.o, [FAMILY]: sentIds(ids, remembering(idx, marks().ks)) } : S.o;
  };

  /** Brings the family's list to the present ids of its items, and remembers what they are. */
  function settleFamily(idx: KeyIndex): void {
    const ids = family();
    if (!ids?.length) return;
    const known = remembering(idx, marks().ks);
    const now = [...new Set(ids.map((id) => presentId(id, known)))];
    keep({ ...marks(), ks: keysOf(now, known) });
    if (!same(now, ids)) h.setOpts({ [FAMILY]: now });
  }

  const whose = () => accountTag(h.email());
  /** Settings that can be read: the secrets among them may be out of reach at this start. */
  const open = () => Object.keys(h.options).filter((key) => !isWrapped(S.o[key]));

  /**
   * The marks for another account. What was dated in the last one is merely found here: without a mark, it will count
   * so. Secrets have to be sealed anew, and what was removed there was removed from that account alone.
   */
  function elsewhere({ srcs = {}, rem, ks }: Marks): Marks {
    const kept = bare<SourceMark>();
    for (const [key, m] of Object.entries(srcs)) if (alive(m)) kept[key] = { ...m, pe: "" };
    return { srcs: kept, par: [parental(), 0], ...(rem && { rem }), ...(ks && { ks }) };
  }

  function stampNow(idx: KeyIndex, now: number): Marks {
    settleFamily(idx);
    const who = whose();
    const held = marks();
    const other = !!who && !!held.who && who !== held.who;
    const out: Marks = other ? elsewhere(held) : { ...held };
    if (other || !held.par) out.first = 1;
    // An old backup, or the wish for all that the account has, takes the marks of a device that was with one.
    if ((held.alone && held.first) || !(held.par || held.who || S.o["seen"])) out.alone = 1;
    if (who) out.who = who;
    if (who !== held.who && who) h.onAccount?.();
    if (h.srcsOn()) {
      const readable = settled().filter((s) => !h.locked?.(s));
      // A key that is missing may be that of a source left out.
      out.srcs = reconcileSrcs(readable, out.srcs, now, readable.length === S.srcs.length);
    } else {
      // What goes while this device doesn't follow is nobody's removal.
      out.srcs = bare(out.srcs);
      for (const [key, m] of Object.entries(out.srcs)) out.srcs[key] = { ...m, here: 0 };
    }
    if (h.setsOn()) {
      // Before that was noted at all, each had a mark.
      const met = Array.isArray(out.met) ? out.met : MET.filter((key) => out.met || out.set?.[key]);
      const set = bare(out.set);
      for (const key of open()) {
        // The value that a mark from before tells of never came: this version is the first to follow it.
        if (!met.includes(key)) delete set[key];
        else if (S.o[key] !== undefined && !same(S.o[key], h.options[key])) set[key] ??= [null, 0];
      }
      out.set = reconcileSet(settings(idx), set, open(), now);
      out.met = [...new Set([...met, ...open()])];
    }
    out.ord = reconcileVal(own(S.ord, out.ord?.[0]), out.ord, now);
    // Whoever has erased a device chooses no code for the family before he hears of theirs.
    out.par = out.first ? [parental(), 0] : reconcileVal(parental(), out.par, now);
    if (!isWrapped(S.tmdb)) out.tmdb = reconcileVal(S.tmdb || "", out.tmdb, now);
    if (h.look?.on()) out[h.look.key] = reconcileVal(h.look.get(), out[h.look.key], now);
    const rem = S.rem.map((r) => ({ ...r, s: shownTime(r.s, shift()) }));
    out.rem = reconcileRem(rem, idx, out.rem, now);
    keep(out);
    return out;
  }

  /** Everything that needs no waiting. */
  function applyValues(m: SharedData, mine: Marks, idx: KeyIndex): boolean {
    let changed = false;
    const take = (mark: DatedValue | null | undefined, held: DatedValue | null | undefined, here: unknown) =>
      !!mark && (wins(held, mark) || isWrapped(here)) && !same(mark[0], here) && (changed = true);

    const values: Bag = {};
    const here = settings(idx);
    if (h.setsOn())
      for (const [key, mark] of Object.entries(m.set))
        if (Object.hasOwn(h.options, key) && take(mark, mine.set?.[key], here[key])) values[key] = mark[0];
    if (Array.isArray(values[FAMILY])) values[FAMILY] = receivedIds(values[FAMILY], idx);
    if (Object.keys(values).length) {
      h.setOpts(values);
      h.onSet?.();
    }
    if (take(m.ord, mine.ord, own(S.ord, m.ord?.[0]))) S.ord = shown(m.ord![0] ?? []);
    if (take(m.par, mine.par, parental())) {
      const [par] = m.par!;
      setPar(S, { ...par, ...(par.lock && { lock: shown(par.lock) }) }, h.setOpts);
      h.onPar?.();
    }
    if (take(m.tmdb, mine.tmdb, S.tmdb || "")) S.tmdb = m.tmdb![0];
    const { look } = h;
    if (look?.on() && take(m[look.key], mine[look.key], look.get())) look.set(m[look.key]![0]);
    return changed;
  }

  function applyReminders(m: SharedData, idx: KeyIndex, now: number): boolean {
    const { add, remove } = planRem(S.rem, m.rem, idx, now);
    if (!add.length && !remove.length) return false;
    const kept = S.rem.filter((r) => !remove.includes(r.id));
    S.rem = [...kept, ...add.map((r) => ({ ...r, s: guideTime(r.s, shift()) }))];
    return true;
  }

  /** Marks of the sources as they are, older than any gesture. */
  const asFound = (): Record<string, SourceMark> =>
    Object.fromEntries(
      [...byKey(S.srcs)].map(([key, s]) => [
        key,
        { d: srcData(s), at: 1, del: 0, pe: "", pt: tagOf(s), here: 1 },
      ]),
    );

  /**
   * Notes what a source became here: `secret` is what it was given, nothing when it was removed. Until then its mark
   * stays as it was, and the next run plans the same. What the user changed meanwhile differs from the note.
   */
  function settleSrc(key: string, m: SourceMark, secret?: string): void {
    const pt = secret !== undefined && hasPw(m.d.kind) ? pwTag(secret) : "";
    const mark: SourceMark = { ...m, here: secret === undefined ? 0 : 1, pt };
    keep({ ...marks(), srcs: { ...marks().srcs, [key]: mark } });
  }

  /** The account's key of a source whose secret is out of reach. A portal's holds the secret: its address must do. */
  function keyOfLocked(s: Source, m: SharedData): string {
    if (s.kind !== "stk") return srcKey(s);
    const others = byKey(S.srcs);
    const start = `K|${hostOf(s.url)}|`;
    return Object.keys(m.srcs).find((k) => k.startsWith(start) && alive(m.srcs[k]) && !others.has(k)) ?? "";
  }

  /** Adds, removes and changes sources; answers what to tell of it. */
  async function applySources(m: SharedData, mine: Marks, plan: SourcePlan, shut: Map<string, Source>) {
    const said: string[] = [];
    let reload = false;
    const secret = async (mark: SourceMark) => (hasPw(mark.d.kind) ? openPw(mark.pe, h.email()) : "");
    const has = (key: string) => byKey(S.srcs).has(key);
    /** Whether the user changed the source since it was compared: that is the later gesture. */
    const touched = (key: string, s: Source) => {
      if (h.trying?.(s) || !S.srcs.includes(s)) return true;
      const held = shut.has(key) ? undefined : mine.srcs?.[key];
      return !!held && (!same(srcData(s), held.d) || tagOf(s) !== (held.pt ?? ""));
    };
    /** Loading takes minutes, in which the device may be switched off: the outcome is noted as soon as it shows. */
    const carryOut = async (work: unknown, shows: () => boolean, note: () => void) => {
      const early = shows();
      if (early) note();
      const failed = await Promise.resolve(work).then(
        () => false,
        () => true,
      );
      if (!early && shows()) note();
      reload ||= !failed;
      return !failed;
    };

    const moved = new Set<unknown>();
    for (const { s, k, m: mark } of movedSrcs(plan)) {
      const [key, p] = [srcKey(s), await secret(mark)];
      if ((hasPw(mark.d.kind) && !p) || has(k) || touched(key, s)) continue;
      moved.add(k).add(s);
      const note = () => {
        settleSrc(key, m.srcs[key]!);
        settleSrc(k, mark, p);
      };
      await carryOut(h.updateSrc(s, mark.d, p), () => srcKey(s) === k && p === secretOf(s), note);
    }
    for (const { k, m: mark } of plan.add) {
      if (moved.has(k)) continue;
      const p = await secret(mark);
      // The user may have added it meanwhile.
      if ((hasPw(mark.d.kind) && !p) || has(k)) continue;
      const note = () => settleSrc(k, mark, p);
      if (await carryOut(h.addSrc(mark.d, p), () => has(k), note)) said.push(`${called(mark.d)} ajoutée`);
    }
    for (const s of plan.remove) {
      const key = srcKey(s);
      if (moved.has(s) || touched(key, s)) continue;
      const note = () => settleSrc(key, m.srcs[key]!);
      if (await carryOut(h.removeSrc(s), () => !has(key), note)) said.push(`${called(srcData(s))} retirée`);
    }
    const updates = plan.update.map(({ s, m: mark }) => ({ s, mark, key: srcKey(s) }));
    for (const [key, s] of shut) if (m.srcs[key]) updates.push({ s, mark: m.srcs[key], key });
    for (const { s, mark, key } of updates) {
      const p = await secret(mark);
      if ((hasPw(mark.d.kind) && !p) || touched(key, s)) continue;
      const note = () => settleSrc(key, mark, p);
      const done = () => same(srcData(s), mark.d) && p === secretOf(s);
      // The same password sealed on two devices gives two texts: that is no reason to load everything again.
      if (done()) note();
      else await carryOut(h.updateSrc(s, mark.d, p), done, note);
    }
    return { said, reload };
  }

  return {
    async stamp(idx) {
      stampNow(idx, h.now());
      if (h.srcsOn() && h.email()) {
        const sources = byKey(settled());
        const srcs = await sealSrcs(copy(marks().srcs ?? {}), (key) => sources.get(key)?.p, h.email());
        keep({ ...marks(), srcs });
      }
      return copy(marks());
    },

    async apply(local, remote, idx) {
      const [now, age] = [h.now(), h.trueNow()];
      const pulling = !Object.keys(local).length;
      // The account's answer took its time: what was done meanwhile counts.
      const stamped: Marks = pulling ? { srcs: asFound() } : stampNow(idx, now);
      // Another device may write at the same moment: this one joins until the account has its block, or a later one.
      const [theirs, own] = [remote?.par, local.par];
      const isTold = !local.first && !!theirs && (same(theirs, own) || dateOf(theirs[1]) > dateOf(own?.[1]));
      const joins = !!local.alone && !isTold;
      if (joins && theirs) remote = { ...remote, par: joinPar(theirs, parental()) };
      const mine = pulling ? {} : conceding(stamped, remote ?? {});
      const m = mergeShared(mine, remote, age);

      let changed = applyValues(m, mine, idx);
      settleFamily(idx);
      // What is over by either clock would be gone again at once.
      changed = applyReminders(m, idx, Math.max(now, age)) || changed;

      const shut = new Map(locked().flatMap((s) => [[keyOfLocked(s, m), s] as const]));
      shut.delete("");
      if (pulling) mine.srcs = stamped.srcs!;
      const plan = h.srcsOn() ? planSrcs(settled(), m.srcs, mine.srcs) : { add: [], remove: [], update: [] };
      // What this device has by its marks alone is being changed, or was removed.
      plan.add = plan.add.filter(({ k }) => !shut.has(k) && !stamped.srcs?.[k]?.here);
      const waits = new Set([...plan.remove, ...plan.update.map(({ s }) => s)].map(srcKey));

      const { met, ks } = marks();
      // The document is that of the account for which the marks were made: somebody else may have signed in since.
      const who = local.who || whose();
      const next: Marks = { ...copy(m), ...(who && { who }), ...(ks && { ks }) };
      if (joins) next.alone = local.alone!;
      // What this device doesn't follow, it hasn't met.
      if (h.setsOn()) next.met = Array.isArray(met) ? met : open();
      else next.set = {};
      if (h.look && !h.look.on()) next[h.look.key] = null;
      for (const [key, mark] of Object.entries(next.srcs!)) {
        const held = stamped.srcs?.[key];
        if (waits.has(key)) next.srcs![key] = held!;
        else Object.assign(mark, { here: held?.here ?? 0, pt: held?.pt ?? "" });
      }
      const present = new Set(S.rem.map((r) => r.id));
      for (const [id, mark] of Object.entries(next.rem!)) mark.here = present.has(id) ? 1 : 0;
      keep(next);

      const { said, reload } = await applySources(m, mine, plan, h.srcsOn() ? shut : new Map());
      if (said.length) {
        const line = said.join(", ");
        void Promise.resolve(h.log?.(`[compte] source ${line}`)).catch(() => {});
        if (S.o["syncMsgs"] === true) h.toast(`Compte Google : source ${line}`);
      }
      for (const mark of Object.values(m.srcs)) {
        delete mark.here;
        delete mark.dirty;
        delete mark.pt;
      }
      return { merged: m, changed: changed || reload, reload };
    },
  };
}
