import { afterEach, expect, inject, test, vi } from "vitest";
import { visit } from "../../../test/outside/remote";
import type { TrailerEntry } from "../../js/lib/trailer";
import { BgTrailer } from "./behind";

const world = visit(inject("outside"), "behind");
const entry = (n: number): TrailerEntry => ({ id: `vynF01000-${n}`, title: "", lang: "fr", src: "yt" });

afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

test("a trailer that breaks off gives its place back until the next one moves, and its end is the last", async () => {
  vi.stubGlobal("__vynOutside", world.places);
  const changed = vi.fn();
  const tell = vi.fn();
  const trailer = new BgTrailer({
    ...{ box: document.body, earliest: 0, patience: 9000, moved: 0.1, volume: 100, changed, tell },
    find: async () => [0, 1, 2].map(entry),
  });
  const now = performance.now.bind(performance);
  // Set after the constructor took its start time, so the trailer's age is at least 10,000 ms and
  // waits counted from the opening shrink. `now` was bound beforehand, else the mock would call
  // itself.
  vi.spyOn(performance, "now").mockImplementation(() => now() + 10_000);
  const frame = () => document.querySelector("iframe");
  const says = (event: string, info: number) =>
    dispatchEvent(new MessageEvent("message", { source: frame()!.contentWindow, data: { event, info } }));

  void trailer.start();
  await vi.waitUntil(() => trailer.on);
  says("onError", 150);
  expect([trailer.on, changed.mock.lastCall]).toEqual([false, [false]]);
  await vi.waitUntil(() => trailer.on);
  expect(frame()!.src).toContain(entry(1).id);
  says("onStateChange", 0);
  expect([frame(), changed.mock.calls.flat()]).toEqual([null, [true, false, true, false]]);
  // Told once, at the first showing: `k` stays 0 although video 1 was shown later.
  expect(tell.mock.calls).toEqual([["ok", expect.objectContaining({ k: 0, found: 3 })]]);
});
