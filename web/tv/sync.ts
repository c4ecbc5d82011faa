export { forgetHist, forgetPos, forgetSeries, syncForgetAll } from "./sync/forget";
export * from "./sync/temp";
export { forgetTitles } from "./sync/titles";
