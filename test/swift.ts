import { vi } from "vitest";

/*
 * For tests in which hours of faked time pass. It comes from one timer to the next by a real one, which browsers hold back
 * for 4 ms, and they draw the page meanwhile. Where there is a `setImmediate` when time is first faked, it is taken
 * instead. What comes in real time (modules, answers, the database) has to be awaited then.
 */
const { port1, port2 } = new MessageChannel();
const turns: (() => void)[] = [];
port1.onmessage = () => turns.shift()!();
const setImmediate = (turn: () => void) => {
  turns.push(turn);
  port2.postMessage(0);
};
Object.assign(globalThis, { setImmediate });
vi.isFakeTimers();
Reflect.deleteProperty(globalThis, "setImmediate");
