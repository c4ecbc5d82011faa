import account from "./i18n.dict/account";
import care from "./i18n.dict/care";
import looks from "./i18n.dict/looks";
import main from "./i18n.dict/main";
import playback from "./i18n.dict/playback";
import settings from "./i18n.dict/settings";
import shell from "./i18n.dict/shell";
import titles from "./i18n.dict/titles";
import words from "./i18n.dict/words";
import { addBlock, type Dictionary, type Pattern } from "./lib/translate";

/** What both faces say, in English and Dutch. */
export const DICT: Dictionary = Object.create(null);
/** The same for texts with variable parts. */
export const PAT: Pattern[] = [];

for (const block of [main, playback, settings, looks, shell, titles, care, words, account])
  addBlock(DICT, PAT, block);
