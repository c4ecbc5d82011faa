/*
 * Tests the side by side view from the list of channels to the host's player, which is played by
 * mocks. Channels are added through the real toggle and its dialog is answered with keys, so that
 * the list, the limits of device and subscription, and the opening are tried together. The mocked
 * `mvOpen` tells what would be shown, and `tellClosed` plays the host when the pictures close.
 * State shared by the modules is set anew before each test, while recordings put into `REC.on` are
 * cleared by the test that adds them.
 */
import { beforeEach, expect, test, vi } from "vitest";
import "../../test/tvshell";
import { read } from "../../test/read";
import type { CatalogItem } from "../js/types/catalog";
import type { Android, DeviceEnv } from "../js/types/host";
import type { MvItem } from "../js/types/playback";
import { $, $$, draw, html } from "../js/util";
import { C } from "./ctx";
import { opt, reindex, S, setOpt } from "./data";
import { installHostPlayer } from "./main/hostplayer";
import { installMany } from "./main/multiview";
import { installPlay } from "./main/play";
import { installPreview } from "./main/preview";
import { installMulti, multiClear, multiCount, multiOpen, multiToggle } from "./multi";
import { REC } from "./rec/now";
import { popLayer, Screen, setBase } from "./ui";

const channel = (i: number, group = "TV"): CatalogItem => ({
  id: `x${i}`,
  name: `Chaîne ${i}`,
  num: i,
  url: `http://tv.test/${i}.ts`,
  logo: "",
  group,
  tvg: "",
});
const channels = [1, 2, 3, 4].map((i) => channel(i));
const [one, two, three, four] = channels as [CatalogItem, CatalogItem, CatalogItem, CatalogItem];

let env: DeviceEnv;
const play = vi.fn();
const mvOpen = vi.fn(async (items: MvItem[]) => items.length);
/**
 * Caught when the app registers its listener. Calling it stands for the host that reports the end
 * of the view, with the channel to go on with alone when `full` is true.
 */
let tellClosed: (how: { full: boolean; id?: string }) => void;
const said = () => read($("#toast"));
const shown = () => mvOpen.mock.lastCall?.[0].map(({ name }) => name);

/** Answers "Plus tard" or "Ouvrir" when it is asked. */
async function add(c: CatalogItem, open = false): Promise<void> {
  // Not awaited yet: with two channels or more it waits for an answer to its dialog, which the
  // keys below give.
  const added = multiToggle(c);
  if ($$(".layer:not([inert]) .it").length) {
    if (!open) globalThis.__tvKey("down", 0);
    globalThis.__tvKey("ok", 0);
  }
  await added;
}

beforeEach(() => {
  draw(document.body, html`<main id="view"></main><div id="layers"></div><div id="toast"></div>`);
  setBase(new Screen($("#view")!));
  popLayer();
  vi.clearAllMocks();
  // The host reads this variable at each call, so a test can change the device after everything is
  // installed.
  env = {};
  globalThis.android = { play, stop: vi.fn(), env: () => env } as unknown as Android;
  globalThis.VynAndroid = {
    playerState: vi.fn(),
  } as unknown as typeof globalThis.VynAndroid;
  // Must be there before installMulti, which adds nothing to C when the host has no `mvOpen`.
  globalThis.appx = { mvOpen, onMvClosed: (f) => void (tellClosed = f) };
  Object.assign(C, { changed: vi.fn() });
  installPreview();
  installPlay();
  installHostPlayer();
  installMany();
  installMulti();
  S.srcs = [{ id: "a", kind: "m3u", name: "", at: 0, on: true }];
  S.ch = channels;
  S.lock = [];
  void setOpt("mvList", []);
  void setOpt("maxConn", 0);
  reindex();
});

// With room for two, one old channel is kept beside the new one: x1, then x1 x2, then x2 x3. With
// one decoder the toggle returns before it stores anything.
test.each<[string, DeviceEnv, string[]]>([
  ["as many as there are", {}, ["x1", "x2", "x3"]],
  ["two on a small box", { lowMem: true }, ["x2", "x3"]],
  ["as many as it decodes", { vdec: 2 }, ["x2", "x3"]],
  ["none where it decodes one only", { vdec: 1 }, []],
])("a television keeps the last channels that it can show: %s", async (_, device, kept) => {
  env = device;
  for (const c of [one, two, three]) await add(c);
  expect(opt("mvList")).toEqual(kept);
  if (!kept.length) expect(said()).toContain("qu'une vidéo à la fois");
});

