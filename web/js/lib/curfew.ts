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
