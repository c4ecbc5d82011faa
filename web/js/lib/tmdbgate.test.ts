/*
 * Drives the gate on a faked clock that starts at zero, so that the times of requests can be
 * compared exactly. `site` wraps a download that notes each address and its time before it
 * answers, which tells a remembered page from one that was fetched again. The tests move time with
 * `after`, which also lets promises settle between timers.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { makeGate } from "./tmdbgate";

beforeEach(() => void vi.useFakeTimers({ now: 0 }));
afterEach(() => void vi.useRealTimers());

const after = (ms: number) => vi.advanceTimersByTimeAsync(ms);

/** A site whose answers take `ms`, and the times at which it was asked. */
function site(ms: number, answer: (url: string) => string = (url) => url) {
  const asked: [url: string, at: number][] = [];
  const gate = makeGate(async (url) => {
    asked.push([url, Date.now()]);
    if (ms) await new Promise((done) => setTimeout(done, ms));
    return answer(url);
  });
  return { asked, gate };
}

test("three requests at a time, a little apart, each page once", async () => {
  const { asked, gate } = site(1000);
  const answers = Promise.all(["a", "b", "a", "c", "d"].map(gate));
  // The second "a" joins the first one's request, so five calls make four: one runs and three
  // wait.
  expect(gate.state()).toEqual({ paused: 0, busy: 4, n429: 0 });
  await after(3000);
  // `d` waits for a free place, not for the gap: that comes when `a` ends at 1000.
  expect(asked).toEqual([
    ["a", 0],
    ["b", 200],
    ["c", 400],
    ["d", 1000],
  ]);
  expect(await answers).toEqual(["a", "b", "a", "c", "d"]);
  expect(gate.state().busy).toBe(0);
});

test("the last twelve pages are remembered for ten minutes, unless they are empty or huge", async () => {
  const { asked, gate } = site(0, (url) =>
    url === "huge" ? "x".repeat(600_000) : url === "none" ? "" : url,
  );
  const load = async (...urls: string[]) => {
    const answers = Promise.all(urls.map(gate));
    await after(5000);
    await answers;
    // Emptying the list makes each call tell its own requests.
    return asked.splice(0).map(([url]) => url);
  };
  await load("a", "huge", "none");
  expect(await load("a", "huge", "none")).toEqual(["huge", "none"]);
  await after(600_000);
  expect(await load("a")).toEqual(["a"]);
  // Twelve more pages make thirteen, so `a`, the first in the map, is dropped.
  await load(..."bcdefghijklm");
  expect(await load("m", "a")).toEqual(["a"]);
});

test("a refusal pauses everything, for longer each time; a long pause is refused at once", async () => {
  let well = false;
  const { asked, gate } = site(0, (url) => {
    if (!well) throw new Error("HTTP 429");
    return url;
  });
  // The expectation is attached before time moves, or the rejection would go unhandled.
  const first = expect(gate("a")).rejects.toThrow("HTTP 429");
  await after(30_000);
  await first;
  // Refused at 0 and again at 30 s, `a` gives up, and the pause has doubled.
  expect(gate.state()).toEqual({ paused: 60_000, busy: 0, n429: 2 });

  // 60 s is within the gate's patience, so `b` is asked at 90 s. Its refusal brings 120 s, too
  // long for a second try.
  const waits = expect(gate("b")).rejects.toThrow("HTTP 429 (TMDB en pause 120 s)");
  await after(60_000);
  await waits;
  await expect(gate("c")).rejects.toThrow("HTTP 429 (TMDB en pause 120 s)");
  expect(asked.map(([, at]) => at)).toEqual([0, 30_000, 90_000]);

  await after(120_000);
  well = true;
  // A success sets the next pause back to 30 s, which the refusal of `d` then shows.
  const good = gate("c");
  await after(0);
  expect(await good).toBe("c");
  well = false;
  void gate("d").catch(() => {});
  await after(200);
  expect(gate.state().paused).toBe(30_000);
});

test("a clock that is set back holds no page up, and ends a pause", async () => {
  let well = true;
  const { asked, gate } = site(0, (url) => {
    if (!well) throw new Error("HTTP 429");
    return url;
  });
  const ask = async (url: string) => {
    void gate(url).catch(() => {});
    await after(200);
    return asked.at(-1)![0];
  };
  await ask("a");
  vi.setSystemTime(Date.now() - 86_400_000);
  // The last start now lies a day ahead, more than the gap can explain, so it counts as no wait.
  expect(await ask("b")).toBe("b");
  well = false;
  await ask("c");
  vi.setSystemTime(Date.now() - 86_400_000);
  expect(gate.state().paused).toBe(0);
});

test("other failures reach everyone who asked, and pause nothing", async () => {
  const { asked, gate } = site(10, () => {
    throw new Error("HTTP 500");
  });
  const both = expect(Promise.allSettled([gate("a"), gate("a")])).resolves.toMatchObject([
    { reason: { message: "HTTP 500" } },
    { reason: { message: "HTTP 500" } },
  ]);
  await after(10);
  await both;
  expect([gate.state(), asked.length]).toEqual([{ paused: 0, busy: 0, n429: 0 }, 1]);
});
