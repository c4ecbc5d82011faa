import "./details.css";
import { installSheet } from "./details/sheet";
import { type Shell, use } from "./details/shell";
import { synLoop } from "./details/works";

/* The sheet of a film or series on the PC and phone face. */

export { openDet, setSup } from "./details/sheet";

export function init(ctx: Shell): void {
  use(ctx);
  installSheet();
  setTimeout(synLoop, 45_000);
}
