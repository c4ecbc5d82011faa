/*
 * Checks the playback log through a fake host that collects each batch in `journal`, with the
 * clock starting at 0. Every test gets a freshly imported log, so no lines or repeat counts carry
 * over.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { PlayerLogEntry } from "./log";

let journal: PlayerLogEntry[][];
let sut: typeof import("./log");

beforeEach(async () => {
  vi.useFakeTimers({ now: 0 });
  // The log keeps its state in module variables, so only a new import empties it.
  vi.resetModules();
  journal = [];
  vi.stubGlobal("appx", { log: (lines: PlayerLogEntry[]) => void journal.push(lines) });
  sut = await import("./log");
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("a line that comes again within 3 s is counted, with the time of its last occurrence", () => {
  // The window slides: the fifth A comes 4 s after the first but 1 s after the fourth, so it still
  // counts.
  for (let i = 0; i < 5; i++) {
    vi.setSystemTime(i * 1000);
    sut.log("A");
  }
  vi.setSystemTime(4500);
  sut.log("B");
  vi.setSystemTime(8500);
  sut.log("B");
  expect(sut.getLog()).toEqual([
    { t: 0, m: "A" },
    { t: 4000, m: "↳ répété ×5" },
    { t: 4500, m: "B" },
    { t: 8500, m: "B" },
  ]);
});

test("the host's journal gets every line in batches, the page keeps the newest 250", async () => {
  for (let i = 0; i < 300; i++) sut.log(i);
  expect(journal.map((lines) => lines.length)).toEqual(Array(12).fill(25));
  expect(sut.getLog()).toHaveLength(250);
  expect(sut.getLog()[0]?.m).toBe("50");

  sut.log("C");
  sut.log("C");
  vi.advanceTimersByTime(4000);
  // The timer only starts a wait on a promise, so the batch arrives some time after the 4 s.
  await vi.waitFor(() => expect(journal.at(-1)?.map((l) => l.m)).toEqual(["C", "↳ répété ×2"]));
  // A flush adds the count to the host's batch alone.
  expect(sut.getLog().at(-1)?.m).toBe("C");
});

test("no credential is kept, whatever address it came in", () => {
  const url = "http://tv.example/live/joe/s3cret/1.ts";
  for (const way of ["/relay?u=", "/tx?u=", "/sub?i=0&u="])
    sut.log(`Échec : ${way}${encodeURIComponent(url)}`);
  sut.log(new Error(`fetch ${url}`));
  sut.log("Portail stalker:http%3A%2F%2Fbox.example|00%3A1A%3A79%3A00%3A00%3A01|ch1");
  expect(JSON.stringify(sut.getLog())).not.toMatch(/joe|s3cret|1A%3A79/);
});
