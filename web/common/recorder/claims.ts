import { stoppedFor } from "../../js/lib/recrules";
import { mine } from "../../js/store";
import type { CatalogItem, ItemId } from "../../js/types/catalog";
import type { HostEvents, Rec } from "../../js/types/host";
import { catalogue } from "../catalogue";
import { isNameHidden } from "../people/named";
import { keyOf } from "./running";

/*
 * Recordings that found no connection left. What is watched from their subscription ends for them, and nothing
 * begins there by itself until they are over.
 */

export type Claim = HostEvents["rec:crowded"];

const claims = new Map<ItemId, Claim & { key: string }>();

/** The recording that has the last connection of a subscription. */
export const claimOn = (key: string): Claim | undefined => [...claims.values()].find((c) => c.key === key);

/** The recording is over. */
export const release = (id: ItemId): void => void claims.delete(id);

/** The channel of a recording, for whoever may know of it. */
export function channelOf({ id }: Pick<Claim, "id">): CatalogItem | undefined {
  const c = catalogue.get(id);
  return c && !catalogue.lock.hides(c) ? c : undefined;
}

/** For whoever watched until now. */
export function whyStopped({ id, name, byHand }: Omit<Claim, "of">): string {
  const c = catalogue.get(id);
  const isSecret = c ? catalogue.lock.hides(c) : isNameHidden(name);
  return stoppedFor(isSecret ? "" : c ? catalogue.name(c) : name, byHand);
}

/** `yieldTo` ends what is watched from the subscription of a claim. */
export function followClaims(rec: Rec, yieldTo: (c: Claim) => void): void {
  rec.onCrowded?.((claim) => {
    if (!mine()) return;
    claims.set(claim.id, { ...claim, key: keyOf(claim.id) });
    yieldTo(claim);
  });
}
