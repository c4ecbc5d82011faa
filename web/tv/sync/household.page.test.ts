/*
 * Plays random households, one per seed, and judges whether their televisions end up showing what
 * a diary of the gestures calls for. Only one television is live at a time: `at` parks the
 * contents of the shared state S in `homes` and puts those of the next one in their place.
 * Gestures and `shown` spell their keys and values alike, which is what makes diary and screens
 * comparable. After the random steps the televisions are visited in rounds, so that the last
 * gestures get around before the verdict.
 */
import { expect, test, vi } from "vitest";
import { Account } from "../../../test/gsync";
import { catalogue, Diary, type Dice, dice, judge, type Provider } from "../../../test/sync/world";
import { stampAccountWide } from "../../common/account/exchange";
import { tell } from "../../js/changes";
import { toggleLater } from "../../js/lib/later";
import { DAY } from "../../js/lib/units";
import { gestureAt, posChanged, type State, setOpt } from "../../js/store";
import type { CatalogItem, Source } from "../../js/types/catalog";
import { C } from "../ctx";
import { addHist, D, itemKey, opt, reindex, S, setHidden, setHiddenItems, setPos, toggleFav } from "../data";
import { changeProfile, cur, curId, follow } from "../profiles/who";
import { forgetHist, forgetPos, installSync, resetSent, SY, syncNow } from "../sync";

/*
 * Televisions of one account, each with its subscriptions in its own order and with a clock of its own, used through the
 * functions behind their keys. `test/sync.test.ts` plays households of all faces, without the engines.
 */

const RUNS = 30;
/**
 * Added to the true time by `pass`. The last one puts a clock that should say 2026 into early
 * 1976, still after the epoch, so its dates stay positive.
 */
const SKEWS: Record<string, number> = { salon: 0, chambre: 200 * DAY, cuisine: -50 * 365 * DAY };
const PEOPLE = ["p0", "p1"];

let google = new Account();
/**
 * The true time, which `gsync.time` answers. It only moves forward, also from one household to the
 * next.
 */
let time = Date.UTC(2026, 0, 1);

interface Home {
  state: State;
  /** The gestures that it knows of. */
  known: Set<number>;
  /** Whether it has the account yet. */
  joined: boolean;
}
const homes = new Map<string, Home>();
let here = "";
let known = new Set<number>();
let joined = false;

function pass(minutes: number): void {
  time += minutes * 60_000;
  vi.setSystemTime(time + SKEWS[here]!);
}

function setJoined(on: boolean): void {
  joined = on;
  SY.status = { signedIn: on };
}

function at(name: string, order: readonly Provider[] = []): void {
  if (here) homes.set(here, { state: { ...S }, known, joined });
  here = name;
  pass(0);
  // Ids go by position, so they differ between televisions: the order two, one makes "a" stand for
  // provider two, where elsewhere it is one. Gestures are therefore noted by item key.
  const ids = new Map(order.map((p, i) => ["ab"[i]!, p]));
  const source = ([id, h]: [string, Provider]): Source => ({ id, kind: "xt", name: "", h, u: "me", at: 0 });
  const fresh = {
    ...{
      srcs: [...ids].map(source),
      ch: catalogue(ids),
      fav: [],
      pos: {},
      sp: {},
      ren: {},
      tvh: [],
      rem: [],
    },
    ...{ lists: [{ id: "l1", name: "Soir", ids: [] }], tvHid: { live: [], film: [], serie: [] }, tvHidK: [] },
    ...{ hist: [], ord: [], lock: [], pin: "", lockAuto: true, tmdb: "", profiles: [] },
    o: {
      ...{ merge: "off", mergeVod: false, syncSrcs: false, boxAsked: 1, gboxAt: Date.now() },
      gProfiles: PEOPLE.map((id) => ({ id, name: id, color: "#3da9ff", kids: false })),
    },
  };
  // S is emptied and refilled in place because the engines hold this very object. A key that the
  // next state lacks would otherwise stay from the previous television.
  for (const k of Object.keys(S)) Reflect.deleteProperty(S, k);
  const home = homes.get(name);
  Object.assign(S, home?.state ?? fresh);
  known = home?.known ?? new Set();
  setJoined(!!home?.joined);
  posChanged();
  reindex();
  resetSent();
}

