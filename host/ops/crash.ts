import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { redact } from "../../web/js/lib/redact";
import type { MakeRoom } from "../room";

/** Why the host ended, when it ended by accident: kept until the page asks for it at the next start. */
export const room: MakeRoom = (host) => {
  const file = join(host.data, "crash.json");
  const keep = (e: Error) => {
    const msg = redact(e?.stack ?? e).slice(0, 4000);
    try {
      writeFileSync(file, JSON.stringify({ at: Date.now(), thread: "host", msg }), { mode: 0o600 });
    } catch {}
  };
  process.on("uncaughtExceptionMonitor", keep);
  host.onClose(() => process.off("uncaughtExceptionMonitor", keep));

  return {
    ops: {
      "crash:take": {
        args: [],
        run() {
          try {
            const record = JSON.parse(readFileSync(file, "utf8"));
            rmSync(file);
            return record;
          } catch {
            return null;
          }
        },
      },
    },
  };
};
