/*
 * What a film or series is about, without any key: plots in French, artwork, episode stills, sagas and actors, from
 * public sources. Everything found stays on the device. A source that fails is never taken for "unknown title".
 */

export {
  init,
  type Picture,
  tmdbKnownId,
  tmdbStills,
  tmdbWebArt,
  tmdbWebColl,
  tmdbWebId,
  tmdbWebLogo,
} from "./synopsis/art";
export { castPhotos } from "./synopsis/cast";
export { cached, find, has, type Synopsis } from "./synopsis/find";
export { fr, toFrench } from "./synopsis/french";
export { alikePanel, personPage, popularPage } from "./synopsis/site";
export { warmImages } from "./synopsis/warm";
export type { About } from "./titlecache";
