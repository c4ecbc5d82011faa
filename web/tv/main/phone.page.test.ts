/*
 * Plays the part of a phone, or of another device, that drives the television. Before each test, a
 * fake remote catches the handlers that `installPhone` registers, and the ways to a picture are
 * replaced by ones that note their call in `played`. The tests then call `command` or `open` and
 * look at what was noted, or at the channel list the remote was sent. The remote must be in place
 * before `installPhone`, which does nothing without one.
 */
import { beforeEach, expect, test, vi } from "vitest";
import "../../../test/tvshell";
import { tell } from "../../js/changes";
import { MOST_CHANNELS } from "../../js/lib/remotelist";
import { idbSetMany } from "../../js/store";
import { KEY } from "../../js/store/db";
import type { CatalogItem } from "../../js/types/catalog";
import type { Android, Appx, HostEvents } from "../../js/types/host";
import { C } from "../ctx";
import { D, init, reindex, S } from "../data";
import { installPhone } from "./phone";

const item = (id: string, more: Partial<CatalogItem> = {}): CatalogItem => ({
  id,
  name: id,
  url: `http://tv.test/${id}.ts`,
  group: "TV",
  logo: "",
  tvg: "",
  ...more,
});

let command: (c: string) => void;
let open: (message: HostEvents["remote:open"]) => void;
/** How each way to a picture was asked, and for what. */
const played: unknown[] = [];

beforeEach(() => {
  played.length = 0;
  // Source b is off, so x2 must not play. The user name in the address of a also appears in the
  // path of x3, which a device may send under another host.
  S.srcs = [
    { id: "a", kind: "m3u", name: "", at: 0, on: true, url: "http://tv.test/get.php?username=jo&type=m3u" },
    { id: "b", kind: "m3u", name: "", at: 0, on: false },
  ];
  S.ch = [item("x1"), item("x2", { s: "b" }), item("v1", { type: "film", url: "http://tv.test/v1.mkv" })];
  S.ch.push(item("v2", { type: "film", url: "http://tv.test/v2.mkv", group: "XXX" }));
  S.ch.push(item("x3", { url: "http://tv.test/jo/pw/3", group: "XXX" }));
  reindex();
  // Without `android`, a stream handed over is dropped before anything is looked up.
  globalThis.android = { play: vi.fn(), env: () => ({}) } as unknown as Android;
  const remote: Appx["remote"] = { onCmd: (f) => void (command = f), onOpen: (f) => void (open = f) };
  globalThis.appx = { remote };
  Object.assign(C, {
    playLive: (c: CatalogItem) => played.push(["live", c.id]),
    playVod: (c: CatalogItem, pos: number) => played.push(["film", c.id, pos]),
    playOther: (c: CatalogItem, pos: number) => played.push(["other", c.name, c.type, pos]),
  });
  installPhone();
});

test("a phone has the channels of a start, and plays one that the short list lacks", async () => {
  const list = vi.fn();
  Object.assign(globalThis.appx!.remote!, { list });
  Object.assign(S.o, { remote: true, tvStart: "home" });
  // The short list `chq` holds only v1, so `play:x1` has to wait for the full one.
  await idbSetMany({ ch: S.ch, chq: S.ch.slice(2, 3) });
  await init();
  command("play:x1");
  await expect.poll(() => played).toEqual([["live", "x1"]]);
  // Exactly one channel: x2 is of a source that is off, x3 is locked, and the others are films.
  await expect.poll(() => JSON.parse(list.mock.lastCall?.[0] ?? "[]")).toMatchObject([{ id: "x1" }]);
  // With the full list in place, `command` and `open` have nothing to load, so the tests below can
  // read `played` at once.
  D.quick = false;
});

test("of more channels than a phone can hold, it has the favourites", async () => {
  const list = vi.fn();
  Object.assign(globalThis.appx!.remote!, { list });
  Object.assign(S.o, { remote: true });
  S.ch = Array.from({ length: MOST_CHANNELS + 1 }, (_, i) => item(`c${i}`));
  // The favourite is the last channel, the very one that a plain cut at `MOST_CHANNELS` would
  // lose.
  S.fav = [`c${MOST_CHANNELS}`];
  reindex();
  await expect.poll(() => JSON.parse(list.mock.lastCall?.[0] ?? "[]")).toHaveLength(MOST_CHANNELS);
  expect(JSON.parse(list.mock.lastCall![0])[0]).toMatchObject({ id: `c${MOST_CHANNELS}`, f: 1 });
});

test("a phone plays what the television shows, and nothing else", () => {
  // x2 has its source off, v1 is a film and not a channel, and `no` doesn't exist.
  for (const id of ["x1", "x2", "v1", "no"]) command(`play:${id}`);
  expect(played).toEqual([["live", "x1"]]);
});

// Positions become whole seconds and never less than 0: 754.6 gives 754, -3 gives 0. The last case
// expects that nothing plays.
test.each<[string, HostEvents["remote:open"], unknown]>([
  ["a channel of its own", { url: "http://tv.test/x1.m3u8?t=1", name: "", live: true }, ["live", "x1"]],
  ["its own film, at its place", { url: "http://tv.test/v1.mkv", name: "", pos: 754.6 }, ["film", "v1", 754]],
  [
    "a locked film, for which the code is asked",
    { url: "http://tv.test/v2.mkv", name: "" },
    ["film", "v2", 0],
  ],
  [
    "a locked channel under another name of its server",
    { url: "https://b.test:8443/jo/pw/3.m3u8", name: "Piou", live: true },
    ["live", "x3"],
  ],
  [
    "a path of another provider",
    { url: "http://b.test/x1.ts", name: "", live: true },
    ["other", "Chaîne", "live", 0],
  ],
  ["an unknown channel", { url: "http://a.test/1", name: "", live: true }, ["other", "Chaîne", "live", 0]],
  ["an unknown film", { url: "http://a.test/1", name: "Nora", pos: -3 }, ["other", "Nora", "film", 0]],
  ["a file", { url: "file:///etc/passwd", name: "" }, undefined],
])("another device hands over %s", (_, message, how) => {
  open(message);
  expect(played[0]).toEqual(how);
});

test("a tab that another has taken over from leaves the phone to it", () => {
  // The spy stands where the key handler was; `retired` then puts an empty function in its place,
  // so the key pressed below must not reach it.
  const press = vi.spyOn(globalThis, "__tvKey");
  localStorage.setItem(`${KEY}.page`, "1.other");
  tell("retired");
  command("play:x1");
  open({ url: "http://tv.test/x1.ts", name: "", live: true });
  globalThis.__tvKey("ok", 0);
  localStorage.removeItem(`${KEY}.page`);
  expect([played, press.mock.calls]).toEqual([[], []]);
});
