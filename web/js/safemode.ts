import { bootStart } from "./lib/bootguard";

/** How this start and those before it went. In safe mode everything that could bring it down is left out. */
export const BOOT = bootStart(localStorage);
