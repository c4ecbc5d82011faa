/* All that is loaded with the first check or report that the user asks for. */

import "../../css/tv/diag.css";

export { selfTest } from "./check";
export { deadScan } from "./dead";
export { whereFrom } from "./fault";
export { reportList, reportText, sessionReport, showReport } from "./report";
