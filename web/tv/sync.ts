/*
 * The account's other devices: what is done here reaches them, and what is done there comes here. On a host without an
 * account only the forgetting works.
 */
export { devId } from "../common/account/exchange";
export { revive } from "./sync/back";
export {
  accountCode,
  boxCopies,
  boxRestore,
  driveCopies,
  endOffer,
  newBoxOffer,
  restoreSnapshot,
  snapshots,
} from "./sync/copies";
export { forgetHist, forgetPos, forgetSeries, syncForgetAll } from "./sync/forget";
export { forgetLocalMarks, installSync, syncNow, syncSoon } from "./sync/run";
export { type AccountStatus, SY, signedIn, syncOk, syncStatus } from "./sync/status";
export { forgetTitles } from "./sync/titles";
export { resetSent } from "./sync/way";
