/** Order of names in every list: French, "2" before "10", accents and punctuation aside. It takes long to make. */
export const nameOrder = (): Intl.Collator =>
  new Intl.Collator("fr", { numeric: true, sensitivity: "base", ignorePunctuation: true });

/** A list in which one name has moved right before another, or right `after` it. */
export function movedBeside(list: Iterable<string>, name: string, other: string, after: boolean): string[] {
  const order = [...new Set(list)].filter((one) => one !== name);
  order.splice(order.indexOf(other) + Number(after), 0, name);
  return order;
}

/** At most so many things of a list, as near as can be to the one at a place. */
export function near<T>(list: readonly T[], at: number, most: number): T[] {
  const from = Math.max(0, Math.min(at - Math.floor(most / 2), list.length - most));
  return list.slice(from, from + most);
}
