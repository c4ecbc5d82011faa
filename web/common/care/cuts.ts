import { cutWatch } from "../../js/lib/cuts";
import type { FailedChannel } from "../../js/lib/diagnose";
import { MINUTE } from "../../js/lib/units";
import type { ItemId } from "../../js/types/catalog";
import { addReport } from "./incidents";

/* Channels that fail: the last one, and those that keep cutting. */

const LATELY = 10 * MINUTE;
let failure: (FailedChannel & { at: number }) | undefined;

export function noteFailure({ name, reason, code }: FailedChannel): void {
  failure = { name, reason, code, at: Date.now() };
}

/** The channel that failed in the last minutes. */
export const failedLately = (): FailedChannel | undefined =>
  failure && Date.now() - failure.at < LATELY ? failure : undefined;

const keepsCutting = cutWatch();

/** Told of every cut of a live channel: what `about` tells is kept of one that cuts again and again. */
export async function noteCut(id: ItemId, name: string, about: () => Promise<string>): Promise<void> {
  if (!keepsCutting(id)) return;
  const text = await about().catch(() => name);
  addReport({ kind: "cuts", title: `Coupures répétées : ${name}`, text });
}
