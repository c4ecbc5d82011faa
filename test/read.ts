/** What a person reads in an element or text: a space that ties two words is a space, and the marks round a name aren't seen. */
export const read = (el?: Node | null): string | undefined =>
  el?.textContent
    ?.replaceAll("\u00a0", " ")
    .replace(/[\u2068\u2069]/g, "")
    .trim();
