import type { MakeRoom } from "../room";

/** Players notice the jump of the clock too, and start again 1.5 s later: told by then, they start once. */
const EVERY = 1000;

/** Tells the pages when the machine wakes: the clock has then jumped. */
export const room: MakeRoom = (host) => {
  let last = Date.now();
  const timer = setInterval(() => {
    const now = Date.now();
    if (now - last > EVERY + 30_000) host.emit("power:event", "resume");
    last = now;
  }, EVERY);
  host.onClose(() => clearInterval(timer));
  return {};
};
