/*
 * Runs `lastPicture` on a plain object in place of the browser's storage, with a fixed `now`, so
 * that ages are exact to the minute. The table tells when a picture is shown, the last test when
 * it is also deleted.
 */
import { expect, test } from "vitest";
import { lastPicture } from "./snapshot";
import { DAY, MINUTE } from "./units";

const now = Date.UTC(2026, 4, 12);
const snap = (age: number) => JSON.stringify({ v: 1, at: now - age, html: "<nav></nav>", p: "home" });
/**
 * At 10 minutes a note is within the 30 of `RESUMES`, so its `p` must equal the picture's "home";
 * at 31 it no longer matters.
 */
const left = (p: string, age: number) => JSON.stringify({ p, at: now - age });

test.each([
  ["of last week", { tvSnap: snap(7 * DAY - MINUTE) }, true],
  ["too old", { tvSnap: snap(7 * DAY + MINUTE) }, false],
  ["none", {}, false],
  ["another screen comes back", { tvSnap: snap(0), vynResume: left("film", 10 * MINUTE) }, false],
  ["the same screen comes back", { tvSnap: snap(0), vynResume: left("home", 10 * MINUTE) }, true],
  ["the start screen opens", { tvSnap: snap(0), vynResume: left("film", 31 * MINUTE) }, true],
  ["a launch failed long ago", { tvSnap: snap(0), vynBoot: JSON.stringify([now - 16 * MINUTE]) }, true],
  ["unreadable", { tvSnap: snap(0), vynResume: "{" }, false],
])(
  "a picture is shown when it is that of the screen about to open: %s",
  (_, kept: Record<string, string>, shown) => {
    const store = { getItem: (k: string) => kept[k] ?? null, removeItem: (k: string) => delete kept[k] };
    expect(!!lastPicture(store, now)).toBe(shown);
  },
);

test("after a launch that failed it is gone, in case that was its fault", () => {
  const kept: Record<string, string> = { tvSnap: snap(0), vynBoot: JSON.stringify([now - MINUTE]) };
  const store = { getItem: (k: string) => kept[k] ?? null, removeItem: (k: string) => delete kept[k] };
  expect(lastPicture(store, now)).toBeUndefined();
  // Other refusals leave the picture stored: only a recent failed launch removes it.
  expect(kept).not.toHaveProperty("tvSnap");
});
