/*
 * The subscriptions and the catalogue that they fill, for every face of the program: asking a provider, reading what
 * it offers, and putting that in the place of what was there.
 */
export { type Asking, ask, askLarge, json } from "./sources/ask";
export { heedPlaylists, playlistsIn, renamings } from "./sources/byname";
export { srcCheck } from "./sources/check";
export {
  anyDeleted,
  backupText,
  claimIds,
  deleteForGood,
  forgetDeleted,
  KEY as DELETED,
  keepCited,
} from "./sources/deleted";
export { renewKeys } from "./sources/keys";
export { account, entries, load, type Stage, stillWanted, usedElsewhere, type Way } from "./sources/load";
export { place } from "./sources/place";
export { offerPortals, stkReq } from "./sources/portal";
export { xid, xtOf } from "./sources/xtream";
