import os from "node:os";
import { vi } from "vitest";

const now = Date.now.bind(Date);
const uptime = os.uptime.bind(os);

/** The host's clocks are `ms` further than they were, as after a standby of `slept`: the one on the wall may be set. */
export function advance(ms: number, slept = ms): void {
  vi.spyOn(Date, "now").mockImplementation(() => now() + ms);
  vi.spyOn(os, "uptime").mockImplementation(() => uptime() + slept / 1000);
}
