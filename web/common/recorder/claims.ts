import { stoppedFor } from "../../js/lib/recrules";
import { mine } from "../../js/store";
import type { ItemId } from "../../js/types/catalog";
import type { HostEvents, Rec } from "../../js/types/host";
import { catalogue } from "../catalogue";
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

/** For whoever watched until now. */
export function whyStopped({ id, name, byHand }: Omit<Claim, "of">): string {
  const c = catalogue.get(id);
  return stoppedFor(c ? catalogue.name(c) : name, byHand);
}

/** `yieldTo` ends what is watched from the subscription of a claim. */
export function followClaims(rec: Rec, yieldTo: (c: Claim) => void): void {
  rec.onCrowded?.((claim) => {
    if (!mine()) return;
    claims.set(claim.id, { ...claim, key: keyOf(claim.id) });
    yieldTo(claim);
  });
}