/**
 * Each does its gesture on the live television and answers what should be seen from then on, or
 * undefined when it doesn't apply to the item. Keys that begin with the profile's id belong to
 * that profile; `ren`, `gren` and `skip` are common to all.
 */
const ACTS: ((c: CatalogItem, key: string, d: Dice) => [key: string, value: unknown] | undefined)[] = [
  (c, key) => [`${curId()} fav ${key}`, toggleFav(c.id)],
  (c, key) => {
    const on = toggleLater(S, c.id);
    tell("lists");
    return [`${curId()} in later ${key}`, on];
  },
  (c, key) => {
    const list = S.lists.find((l) => l.id === "l1");
    if (!list) return;
    const on = !list.ids.includes(c.id);
    list.ids = on ? [...list.ids, c.id] : list.ids.filter((id) => id !== c.id);
    tell("fav");
    return [`${curId()} in l1 ${key}`, on];
  },
  (c, key, d) => {
    if (c.type === undefined) return;
    const url = `http://vod/${key}.mkv`;
    // The 1 + keeps a position from being 0, which would take the branch that forgets and be noted
    // as empty.
    const t = S.pos[url] && d.chance(0.3) ? "" : 1 + d.below(1e6);
    if (t) setPos(url, t, 2e6, { sid: c.id });
    else forgetPos([url], false);
    return [`${curId()} pos ${url}`, t];
  },
  (c, key, d) => {
    if (c.type) return;
    const off = S.tvh!.includes(c.id) && d.chance(0.4);
    if (off) forgetHist([c.id], false);
    else addHist(c);
    return [`${curId()} hist ${key}`, !off];
  },
  (c, key) => {
    const on = !S.tvHidK!.includes(key);
    setHiddenItems([c], on);
    return [`${curId()} hide ${key}`, on];
  },
  ({ type = "live", group }) => {
    const on = !S.tvHid![type]!.includes(group);
    setHidden(type, [group], on);
    return [`${curId()} group ${type}|${group}`, on];
  },
  (c, key, d) => {
    const { [c.id]: old, ...others } = S.ren;
    const name = old && d.chance(0.4) ? "" : `t${d.below(1e6)}`;
    S.ren = name ? { ...others, [c.id]: name } : others;
    tell("catalogue");
    return [`ren ${key}`, name];
  },
  ({ group }, _, d) => {
    const names = opt("gGrenK");
    const name = names[group]?.[0] && d.chance(0.4) ? "" : `t${d.below(1e6)}`;
    // This pair is written without a helper that would date it, so it brings its own date,
    // reckoned with that of the former name.
    void setOpt("gGrenK", { ...names, [group]: [name, gestureAt(names[group]?.[1])] });
    return [`gren ${group}`, name];
  },
  () => {
    const kids = !cur().kids;
    changeProfile(cur(), { kids });
    return [`kids ${curId()}`, kids];
  },
  (_c, _, d) => {
    void setOpt("skip", 1 + d.below(600));
    return ["skip", opt("skip")];
  },
];

/**
 * False, 0, null and undefined all become empty text, so whatever was switched off is noted in one
 * way.
 */
const text = (v: unknown): string => (v === true ? "true" : String(v || ""));

