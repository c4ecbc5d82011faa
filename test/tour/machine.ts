import fs from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import os from "node:os";

const GB = 1 << 30;

/** What a program tells of the machine under it is the same everywhere. */
export function sameMachine(): void {
  const room = { type: 0, bsize: 1, blocks: 500 * GB, bfree: 200 * GB, bavail: 200 * GB, files: 0, ffree: 0 };
  Object.assign(fs.promises, { statfs: async () => room });
  Object.assign(os, {
    hostname: () => "salon",
    release: () => "6.1.0",
    uptime: () => 86_400,
    totalmem: () => 8 * GB,
    freemem: () => 4 * GB,
    loadavg: () => [0, 0, 0],
    networkInterfaces: () => ({}),
  });
  syncBuiltinESMExports();
}
