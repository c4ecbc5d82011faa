/*
 * Checks the life of a code: made, tried, paused, forgotten. The count of wrong codes lives in
 * `kept`, emptied before each test. Times are passed as `now`, so nothing waits, and in the second
 * test each step builds on the one before.
 */
import { beforeEach, expect, test } from "vitest";
import { isCode, newPin, pinPassed, pinPause, tryPin } from "./pin";

const kept = new Map<string, string>();
const shelf = {
  getItem: (k: string) => kept.get(k) ?? null,
  setItem: (k: string, v: string) => void kept.set(k, v),
  removeItem: (k: string) => void kept.delete(k),
};
/** "1234", as another device stored it. */
const PIN = "k3x:a45b92a7f53c836af335d9e68683a3f3c9ee8bb8d14444698a940695dc1cfb23";

beforeEach(() => kept.clear());

test("a code is known again by its text, which differs each time", async () => {
  const [pin, again] = await Promise.all([newPin("1234"), newPin("1234")]);
  expect(pin).toMatch(/^[a-z\d]{8}:[\da-f]{64}$/);
  expect(again).not.toBe(pin);
  // The wrong code leaves one miss; the right one in the next round clears it, so both rounds give
  // 4.
  for (const stored of [pin, PIN])
    expect([await tryPin(" 1234 ", stored, shelf), await tryPin("12345", stored, shelf)]).toEqual([true, 4]);
  expect(["123", "1234", "12345678", "123456789", "12a4"].map(isCode)).toEqual([
    false,
    true,
    true,
    false,
    false,
  ]);
});

test("after five wrong codes nobody can try for a minute, over restarts too", async () => {
  const pin = await newPin("1234");
  const wrong = (now: number) => tryPin("0000", pin, shelf, now);
  expect([await wrong(0), await wrong(0), await wrong(0), await wrong(0), await wrong(1000)]).toEqual([
    4, 3, 2, 1, 0,
  ]);
  // The fifth miss came at 1000, so the pause ends at 61,000; at 60,001 the last 999 ms count as a
  // whole second.
  expect([pinPause(shelf, 1000), pinPause(shelf, 60_001), pinPause(shelf, 61_000)]).toEqual([60, 1, 0]);
  expect(await tryPin("1234", pin, shelf, 2000)).toBe(0);
  // A clock that was set back by years doesn't shut the owner out for years.
  expect([pinPause(shelf, -1e12), pinPause(shelf, 60_000 - 1e12)]).toEqual([60, 0]);
  expect([await wrong(61_000), await tryPin("1234", pin, shelf, 61_000), await wrong(61_000)]).toEqual([
    4,
    true,
    4,
  ]);
  pinPassed(shelf);
  // A record that can't be parsed counts as no misses, and the next miss overwrites it.
  kept.set("vyn_pinlock", "{");
  expect([pinPause(shelf), await wrong(0)]).toEqual([0, 4]);
});
