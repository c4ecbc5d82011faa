/*
 * Trailers on the television, and what else a title sheet shows: looked for while a poster is selected, so that the
 * sheet opens complete.
 */
export type { BgTrailer } from "../common/titles/behind";
export { bgTrailer, stopTrailers } from "./trailers/behind";
export {
  aboutOf,
  backdropSrc,
  ficheWarm,
  infoOf,
  keyed,
  logoOf,
  ownTrailersOf,
  trailersOf,
} from "./trailers/find";
export { trailerPlayer } from "./trailers/player";
