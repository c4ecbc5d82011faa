import { beforeAll, expect, inject, test } from "vitest";
import { desktop, reset } from "../../../test/desktop";
import { hold } from "../../common/sources/deleted";
import { nothingDeleted } from "../lib/deleted";
import { parseM3U } from "../lib/m3u";
import { getPos, S } from "../store";
import type { CatalogItem, Source } from "../types/catalog";
import { itemKey, visible } from "./catalog";
import { importList } from "./loaders";
import { refreshSource } from "./refresh";

/* Playlists whose addresses tell nothing of the entries: they are others with each load. */

const { h, p } = inject("provider").account;

beforeAll(desktop);

const marks = (c: CatalogItem) =>
  [
    S.fav.includes(c.id) && "liked",
    S.lists[0]!.ids.includes(c.id) && "listed",
    S.ren[c.id],
    !visible(c) && "hidden",
    S.lock.includes(c.group) && "locked",
    getPos(c.url!)?.t,
  ].filter(Boolean);
const marked = () => S.ch.flatMap((c) => (marks(c).length ? [`${c.name}: ${marks(c)}`] : [])).sort();

test.each(["places", "pass", "passes", "places-editions", "pass-editions", "passes-editions"])(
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
    const { hidK } = S;
    for (let load = 2; load < 5; load++) {
      expect(await refreshSource()).toBe(true);
      expect(marked(), `load ${load}`).toEqual(before);
    }
    // Nothing was added that would grow with each load.
    expect(S.hidK).toEqual(hidK);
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
  expect([await hidden("ACDE"), await hidden("ABCDE"), await hidden("AFBCDE")]).toEqual([[], ["B"], ["B"]]);
});
