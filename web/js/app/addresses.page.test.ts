/*
 * Checks that likes, lists, names, positions, locks and hiding stay with a playlist's entries when
 * it is loaded again, first on one device, then on several that sync through an account held in
 * memory. The tests share one program and its global state `S`, so each begins by resetting the
 * state and what is remembered of deleted things. `marked` tells that state by entry name, since
 * names can be compared between loads where ids and addresses may differ.
 */
import { beforeAll, expect, inject, test } from "vitest";
import { desktop, reset } from "../../../test/desktop";
import { heedPlaylists } from "../../common/sources";
import { hold, memory } from "../../common/sources/deleted";
import { type Deleted, nothingDeleted } from "../lib/deleted";
import { parseM3U } from "../lib/m3u";
import { getPos, S, type State, setOpt } from "../store";
import type { CatalogItem, Source } from "../types/catalog";
import type { SyncTransport } from "../types/sync";
import { itemKey, visible } from "./catalog";
import type { Ctx } from "./ctx";
import { importList } from "./loaders";
import { refreshSource } from "./refresh";
import { removeSource } from "./sources";

/* Playlists whose addresses tell nothing of the entries: they are others with each load. */

const { h, p } = inject("provider").account;

let ctx: Ctx;
beforeAll(async () => {
  ctx = await desktop();
});

/**
 * The marks are looked up by different keys: id, item key, group or address. One that wasn't
 * carried over to an entry's new key is missing here. A position of 0 would be dropped like no
 * position.
 */
const marks = (c: CatalogItem) =>
  [
    S.fav.includes(c.id) && "liked",
    S.lists[0]?.ids.includes(c.id) && "listed",
    S.o.famIds?.includes(c.id) && "family's",
    S.ren[c.id],
    !visible(c) && "hidden",
    S.lock.includes(c.group) && "locked",
    getPos(c.url!)?.t,
  ].filter(Boolean);
/**
 * Entries without marks are left out, so a mark that slipped to a neighbour shows as a line too
 * many. Sorting makes the order of the catalogue irrelevant.
 */
const marked = () => S.ch.flatMap((c) => (marks(c).length ? [`${c.name}: ${marks(c)}`] : [])).sort();

test.each([
  "places",
  "pass",
  "passes",
  "places-editions",
  "pass-editions",
  "passes-editions",
  "passes-script",
])(
  "what was said of a playlist's entries stays with them, and with no other, when it has %s",
  async (words) => {
    reset();
    hold(nothingDeleted());
    const url = `${h}/get.php?username=demo-s120-${words}&password=${p}`;
    S.srcs.push({ id: "a", kind: "m3u", name: "", at: 0, on: true, url });
    await refreshSource();
    // Neighbours: by their places, each gets the address that the other had.
    const [liked, listed, named] = S.ch as [CatalogItem, CatalogItem, CatalogItem];
    const films = S.ch.filter((c) => c.type === "film");
    // These are films 1, 2, 5 and 6. Both pairs are neighbours, where a mark that follows the
    // place instead of the entry would be noticed.
    const [begun, next, , , hidden, other] = films.slice(1) as CatalogItem[];
    const bare = S.ch.filter((c) => c.type === "live" && !c.tvg);
    Object.assign(S, {
      fav: [liked.id],
      lists: [{ id: "l", name: "Soir", ids: [listed.id] }],
      ren: { [named.id]: "La mienne" },
      hidK: [hidden!, other!, bare.at(-1)!].map(itemKey),
      pos: { [begun!.url!]: { t: 60, d: 100, at: 2 }, [next!.url!]: { t: 30, d: 100, at: 1 } },
      lock: [bare[1]!.group],
      hg: [`film|${films.at(-1)!.group}`],
    });
    const before = marked();
    const loads: number[] = [];
    // Loads 2, 3 and 4 are all held against the marks from before the first of them, so small
    // losses can't add up unseen.
    for (let load = 2; load < 5; load++) {
      expect(await refreshSource()).toBe(true);
      expect(marked(), `load ${load}`).toEqual(before);
      loads.push(S.hidK.length);
    }
    // Nothing was added that would grow with each load.
    expect(loads).toEqual([3, 3, 3]);
  },
);

