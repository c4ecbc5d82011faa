import type { Entry } from "../lib/translate";

/* The shell of the PC face: lists, menus, guide window, notices; sources, accounts, the lock. */

export default [] satisfies readonly Entry[];
