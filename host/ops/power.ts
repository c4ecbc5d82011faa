import { slept } from "../clock";
import type { MakeRoom } from "../room";

/** Players notice the jump of the clock too, and start again 1.5 s later: told by then, they start once. */
const EVERY = 1000;

/** Tells the pages when the machine wakes. Their own clock stood still meanwhile. */
export const room: MakeRoom = (host) => {
  let last = slept();
  /** When the machine woke, until a page has heard of it: browsers connect anew first. */
  let woke = 0;
  const timer = setInterval(() => {
    const now = performance.now();
    if (slept() - last > 30_000) woke = now;
    if (woke && (host.emit("power:event", "resume") || now - woke > 10_000)) woke = 0;
    last = slept();
  }, EVERY);
  host.onClose(() => clearInterval(timer));
  return {};
};
