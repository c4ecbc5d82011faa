import { mine } from "../../js/store";
import type { ItemId } from "../../js/types/catalog";
import type { HostEvents, Rec } from "../../js/types/host";

/*
 * Planned recordings that found no connection left. What is watched from their subscription ends for them, and nothing
 * begins there by itself until they are over.
 */

export type Claim = HostEvents["rec:crowded"];

const claims = new Map<ItemId, Claim & { key: string }>();

/** The recording that has the last connection of a subscription. */
export const claimOn = (key: string): Claim | undefined => [...claims.values()].find((c) => c.key === key);

/** The recording is over. */
export const release = (id: ItemId): void => void claims.delete(id);

/** `keyOf` names a channel's subscription, and `yieldTo` ends what is watched from it. */
export function followClaims(rec: Rec, keyOf: (id: ItemId) => string, yieldTo: (c: Claim) => void): void {
  rec.onCrowded?.((claim) => {
    if (!mine()) return;
    claims.set(claim.id, { ...claim, key: keyOf(claim.id) });
    yieldTo(claim);
  });
}
