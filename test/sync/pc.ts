/*
 * Plays a device with two profiles: its gestures change the records directly, while stamping,
 * taking in and writing go through the sync code of the app. `act` draws a gesture and tells it as
 * a key and a value, and `shown` tells the state under the same kinds of keys, so the two can be
 * compared. The active profile lies flat in `S`, the other one is parked in `S.pd`. New category
 * names sit on the items of the shelf, so `applyGren` has to follow whatever fills the shelf
 * again.
 */
import { written } from "../../web/common/account/exchange/records";
import { after, clock } from "../../web/js/lib/gestures";
import { finish } from "../../web/js/lib/steps";
import { docText, lacks, readDoc } from "../../web/js/lib/syncdoc";
import { isHidden } from "../../web/js/lib/synchide";
import {
  edited,
  held,
  type LastChannel,
  local,
  localizeDoc,
  type PcRecords,
  type PcView,
  part,
  stamp,
  taking,
  wrote,
} from "../../web/js/sync/records";
import type { CatalogItem, ItemType } from "../../web/js/types/catalog";
import type { ResumePoint } from "../../web/js/types/playback";
import type { Profiles } from "../../web/js/types/sync";
import type { Face } from "./device";
import { Shelf } from "./device";
import { type Dice, type Provider, plain } from "./world";

/**
 * An item without a type counts as live.
 */
const typeOf = (c: CatalogItem): ItemType => c.type ?? "live";
const without = <T>(list: readonly T[], v: T): T[] => list.filter((x) => x !== v);
/**
 * Gives a new array each time: "b" on ["a"] gives ["a", "b"], and once more gives ["a"].
 */
const toggled = <T>(list: readonly T[], v: T): T[] => (list.includes(v) ? without(list, v) : [...list, v]);

/** A PC or phone, as far as its records go. */
export class Pc implements Face {
  private shelf: Shelf;
  private S: PcRecords;
  /**
   * Kept beside `S`, since `stamp` and `taking` hand back a new one; `switchTo` parks it with its
   * profile.
   */
  private last: LastChannel = { lastId: null, lastAt: 0 };
  /**
   * The time in the last account text that could be read. It goes into `clock` along with the
   * device's own time.
   */
  private seen = 0;
  /**
   * Drawn once for the device: with it `bin` can happen and `profile` does nothing, without it the
   * other way round.
   */
  private readonly bins: boolean;

  constructor(
    private dice: Dice,
    order: readonly Provider[],
  ) {
    this.shelf = new Shelf(order);
    this.bins = dice.chance(0.3);
    const profiles = ["p0", "p1"].map((id) => ({ id, name: id, color: "", kids: false }));
    this.S = {
      fav: [],
      lists: [],
      pos: {},
      hist: [],
      hg: [],
      hidK: [],
      ren: {},
      profiles,
      prof: "p0",
      pd: {},
    };
  }

  /**
   * The shelf gathers its items again, so the new category names have to be put on them once more.
   */
  bring(order: readonly Provider[]): void {
    this.shelf.bring(order);
    this.applyGren();
  }

  /**
   * The category's name before any renaming. `_og` comes first, because `group` may already hold
   * the new name.
   */
  private own = (c: CatalogItem) => c._og ?? c.group;

  /**
   * Can be repeated, as it starts from the own name each time. With grenK {News: ["g5", 7]} an
   * item of "News" gets the group "g5" and `_og` "News", and "live|News" in `hg` becomes
   * "live|g5".
   */
  private applyGren = (): void => {
    const renamed = new Map<string, string>();
    for (const c of this.shelf.items) {
      const own = this.own(c);
      // An emptied name is stored as "", so `||` is needed to fall back to the own name.
      const name = this.S.grenK?.[own]?.[0] || own;
      if (name !== c.group) renamed.set(c.group, name);
      c.group = name;
      c._og = own;
    }
    // Splits at the first bar only, so a name may hold bars itself: "live|A|B" is the type "live"
    // and the name "A|B".
    const follow = (key: string) => {
      const at = key.indexOf("|") + 1;
      return key.slice(0, at) + (renamed.get(key.slice(at)) ?? key.slice(at));
    };
    // Parked profiles follow too, because `grenK` is not parked and holds for both. Two categories
    // that now share one name leave a single entry.
    for (const r of [this.S, ...Object.values(this.S.pd)]) if (r.hg) r.hg = [...new Set(r.hg.map(follow))];
  };

