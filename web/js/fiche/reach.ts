import { $ } from "../util";

/** A hand that rests on the mouse moves it no further; px. */
const TREMBLE = 12;

/**
 * A trailer leaves little of its sheet `D` to be seen, until the user scrolls on (`cscr`) or reaches for the rest
 * (`ckeep`). He may do so before it appears: he is followed from the opening on.
 */
export function followReach(D: HTMLElement, signal: AbortSignal): void {
  const top = new IntersectionObserver(([seen]) => D.classList.toggle("cscr", !seen!.isIntersecting));
  top.observe($("#dtop", D)!);
  signal.addEventListener("abort", () => top.disconnect());

  D.classList.remove("ckeep");
  D.addEventListener("wheel", () => D.classList.add("ckeep"), { signal, passive: true });
  let way = 0;
  let below = false;
  /** Whoever reaches for what is below keeps all of the sheet, until he is back on the picture. */
  const followHand = ({ pointerType, movementX, movementY, clientY }: PointerEvent) => {
    way += Math.abs(movementX) + Math.abs(movementY);
    if (pointerType === "touch" || way < TREMBLE) return;
    const was = below;
    below = clientY > $("header", D)!.getBoundingClientRect().bottom;
    if (below !== was) D.classList.toggle("ckeep", below);
  };
  addEventListener("pointermove", followHand, { signal, passive: true });
}
