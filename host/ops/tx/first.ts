import type { EventEmitter } from "node:events";

/** Waits for the first of these events. */
export const first = (on: EventEmitter, ...events: string[]): Promise<void> =>
  new Promise((done) => {
    const go = () => {
      for (const e of events) on.off(e, go);
      done();
    };
    for (const e of events) on.on(e, go);
  });
