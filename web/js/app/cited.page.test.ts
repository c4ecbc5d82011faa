/*
 * Checks that favourites, lists, names, hidden marks, planned entries and playback positions still
 * belong to the same entries after a playlist has changed. `CHANGES` says how the entries differ
 * from load to load, `WAYS` what happens to the source or the device in between. The table test
 * crosses the two: load 1, attach the records, load 2, go one way, load 3, then compare places in
 * the catalogue. The last test looks at what an imported backup leaves in the database.
 */
import { beforeAll, expect, test } from "vitest";
import { desktop, reset } from "../../../test/desktop";
import { backupText, claimIds, DELETED, forgetDeleted } from "../../common/sources";
import { hold } from "../../common/sources/deleted";
import { importFile } from "../backups";
import { readBackup } from "../lib/backup";
import { accountOf, type Deleted, nothingDeleted } from "../lib/deleted";
import { parseM3U } from "../lib/m3u";
import { getPos, idbGet, importData, newSrcId, S } from "../store";
import type { CatalogItem, Source } from "../types/catalog";
import { sleep } from "../util";
import { itemKey, visible } from "./catalog";
import { importList } from "./loaders";
import { removeSource } from "./sources";

/* What a playlist's entries are to the user's records, when nothing of them is as it was when they first came. */

beforeAll(desktop);

/**
 * Sources made by `add` share host and user name, and differ in id and password only.
 */
const LINK = "http://tv.example/get.php?username=ann&type=m3u&password=";
const add = (id: string, password: string | number): Source => {
  const source: Source = { id, kind: "m3u", name: "", at: 0, on: true, url: LINK + password };
  S.srcs.push(source);
  return source;
};

interface Entry {
  name: string;
  url: string;
}
/** Six channels and a film as they are at the `n`th load. */
const entries = ({ name, url }: { name?: true; url(n: number, i: number): string }, n: number): Entry[] =>
  ["1.ts", "2.ts", "3.ts", "4.ts", "5.ts", "6.ts", "7.mkv"].map((file, i) => ({
    name: `N° ${i + 1}${name ? ` ${"+".repeat(n)}` : ""}`,
    url: url(n, i).replace("*", file),
  }));
const bring = async (source: Source, list: Entry[]) => {
  await importList(source, parseM3U(list.map((e) => `#EXTINF:-1,${e.name}\n${e.url}\n`).join("")));
  source.at ||= 1;
};

const token = { url: (n: number) => `http://tv.example/ann/1/*?token=${n}` };
const password = { url: (n: number) => `http://tv.example/ann/${n}/*` };
/**
 * With "other numbers" the addresses run on: 1 to 7.mkv at load 1 are 2 to 8.mkv at load 2, so
 * address 2 passes from N° 2 to N° 1 and would mislead if taken alone. With "half a list" the
 * second load has just N° 5 and N° 6.
 */
const CHANGES: Record<string, [how: Parameters<typeof entries>[0], second?: (all: Entry[]) => Entry[]]> = {
  "a token in every address": [token],
  "a new password": [password],
  "a token in every path": [{ url: (n) => `http://tv.example/${n}/*` }],
  "other numbers": [{ url: (n, i) => `http://tv.example/ann/1/${n + i}${i < 6 ? "" : ".mkv"}` }],
  "new names": [{ name: true, url: () => "http://tv.example/ann/1/*" }],
  "half a list": [token, (all) => all.slice(4, 6)],
  "the end of a subscription": [
    password,
    () => [{ name: "ABONNEMENT EXPIRÉ", url: "http://tv.example/end.ts" }],
  ],
};

const newDevice = () => {
  reset();
  hold(nothingDeleted());
};
/**
 * Each way returns the source into which load 3 is then brought, which may be another object than
 * the one it was given.
 */
const WAYS: Record<string, (source: Source, later: Entry[]) => Promise<Source>> = {
  "at the next load": async (source) => source,
  "once removed and added again": async (source) => {
    await removeSource(source);
    return add(source.id, "3");
  },
  "on a new device": async () => {
    const text = await backupText(true);
    newDevice();
    const { settings, deleted, cited } = readBackup(text)!;
    await importData(settings);
    await claimIds([], deleted, cited);
    return S.srcs[0]!;
  },
  "on a device that has the playlist": async (_, later) => {
    // This device has the playlist under its own id, with the entries of load 4, before the backup
    // arrives.
    const text = await backupText(true);
    newDevice();
    await bring(add("a", "2"), later);
    await importFile(new Blob([text]));
    return S.srcs[0]!;
  },
};

test.each(Object.keys(CHANGES).flatMap((change) => Object.keys(WAYS).map((way) => [change, way] as const)))(
  "after %s, all that was said of a playlist's entries is there %s",
  async (change, way) => {
    newDevice();
    const [how, second = (all: Entry[]) => all] = CHANGES[change]!;
    const source = add(newSrcId(), "1");
    await bring(source, entries(how, 1));
    // One kind of record for each of the seven, in catalogue order, so the expected places run
    // from 1 to 6 and the position belongs to the film.
    const [fav, listed, named, hidden, other, planned, film] = S.ch as [CatalogItem, ...CatalogItem[]];
    Object.assign(S, {
      fav: [fav.id],
      lists: [{ id: "l", name: "Soir", ids: [listed!.id] }],
      ren: { [named!.id]: "La mienne" },
      hidK: [itemKey(hidden!)],
      pd: { p1: { fav: [other!.id] } },
      sch: [{ id: "r", cid: planned!.id, url: planned!.url, name: "", title: "", s: 4e12, e: 5e12 }],
      pos: { [film!.url!]: { t: 60, d: 100, at: 1 } },
    });
    await bring(source, second(entries(how, 2)));
    const now = await WAYS[way]!(source, entries(how, 4));
    await bring(now, entries(how, 3));
    // Counted from 1: an id that the catalogue no longer has gives 0.
    const at = (id?: string) => S.ch.findIndex((c) => c.id === id) + 1;
    expect([
      at(S.fav[0]),
      at(S.lists[0]!.ids[0]),
      at(Object.keys(S.ren)[0]),
      S.ch.findIndex((c) => !visible(c)) + 1,
      at(S.pd["p1"]!.fav![0]),
      at(S.sch[0]!.cid),
      getPos(S.ch[6]!.url!)?.t,
    ]).toEqual([1, 2, 3, 4, 5, 6, 60]);
    // Entries of earlier loads must not stay beside those that replaced them.
    expect(S.ch).toHaveLength(7);
    await forgetDeleted();
  },
);

test("what a backup knows of a playlist rests on the disk, also right after another one was loaded", async () => {
  newDevice();
  const source = add(newSrcId(), "1");
  await bring(source, entries(token, 1));
  S.fav = [S.ch[0]!.id];
  const text = await backupText(true);
  newDevice();
  // Another address, so that it isn't the playlist of the backup.
  const other = Object.assign(add(newSrcId(), "2"), { url: "http://other.example/list.m3u" });
  await bring(other, entries(password, 2));
  await importFile(new Blob([text]));
  // Leaves time for writes that are still under way, as the database is read next.
  await sleep(1000);
  const { cited } = (await idbGet<Deleted>(DELETED))!;
  expect(cited.get(accountOf(source))?.map((c) => c.name)).toEqual(["N° 1"]);
  await forgetDeleted();
});
