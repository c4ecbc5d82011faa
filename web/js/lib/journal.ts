import type { LogLine } from "../types/telemetry";
import { localTime } from "./localtime";
import { DAY } from "./units";

const LINE = /^(?:(\d{4}-\d\d-\d\d)[ T])?(\d\d:\d\d:\d\d)\s*(.*)$/;

/** Lines of a device's journal from `since` on. Many devices write the time alone: one yet to come was yesterday. */
export function journalLines(text: string, since: number, now = Date.now()): LogLine[] {
  const date = localTime(now).slice(0, 10);
  return text
    .split("\n")
    .slice(-400)
    .flatMap((line) => {
      const [, day, time, t = ""] = LINE.exec(line) ?? [];
      if (!time) return [];
      const at = new Date(`${day ?? date}T${time}`).getTime();
      return { at: !day && at > now ? at - DAY : at, t };
    })
    .filter(({ at }) => at >= since);
}
