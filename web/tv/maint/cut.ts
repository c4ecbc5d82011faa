import { noteCut, noteFailure } from "../../common/care/cuts";
import { dualOk } from "../../common/recorder/streams";
import { onCut } from "../../js/lib/conncheck";
import type { CatalogItem } from "../../js/types/catalog";
import { getJsonQuick, nameOf, srcLabel, srcOf } from "../data";
import { heldWith } from "../rec";

/** Told of every cut of a live channel. Says why, in words for its viewer, where that is known. */
export async function explainCut(c: CatalogItem): Promise<string> {
  const name = nameOf(c);
  noteFailure({ name, reason: "network", code: 0 });
  void noteCut(c.id, name, async () => (await import("./report")).cutReport(name));
  const src = srcOf(c);
  // What this television records itself is no other device.
  const ours = heldWith(c);
  return src
    ? onCut({ src, label: srcLabel(src), getJson: getJsonQuick, ours, dual: dualOk(c), chan: name })
    : "";
}
