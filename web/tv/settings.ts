import "../css/tv/sources.css";

export { Sources, welcome } from "./settings/page";
export {
  addFlow,
  connect,
  entryOf,
  fromPhone,
  phoneSetup,
  type SourceForm,
  sourceForm,
} from "./settings/sources";
export { accounts, mend, refreshSources, sourceMenu } from "./settings/srcmenu";
