/** Minutes since midnight of "HH:MM"; nothing for any other text. */
function minutes(text: unknown): number | undefined {
  const [, h, m] = /^(\d{1,2}):(\d\d)$/.exec(String(text ?? "")) ?? [];
  return h === undefined ? undefined : Math.min(Number(h) * 60 + Number(m), 1439);
}

/** Whether the local time lies between two times of day, in minutes; the second is no longer part of it. */
export function between(date: Date, from: number, to: number): boolean {
  const now = date.getHours() * 60 + date.getMinutes();
  return from <= to ? now >= from && now < to : now >= from || now < to;
}

/** The same for times as people write them. */
export function inCurfew(date: Date, from: unknown, to: unknown): boolean {
  const [a, b] = [minutes(from), minutes(to)];
  return a !== undefined && b !== undefined && between(date, a, b);
}

/** A time of day as somebody typed it, if need be without a colon, as "HH:MM"; nothing when there is no such time. */
export function timeOfDay(typed: string): string | undefined {
  const [, h = "", m = ""] = /^(\d{1,2})[:h]?(\d\d)$/i.exec(typed.trim()) ?? [];
  return m && Number(h) < 24 && Number(m) < 60 ? `${h.padStart(2, "0")}:${m}` : undefined;
}