  /**
   * Made anew for each use: the index depends on `S.ks` and on the items, and both can change
   * between two steps of a run.
   */
  private view(): PcView {
    const idx = this.shelf.index(this.S.ks);
    // Own names, so a category stays known under its key while it is shown under another name.
    const groups = new Set(this.shelf.items.map((c) => `G|${typeOf(c)}|${this.own(c)}`));
    return {
      rev: this.shelf.rev,
      idx,
      trash: new Set([...this.shelf.bin].map((key) => `C|${key}`)),
      // What lies in the trash is no longer among the items, so the bin is asked as well. The
      // first two characters are the mark of the kind, as in "C|" before an item's key.
      known: (key) =>
        key.startsWith("G|") ? groups.has(key) : this.shelf.bin.has(key.slice(2)) || !!idx.id(key.slice(2)),
      // Gives more than one name when several categories were renamed alike.
      ownNames: (type, name) => [
        ...new Set(this.shelf.items.filter((c) => typeOf(c) === type && c.group === name).map(this.own)),
      ],
      item: (id) => {
        const c = this.shelf.byId(id);
        return c && { n: c.name, live: typeOf(c) === "live" };
      },
    };
  }

  /**
   * Picks an item first, then what is done to it. An empty value means that something was taken
   * back, and undefined that this gesture can't be done now.
   */
  act(time: number): [string, string] | undefined {
    const now = clock(time, this.seen);
    const { S, dice } = this;
    const idx = this.shelf.index(S.ks);
    const c = dice.pick(this.shelf.items);
    if (!c) return;
    const key = idx.k(c.id);
    const p = S.prof;
    // Each id with the same key, the picked one included. Dates and names may stand under any of
    // them.
    const twins = this.shelf.items.filter((o) => idx.k(o.id) === key).map((o) => o.id);
    const does: Record<string, () => [string, string] | undefined> = {
      fav: () => {
        S.favAt ??= {};
        S.favDel ??= {};
        const on = !S.fav.some((id) => idx.k(id) === key);
        // Dates of adding and of removal go in from all twins, since the last gesture may have
        // been made on another id.
        const at = after(now, ...twins.flatMap((id) => [S.favAt![id], S.favDel![id]]));
        // Adding needs one id, but removing has to take each favourite with this key, or a twin
        // would keep it shown.
        for (const id of on ? [c.id] : S.fav.filter((f) => idx.k(f) === key)) {
          S.fav = toggled(S.fav, id);
          (on ? S.favAt : S.favDel)[id] = at;
        }
        return [`${p} fav ${key}`, on ? "true" : ""];
      },
      list: () => {
        const list = S.lists.length ? dice.pick(S.lists) : undefined;
        // The first list has to be made before anything can be put in one; from three lists on no
        // more are made here.
        if (!list || (S.lists.length < 3 && dice.chance(0.3))) {
          const id = `l${dice.below(1e9)}`;
          S.lists = [...S.lists, { id, name: "new", ids: [] }];
          return [`${p} list ${id}`, "new"];
        }
        if (dice.chance(0.2)) {
          S.lists = without(S.lists, list);
          return [`${p} list ${list.id}`, ""];
        }
        if (dice.chance(0.3)) {
          list.name = `n${dice.below(1e6)}`;
          return [`${p} list ${list.id}`, list.name];
        }
        // Out go all ids with this key, so the value "" is true for the key and not just for one
        // id.
        const held = list.ids.filter((id) => idx.k(id) === key);
        list.ids = held.length ? list.ids.filter((id) => !held.includes(id)) : [...list.ids, c.id];
        return [`${p} in ${list.id} ${key}`, held.length ? "" : "true"];
      },
      pos: () => {
        if (typeOf(c) === "live") return;
        // Built from the key and not from the id, as on the television, so that both name the same
        // position for the same item.
        const url = `http://vod/${plain(key)}.mkv`;
        const held = S.pos[url] as ResumePoint | undefined;
        S.posDel ??= {};
        const at = after(now, held?.at, S.posDel[url]);
        // A removal leaves its date in `posDel`; the next gesture on this url reckons with it.
        if (held && dice.chance(0.3)) {
          delete S.pos[url];
          S.posDel[url] = at;
          return [`${p} pos ${url}`, ""];
        }
        const t = 1 + dice.below(1e6);
        S.pos[url] = { t, d: 2e6, at, m: { id: c.id, n: c.name } };
        return [`${p} pos ${url}`, String(t)];
      },
      hist: () => {
        if (typeOf(c) !== "live") return;
        S.histDel ??= {};
        // Dates of all entries and removals count, not just those of this channel, because the
        // history is one sequence in time.
        const at = after(now, ...S.hist.map((h) => h.at), ...Object.values(S.histDel));
        const held = S.hist.filter((h) => idx.k(h.id) === key);
        // Taken out in both cases: watching a channel again moves it to the front and doesn't list
        // it twice.
        S.hist = S.hist.filter((h) => !held.includes(h));
        if (held.length && dice.chance(0.4)) {
          S.histDel[c.id] = S.histDel[key] = at;
          const [next] = S.hist;
          // If the last channel was the one removed, the newest entry left takes its place, or
          // null and 0 when the history is empty.
          if (held.some((h) => h.id === this.last.lastId))
            this.last = { lastId: next?.id ?? null, lastAt: next?.at ?? 0 };
          return [`${p} hist ${key}`, ""];
        }
        S.hist = [{ id: c.id, at }, ...S.hist];
        this.last = { lastId: c.id, lastAt: at };
        return [`${p} hist ${key}`, "true"];
      },
      hide: () => {
        S.hidK = toggled(S.hidK, key);
        return [`${p} hide ${key}`, S.hidK.includes(key) ? "true" : ""];
      },
      group: () => {
        const own = this.view().ownNames(typeOf(c), c.group);
        // One name for several categories hides them all: as many gestures.
        if (own.length !== 1) return;
        // `hg` holds the name as shown here, but the gesture is told under the own name, which
        // other devices share. With "News" shown as "g5", "live|g5" is stored and "live|News" is
        // told.
        const g = `${typeOf(c)}|${c.group}`;
        S.hg = toggled(S.hg, g);
        return [`${p} group ${typeOf(c)}|${own[0]}`, S.hg.includes(g) ? "true" : ""];
      },
      ren: () => {
        const name = S.ren[c.id] && dice.chance(0.4) ? "" : `r${dice.below(1e6)}`;
        // A name may stand under any twin, so all are cleared before one is set. The key has no
        // profile in front, as `switchTo` leaves `ren` alone.
        for (const id of twins) delete S.ren[id];
        if (name) S.ren[c.id] = name;
        return [`ren ${key}`, name];
      },
      gren: () => {
        const own = this.own(c);
        const name = S.grenK?.[own]?.[0] && dice.chance(0.4) ? "" : `g${dice.below(1e6)}`;
        // A name taken back stays as "" with its date, so the removal can be compared with other
        // gestures.
        S.grenK = { ...S.grenK, [own]: [name, after(now, S.grenK?.[own]?.[1])] };
        this.applyGren();
        return [`gren ${own}`, name];
      },
      kids: () => {
        const profile = dice.pick(S.profiles);
        const kids = !profile.kids;
        const kidsAt = after(now, profile.kidsAt);
        S.profiles = S.profiles.map((q) => (q === profile ? { ...q, kids, kidsAt } : q));
        return [`kids ${profile.id}`, kids ? "true" : ""];
      },
      // The trash belongs to all profiles of a device, so it is tried where nobody changes them.
      bin: () => {
        // Nobody sees what is hidden.
        if (!this.bins || S.hidK.includes(key) || S.hg.includes(`${typeOf(c)}|${c.group}`)) return;
        // Told as hiding, and `shown` tells the bin the same way.
        this.shelf.discard(key, true);
        this.applyGren();
        return [`${p} hide ${key}`, "true"];
      },
      // Switching is no gesture to note, so it gives undefined even when it happens.
      profile: () => (this.bins ? undefined : this.switchTo(dice.pick(S.profiles).id)),
    };
    return does[dice.pick(Object.keys(does))]!();
  }

