import os from "node:os";
import { vi } from "vitest";

const now = Date.now.bind(Date);
const uptime = os.uptime.bind(os);

/** The host's clocks are `ms` further than they were, as after a standby. `set`: only the one on the wall is. */
export function advance(ms: number, set = false): void {
  vi.spyOn(Date, "now").mockImplementation(() => now() + ms);
  if (!set) vi.spyOn(os, "uptime").mockImplementation(() => uptime() + ms / 1000);
}
