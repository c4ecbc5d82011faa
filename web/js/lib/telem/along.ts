import type { LogLine } from "../../types/telemetry";
import { redact } from "../redact";
import { MINUTE } from "../units";

const MOST = { lines: 300, line: 400 };

/** The device's journal, for as long as the panel reads along. `logs`: its lines from then on. */
export function makeAlong(logs: (since: number) => Promise<LogLine[]>) {
  let end = 0;
  let cursor = 0;
  return {
    begin(minutes: number): void {
      end = Date.now() + minutes * MINUTE;
      cursor = Date.now() - 3 * MINUTE;
    },

    on: (): boolean => Date.now() < end,

    /** Those since the last call, whether or not they reached the panel then. */
    async lines(): Promise<LogLine[]> {
      if (Date.now() >= end) return [];
      const found = await logs(cursor).catch(() => []);
      cursor = Math.max(cursor, ...found.map(({ at }) => at + 1));
      return found.slice(-MOST.lines).map(({ at, t }) => ({ at, t: redact(t).slice(0, MOST.line) }));
    },
  };
}
