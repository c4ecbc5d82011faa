import "../css/tv/sources.css";

export {
  addFlow,
  connect,
  entryOf,
  fromPhone,
  phoneSetup,
  sourceForm,
} from "./settings/sources";
export { mend } from "./settings/srcmenu";
export { welcome } from "./settings/welcome";
