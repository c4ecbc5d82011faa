import { KEYBOARD } from "../../../web/js/lib/remotekeys";
import { typing } from "../../../web/tv/ui/field";

/** The buttons of a full remote control. */
const REMOTE = new Map([
  ...KEYBOARD,
  [" ", "play"],
  ["MediaPlayPause", "play"],
  ["p", "play"],
  ["s", "search"],
  ["v", "voice"],
  ["g", "guide"],
  ["r", "rec"],
  ["b", "blue"],
]);

const LEAVE = new Set(["Escape", "Backspace"]);

/** Enter held this long is the long press of the remote's OK button. */
const LONG = 500;

/**
 * Reads the keyboard as a remote control. `press` gets each button with how often it has repeated, `back` the Back
 * button, once more when it is held; while `either` says so, only one of the two, known when the button is released.
 * The browser keeps its shortcuts, and text fields their keys.
 */
export function remoteControl(
  press: (key: string, repeat: number) => void,
  back: (long: boolean) => void,
  either: () => boolean,
): void {
  let held = false;
  let leaving = 0;
  let repeats = 0;
  let long: ReturnType<typeof setTimeout> | undefined;

  const letGo = () => {
    if (!held) return;
    clearTimeout(long);
    long = undefined;
    held = false;
    removeEventListener("keyup", up, true);
  };
  // Only while OK is held: no other key needs it, and arrows come fast.
  function up(e: KeyboardEvent): void {
    if (e.key !== "Enter") return;
    const short = long !== undefined;
    letGo();
    if (short) press("ok", 0);
  }
  function left(e: KeyboardEvent): void {
    if (!LEAVE.has(e.key)) return;
    removeEventListener("keyup", left, true);
    if (leaving) back(false);
  }

  addEventListener(
    "keydown",
    (e) => {
      // The Back that has closed a field may still be held.
      if (typing()) leaving = 0;
      if (typing() || e.isComposing || e.ctrlKey || e.metaKey || e.altKey) return;
      const key = e.key.length === 1 ? e.key.toLowerCase() : e.key;
      const leave = LEAVE.has(key);
      const name = /^\d$/.test(key) ? `d${key}` : REMOTE.get(key);
      if (!name && !leave) return;
      e.preventDefault();
      e.stopImmediatePropagation();
      if (leave) {
        if (!e.repeat) {
          leaving = e.timeStamp;
          return either() ? addEventListener("keyup", left, true) : back(false);
        }
        if (!leaving || e.timeStamp - leaving < LONG) return;
        leaving = 0;
        return back(true);
      }
      if (name === "ok") {
        if (e.repeat || held) return;
        held = true;
        addEventListener("keyup", up, true);
        long = setTimeout(() => {
          long = undefined;
          press("long", 0);
        }, LONG);
        return;
      }
      letGo();
      repeats = e.repeat ? repeats + 1 : 0;
      press(name!, repeats);
    },
    true,
  );
  addEventListener("blur", letGo);
}