test("what the catalogue no longer has, or the lock hides, isn't counted or shown", async () => {
  for (const c of [one, two, three]) await add(c);
  // The stored list still has three ids, but the group of the third is hidden once a PIN is set,
  // so two count.
  S.ch = [one, two, { ...three, group: "Adultes XXX" }];
  S.pin = "1234";
  reindex();
  expect(multiCount()).toBe(2);
  await multiOpen();
  await vi.waitFor(() => expect(shown()).toEqual(["1 · Chaîne 1", "2 · Chaîne 2"]));
  tellClosed({ full: false });
  S.ch = [one];
  S.pin = "";
  reindex();
  await multiOpen();
  expect([mvOpen.mock.calls.length, said()]).toEqual([1, expect.stringContaining("au moins 2 chaînes")]);
  multiClear();
  expect(opt("mvList")).toEqual([]);
});

test("too few connections, recordings counted: its user hears so before anything opens, and may leave it", async () => {
  void setOpt("maxConn", 2);
  await add(one);
  await add(two);
  // Two channels and one recording need three streams, and the subscription allows 2.
  REC.on.set(four.id, { id: four.id, file: "", start: 0, bytes: 1 });
  // "down" goes to "Plus tard" and nothing opens. "up" stays on "Ouvrir", so the second round
  // makes the single call.
  for (const key of ["down", "up"]) {
    const opened = multiOpen();
    await vi.waitFor(() => expect(read($(".layer:not([inert])"))).toContain("autorise 2 connexions"));
    expect(mvOpen).not.toHaveBeenCalled();
    globalThis.__tvKey(key, 0);
    globalThis.__tvKey("ok", 0);
    await opened;
  }
  await vi.waitFor(() => expect(mvOpen).toHaveBeenCalledOnce());
  REC.on.clear();
});

test.each<[string, string[], boolean]>([
  ["another channel of the subscription", ["x2"], false],
  ["one of another subscription", ["x3"], true],
  ["one that is being recorded, which counts once", ["x4"], true],
])("a refused picture tells who has the connections: beside it plays %s", async (_, beside, elsewhere) => {
  const xt = { kind: "xt", name: "", at: 0, on: true, h: "http://tv.test", u: "u", p: "p" } as const;
  S.srcs = [
    { ...xt, id: "a" },
    { ...xt, id: "b", u: "v" },
  ];
  S.ch = channels.map((c) => ({ ...c, s: c === three ? "b" : "a" }));
  reindex();
  const recorded = beside[0] === four.id;
  if (recorded) REC.on.set(four.id, { id: four.id, file: "", start: 0, bytes: 1 });
  globalThis.rec = { relay: () => "" } as unknown as typeof globalThis.rec;
  // The recorded channel also plays beside, yet takes one connection. The account reports two, so
  // one is held elsewhere; counted twice, it would hide that.
  const active = recorded ? 2 : 1;
  vi.stubGlobal("fetch", async () =>
    Response.json({ user_info: { auth: 1, active_cons: active, max_connections: active } }),
  );
  expect(await globalThis.__andElsewhere!("x1", 0, beside)).toBe(elsewhere);
  vi.unstubAllGlobals();
  REC.on.clear();
  Reflect.deleteProperty(globalThis, "rec");
});

test("one of them alone, and Back to all; a long Back leaves", async () => {
  void setOpt("maxConn", 3);
  for (const c of [one, two, three]) await add(c);
  // Four channels exceed the limit of 3. The answer given here is enough, as the toggle opens them
  // without asking again.
  await add(four, true);
  await vi.waitFor(() => expect(mvOpen).toHaveBeenCalledOnce());
  expect([C.isPlaying(), C.playingLive()]).toEqual([true, null]);

  tellClosed({ full: true, id: "x3" });
  expect([play.mock.lastCall![0].item.id, C.playingLive()]).toEqual(["x3", three]);
  // Zapping while one channel is alone doesn't change the list: Back still brings all four.
  globalThis.__andPl!({ t: "zap", id: "x1" });
  globalThis.__andPl!({ t: "closed", back: true });
  await vi.waitFor(() => expect(mvOpen).toHaveBeenCalledTimes(2));
  expect(shown()!.length).toBe(4);

  tellClosed({ full: true, id: "x3" });
  globalThis.__andPl!({ t: "closed", back: false });
  expect([C.isPlaying(), mvOpen.mock.calls.length]).toEqual([false, 2]);
});
