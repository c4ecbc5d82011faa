/*
 * Web views back to Chromium 90 run these pages. What the code uses beyond that is filled in here; every page and
 * worker loads this module first. A page may do so twice, with the scripts of its host.
 */
const owns = Object.prototype.hasOwnProperty;
Object.hasOwn ??= (o: object, k: PropertyKey) => owns.call(o, k);

function at<T>(this: ArrayLike<T>, i: number): T | undefined {
  const n = Math.trunc(i) || 0;
  return this[n < 0 ? this.length + n : n];
}
for (const proto of [Array.prototype, String.prototype, Uint8Array.prototype])
  if (!("at" in proto)) Object.defineProperty(proto, "at", { value: at, writable: true, configurable: true });

URL.canParse ??= (url: string | URL, base?: string | URL) => {
  try {
    return !!new URL(url, base);
  } catch {
    return false;
  }
};

if (!("reason" in AbortSignal.prototype)) {
  const reasons = new WeakMap<AbortSignal, unknown>();
  Object.defineProperty(AbortSignal.prototype, "reason", {
    get(this: AbortSignal) {
      return reasons.get(this);
    },
    configurable: true,
  });
  const { abort } = AbortController.prototype;
  AbortController.prototype.abort = function (reason = new DOMException("", "AbortError")) {
    if (!this.signal.aborted) reasons.set(this.signal, reason);
    abort.call(this);
  };
}

export {};
