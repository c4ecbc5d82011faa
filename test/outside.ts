/*
 * The services that the program asks about titles, played on loopback: real shapes, with the films and series of the
 * sample catalogue. The host sends requests for their names here when it is started so. Tests drive them through
 * `outside/remote.ts`.
 */
import { CLIENT } from "./outside/google";

export { placesAt } from "./outside/remote";
export { type Outside, startOutside } from "./outside/server";
export type * from "./outside/types";

/** What somebody has entered in the settings who uses these services. */
export const ENTERED = { gClient: CLIENT.id, gSecret: CLIENT.secret, gNever: true };
