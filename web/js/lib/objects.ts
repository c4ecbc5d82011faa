/** What JSON calls an object. */
export type Bag = Record<string, unknown>;

export const isBag = (v: unknown): v is Bag => typeof v === "object" && v !== null && !Array.isArray(v);

/** A copy without a prototype: in maps keyed by outside text, "constructor" is a key like any other. */
export function bare<T>(from?: Readonly<Record<string, T>> | null): Record<string, T> {
  const out = Object.create(null);
  // With tens of thousands of keys, Object.assign takes three times as long.
  for (const key in from) out[key] = from[key];
  return out;
}

/** Puts the members of an object into another one; accessors stay live. */
export const fill = <T extends object>(it: T, its: NoInfer<T>): T =>
  Object.defineProperties(it, Object.getOwnPropertyDescriptors(its));

/** Puts an entry into a map as its newest, and takes out the oldest when there are more than `most`. */
export function hold<K, V>(map: Map<K, V>, key: K, value: V, most: number): void {
  map.delete(key);
  map.set(key, value);
  if (map.size > most) map.delete(map.keys().next().value!);
}

/** Whether two values read the same in a stored text. */
export const same = (a: unknown, b: unknown): boolean => a === b || JSON.stringify(a) === JSON.stringify(b);

/** The same, whatever the order of the keys. */
export function alike(a: unknown, b: unknown): boolean {
  if (a === b) return true;
  if (Array.isArray(a)) return Array.isArray(b) && a.length === b.length && a.every((v, i) => alike(v, b[i]));
  if (!isBag(a) || !isBag(b)) return false;
  const keys = Object.keys(a);
  return keys.length === Object.keys(b).length && keys.every((k) => Object.hasOwn(b, k) && alike(a[k], b[k]));
}

/** Whether two lists without duplicates hold the same, in whatever order. */
export function sameSet(a: readonly string[] = [], b: readonly string[] = []): boolean {
  const held = a.length === b.length && new Set(a);
  return held && b.every((v) => held.has(v));
}