  /**
   * The active profile has no entry in `S.pd`: its fields move in when it is left, and those of
   * the next one move out.
   */
  private switchTo(id: string): undefined {
    const { S } = this;
    if (id === S.prof) return;
    const { fav, favAt, favDel, lists, lm, li, pos, posDel, hist, histDel, hg, hidK, hidAt, shwAt } = S;
    const parked = {
      fav,
      favAt,
      favDel,
      lists,
      lm,
      li,
      pos,
      posDel,
      hist,
      histDel,
      hg,
      hidK,
      hidAt,
      shwAt,
      ...this.last,
    };
    // A profile that was never opened has no entry yet and starts without a last channel.
    const { lastId = null, lastAt = 0, ...next } = S.pd[id] ?? {};
    const { [id]: _, ...others } = S.pd;
    S.pd = { ...others, [S.prof]: parked };
    // Clears each parked field first. Otherwise a field the next profile lacks, such as `favAt`,
    // would keep the dates of the one before.
    const none = Object.fromEntries(Object.keys(parked).map((k) => [k, undefined]));
    Object.assign(S, none, { fav: [], lists: [], pos: {}, hist: [], hg: [], hidK: [] }, next, { prof: id });
    this.last = { lastId, lastAt };
  }

  /**
   * Expects a text that can be read, such as the one `sync` has just given.
   */
  wrote(text: string): void {
    wrote(this.S, readDoc(text).accepted!.profiles);
  }

  stamp(now: number): void {
    this.last = stamp(this.S, this.last, this.view(), clock(now, this.seen));
  }

