/*
 * Checks the French texts and colours for a subscription's state, end, connections and server, and
 * the warning shown near its end. Both `summary` and `expiryWarning` are given a fixed `now`, so
 * the day counts don't depend on the clock.
 */
import { expect, test } from "vitest";
import type { AccountInfo } from "../types/catalog";
import { expiryWarning, summary } from "./account";
import { DAY } from "./units";

/**
 * End dates are written in the machine's time zone; noon keeps them clear of midnight.
 */
const now = Date.UTC(2024, 4, 1, 12);
const info = (more: Partial<AccountInfo>): AccountInfo => ({
  status: "Active",
  exp: 0,
  maxc: 0,
  act: 0,
  at: now,
  ...more,
});

// Started days count whole: 6.2 days become 7, still "warn", while 2 or fewer are "bad". Using 2
// of 2 connections warns, as none is left.
test.each([
  ["state", info({}), ["Actif", "", "ok"]],
  ["state", info({ status: "", trial: true }), ["Essai", "", "ok"]],
  ["state", info({ status: "Inactive" }), ["Inactive", "", "bad"]],
  ["state", undefined, ["Inconnu", "", ""]],
  ["exp", info({}), ["Illimité", "", ""]],
  ["exp", undefined, ["–", "", ""]],
  ["exp", info({ exp: now + DAY }), ["1 jour", "jusqu'au 2 mai 2024", "bad"]],
  ["exp", info({ exp: now + 6.2 * DAY }), ["7 jours", "jusqu'au 7 mai 2024", "warn"]],
  ["exp", info({ exp: now - 1 }), ["Expiré", "depuis le 1 mai 2024", "bad"]],
  ["conn", info({ maxc: 2, act: 2 }), ["2 utilisées sur 2", "", "warn"]],
  ["conn", info({ maxc: 3, act: 1 }), ["1 utilisée sur 3", "", ""]],
  ["conn", info({ act: 1 }), ["1 utilisée", "", ""]],
] as const)("%s of %o", (key, of, [t, d, cls]) => expect(summary(of, now)[key]).toEqual({ t, d, cls }));

// 3000 ms is the last answer time that counts as "ok".
test.each([
  [undefined, "Vérification…", ""],
  [{ na: "m3u" }, "Liste M3U", ""],
  [{ na: "stk" }, "Portail MAG", ""],
  [{ err: true }, "Injoignable", "bad"],
  [{ ms: 3000 }, "Joignable", "ok"],
  [{ ms: 3001 }, "Joignable", "warn"],
] as const)("server that answered %o", (check, t, cls) =>
  expect(summary(info({}), now, check).srv).toMatchObject({ t, cls }),
);

test("a subscription is warned of in its last week and after", () => {
  const warning = (exp: number) => expiryWarning("Salon", exp, now);
  expect(warning(now + DAY)).toEqual({ text: "Abonnement « Salon » : plus que 1 jour", kind: "warn" });
  expect(warning(now + 7 * DAY)?.text).toBe("Abonnement « Salon » : plus que 7 jours");
  expect(warning(now - DAY)).toEqual({ text: "Abonnement « Salon » expiré", kind: "err" });
  // One millisecond over seven days rounds up to 8, so nothing is said yet; an end of 0 means
  // there is none.
  expect([warning(now + 7 * DAY + 1), warning(0)]).toEqual([null, null]);
});
