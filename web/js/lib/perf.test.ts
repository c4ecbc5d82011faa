/*
 * Runs the journal on a fake clock and a fake storage, and compares its figures and texts. Before
 * each test `open` loads a fresh module, and a test may call it again with a stored journal to
 * read. Timings, noted actions and a faked frame loop then show up in `stats`, `summary`,
 * `causeOf` and `report`.
 */
import { beforeEach, expect, test, vi } from "vitest";

let perf: typeof import("./perf");
let storage: Map<string, string>;

/** The journal as a page that starts finds it. */
async function open(stored?: unknown) {
  storage = new Map(stored === undefined ? [] : [["vynPerf", JSON.stringify(stored)]]);
  vi.stubGlobal("localStorage", {
    getItem: (k: string) => storage.get(k) ?? null,
    setItem: (k: string, v: string) => void storage.set(k, v),
  });
  // The journal, timers and noted actions live in module variables, so a new import is what starts
  // them empty.
  vi.resetModules();
  perf = await import("./perf");
}

beforeEach(async () => {
  // The report prints local times, so the clock is set in local time: 20:05:09.
  vi.useFakeTimers({ now: new Date(2026, 4, 1, 20, 5, 9) });
  vi.spyOn(console, "info").mockImplementation(() => {});
  await open();
  return () => {
    vi.useRealTimers();
    vi.unstubAllGlobals();
  };
});

test("a timer is recorded once, unless it was cancelled or ran too long", () => {
  perf.mark("zap");
  vi.advanceTimersByTime(640);
  expect([perf.done("zap"), perf.done("zap")]).toEqual([640, -1]);
  perf.mark("epg");
  perf.cancel("epg");
  expect(perf.done("epg")).toBe(-1);
  perf.mark("play");
  vi.advanceTimersByTime(700_000);
  // Ends the timer "play" under the name "vod". The time is returned, but above 600,000 ms it
  // isn't recorded, so `stats` has only zap.
  expect(perf.done("vod", "play")).toBe(700_000);
  expect(Object.keys(perf.stats())).toEqual(["zap"]);
});

test("the 30 newest values count, and what is no duration is ignored", () => {
  for (const ms of [-1, Number.NaN, 600_001]) perf.add("zap", ms);
  expect(perf.stats()).toEqual({});
  for (const ms of [30, 10, 20]) perf.add("zap", ms);
  expect(perf.stats()["zap"]).toEqual({ n: 3, last: 20, med: 20, p90: 30 });
  for (let i = 1; i <= 30; i++) perf.add("zap", i * 100);
  // Only 100 to 3000 are left. Sorted, place floor(0.5 × 30) = 15 holds 1600 and place floor(0.9 ×
  // 30) = 27 holds 2800.
  expect(perf.stats()["zap"]).toEqual({ n: 30, last: 3000, med: 1600, p90: 2800 });
});

test("the journal is kept between starts in one write", async () => {
  perf.add("zap", 900);
  perf.state("warm", { n: 3 });
  expect(storage.size).toBe(0);
  // The second change restarted the delay of 1500 ms, so both go out together.
  vi.advanceTimersByTime(1500);
  const kept = JSON.parse(storage.get("vynPerf")!);
  expect(kept).toEqual({ zap: [900], __mk: { warm: { n: 3 } } });
  await open({ ...kept, odd: 4, __jank: "damaged" });
  expect(perf.summary()).toEqual({ jank: 0, zap: { n: 1, med: 900, p90: 900 }, mk: { warm: { n: 3 } } });
});

test("a slow frame is put down to what started up to 400 ms before it", () => {
  // The window runs from 1000 − 400 = 600 to 1100, both included.
  perf.note("trop tôt", 599);
  perf.note("guide reçu", 600);
  perf.note("images reçues", 1050);
  perf.note("trop tard", 1101);
  expect(perf.causeOf(1000, 1100)).toEqual({ c: "guide reçu + images reçues", js: 0 });
  // With 26 actions noted and 24 kept, the two oldest go, "guide reçu" among them.
  for (let i = 0; i < 22; i++) perf.note(`autre ${i}`, 0);
  expect(perf.causeOf(1000, 1100).c).toBe("images reçues");
});

test("a browser that doesn't tell of long frames is asked for each, until the user rests", () => {
  const listeners = new Map<string, () => void>();
  const frames: FrameRequestCallback[] = [];
  vi.stubGlobal("document", { addEventListener() {} });
  vi.stubGlobal("addEventListener", (name: string, f: () => void) => void listeners.set(name, f));
  vi.stubGlobal("requestAnimationFrame", (f: FrameRequestCallback) => frames.push(f));
  perf.watchFrames();
  expect(frames).toHaveLength(0);
  listeners.get("keydown")!();
  // The frames of 95 and 1200 ms are slow. The last one ends more than 1200 ms after the key, so
  // no further frame is asked for.
  for (const ms of [16, 95, 16, 1200]) {
    vi.advanceTimersByTime(ms);
    frames.pop()!(performance.now());
  }
  expect([frames.length, perf.summary().jank]).toEqual([0, 2]);
});

test("the summary tells where and why frames were slow in the last day", async () => {
  const now = Date.now();
  const jank = (w: string, ms: number, more: object, age = 0) => ({
    t: now - age,
    ms,
    w,
    k: "",
    c: "",
    ...more,
  });
  await open({
    __jank: [
      jank("guide", 900, { js: 0 }, 86_400_000),
      jank("live › fiche", 100, { js: 60 }),
      jank("live", 200, { js: 110 }, 86_399_999),
      jank("", 100, { js: 50 }),
      jank("film", 120, {}),
    ],
  });
  // An entry exactly one day old no longer counts. The two live screens share a cause, as scripts
  // took over half of each frame: (100 + 200) / 2 = 150.
  expect(perf.summary(now)).toEqual({
    jank: 4,
    jankAt: ["live › fiche", "live", "?", "film"].map((w) => ({ w, n: 1 })),
    jankWhy: [
      { c: "calcul", w: "live", n: 2, ms: 150, js: 85 },
      { c: "affichage", w: "?", n: 1, ms: 100, js: 50 },
      { c: "?", w: "film", n: 1, ms: 120, js: 0 },
    ],
  });
});

test("the report reads as text", async () => {
  expect(perf.report()).toBe("Aucune mesure pour l'instant.\nSaccades : aucune notée.");
  const at = { t: Date.now(), k: "", c: "" };
  await open({
    zap: [840, 1234],
    stall: [1, 1],
    __jank: [
      { ...at, ms: 95, w: "live", k: "ArrowDown", c: "guide reçu", js: 40 },
      { ...at, ms: 130, w: "", js: 0 },
      { ...at, ms: 110, w: "live", js: 0 },
    ],
  });
  // Of two sorted values the median is the one at place 1, here 1234, shown as 1,2 s.
  expect(perf.report()).toBe(`Changement de chaîne : 1,2 s en moyenne (dernier 1,2 s, 2 mesures)
Coupures de lecture : 2
Saccades (3 dernières, image > 90 ms) :
  live : 2 × (pire 110 ms)
  ? : 1 × (pire 130 ms)
Détail : 20:05:09 live/ArrowDown 95ms (guide reçu) js 40ms · 20:05:09 ? 130ms · 20:05:09 live 110ms`);
});
