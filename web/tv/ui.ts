/*
 * What every television screen is made of: keys, layers and focus zones, lists, rows and menus, dialogs. It knows
 * nothing of the data or the shell.
 */
export { $, $$, esc, ic, make as el } from "../js/util";
export { announce } from "./ui/announce";
export {
  agreed,
  ask,
  type BusyHandle,
  busy,
  type ChoiceItem,
  type ChooseOptions,
  choose,
  confirm,
  hush,
  type InputOptions,
  info,
  input,
  placeToast,
  readOn,
  type ToastKind,
  toast,
} from "./ui/dialogs";
export { askAgain, askLater, holdImgs, preImg, wasSeen } from "./ui/images";
export {
  back,
  depth,
  handsOff,
  hooks,
  isFast,
  isTop,
  keyed,
  lastKey,
  onAnyKey,
  popLayer,
  pushLayer,
  setBase,
  top,
  whenIdle,
} from "./ui/nav";
export { fitRow, Menu, type RowSpec, Rows } from "./ui/rows";
export { Layer, Screen, Zone, type ZoneOptions } from "./ui/screen";
export { working } from "./ui/working";
export { Grid, VList } from "./ui/zones";
