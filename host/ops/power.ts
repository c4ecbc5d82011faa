import type { MakeRoom } from "../room";

/** Players notice the jump of the clock too, and start again 1.5 s later: told by then, they start once. */
const EVERY = 1000;

/** Tells the pages when the machine wakes: the clock has then jumped. */
export const room: MakeRoom = (host) => {
  let last = Date.now();
  /** When the machine woke, until a page has heard of it: browsers connect anew first. */
  let woke = 0;
  const timer = setInterval(() => {
    const now = Date.now();
    if (now - last > EVERY + 30_000) woke = now;
    if (woke && (host.emit("power:event", "resume") || now - woke > 10_000)) woke = 0;
    last = now;
  }, EVERY);
  host.onClose(() => clearInterval(timer));
  return {};
};
