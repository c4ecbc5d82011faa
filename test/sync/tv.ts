/*
 * Plays a television that knows one profile and has the same kinds of gestures as a PC, but other
 * records. `act` changes `st` by hand, while `stamp`, `sync` and `wrote` put a new `st` in its
 * place, so nothing may hold on to the old one across them. `shown` tells the state under the keys
 * of the gestures, and `blind` names those that this device can't show. Category names are never
 * put on the items here: a renaming lives in `grenK` alone.
 */
import { written } from "../../web/common/account/exchange/records";
import { after, clock } from "../../web/js/lib/gestures";
import { finish } from "../../web/js/lib/steps";
import { docText, lacks, readDoc } from "../../web/js/lib/syncdoc";
import type { CatalogItem, ItemType } from "../../web/js/types/catalog";
import { DEF_PROFILE } from "../../web/tv/gconv";
import { known, stamp, type TvRecords, type TvView, taking, wrote } from "../../web/tv/sync/records";
import { type Face, Shelf } from "./device";
import { type Dice, type Provider, plain } from "./world";

const typeOf = (c: CatalogItem): ItemType => c.type ?? "live";
const without = <T>(list: readonly T[], v: T): T[] => list.filter((x) => x !== v);

/** A television that follows the profile "p0", as far as its records go. */
export class Tv implements Face {
  private shelf: Shelf;
  private st: TvRecords;
  /**
   * The time in the last account text that could be read; it is saved with the records.
   */
  private seen = 0;

  constructor(
    private dice: Dice,
    order: readonly Provider[],
  ) {
    this.shelf = new Shelf(order);
    // Names of the records that start as empty objects; those in `lists` below start as empty
    // arrays. Each gets one of its own.
    const maps = "pos sp tvhT favAt favDel posDel histDel hidAt shwAt tvHid renK grenK lm li ren ks".split(
      " ",
    );
    const lists = "fav lists tvh tvHidK edited".split(" ");
    // Built from strings, so the compiler can't tell when a field is missing: a new one in
    // `TvRecords` has to be added here by hand. `profiles` is left out, and the code below copes
    // without it.
    this.st = {
      ...Object.fromEntries([...maps.map((k) => [k, {}]), ...lists.map((k) => [k, []])]),
      ...{ tvhAt: 0, prof: "p0", tvLast: "" },
    } as unknown as TvRecords;
  }

  bring(order: readonly Provider[]): void {
    this.shelf.bring(order);
  }

  /**
   * Has to be asked for again after `st` changes, as the index is made with the `ks` of that
   * moment.
   */
  private view(): TvView {
    return {
      rev: this.shelf.rev,
      idx: this.shelf.index(this.st.ks),
      hasCategory: (type, name) => this.shelf.items.some((c) => typeOf(c) === type && c.group === name),
      nameOf: (id) => {
        const c = this.shelf.byId(id);
        return c && { n: c.name, logo: "" };
      },
    };
  }

