interface Standing {
  id: string;
  title?: string;
}

/**
 * The rows for somebody who looks at those drawn `before`. As far down as he has `seen`, they keep their places, and
 * those that `hold` keep what they show: what is new goes where nobody looks yet.
 */
export function settle<R extends Standing>(
  before: readonly R[],
  now: readonly R[],
  seen: ReadonlySet<string>,
  hold: (row: R) => boolean,
): R[] {
  const depth = Math.max(0, ...before.map(({ id }, i) => (seen.has(id) ? i + 1 : 0)));
  const kept = before.slice(0, depth).flatMap((old) => {
    const next = now.find(({ id }) => id === old.id);
    return next ? [hold(old) ? old : next] : [];
  });
  // What one still holds may have moved to another meanwhile: it isn't shown twice.
  const held = new Set(kept.filter((row) => !now.includes(row)).map(({ title }) => title));
  const isNew = ({ id, title }: R) => !kept.some((row) => row.id === id) && !(title && held.has(title));
  return [...kept, ...now.filter(isNew)];
}
