import os from "node:os";
import { vi } from "vitest";

const now = Date.now.bind(Date);
const uptime = os.uptime.bind(os);

/** The host's clocks are `ms` further than they were, as after a standby of `slept`: the one on the wall may be set. */
export function advance(ms: number, slept = ms): void {
  vi.spyOn(Date, "now").mockImplementation(() => now() + ms);
  vi.spyOn(os, "uptime").mockImplementation(() => uptime() + slept / 1000);
}

/**
 * The host's limits of `from` ms and more no longer pass by themselves: a busy machine is slow, not silent. Answers what
 * makes those of up to so many ms pass that run now.
 */
export function holdLimits(from: number): (most: number) => void {
  const { setTimeout: begin, clearTimeout: end } = globalThis;
  const held = new Map<unknown, { ms: number; pass(): void }>();
  vi.spyOn(globalThis, "setTimeout").mockImplementation(((f: () => void, ms = 0, ...args: []) => {
    const timer = begin(f, ms < from ? ms : 2 ** 31 - 1, ...args);
    if (ms >= from) held.set(timer, { ms, pass: () => f(...args) });
    return timer;
  }) as typeof setTimeout);
  vi.spyOn(globalThis, "clearTimeout").mockImplementation((timer) => {
    held.delete(timer);
    end(timer);
  });
  return (most) => {
    for (const [timer, { ms, pass }] of [...held]) {
      if (ms > most) continue;
      clearTimeout(timer as NodeJS.Timeout);
      pass();
    }
  };
}
