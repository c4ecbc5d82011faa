/*
 * Runs `ask` on fake time against a stubbed `fetch`, and aborts during the pause between tries.
 */
import { expect, test, vi } from "vitest";
import { ask } from "./ask";

test("who is told to stop between two requests sends no other", async () => {
  vi.useFakeTimers();
  const sent = vi
    .fn()
    .mockRejectedValueOnce(new TypeError("refused"))
    .mockResolvedValue(new Response("late"));
  vi.stubGlobal("fetch", sent);
  const stop = new AbortController();
  const answer = ask("http://tv/", (a) => a.text(), { tries: 3, stop: stop.signal }).catch((e) => e.why);
  // The first request has failed by now, and 500 ms lies within the 1500 ms pause.
  await vi.advanceTimersByTimeAsync(500);
  stop.abort();
  // Outlasts the pause, so that a second request would be counted.
  await vi.advanceTimersByTimeAsync(5000);
  expect([await answer, sent.mock.calls.length]).toEqual(["unreached", 1]);
  vi.useRealTimers();
  vi.unstubAllGlobals();
});
