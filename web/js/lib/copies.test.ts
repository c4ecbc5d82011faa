/*
 * Checks which stored code guards the copies that a host keeps, and how such a copy is told from
 * an export. Each case maps file names to settings, and a fake host serves them as JSON to codeOf
 * and hostCode. The dates in the names decide the order of reading, so the clock is frozen for
 * every test. isKept needs no host and gets its backups directly.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Appx } from "../types/host";
import type { Backup } from "./backup";
import { codeOf, hostCode, isKept } from "./copies";

const ann = { id: "a", kind: "xt", name: "", h: "http://tv.test", u: "ann", p: "v1:x" };
/**
 * Another id, address and password, but still expected to count as the subscription of `ann`.
 */
const moved = { ...ann, id: "b", h: "https://tv.test:8443", p: "v1:y" };
const bob = { ...ann, u: "bob" };
const free = { id: "c", kind: "m3u", name: "", url: "http://free.test/all.m3u" };
/**
 * With neither host nor address, a source is matched by its name, here as "file|liste", whatever
 * its id.
 */
const file = { id: "a", kind: "m3u", name: "liste", url: "" };

const copy = (pin: string, ...srcs: object[]) => ({ pin, srcs });
const host = (copies: Record<string, object>) =>
  ({
    backupList: async () => Object.keys(copies).map((name) => ({ name, size: 1 })),
    backupRead: async (name: string) => JSON.stringify({ v: 3, settings: copies[name] }),
  }) as unknown as Appx;

// Months count from 0, so this is noon on 10 May 2026. Copies named for a later day sort last.
beforeEach(() => void vi.useFakeTimers({ now: new Date(2026, 4, 10, 12) }));
afterEach(() => void vi.useRealTimers());

/**
 * Settings from before any code was set: an account, a free list and an empty pin.
 */
const old = copy("", ann, free);
// A matching copy without a code ends the search among copies up to today, but later-dated ones
// are still read. So the empty pin of 9 May hides the "1:a" of 1 May, while with the clock put
// back the "1:a" of 20 May is found after it.
test.each<[string, Record<string, object>, object, string]>([
  ["is older than the code", { "auto-2026-05-01": old, "auto-2026-05-09": copy("1:a", moved) }, old, "1:a"],
  [
    "is followed by one of an empty device",
    { "auto-2026-05-10": copy(""), "auto-2026-05-09": copy("1:a", ann) },
    old,
    "1:a",
  ],
  [
    "is followed by one with a list that anybody can add",
    { "auto-2026-05-10": copy("", free), "auto-2026-05-09": copy("1:a", ann) },
    old,
    "1:a",
  ],
  [
    "has a code that was given up",
    { "auto-2026-05-01": copy("1:a", ann), "auto-2026-05-09": copy("", ann) },
    copy("1:a", ann),
    "",
  ],
  ["belongs to another subscription", { "auto-2026-05-09": copy("1:a", ann) }, copy("2:b", bob), "2:b"],
  [
    "was made on the day of an update, before the code",
    { "avant-maj-2026-05-10-v7": old, "auto-2026-05-10": copy("1:a", ann) },
    old,
    "1:a",
  ],
  [
    "is the newest because the clock was put back",
    { "auto-2026-05-09": old, "auto-2026-05-20": copy("1:a", ann) },
    old,
    "1:a",
  ],
  [
    "comes after a clock that was wrong",
    { "auto-2026-05-09": copy("1:a", ann), "auto-2028-01-01": copy("2:b", ann) },
    old,
    "1:a",
  ],
  [
    "holds a file's list only",
    { "auto-2026-05-09": copy("1:a", file) },
    copy("", { ...file, id: "b" }),
    "1:a",
  ],
])("the code of a copy that %s", async (_, copies, chosen, code) => {
  expect(await codeOf(chosen as never, host(copies))).toBe(code);
});

// A copy with an account decides even when a newer one holds only free lists: 9 May gives "1:a"
// although 10 May has "3:c".
test.each<[string, Record<string, object>, string]>([
  ["the newest copy", { "auto-2026-05-01": copy("1:a", ann), "auto-2026-05-09": copy("2:b", bob) }, "2:b"],
  ["a code given up", { "auto-2026-05-01": copy("1:a", ann), "auto-2026-05-09": copy("", ann) }, ""],
  [
    "a page to which somebody added a free list",
    { "auto-2026-05-09": copy("1:a", ann), "auto-2026-05-10": copy("3:c", free) },
    "1:a",
  ],
  ["free lists alone", { "auto-2026-05-09": copy("1:a", free), "auto-2026-05-10": copy("3:c", free) }, "3:c"],
  ["no copy", {}, ""],
])("the code of a host's files follows %s", async (_, copies, code) => {
  expect(await hostCode(host(copies))).toBe(code);
});

// Without the mark, each password present must start with "v1:". Sources without one, such as
// `free`, don't count, and a single "secret" makes it an export.
test.each<[string, Backup, boolean]>([
  ["a copy of the host's", { kept: 1, settings: copy("", free) }, true],
  ["one from before they were marked", { settings: copy("", ann, free) }, true],
  ["an export", { settings: copy("", { ...ann, p: "secret" }, free) }, false],
  [
    "an export that lacks a password which couldn't be read",
    { settings: copy("", ann, { ...bob, p: "secret" }) },
    false,
  ],
])("%s is known", (_, found, kept) => expect(isKept(found)).toBe(kept));
