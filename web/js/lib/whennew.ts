/** What a piece of work depended on when it was done last, by the object that it is about. */
export type Memo = WeakMap<object, readonly unknown[]>;

/**
 * Whether anything that the work on `about` depends on is another object or value than `memo` holds. Whoever has done
 * the work sets that.
 */
export function isNew(memo: Memo, about: object | undefined, on: readonly unknown[]): boolean {
  const held = about && memo.get(about);
  return held?.length !== on.length || !held.every((v, i) => v === on[i]);
}
