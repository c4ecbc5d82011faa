/** Tells whether the same parts are given again. */
export type Trace = (...now: readonly unknown[]) => boolean;

/**
 * Notes by identity what a result is made from, and keeps none of it in memory: a catalogue is replaced long before
 * somebody asks again for what was made from it.
 */
export function traceOf(...parts: readonly unknown[]): Trace {
  const noted = parts.map((x) => (typeof x === "object" && x ? new WeakRef(x) : x));
  return (...now) => noted.every((x, i) => (x instanceof WeakRef ? (x.deref() ?? x) : x) === now[i]);
}
