import { expect, it } from "vitest";
import { netError, shouldAuto, summary } from "./epgpolicy";

const HOUR = 3_600_000;
const now = 1_700_000_000_000;
const aged = (h: number) => ({ last: now - h * HOUR, hasData: true });
const tried = (minutes: number, fails: number) => ({ ...aged(9), lastTry: now - minutes * 60_000, fails });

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
  expect(shouldAuto({ online: true, now, ...state })).toBe(yes);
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
  const run = (kept: number, errs: string[], manual = true) =>
    summary({ kept, errs, manual, total: 3 })?.text;
  expect(run(12, [])).toBe("Guide mis à jour (12 programmes)");
  expect(run(12, ["a"])).toBe("Guide mis à jour (12 programmes) · 1 lien sur 3 indisponible");
  expect(run(12, ["a", "b"])).toBe("Guide mis à jour (12 programmes) · 2 liens sur 3 indisponibles");
  expect(run(0, ["a", "b"])).toBe("Guide indisponible : a");
  expect(run(0, ["a"], false)).toBeUndefined();
});
