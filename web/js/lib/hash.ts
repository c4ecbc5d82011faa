/** Goes on with a hash, over the part of `s` from `from` to `to`: that of "ab" is `mix("b", mix("a"))`. */
export function mix(s: string, h = 0x811c9dc5, from = 0, to = s.length): number {
  for (let i = from; i < to; i++) h = Math.imul(h ^ s.charCodeAt(i), 0x01000193);
  return h;
}

/** 32-bit FNV-1a over the text's 16-bit units, in base 36. Ids of playlist items are made of it: never change it. */
export const hash = (s: string): string => (mix(s) >>> 0).toString(36);

/** A hash of 53 bits, for sets so large that one of 32 would take different texts for the same. */
export const wideHash = (s: string): number => (mix(s) >>> 0) * 0x200000 + (mix(s, 0x9e3779b9) >>> 11);