test("what is hidden and leaves for a while hides nothing that comes to its place", async () => {
  reset();
  hold(nothingDeleted());
  const source: Source = { id: "a", kind: "m3u", name: "", at: 1, on: true, url: "http://tv.example/l.m3u" };
  S.srcs.push(source);
  const hidden = async (names: string) => {
    const entries = [...names].map((name, i) => `#EXTINF:-1,${name}\nhttp://tv.example/play?id=${i}`);
    await importList(source, parseM3U(entries.join("\n")));
    return S.ch.filter((c) => !visible(c)).map((c) => c.name);
  };
  await hidden("ABCDE");
  S.hidK = [itemKey(S.ch[1]!)];
  // B is hidden at `id=1`. Without B, C has that address and must stay visible; B is hidden again
  // once it is back, also at `id=2` when F has taken its old place.
  expect([await hidden("ACDE"), await hidden("ABCDE"), await hidden("AFBCDE")]).toEqual([[], ["B"], ["B"]]);
});

test("what has another name at its address stays hidden though most others came to new ones", async () => {
  reset();
  hold(nothingDeleted());
  const source: Source = { id: "a", kind: "m3u", name: "", at: 1, on: true, url: "http://tv.example/l.m3u" };
  S.srcs.push(source);
  const load = (names: string, at: string) => {
    // Only the first entry keeps its address, `0.mkv`; the other five go from `then1.mkv` to
    // `now1.mkv` and so on. So `a` can be known as the hidden `A` by its address, though most
    // addresses changed.
    const entries = [...names].map(
      (name, i) => `#EXTINF:-1,${name}\nhttp://tv.example/${i ? at : ""}${i}.mkv`,
    );
    return importList(source, parseM3U(entries.join("\n")));
  };
  await load("ABCDEF", "then");
  S.hidK = [itemKey(S.ch[0]!)];
  await load("aBCDEF", "now");
  expect(S.ch.filter((c) => !visible(c)).map((c) => c.name)).toEqual(["a"]);
});

test("once addresses were others, what is hidden stays so with a new name, with another link, and when added again", async () => {
  reset();
  hold(nothingDeleted());
  const link = (host: string) => `http://${host}.example/get.php?username=zoe`;
  const add = (host: string) => {
    S.srcs = [{ id: "a", kind: "m3u", name: "", at: 1, on: true, url: link(host) }];
  };
  const hidden = async (names: string, at: string) => {
    const entries = [...names].map((name, i) => `#EXTINF:-1,${name}\nhttp://tv.example/${at}/${i}.mkv`);
    await importList(S.srcs[0]!, parseM3U(entries.join("\n")));
    return S.ch.filter((c) => !visible(c)).map((c) => c.name);
  };
  add("old");
  await hidden("ABCDEF", "then");
  await hidden("ABCDEF", "now");
  S.hidK = [itemKey(S.ch[2]!)];
  expect(await hidden("ABcDEF", "now")).toEqual(["c"]);
  S.srcs[0]!.url = link("new");
  // The extra entry moves all others by one: `c` goes from `2.mkv` to `3.mkv`, and `B` is now
  // where `c` was. Going by the address alone would hide `B`.
  expect(await hidden("_ABcDEF", "now")).toEqual(["c"]);
  await removeSource(S.srcs[0]!);
  add("new");
  expect(await hidden("__ABcDEF", "now")).toEqual(["c"]);
});

/** Devices of one account with the playlist at `url`, which `load` brings as it is now. */
async function devices(url: string, load: () => Promise<unknown>) {
  // Of the account before, the program may remember that names tell.
  await heedPlaylists({ profiles: [], data: {} });
  const homes = new Map<string, { state: State; deleted: Deleted }>();
  let here = "";
  let [text, writes] = ["", 0];
  const account: SyncTransport = {
    id: "gdrive",
    read: async () => text,
    async write(next) {
      [text, writes] = [next, writes + 1];
      return true;
    },
  };
  const sync = () => ctx.Sync.syncWith(account, true);
  /** Goes to a device, which loads the playlist when it is new or `loads`, and tells what it shows after a run. */
  const at = async (device: string, loads = false) => {
    // The device being left is stored before `reset` replaces the state; the other order would
    // store the wrong one. The account's `text` isn't part of it, so devices learn of each other
    // only through `sync`.
    homes.set(here, { state: { ...S }, deleted: await memory() });
    here = device;
    const home = homes.get(device);
    reset(home?.state ?? { cloud: { email: "zoe@example.com", rt: "", noDrive: false } });
    hold(home?.deleted ?? nothingDeleted());
    if (!home) S.srcs = [{ id: "a", kind: "m3u", name: "", at: 0, on: true, url }];
    if (!home || loads) await load();
    await sync();
    return marked();
  };
  return { at, sync, writes: () => writes };
}

