export { exportData, importData } from "./store/backup";
export { writes } from "./store/blocks";
export { KEY } from "./store/db";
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
export { mine } from "./store/page";
export {
  encPw,
  resetOptions,
  save,
  saveInTurns,
  saveNow,
  setOpt,
  setOpts,
  takeHostOptions,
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
  watchedAt,
} from "./store/records";
export { decPw, isLocked } from "./store/secrets";
export { migrate, newSrcId, opt, S, srcById, srcOf } from "./store/state";