  act(time: number): [string, string] | undefined {
    const now = clock(time, this.seen);
    const { st, dice } = this;
    const { idx } = this.view();
    const c = dice.pick(this.shelf.items);
    const key = idx.k(c.id);
    // All ids with this key, the picked one included, since a date or a name may stand under
    // another of them.
    const twins = this.shelf.items.filter((o) => idx.k(o.id) === key).map((o) => o.id);
    const does: Record<string, () => [string, string] | undefined> = {
      fav: () => {
        const held = st.fav.filter((id) => idx.k(id) === key);
        // Reckons with adding and removal on each twin, not just on the picked id.
        const at = after(now, ...twins.flatMap((id) => [st.favAt[id], st.favDel[id]]));
        st.fav = held.length ? st.fav.filter((id) => !held.includes(id)) : [c.id, ...st.fav];
        // Each id that goes gets the date of removal; when adding, the picked one alone is dated.
        if (held.length) for (const id of held) st.favDel[id] = at;
        else st.favAt[c.id] = at;
        return [`p0 fav ${key}`, held.length ? "" : "true"];
      },
      list: () => {
        const list = dice.pick(st.lists);
        // Lists aren't made on the television: until one has come from the account, there is
        // nothing to put items in.
        if (!list) return;
        const held = list.ids.filter((id) => idx.k(id) === key);
        const ids = held.length ? list.ids.filter((id) => !held.includes(id)) : [...list.ids, c.id];
        // Replaces the list and leaves the old object as it was, unlike the PC, which changes it
        // in place.
        st.lists = st.lists.map((l) => (l === list ? { ...l, ids } : l));
        return [`p0 in ${list.id} ${key}`, held.length ? "" : "true"];
      },
      pos: () => {
        if (typeOf(c) === "live") return;
        // The same address as the PC makes from this key, so positions of both meet under one
        // entry.
        const url = `http://vod/${plain(key)}.mkv`;
        const at = after(now, st.pos[url]?.at, st.posDel[url]);
        if (st.pos[url] && dice.chance(0.3)) {
          delete st.pos[url];
          st.posDel[url] = at;
          return [`p0 pos ${url}`, ""];
        }
        const t = 1 + dice.below(1e6);
        st.pos[url] = { t, d: 2e6, at, sid: c.id };
        // Points from the item to the episode, with the same date as the position itself.
        st.sp[c.id] = { at, ep: { id: "1", url, s: 1, n: 2 } };
        return [`p0 pos ${url}`, String(t)];
      },
      hist: () => {
        if (typeOf(c) !== "live") return;
        // The history is one sequence, so the dates of all channels count and not just this one's.
        const at = after(now, ...Object.values(st.tvhT), ...Object.values(st.histDel));
        const held = st.tvh.filter((id) => idx.k(id) === key);
        st.tvh = st.tvh.filter((id) => !held.includes(id));
        // Order and dates are kept apart, in `tvh` and `tvhT`, so an id has to leave both.
        for (const id of held) delete st.tvhT[id];
        if (held.length && dice.chance(0.4)) {
          st.histDel[c.id] = st.histDel[key] = at;
          return [`p0 hist ${key}`, ""];
        }
        // The old entry is gone by now, so a channel watched again moves to the front and stays
        // single.
        st.tvh = [c.id, ...st.tvh];
        st.tvhT[c.id] = st.tvhAt = at;
        return [`p0 hist ${key}`, "true"];
      },
      hide: () => {
        const on = !st.tvHidK.includes(key);
        st.tvHidK = on ? [...st.tvHidK, key] : without(st.tvHidK, key);
        return [`p0 hide ${key}`, on ? "true" : ""];
      },
      group: () => {
        const names = st.tvHid[typeOf(c)] ?? [];
        const on = !names.includes(c.group);
        // Hidden categories are kept by type. `c.group` is still the own name here, so it can be
        // stored and told without a lookup.
        st.tvHid = { ...st.tvHid, [typeOf(c)]: on ? [...names, c.group] : without(names, c.group) };
        return [`p0 group ${typeOf(c)}|${c.group}`, on ? "true" : ""];
      },
      ren: () => {
        const name = st.ren[c.id] && dice.chance(0.4) ? "" : `t${dice.below(1e6)}`;
        // Clears the name under each twin, or an old one could still be shown for this key.
        for (const id of twins) delete st.ren[id];
        if (name) st.ren[c.id] = name;
        return [`ren ${key}`, name];
      },
      gren: () => {
        const name = st.grenK[c.group]?.[0] && dice.chance(0.4) ? "" : `t${dice.below(1e6)}`;
        // An emptied name stays as "" with its date, so that taking it back counts as a gesture
        // too.
        st.grenK = { ...st.grenK, [c.group]: [name, after(now, st.grenK[c.group]?.[1])] };
        return [`gren ${c.group}`, name];
      },
      kids: () => {
        // Before the account has sent profiles, the default one stands in. The next lines copy it,
        // so the shared constant isn't changed.
        const profile = dice.pick(st.profiles ?? [DEF_PROFILE]);
        const kids = !profile.kids;
        const kidsAt = after(now, profile.kidsAt);
        st.profiles = (st.profiles ?? [profile]).map((q) => (q === profile ? { ...q, kids, kidsAt } : q));
        // Notes each id once, however often the profile is changed.
        st.edited = [...new Set([...st.edited, profile.id])];
        return [`kids ${profile.id}`, kids ? "true" : ""];
      },
    };
    return does[dice.pick(Object.keys(does))]!();
  }

