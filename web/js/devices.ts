import type { CloudAccount } from "./types/ctx";
import type { SyncEngine } from "./types/sync";

/*
 * What the user's devices share, and the account that carries it. Both stand on the profiles, and the profiles on them:
 * so they are asked here. `app/offer` fills both before anything is drawn.
 */

export const sync = {} as SyncEngine;
export const cloud = {} as CloudAccount;
