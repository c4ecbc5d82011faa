/*
 * Checks the way from an HTTP status to a cause, from the cause to the words of each voice, and
 * from a failure to the help that is offered.
 */
import { expect, test } from "vitest";
import { causeOf, helpFor, httpMsg, isAccount, maybeBlocked, Refusal } from "./refusals";

test.each([
  [401, "HTTP 401", "accès refusé (identifiants ou abonnement)"],
  [404, "HTTP 404", "adresse introuvable (vérifiez le serveur)"],
  [458, "HTTP 458", "erreur du serveur (HTTP 458)"],
  [503, "HTTP 503", "erreur du serveur (HTTP 503)"],
])("status %i in the words of each face", (status, pc, tv) => {
  const why = causeOf(status);
  // One cause, two voices: 458 is `crowded`, whose row takes both texts from `STATUS`, with "%"
  // replaced by the status.
  expect([new Refusal(why, "says", status).message, new Refusal(why, "tv", status).message]).toEqual([
    pc,
    tv,
  ]);
});

test.each([
  [undefined, ""],
  [403, "accès refusé (identifiants, abonnement expiré ou trop de connexions simultanées)"],
  [458, "trop de connexions simultanées chez le fournisseur"],
  [502, "le serveur du fournisseur est indisponible"],
  [418, "erreur du serveur (418)"],
])("status %s, of what was to play", (code, text) => expect(httpMsg(code)).toBe(text));

test("an account that is refused is not a server that blocks the application", () => {
  const about = (e: unknown) => [isAccount(e), maybeBlocked(e), helpFor(e)];
  expect(about(new Refusal("login"))).toEqual([true, false, "password"]);
  // `expired` names no help of its own, so it falls back on "retry".
  expect(about(new Refusal("expired"))).toEqual([true, false, "retry"]);
  expect(about(new Refusal("denied"))).toEqual([false, true, "retry"]);
  // A plain error has no `why` and thus no row: it may be blocked, but is no account's fault.
  expect(about(new Error("?"))).toEqual([false, true, "retry"]);
});
