export { exportData, importData } from "./store/backup";
export { writes } from "./store/blocks";
export { FULL, KEY, LISTS_FULL } from "./store/db";
export { erase, idbDel, idbGet, idbSet, idbSetMany } from "./store/idb";
export { boot, quickList, saveCh, whenFull } from "./store/lists";
export {
  DEF_OPT,
  type Kept,
  type OptionKey,
  type Options,
  ROWS,
  SHARED_OPTS,
  type State,
} from "./store/options";
export { mine, onLeave, unasked } from "./store/page";
export {
  encPw,
  provenSource,
  resetOptions,
  restoreHost,
  save,
  saveInTurns,
  saveNow,
  setOpt,
  setOpts,
  takeHostOptions,
  trySource,
} from "./store/persist";
export {
  addHist,
  addStat,
  curProfile,
  gestureAt,
  getPos,
  getTrk,
  posChanged,
  setPos,
  setTrk,
  switchProfile,
  wasAt,
  wasOf,
  watchedAt,
} from "./store/records";
export { isSealed } from "./store/sealed";
export { decPw, isLocked } from "./store/secrets";
export {
  migrate,
  newSrcId,
  opt,
  rememberGone,
  S,
  srcById,
  srcOf,
  takenIds,
} from "./store/state";
