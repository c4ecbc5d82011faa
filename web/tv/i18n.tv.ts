import { DICT, PAT } from "../js/i18n.dict";
import { addBlock } from "../js/lib/translate";
import account from "./i18n.tv/account";
import playback from "./i18n.tv/playback";
import rail from "./i18n.tv/rail";
import screens from "./i18n.tv/screens";
import settings from "./i18n.tv/settings";

/* What only the television says joins the main dictionary, whose words hold for both faces. */

for (const block of [rail, settings, screens, playback, account]) addBlock(DICT, PAT, block);
