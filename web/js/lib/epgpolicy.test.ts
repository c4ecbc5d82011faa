/*
 * Pins down when the guide reloads by itself, when a run counts as having brought all there is,
 * and what the user reads afterwards. The reload cases are small states laid over a fixed clock,
 * so that ages and pauses can be tested right at their limits.
 */
import { expect, it } from "vitest";
import type { Source } from "../types/catalog";
import { askedFor, broughtAll, netError, shouldAuto, summary, wholeSince } from "./epgpolicy";
import { HOUR } from "./units";

const now = 1_700_000_000_000;
const aged = (h: number) => ({ last: now - h * HOUR, hasData: true });
/**
 * The guide is 9 hours old, past the 4-hour minimum, so the pause after failures alone decides.
 */
const tried = (minutes: number, fails: number) => ({ ...aged(9), lastTry: now - minutes * 60_000, fails });

/**
 * The last try began before the guide was installed, so it counts as failed only when a row adds
 * `fails`.
 */
const little = { last: now - 30_000, lastTry: now - 60_000, hasData: false };

// Limits belong to the side that loads: after one failure the pause is 2 minutes, so 1.9 still
// waits and 2 goes ahead. From the third failure on it stays at 30.
it.each([
  ["young", { ...aged(5), intervalH: 6 }, false],
  ["old enough", { ...aged(6), intervalH: 6 }, true],
  ["no interval", { ...aged(4), intervalH: 0 }, true],
  ["no interval, young", { ...aged(3.9), intervalH: 0 }, false],
  ["never loaded", { last: 0, hasData: false }, true],
  ["offline", { hasData: false, online: false }, false],
  ["ends soon", { ...aged(2), endsAt: now + 10 * HOUR }, true],
  ["ends soon, just loaded", { ...aged(0.5), endsAt: now + 10 * HOUR }, false],
  ["a video plays", { ...aged(9), playing: true }, false],
  ["a video plays, the guide is over", { ...aged(90), playing: true, endsAt: now }, true],
  ["a video plays, no guide", { last: 0, hasData: false, playing: true }, true],
  ["covers little, but is all there is", { last: now - HOUR, hasData: false, whole: now - HOUR }, false],
  ["all there was hours ago", { last: 0, hasData: false, whole: now - 4 * HOUR }, true],
  ["covers little, because a link was silent just now", { ...little, fails: 1 }, false],
  ["covers little since a source came", little, true],
  ["mobile data", { ...aged(20), cellular: true, dataSaver: true }, false],
  ["mobile data, a day later", { ...aged(24), cellular: true, dataSaver: true }, true],
  ["failed just now", tried(1.9, 1), false],
  ["failed 2 minutes ago", tried(2, 1), true],
  ["failed twice", tried(4.9, 2), false],
  ["failed often", tried(29, 7), false],
  ["failed often, long ago", tried(30, 7), true],
  ["loaded by a clock that was set back since", aged(-9000), true],
  ["failed by a clock that was set back since", { ...aged(9), lastTry: now + 9000 * HOUR, fails: 1 }, true],
])("%s", (_, state, yes) => {
  // The row's state is spread last, so that a row can override `online`.
  expect(shouldAuto({ online: true, now, ...state })).toBe(yes);
});

it("takes what a run brought for all there is, until another link or source is asked for", () => {
  // With `at` 0 a source was never loaded and stays out of the key; "new" changes it only once it
  // has a time.
  const source = (id: string, at = 1) => ({ id, at, kind: "m3u" as const, name: "" });
  const by = askedFor(["http://a.test/g?password=old"], [source("a"), source("new", 0)]);
  const since = (urls: string[], sources: Source[], kept = 9, hasGuide = true) =>
    wholeSince({ by, at: 7, kept }, askedFor(urls, sources), hasGuide);
  const same = ["http://a.test/g?password=other"];
  // Another password leaves the key as it is, so the run's time 7 comes back. A lost guide voids
  // the run only if it had kept programmes.
  expect([
    since(same, [source("a")]),
    since([...same, "http://b.test"], [source("a")]),
    since(same, [source("a"), source("new")]),
    // The device has lost it since.
    since(same, [source("a")], 9, false),
    since(same, [source("a")], 0, false),
  ]).toEqual([7, 0, 0, 0, 7]);
  // A silent link is given up from the sixth run in a row that lacks it, and only if something was
  // kept.
  expect([broughtAll(9, 0), broughtAll(0, 0), broughtAll(9, 5), broughtAll(9, 6), broughtAll(0, 6)]).toEqual([
    true,
    true,
    false,
    true,
    false,
  ]);
});

it("says in a few words why a guide could not be had", () => {
  const timeout = new DOMException("signal timed out", "TimeoutError");
  expect([
    netError(null, 403),
    netError(null, 404),
    netError(null, 503),
    netError(timeout),
    netError("x"),
  ]).toEqual([
    "accès refusé",
    "lien introuvable",
    "erreur du serveur (HTTP 503)",
    "le serveur ne répond pas",
    "connexion impossible",
  ]);
});

it("sums up a run for the user who asked for it", () => {
  // With nothing kept, only the first error is told; an automatic run gives null, hence no text.
  const run = (kept: number, errs: string[], manual = true) =>
    summary({ kept, errs, manual, total: 3 })?.text;
  expect(run(12, [])).toBe("Guide mis à jour (12 programmes)");
  expect(run(12, ["a"])).toBe("Guide mis à jour (12 programmes) · 1 lien sur 3 indisponible");
  expect(run(12, ["a", "b"])).toBe("Guide mis à jour (12 programmes) · 2 liens sur 3 indisponibles");
  expect(run(0, ["a", "b"])).toBe("Guide indisponible : a");
  expect(run(0, ["a"], false)).toBeUndefined();
});
