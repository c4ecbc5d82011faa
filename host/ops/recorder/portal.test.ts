/*
 * Checks that `resolve` rejects when its signal has aborted beforehand.
 */
import { expect, test } from "vitest";
import type { Host } from "../../room";
import { makePortal } from "./portal";

test("nobody waits for the address of a recording that was stopped before it was asked for", async () => {
  // A page that is open, and never answers.
  const portal = makePortal({ emit: () => true } as unknown as Host);
  // `throwIfAborted` throws the signal's own reason, so the same text comes back.
  await expect(portal.resolve("stk:1", AbortSignal.abort(new Error("arrêté")))).rejects.toThrow("arrêté");
});
