/*
 * Runs the cache against a Map that plays the device and a clock that is moved by hand. Another
 * `start` has an empty memory over the same `disk`, so its answers come from the device or the
 * fetcher. The cache doesn't wait for its writes, so tests that read them back after a restart let
 * a timer pass, as `learn` does, or poll with `vi.waitFor`.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { infoCache, sheetIn, sigOf } from "./infocache";
import { DAY, HOUR } from "./units";

let disk: Map<string, unknown>;
let now = 0;

/** The cache of a new start, on the same device. */
const start = () =>
  infoCache(
    {
      get: async (key) => structuredClone(disk.get(key)),
      put: (map) => {
        // Cloned because the cache goes on changing its index list after it was put; a shared
        // reference would change the disk without a write.
        for (const [k, v] of Object.entries(map)) disk.set(k, structuredClone(v));
      },
      del: (key) => disk.delete(key),
    },
    () => now,
  );
const says = (answer: unknown) => vi.fn(async () => answer);
const fails = () =>
  vi.fn(async () => {
    throw new Error("injoignable");
  });

/** Asks once, and lets the device write what came. */
async function learn(kind: "v" | "s", answer: unknown): Promise<void> {
  await start()(kind, "1", says(answer));
  await new Promise((done) => setTimeout(done));
}

beforeEach(() => {
  disk = new Map();
  now = 100 * DAY;
});

// A film lasts 7 days and a series 6 hours: 0.2 days are 4.8 hours, 0.3 are 7.2.
test.each([
  ["v", 6, "old"],
  ["v", 8, "new"],
  ["s", 0.2, "old"],
  ["s", 0.3, "new"],
] as const)(
  "after a restart, a sheet of kind %s that is %s days old gives the %s one",
  async (kind, days, want) => {
    await learn(kind, "old");
    now += days * DAY;
    expect(await start()(kind, "1", says("new"))).toBe(want);
  },
);

test("a sheet in memory ages as on the device, and stands in for a provider that is silent, also where nothing can be stored", async () => {
  for (const full of [false, true]) {
    const cached = start();
    // From here on writes to this Map are lost without an error, so only memory can answer.
    if (full) disk.set = () => disk;
    await cached("s", "1", says("old"));
    now += DAY / 5;
    expect(await cached("s", "1", says("new"))).toBe("old");
    now += DAY / 5;
    const silent = fails();
    // At 9.6 hours the sheet is too old and the fetcher is asked. Its failure puts the old sheet
    // back in memory with 5 minutes left, so the second round doesn't ask. The hour added below
    // ends that.
    for (let i = 0; i < 2; i++) expect(await cached("s", "1", silent)).toBe("old");
    expect(silent).toHaveBeenCalledOnce();
    now += HOUR;
    expect(await cached("s", "1", says("new"))).toBe("new");
    disk = new Map();
  }
});

test("the last known sheet stands in for a provider that fails or has nothing", async () => {
  await expect(start()("v", "1", fails())).rejects.toThrow("injoignable");
  await learn("v", "old");
  now += 30 * DAY;
  expect(await start()("v", "1", fails())).toBe("old");
  expect(await start()("v", "1", says(null))).toBe("old");
});

test.each([
  ["v", { user_info: { status: "Expired" } }, { info: [], movie_data: [] }],
  ["s", { user_info: { status: "Expired" } }, { episodes: { 1: [] } }],
  ["s", null, { info: [] }],
] as const)("an account that ran out takes no sheet's place (%s)", async (kind, refusal, sheet) => {
  const ask = (answer: unknown) => start()(kind, "1", async () => sheetIn(kind, answer));
  await expect(ask(refusal)).rejects.toThrow("abonnement");
  await learn(kind, sheet);
  now += 30 * DAY;
  expect(await ask(refusal)).toEqual(sheet);
});

test("a provider is asked once for those who wait, and again only where nothing may change", async () => {
  const cached = start();
  const film = says(null);
  await Promise.all([cached("v", "1", film), cached("v", "1", film)]);
  // Nothing is remembered too, and in memory it doesn't age.
  await cached("v", "1", film);
  expect(film).toHaveBeenCalledTimes(1);
  const series = says(null);
  await cached("s", "1", series, false);
  await cached("s", "1", series, false);
  expect(series).toHaveBeenCalledTimes(2);
});

test("what is asked anew takes the place of what was known, and a failure doesn't", async () => {
  const cached = start();
  await cached("s", "1", says("old"));
  await expect(cached.anew("s", "1", fails())).rejects.toThrow("injoignable");
  // The clock stands still, so the sheet is fresh and this fetcher isn't called: the answer shows
  // what memory holds.
  expect(await cached("s", "1", fails())).toBe("old");
  await cached.anew("s", "1", says("new"));
  expect(await cached("s", "1", fails())).toBe("new");
  await vi.waitFor(async () => expect(await start()("s", "1", fails())).toBe("new"));
});

test("the device keeps the 400 sheets stored last", async () => {
  const cached = start();
  for (let i = 0; i < 401; i++) await cached("v", `${i}`, says(i));
  await vi.waitFor(() => expect(disk.has("iv:400")).toBe(true));
  // The 401st sheet pushes out the first; 400 sheets and the index make 401 entries.
  expect([disk.has("iv:0"), disk.has("iv:1"), disk.size]).toEqual([false, true, 401]);
});

test("another password has sheets of its own", () => {
  const account = { h: "http://tv.example", u: "ana", p: "1" };
  expect(sigOf(account)).not.toBe(sigOf({ ...account, p: "2" }));
  expect(sigOf()).toBe("45h");
});
