/** A number of the clock or the calendar: "07". */
export const two = (n: number): string => String(n).padStart(2, "0");

/** A moment by the clock on the wall, "2026-03-28T20:58:00": date fields, file names and journals cut it to length. */
export function localTime(at: Date | number = new Date()): string {
  const d = new Date(at);
  const date = [d.getFullYear(), two(d.getMonth() + 1), two(d.getDate())].join("-");
  return `${date}T${[d.getHours(), d.getMinutes(), d.getSeconds()].map(two).join(":")}`;
}

/** The same to the minute, by the clock of a zone; the device's own without one. It throws when the zone is unknown. */
export function zoneTime(at: number, timeZone?: string): string {
  const parts = new Intl.DateTimeFormat("en-GB", {
    year: "numeric",
    month: "2-digit",
    day: "2-digit",
    hour: "2-digit",
    minute: "2-digit",
    hourCycle: "h23",
    timeZone,
  }).formatToParts(at);
  const of = (type: string) => parts.find((p) => p.type === type)?.value;
  return `${of("year")}-${of("month")}-${of("day")}T${of("hour")}:${of("minute")}`;
}
