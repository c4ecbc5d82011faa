import { coverPage } from "../../common/looks/saverface";
import { weatherNow } from "../../common/looks/weather";
import { hear } from "../../js/changes";
import { C } from "../ctx";
import { opt } from "../data";
import { onAnyKey } from "../ui";
import { restPreview } from "./preview";
import { playing } from "./state";

/* A dark face with the time, once nobody has touched anything for a while: bright pictures burn into some screens. */

declare global {
  /** For the host: whether the page is covered. */
  var __saverOpen: () => boolean;
  /** For the host's Back: uncovers the page, and tells whether it was covered. */
  var __saverPoke: () => boolean;
}

const REST = 5 * 60_000;
/** Nobody listens any more, either. */
const GONE = 60 * 60_000;

/** Takes it away, while it is shown. */
let uncover: (() => void) | undefined;
let resting: ReturnType<typeof setTimeout> | undefined;
let going: ReturnType<typeof setTimeout> | undefined;

function cover(): void {
  if (playing()) return;
  restPreview();
  if (uncover || opt("tvSaver") === "off") return;
  document.body.classList.add("rest");
  uncover = coverPage(weatherNow);
}

/** Somebody is there. True when he finds the page again by it. */
function wake(): boolean {
  clearTimeout(resting);
  clearTimeout(going);
  resting = setTimeout(cover, REST);
  going = setTimeout(restPreview, GONE, true);
  if (!uncover) return false;
  uncover();
  uncover = undefined;
  document.body.classList.remove("rest");
  return true;
}

/** Before the shell: the key that wakes the page does nothing else. */
export function installSaver(): void {
  C.wake = wake;
  globalThis.__saverOpen = () => !!uncover;
  globalThis.__saverPoke = wake;
  onAnyKey(wake);
  addEventListener(
    "keydown",
    (e) => {
      if (!wake()) return;
      e.preventDefault();
      e.stopImmediatePropagation();
    },
    true,
  );
  addEventListener("pointerdown", wake, true);
  // What a phone starts is to be seen.
  hear("playing", () => playing() && wake());
  // Keys of the player don't come here.
  setInterval(() => playing() && wake(), 30_000);
  wake();
}
