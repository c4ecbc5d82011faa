/* All that is loaded with the first pane or check that the user opens. */

import "../diagnosis.css";

export { checkFavs, selfTest } from "./checks";
export { information } from "./info";
export { health, reports, verdict } from "./panes";
