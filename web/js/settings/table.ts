import type { Section } from "./rows";
import device from "./table/device";
import look from "./table/look";
import more from "./table/more";
import play from "./table/play";

/** Everything that can be set, in the order in which it is shown. */
export const SECTIONS: readonly Section[] = [...look, ...play, ...device, ...more];