  /**
   * Own changes get their dates first, then the account's profiles are taken in one by one, and at
   * last the new text is built on what the account held.
   */
  sync(text: string, time: number, truth: number): string | undefined {
    const { accepted } = readDoc(text);
    // Must come before `clock`. A text that can't be read leaves the time known so far.
    this.seen = accepted?.at ?? this.seen;
    const now = clock(time, this.seen);
    this.stamp(now);
    for (const id in accepted?.data) {
      // The view is asked for again in each round, as the round before may have changed records
      // and trash.
      const read = localizeDoc(part(accepted!, id), this.view().idx);
      const how = { histMax: 60, applyGren: this.applyGren };
      const taken = finish(taking(this.S, this.last, read, this.view(), how, truth))();
      this.last = taken.last;
      // The marks carry the same "C|" as in `view`; the bin holds bare keys.
      for (const mark of taken.restore) this.shelf.discard(mark.slice(2), false);
      this.applyGren();
      // What came back may have a name, and be in lists.
      this.stamp(now);
    }
    let mine: Profiles = accepted ?? { profiles: [], data: {} };
    // Each profile is written into the result of the one before, so `mine` grows to hold them all.
    for (const id of held(this.S)) {
      const known = { ...local(this.S, this.last, this.view(), [id]), edited: edited(this.S) };
      mine = finish(written({ ...known, idx: this.view().idx }, mine, truth));
    }
    // Nothing is written when the account lacks nothing of this, so a household without new
    // gestures comes to rest.
    if (accepted && !lacks(accepted, mine)) return;
    return docText({ v: 1, at: truth, app: "vyn-tv", ...mine }, truth);
  }

  /** Names and lists say nothing of what lies in the trash. */
  blind(key: string, shown: Record<string, string>): boolean {
    const [, kind, list] = key.split(" ");
    // Things in a list can't be seen without the list: "p0 in l5 x" needs "p0 list l5".
    if (kind === "in" && !shown[key.replace(/ in .*/, ` list ${list}`)]) return true;
    return /^ren | in /.test(key) && [...this.shelf.bin].some((k) => key.endsWith(` ${plain(k)}`));
  }

  shown(): Record<string, string> {
    const { S } = this;
    const idx = this.shelf.index(S.ks);
    const out: Record<string, string> = {};
    const tell = (p: string, r: Partial<PcRecords>) => {
      for (const id of r.fav ?? []) out[`${p} fav ${idx.k(id)}`] = "true";
      for (const l of r.lists ?? []) {
        out[`${p} list ${l.id}`] = l.name;
        for (const id of l.ids) out[`${p} in ${l.id} ${idx.k(id)}`] = "true";
      }
      for (const [url, point] of Object.entries(r.pos ?? {}))
        out[`${p} pos ${url}`] = String((point as ResumePoint).t);
      for (const h of r.hist ?? []) out[`${p} hist ${idx.k(h.id)}`] = "true";
      for (const key of r.hidK ?? []) out[`${p} hide ${key}`] = "true";
      // Read from the dates and not from `hg`, whose names are those shown on this device.
      for (const key in r.hidAt)
        if (key.startsWith("G|") && isHidden(key, r.hidAt, r.shwAt))
          out[`${p} group ${key.slice(2)}`] = "true";
    };
    // Parked profiles come from `S.pd`, the active one from `S`, where its fields really are.
    for (const [p, r] of Object.entries(S.pd)) if (p !== S.prof) tell(p, r);
    tell(S.prof, S);
    for (const key of this.shelf.bin) out[`${S.prof} hide ${key}`] = "true";
    for (const [id, name] of Object.entries(S.ren)) out[`ren ${idx.k(id)}`] = name;
    for (const [own, [name]] of Object.entries(S.grenK ?? {})) if (name) out[`gren ${own}`] = name;
    for (const q of S.profiles) out[`kids ${q.id}`] = q.kids ? "true" : "";
    const tellLast = (p: string, { lastId }: { lastId?: string | null }) => {
      if (lastId) out[`${p} last`] = idx.k(lastId);
    };
    for (const [p, r] of Object.entries(S.pd)) if (p !== S.prof) tellLast(p, r);
    tellLast(S.prof, this.last);
    return out;
  }

  save = (): string => JSON.stringify([this.S, this.last, this.seen, [...this.shelf.bin]]);
  load(text: string): void {
    const [S, last, seen, bin] = JSON.parse(text);
    // Comes before the trash is set, because `applyGren` at the end reads the names from the new
    // `S`.
    Object.assign(this, { S, last, seen });
    // Walks a copy, since `discard` changes the set. Only keys are stored, so the items are
    // gathered again from the present subscriptions.
    for (const key of [...this.shelf.bin]) this.shelf.discard(key, false);
    for (const key of bin) this.shelf.discard(key, true);
    this.applyGren();
  }
}
