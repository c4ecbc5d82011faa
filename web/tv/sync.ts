export { forgetHist, forgetPos, forgetSeries, syncForgetAll } from "./sync/forget";
