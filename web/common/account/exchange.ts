/*
 * The same on every device: what was watched, liked, hidden and named goes through a document that all share. Each face
 * tells where it keeps its records, and how it waits for its user.
 */
export { codeAt, goBack, keepWeekly } from "./exchange/copies";
export { devId } from "./exchange/others";
export * from "./exchange/run";
