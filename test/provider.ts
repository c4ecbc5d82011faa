/*
 * The sample provider: a small server on loopback that speaks as real providers do, with all their bad habits.
 * Page tests take its address from `inject("provider")` and drive it through `provider/remote.ts`.
 */
export { type Catalogue, catalogue, playlist } from "./provider/catalogue";
export { xmltv } from "./provider/guide";
export { type Provider, startProvider } from "./provider/server";
export type * from "./provider/types";
export { viewer } from "./provider/viewer";
