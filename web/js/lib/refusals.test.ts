import { expect, test } from "vitest";
import { causeOf, helpFor, isAccount, maybeBlocked, Refusal } from "./refusals";

test.each([
  [401, "HTTP 401", "accès refusé (identifiants ou abonnement)"],
  [404, "HTTP 404", "adresse introuvable (vérifiez le serveur)"],
  [458, "HTTP 458", "erreur du serveur (HTTP 458)"],
  [503, "HTTP 503", "erreur du serveur (HTTP 503)"],
])("status %i in the words of each face", (status, pc, tv) => {
  const why = causeOf(status);
  expect([new Refusal(why, "says", status).message, new Refusal(why, "tv", status).message]).toEqual([
    pc,
    tv,
  ]);
});

test("an account that is refused is not a server that blocks the application", () => {
  const about = (e: unknown) => [isAccount(e), maybeBlocked(e), helpFor(e)];
  expect(about(new Refusal("login"))).toEqual([true, false, "password"]);
  expect(about(new Refusal("expired"))).toEqual([true, false, "retry"]);
  expect(about(new Refusal("denied"))).toEqual([false, true, "retry"]);
  expect(about(new Error("?"))).toEqual([false, true, "retry"]);
});
