/* Finding the right trailer of a title, in French where there is one. */
export { type CaptionChoice, ccChoose, ccTrackFor } from "./trailer/captions";
export { findTrailers, LOG, type TrailerList, type TrailerSearch } from "./trailer/find";
export { isVF, norm, rankLoose, rankYoutube, titleScore, ytQueries } from "./trailer/rank";
export {
  bestHit,
  type ProviderHints,
  provHints,
  type TrailerEntry,
  tmdbOrigTitle,
  tmdbPlayTrailer,
  tmdbVideos,
} from "./trailer/tmdb";
