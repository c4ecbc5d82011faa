/*
 * Plays a film and channels while `Date.now` runs ahead of real time: by a jump for a standby or a
 * long pause, or at a faster rate to shorten a wait. Timers keep their real pace, so a jump looks
 * like a page that slept. `control` makes the provider refuse and tells what it was asked.
 */
import { afterEach, expect, vi } from "vitest";
import { sleep } from "../util";
import { control, item, test, until } from "./fixture";
import { pauseLive } from "./timeshift";

/* These set the clock, which all players of a page share. */
afterEach(() => vi.restoreAllMocks());

/**
 * Bound before a spy takes its place: the mocked clocks count from it and would otherwise call
 * themselves without end.
 */
const now = Date.now.bind(Date);
const setClock = (clock: () => number) => vi.spyOn(Date, "now").mockImplementation(clock);

test("after a standby a film goes on, but a paused one stays paused", async ({ on }) => {
  const { p, film, picture, told } = on;
  p.load(item(film()), { pos: 40 });
  await picture();
  await until(() => p.state === "playing");
  p.v.pause();
  setClock(() => now() + 60_000);
  await sleep(2200);
  expect(p.v.paused).toBe(true);
  expect(p.state).toBe("playing");

  await p.v.play();
  // Counted from the real clock, so this is only 60 s more than the jump before.
  setClock(() => now() + 120_000);
  await until(() => p.msg === "Reconnexion après veille…");
  await until(() => p.v.currentTime > 40);
  // The host tells of it too, later.
  p.resume();
  expect([p.jobs.has("restart"), told("fail")]).toEqual([false, []]);
});

test("a refusal is forgotten once the picture held for 15 s", async ({ on: { p, user, live } }) => {
  const t0 = now();
  // Eight times as fast: 15 s of this clock pass in under 2 s.
  setClock(() => t0 + (now() - t0) * 8);
  await control.fail({ how: "refuse", status: 503, user, times: 1 });
  p.load(item(live()));
  await until(() => p.lastCode === 503);
  await until(() => !p.lastCode && !p.fails && p.state === "playing");
});

test.for([
  [".ts", false],
  [".m3u8", false],
  [".m3u8", true],
] as const)(
  "a channel (%s, kept: %s) that was paused an hour ago leaves its provider alone, and goes on",
  async ([ext, kept], { on }) => {
    const { p, live, picture, user } = on;
    p.load(item(live(undefined, ext)));
    await picture();
    await until(() => p.state === "playing" && p.v.currentTime > 1);
    if (kept) pauseLive(p);
    else p.v.pause();
    await sleep(1500);
    setClock(() => now() + 61 * 60_000);
    // Measured by the real clock, as the mocked one is 61 minutes ahead. An open request has no
    // `end` and counts as not quiet.
    const quiet = async () => (await control.asked(user)).every(({ end }) => end && now() - end > 5000);
    await vi.waitUntil(quiet, { timeout: 30_000, interval: 500 });
    const at = p.v.currentTime;
    await p.v.play();
    await until(() => p.state === "playing" && !p.v.paused && p.v.currentTime !== at);
    await until(async () => !(await quiet()));
  },
);
