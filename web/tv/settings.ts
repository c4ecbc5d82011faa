import "../css/tv/sources.css";

export {
  addFlow,
  connect,
  entryOf,
  fromPhone,
  phoneSetup,
  type SourceForm,
  sourceForm,
} from "./settings/sources";
export { mend } from "./settings/srcmenu";
export { welcome } from "./settings/welcome";
