import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import type { CatalogItem } from "../types/catalog";
import type { HostEvents } from "../types/host";
import { type ctx, provide } from "./ctx";
import { installLinks } from "./links";
import { setCatalogue, st } from "./state";

/* What reaches the application from phones, the launcher and other devices. */

const channel = (id: string, url: string): CatalogItem => ({
  id,
  url,
  name: id,
  logo: "",
  group: "",
  tvg: "",
  type: "live",
});

let open: (o: HostEvents["remote:open"]) => void;
let go: (what: string) => void;
let command: (what: string) => void;
const play = vi.fn(async () => {});
const setTab = vi.fn();
const runCmd = vi.fn();

beforeAll(() => {
  setCatalogue([channel("one", "http://tv/live/u/p/1.m3u8?x=1")]);
  document.body.append(Object.assign(document.createElement("div"), { id: "toasts" }));
  provide({
    play,
    setTab,
    runCmd,
    player: { on: () => {} } as unknown as typeof ctx.player,
    liveUrls: (c) => [c.url!, null],
    setEpCtx: (v) => (st.epCtx = v),
  });
  globalThis.appx = {
    onGo: (f) => (go = f),
    remote: { onOpen: (f) => (open = f), onCmd: (f) => (command = f) },
  };
  installLinks();
});
beforeEach(() => vi.clearAllMocks());

test.each([
  ["the same channel in its other form", { url: "http://tv/live/u/p/1.ts", live: true }, "one"],
  ["an address of the web that isn't in the catalogue", { url: "https://tv/film.mkv" }, "film"],
  ["a file of this device", { url: "file:///etc/passwd" }, undefined],
  ["a stream that only the host's tools read", { url: "concat:/a|/b", live: true }, undefined],
])("another device hands over %s", (_, what, played) => {
  open({ name: "film", pos: 12, ...what });
  const [item, options] = (play.mock.lastCall ?? []) as unknown as [CatalogItem?, unknown?];
  expect(item?.name).toBe(played);
  if (played) expect(options).toEqual({ pos: 12 });
});

test("a shortcut that comes twice counts once, and nothing passes a lock", () => {
  const lock = Object.assign(document.createElement("div"), { id: "curfew" });
  document.body.append(lock);
  go("fav");
  command("pp");
  open({ name: "", url: "https://tv/film.mkv" });
  expect([setTab, runCmd, play].map((f) => f.mock.calls.length)).toEqual([0, 0, 0]);
  lock.remove();
  go("fav");
  go("fav");
  expect(setTab.mock.calls).toEqual([["fav"]]);
});