test.each(["places", "pass", "passes", "places-editions", "pass-editions", "passes-script"])(
  "two devices of an account agree on a playlist's entries when it has %s, whenever each loads it",
  async (words) => {
    const url = `${h}/get.php?username=demo-s120-two-${words}&password=${p}`;
    const { at, sync, writes } = await devices(url, refreshSource);
    /** Says something of four neighbours without a guide id, and nothing of all others. */
    const mark = async (from: number) => {
      const [liked, listed, named, hidden] = S.ch.filter((c) => c.type === "film").slice(from);
      S.lists = [];
      // Toggling the old favourites takes them off, and only the new one is left. Film 4 is in
      // both rounds: hidden when `from` is 1, liked when it is 4.
      for (const id of [...S.fav, liked!.id]) ctx.toggleFav(id);
      S.lists = [{ id: "l", name: "Soir", ids: [listed!.id] }];
      Object.assign(S, { ren: { [named!.id]: "La mienne" }, hidK: [itemKey(hidden!)] });
      void setOpt("famIds", [named!.id]);
      await sync();
      return marked();
    };
    await at("one");
    for (const [marks, other] of [
      ["one", "two"],
      ["two", "one"],
    ] as const) {
      await at(marks);
      const said = await mark(marks === "one" ? 1 : 4);
      // Four lines for five marks, as the named film is also the family's. More lines would mean
      // that marks of the round before came back.
      expect(said).toHaveLength(4);
      // The second to have the playlist is the first to see that addresses don't last, and tells the other one.
      await at(other);
      await at(marks);
      for (const [device, loads] of [
        [other, false],
        [marks, true],
        [other, false],
        [other, true],
        [marks, false],
      ] as const)
        expect(await at(device, loads), `${device} ${loads}`).toEqual(said);
    }
    // Once all agree, visits must not write any more, or devices would go on answering each
    // other's changes forever.
    const before = writes();
    for (const device of ["one", "two", "one"]) await at(device);
    expect(writes()).toBe(before);
  },
);

test("where addresses last, what moves stays liked and hidden on all devices, also on those that come late", async () => {
  /** Names by what is at each address. */
  let list = "ABCDEFGHIJ";
  const load = () => {
    // `_` leaves its address empty without moving the others: in `__CDEFGHIJAB`, C is still at
    // `2.mkv`, while A went from `0.mkv` to `10.mkv` and B from `1.mkv` to `11.mkv`.
    const entries = [...list].map((name, i) => `#EXTINF:-1,${name}\nhttp://tv.example/movie/${i}.mkv`);
    return importList(S.srcs[0]!, parseM3U(entries.filter((entry) => !entry.includes("_")).join("\n")));
  };
  const { at, sync } = await devices("http://tv.example/l.m3u", load);
  await at("one");
  const [liked, hidden] = S.ch as [CatalogItem, CatalogItem];
  ctx.toggleFav(liked.id);
  S.hidK = [itemKey(hidden)];
  await sync();
  await at("two");
  const said = ["A: liked", "B: hidden"];
  for (const next of ["__CDEFGHIJAB", "__CDEFGHIJA_KB", "__CDEFGHIJ__K_BA"]) {
    list = next;
    // The late device is a new one in each round. It has never seen A and B at their first
    // addresses and knows of the marks from the account alone.
    for (const device of ["one", "two", `late ${next}`, "one"])
      expect(await at(device, true), device).toEqual(said);
  }
  const hide = async (name: string, on = true) => {
    const key = itemKey(S.ch.find((c) => c.name === name)!);
    S.hidK = on ? [...S.hidK, key] : S.hidK.filter((k) => k !== key);
    await sync();
  };
  // Hidden at its new address, before another device has it there.
  list = "___DEFGHIJ__K_BAC";
  await at("one", true);
  await hide("C");
  await at("two");
  expect(await at("two", true)).toEqual([...said, "C: hidden"]);
  // Hidden on both, each with another list, and shown again on one.
  list = "____EFGHIJ__K_BACD";
  await at("one", true);
  await hide("D");
  // This device hasn't loaded the new list yet: it hides D at `3.mkv`, while the first one hid it
  // at `17.mkv`. Showing D again on the first must undo both, also after the second has loaded the
  // list.
  await at("two");
  await hide("D");
  await at("one");
  await hide("D", false);
  await at("two", true);
  for (const device of ["one", "two"]) expect(await at(device), device).toEqual([...said, "C: hidden"]);
});
