/*
 * Web views back to Chromium 90 run these pages. What the code uses beyond that is filled in here; every page and
 * worker loads this module first.
 */
const owns = Object.prototype.hasOwnProperty;
Object.hasOwn ??= (o: object, k: PropertyKey) => owns.call(o, k);

function at<T>(this: ArrayLike<T>, i: number): T | undefined {
  const n = Math.trunc(i) || 0;
  return this[n < 0 ? this.length + n : n];
}
for (const proto of [Array.prototype, String.prototype, Uint8Array.prototype])
  if (!("at" in proto)) Object.defineProperty(proto, "at", { value: at, writable: true, configurable: true });

export {};
