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
export { Welcome } from "./settings/welcome";
