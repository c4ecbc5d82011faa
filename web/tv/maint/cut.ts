import { addReport } from "../../common/care/incidents";
import { onCut } from "../../js/lib/conncheck";
import { cutWatch } from "../../js/lib/cuts";
import type { FailedChannel } from "../../js/lib/diagnose";
import type { CatalogItem } from "../../js/types/catalog";
import { getJsonQuick, nameOf, srcLabel, srcOf } from "../data";
import { heldWith } from "../rec";

/* What follows a cut of a live channel. */

const LATELY = 10 * 60_000;
const keepsCutting = cutWatch();
let failure: (FailedChannel & { at: number }) | undefined;

/** The channel that cut in the last minutes. */
export const cutLately = (): FailedChannel | undefined =>
  failure && Date.now() - failure.at < LATELY ? failure : undefined;

async function report(name: string): Promise<void> {
  const { cutReport } = await import("./report");
  addReport({ kind: "cuts", title: `Coupures répétées : ${name}`, text: await cutReport(name) });
}

/**
 * Told of every cut of a live channel. Says why, in words for its viewer, where that is known, and keeps a report of
 * one that cuts again and again.
 */
export async function explainCut(c: CatalogItem): Promise<string> {
  const name = nameOf(c);
  failure = { name, reason: "network", code: 0, at: Date.now() };
  if (keepsCutting(c.id)) void report(name);
  const src = srcOf(c);
  // What this television records itself is no other device.
  const ours = heldWith(c);
  return src ? onCut({ src, label: srcLabel(src), getJson: getJsonQuick, ours, chan: name }) : "";
}
