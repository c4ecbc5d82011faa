/** The buttons that every remote control has, on a PC's keyboard. */
export const KEYBOARD = new Map([
  ["ArrowUp", "up"],
  ["ArrowDown", "down"],
  ["ArrowLeft", "left"],
  ["ArrowRight", "right"],
  ["Enter", "ok"],
  ["PageUp", "pgup"],
  ["PageDown", "pgdn"],
  ["ContextMenu", "menu"],
  ["F2", "menu"],
]);
