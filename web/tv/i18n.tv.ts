import { DICT, PAT } from "../js/i18n.dict";
import { addBlock } from "../js/lib/translate";
import t from "./i18n.tv/t";
import t2 from "./i18n.tv/t2";
import t3 from "./i18n.tv/t3";
import t4 from "./i18n.tv/t4";
import t5 from "./i18n.tv/t5";

/* What only the television says joins the main dictionary, whose words hold for both faces. */

for (const block of [t, t2, t3, t4, t5]) addBlock(DICT, PAT, block);