function shown(): Record<string, string> {
  const p = curId();
  // Local ids become item keys, the same on every television. An id without an item is shown as it
  // is rather than dropped.
  const key = (id: string) => (D.byId.has(id) ? itemKey(D.byId.get(id)!) : id);
  const all: [string, unknown][] = [
    ...S.fav.map((id): [string, unknown] => [`${p} fav ${key(id)}`, true]),
    ...S.lists.flatMap((l) => l.ids.map((id): [string, unknown] => [`${p} in ${l.id} ${key(id)}`, true])),
    ...Object.entries(S.pos).map(([url, at]): [string, unknown] => [`${p} pos ${url}`, Object(at).t]),
    ...S.tvh!.map((id): [string, unknown] => [`${p} hist ${key(id)}`, true]),
    ...S.tvHidK!.map((k): [string, unknown] => [`${p} hide ${k}`, true]),
    ...Object.entries(S.tvHid!).flatMap(([type, names]) =>
      names.map((name): [string, unknown] => [`${p} group ${type}|${name}`, true]),
    ),
    ...Object.entries(S.ren).map(([id, name]): [string, unknown] => [`ren ${key(id)}`, name]),
    ...Object.entries(opt("gGrenK")).map(([own, [name]]): [string, unknown] => [`gren ${own}`, name]),
    ...opt("gProfiles").map((q): [string, unknown] => [`kids ${q.id}`, q.kids]),
    ["skip", S.o.skip],
  ];
  return Object.fromEntries(all.map(([k, v]) => [k, text(v)]));
}

async function household(seed: number): Promise<void> {
  const d = dice(seed);
  const diary = new Diary();
  /** What the account's document knows of. */
  let told = new Set<number>();
  const run = async () => {
    pass(1);
    setJoined(true);
    const { writes } = google;
    google.refuses = d.chance(0.1) ? 2 : 0;
    for (const n of told) known.add(n);
    await syncNow();
    // The document has learned what this television knows only if the run wrote; a run that just
    // read, or was refused, leaves `told` as it was.
    if (google.writes > writes) told = new Set(known);
  };
  const change = async (to: string) => {
    if (curId() !== to) follow(to);
    await run();
  };

  google = new Account();
  homes.clear();
  // With `here` empty, the first `at` parks nothing of the previous household.
  here = "";
  const names = Object.keys(SKEWS).slice(0, 2 + d.below(2));
  for (const name of names) at(name, d.shuffled(["one", "two"]));
  for (let i = 0; i < 120; i++) {
    at(d.pick(names));
    pass(1 + d.below(20));
    // At first, each is used alone for a while.
    const does = i < 20 ? 0 : d.below(10);
    // From step 20 on, 0 to 5 is a gesture, 6 to 8 a run, and 9 a change of profile followed by a
    // run.
    if (does > 8) await change(d.pick(PEOPLE));
    else if (does > 5) await run();
    else {
      const c = d.pick(S.ch);
      const done = d.pick(ACTS)(c, itemKey(c), d);
      // The number that the diary gives is added after noting, so that later gestures here count
      // as made in knowledge of this one.
      if (done) known.add(diary.note([done[0], text(done[1])], known, !joined));
      // As a moment after each key.
      C.dateGestures!();
      if (joined) await stampAccountWide();
    }
  }
  const views = new Map<string, Record<string, string>>();
  // Three rounds, as what the last television brings must still reach the first, and a run may be
  // refused on the way. Each visit replaces the view of the one before, so the last round is
  // judged.
  for (const name of [...names, ...names, ...names]) {
    at(name);
    const view = {};
    // `shown` tells only of the profile being followed, so both are followed in turn and their
    // entries joined.
    for (const p of PEOPLE) {
      await change(p);
      await run();
      Object.assign(view, shown());
    }
    views.set(name, view);
  }
  // A step notes one gesture at most, so 120 numbers cover all of them.
  const everything = new Set(Array.from({ length: 120 }, (_, n) => n));
  judge(
    [...views.values()].map((view) => ({ shown: () => view })),
    diary.wishes(everything, "wrong"),
  );
}

test("no gesture is lost or undone between televisions, whatever their clocks say", async () => {
  // Only Date is faked: real timers keep running, so whatever waits on one during a run can still
  // finish.
  vi.useFakeTimers({ toFake: ["Date"], now: time });
  globalThis.gsync = {
    // `google` is looked up at each call, since every household gets a new Account while this
    // object and `installSync` are set up once.
    status: () => google.host.status(),
    get: () => google.host.get(),
    put: (document) => google.host.put(document),
    time: async () => time,
  };
  installSync();
  const failed: string[] = [];
  for (let seed = 1; seed <= RUNS; seed++)
    await household(seed).catch((e: Error) => failed.push(`household ${seed}: ${e.message}`));
  vi.useRealTimers();
  expect(failed).toEqual([]);
});
