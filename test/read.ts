/** What a person reads in an element: a space that ties two words is a space. */
export const read = (el?: Element | null): string | undefined =>
  el?.textContent?.replaceAll("\u00a0", " ").trim();