  /**
   * Expects a text that can be read, such as the one `sync` gave.
   */
  wrote(text: string): void {
    this.st = wrote(this.st, readDoc(text).accepted!);
  }

  stamp(now: number): void {
    this.st = stamp(this.st, this.view(), clock(now, this.seen));
  }

  /**
   * The order matters: the account's time is noted before `clock` uses it, own gestures are dated
   * before others are taken in, and `known` reads the records only after that.
   */
  sync(text: string, time: number, truth: number): string | undefined {
    const { accepted } = readDoc(text);
    this.seen = accepted?.at ?? this.seen;
    const now = clock(time, this.seen);
    this.stamp(now);
    // One call takes in the whole text, where the PC goes profile by profile. Without a readable
    // text the records stay as they are.
    if (accepted) this.st = finish(taking(this.st, accepted, this.view(), truth)).st;
    const mine = known(this.st, accepted?.profiles ?? [], this.view());
    const doc = finish(written(mine, accepted, truth));
    // Keeps quiet when the account lacks nothing of this. Without a readable text there is nothing
    // to compare with, so one is given in any case.
    if (accepted && !lacks(accepted, doc)) return;
    return docText({ v: 1, at: truth, app: "vyn-tv", ...doc }, truth);
  }

  blind(key: string, shown: Record<string, string>): boolean {
    const [p, kind, list] = key.split(" ");
    // The other profile and the last channel are not told by `shown`, and what is in a list can't
    // be seen while the list itself is missing.
    return p === "p1" || kind === "last" || (kind === "in" && !shown[`p0 list ${list}`]);
  }

  shown(): Record<string, string> {
    const { st } = this;
    const { idx } = this.view();
    const out: Record<string, string> = {};
    for (const id of st.fav) out[`p0 fav ${idx.k(id)}`] = "true";
    for (const l of st.lists) {
      out[`p0 list ${l.id}`] = l.name;
      for (const id of l.ids) out[`p0 in ${l.id} ${idx.k(id)}`] = "true";
    }
    for (const [url, p] of Object.entries(st.pos)) out[`p0 pos ${url}`] = String(p.t);
    for (const id of st.tvh) out[`p0 hist ${idx.k(id)}`] = "true";
    for (const key of st.tvHidK) out[`p0 hide ${key}`] = "true";
    // Put together as type and name, so "News" under "live" gives "p0 group live|News", just as
    // the gesture tells it.
    for (const [type, names] of Object.entries(st.tvHid))
      for (const n of names) out[`p0 group ${type}|${n}`] = "true";
    for (const [id, name] of Object.entries(st.ren)) out[`ren ${idx.k(id)}`] = name;
    // A name taken back is still there as "", but it is no name to show.
    for (const [own, [name]] of Object.entries(st.grenK)) if (name) out[`gren ${own}`] = name;
    // Says nothing of kids until there are profiles.
    for (const q of st.profiles ?? []) out[`kids ${q.id}`] = q.kids ? "true" : "";
    return out;
  }

  save = (): string => JSON.stringify([this.st, this.seen]);
  load(text: string): void {
    // Brings back records and time only. The shelf stays as it is, so the keys are matched with
    // the subscriptions of now.
    [this.st, this.seen] = JSON.parse(text);
    // As an older version stored them: without a word on whether they have their dates.
    this.st.dated = false;
  }
}
