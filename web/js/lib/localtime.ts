/** A number of the clock or the calendar: "07". */
export const two = (n: number): string => String(n).padStart(2, "0");

/** A moment by the clock on the wall, "2026-03-28T20:58:00": date fields, file names and journals cut it to length. */
export function localTime(at: Date | number = new Date()): string {
  const d = new Date(at);
  const date = [d.getFullYear(), two(d.getMonth() + 1), two(d.getDate())].join("-");
  return `${date}T${[d.getHours(), d.getMinutes(), d.getSeconds()].map(two).join(":")}`;
}
