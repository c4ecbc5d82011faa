/*
 * Checks handing what plays over to another device, with the network post and the host's stop
 * replaced by mocks. Each test sets the playing state, calls the global send hook and reads the
 * JSON text that was posted. The hook answers before its sending has finished, so the tests wait
 * for the mock call or the toast.
 */
import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import "../../../test/tvshell";
import { item } from "../../../test/desktop";
import { read } from "../../../test/read";
import { setOpts } from "../../js/store";
import type { Android } from "../../js/types/host";
import type { DeviceRecord } from "../../js/types/sync";
import { $, draw, html } from "../../js/util";
import { S } from "../data";
import { installHandoff } from "./handoff";
import { type Playing, setPlaying } from "./state";

const posted = vi.fn(async (_url: string, _text: string) => ({ ok: true }));
/**
 * Clears the playing state as well, so the success message after a stop goes to the toast instead
 * of the player.
 */
const stop = vi.fn(() => setPlaying(null));
const c = item("x1", "Les Marées (2020)", { url: "http://tv.test/x1.ts" });
const episode = { id: "7", n: 3, s: 2, title: "Le port", url: "http://tv.test/7.mkv" };
const desk: DeviceRecord = {
  id: "d",
  name: "Bureau",
  kind: "pc",
  k: "ab",
  at: 1,
  urls: ["http://10.0.0.7/"],
};

beforeAll(() => {
  globalThis.appx = { lanPost: posted };
  globalThis.android = { stop, env: () => ({}) } as unknown as Android;
  installHandoff();
});
beforeEach(() => {
  draw(document.body, html`<div id="toast"></div>`);
  S.srcs = [{ id: "a", kind: "m3u", name: "", at: 0, on: true }];
  void setOpts({ devs: { d: desk }, maxConn: 0 });
  // Drops recorded calls but keeps the implementations, so the first recorded post belongs to the
  // current test.
  vi.clearAllMocks();
});

/**
 * The position is passed as text: "754" becomes 754 in the message, but 0 for a live channel.
 */
const hand = (i = 0) => globalThis.__handoffSend!(i, "754");

test.each<[Playing, object]>([
  [
    { kind: "live", c },
    { name: c.name, url: c.url, live: true, type: "live", pos: 0 },
  ],
  [
    { kind: "replay", c, url: "http://tv.test/past", p: { s: 0, e: 60_000, t: "Hier" } },
    { url: "http://tv.test/past", live: false, pos: 754 },
  ],
  [
    { kind: "film", c },
    { name: "Les Marées", url: c.url, type: "film", pos: 754 },
  ],
  [
    { kind: "ep", c, info: { info: {}, seasons: [{ n: 2, eps: [episode] }] }, si: 0, ei: 0 },
    { name: "Les Marées", url: episode.url, type: "serie", pos: 754 },
  ],
])("what plays is told with the address that plays: %j", async (p, message) => {
  setPlaying(p);
  // Index 1 is refused because only one device is known.
  expect([globalThis.__handoffTargets!(), hand(1), hand()]).toEqual([["Bureau (PC)"], false, true]);
  await vi.waitUntil(() => posted.mock.calls.length);
  expect(JSON.parse(posted.mock.calls[0]![1])).toMatchObject({ from: "TV", ...message });
  expect(stop).not.toHaveBeenCalled();
});

test("the only connection of an account goes to the other device, once that has the title", async () => {
  void setOpts({ maxConn: 1 });
  setPlaying({ kind: "film", c });
  // Fails one post only, so the second attempt gets through.
  posted.mockRejectedValueOnce(new Error("injoignable"));
  hand();
  await vi.waitUntil(() => posted.mock.calls.length);
  expect(stop).not.toHaveBeenCalled();
  hand();
  await expect.poll(() => read($("#toast"))).toBe("Lecture envoyée sur « Bureau »");
  // Nothing plays after the stop, so a further send is refused.
  expect([stop.mock.calls.length, hand()]).toEqual([1, false]);
});
