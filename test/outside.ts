/*
 * The services that the program asks about titles, played on loopback: real shapes, with the films and series of the
 * sample catalogue. The host sends requests for their names here when it is started so. Tests drive them through
 * `outside/remote.ts`.
 */
export { placesAt } from "./outside/remote";
export { type Outside, startOutside } from "./outside/server";
export type * from "./outside/types";
