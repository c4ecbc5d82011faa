/*
 * Provokes faults at a test provider and checks that each is blamed on the right cause, in the
 * right words. Account faults go all the way through `findFault`, which asks the sources in the
 * shared store. Channel faults are first met by the player, and what it reports then goes straight
 * to `diagnose`. The tests run concurrently on one `S`, so what one of them writes there has to be
 * read before another gets its turn.
 */
import { describe, expect } from "vitest";
import type { Failure } from "../../../test/provider/types";
import { diagnose } from "../../js/lib/diagnose";
import { control, item, provider, samples, test, until } from "../../js/player/fixture";
import { S } from "../../js/store";
import type { PlaybackFailure } from "../../js/types/playback";
import { findFault } from "./troubleshoot";

const around = { ours: 0, safe: false, trial: true };

/** What the user reads about an account, and about what is wrong. */
async function said(u: string): Promise<string[]> {
  // `findFault` takes its list from `S.srcs` before its first `await`. Nothing asynchronous may
  // come between this line and that call, or a concurrent test could put its own account here
  // first.
  S.srcs = [{ id: "a", kind: "xt", name: "Salon", at: 1, on: true, ...provider.account, u }];
  const { verdict, items } = await findFault(around);
  // Only the first failed item counts. Without one the text is empty, which the `redirect` row
  // expects with `/^$/`.
  return [verdict, items.find(({ ok }) => ok === false)?.d ?? ""];
}

const SUB = "Le problème vient de l'abonnement.";
const NET = "Le problème vient du réseau.";

describe.concurrent("a problem is put down to what causes it:", () => {
  // 3300 ms is far below the 15 seconds that `findFault` allows, so the slow account is judged by
  // its time, not as one that failed.
  test.for<[words: string, failure: object | undefined, verdict: string, why: RegExp]>([
    ["refused", undefined, SUB, /« Salon » : identifiants refusés.*Sources/],
    ["expired", undefined, SUB, /expiré ou suspendu : renouvelez/],
    ["banned", undefined, SUB, /expiré ou suspendu/],
    ["disabled", undefined, SUB, /expiré ou suspendu/],
    ["x403", { how: "refuse", status: 403 }, SUB, /accès refusé/],
    ["x458", { how: "refuse", status: 458 }, SUB, /autre appareil/],
    ["x503", { how: "refuse", status: 503 }, NET, /ne répond pas/],
    ["hangup", { how: "hangup" }, NET, /ne répond pas/],
    ["silence", { how: "silence" }, NET, /ne répond pas/],
    ["page", { how: "page" }, NET, /ne répond pas/],
    ["half", { how: "half" }, NET, /ne répond pas/],
    ["slow", { how: "slow", ms: 3300 }, NET, /répond lentement/],
    ["redirect", { how: "redirect" }, "Tout va bien", /^$/],
  ])("the account, %s", async ([words, failure, verdict, why]) => {
    const user = `demo-fault-${words}`;
    if (failure) await control.fail({ ...(failure as Failure), user });
    const found = await said(user);
    expect(found[0]).toContain(verdict);
    expect(found[1]).toMatch(why);
  });

  test("the one connection is used on another device", async ({ on: { user, live } }) => {
    // `fetch` resolves at the headers and nobody reads the body, so the stream stays open and
    // holds the connection while the account is asked.
    const other = new AbortController();
    await fetch(live(), { signal: other.signal });
    expect(await said(user)).toEqual([
      SUB,
      expect.stringContaining("toutes les connexions sont utilisées (1 / 1)"),
    ]);
    other.abort();
  });

  const CHANNEL = "Le problème vient de la chaîne.";
  test.for<[failure: object | undefined, id: number, verdict: string, why: RegExp]>([
    [{ how: "refuse", status: 403 }, samples.live, CHANNEL, /n'ouvre pas « Essai »/],
    [{ how: "refuse", status: 404 }, samples.live, CHANNEL, /n'existe plus/],
    [{ how: "refuse", status: 458 }, samples.live, SUB, /autre appareil/],
    [{ how: "refuse", status: 509 }, samples.live, SUB, /autre appareil/],
    [undefined, samples.dead, CHANNEL, /ne répond pas pour cette chaîne/],
    [{ how: "cut", ms: 1500 }, samples.live, CHANNEL, /coupe chez le fournisseur/],
    [{ how: "stall", ms: 1500 }, samples.live, CHANNEL, /coupe chez le fournisseur/],
    [{ how: "freeze", ms: 500 }, samples.live, CHANNEL, /coupe chez le fournisseur/],
    [undefined, samples.hevc, "Le problème vient de l'appareil.", /format de « Essai »/],
  ])("the channel, %o", async ([failure, id, verdict, why], { on: { p, user, live, told } }) => {
    if (failure) await control.fail({ ...(failure as Failure), user });
    p.load(item(live(id)));
    await until(() => told("fail").length);
    const failed = { ...(told("fail")[0] as PlaybackFailure), name: "Essai" };
    // Without sources or stalls the verdict rests on `failed` alone: 458 and 509 point to the
    // subscription even so.
    const found = diagnose({ srcs: [], online: true, stalls: 0, frameMed: 0, safe: false, failed });
    expect(found.verdict).toBe(verdict);
    expect(found.items.find(({ ok }) => ok === false)?.d).toMatch(why);
  });
});
