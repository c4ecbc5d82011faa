import type { ChannelProgramme } from "../../js/types/guide";
import { C } from "../ctx";
import { recFromGuide } from "../rec";

/** What can be done with a programme that was found in the guide. */
export async function PAGES_SEARCH_PROG({ c, p }: ChannelProgramme): Promise<void> {
  if ((await recFromGuide(c, p)) === "play") C.playLive(c, [c]);
}
