import r from "./i18n.dict/r";
import r2 from "./i18n.dict/r2";
import r3 from "./i18n.dict/r3";
import r4 from "./i18n.dict/r4";
import r5 from "./i18n.dict/r5";
import r6 from "./i18n.dict/r6";
import r43 from "./i18n.dict/r43";
import r60 from "./i18n.dict/r60";
import r61 from "./i18n.dict/r61";
import { addBlock, type Dictionary, type Pattern } from "./lib/translate";

/** What both faces say, in English and Dutch. */
export const DICT: Dictionary = Object.create(null);
/** The same for texts with variable parts. */
export const PAT: Pattern[] = [];

// Of a text that comes twice, the last one holds among the first blocks, and the first one from then on.
for (const block of [r, r2, r3, r4, r43]) addBlock(DICT, PAT, block, true);
for (const block of [r5, r6, r60, r61]) addBlock(DICT, PAT, block);
