/** The value of an attribute as it stands in a tag; empty when there is none. */
export const attr = (tag: string, name: string): string =>
  new RegExp(`\\s${name}="([^"]*)"`, "i").exec(tag)?.[1] ?? "";

export interface Scan {
  /** Goes behind the next opening tag that has `sign`, and answers it; empty when none begins `within` reach. */
  to(sign: RegExp, within?: number): string;
  /**
   * Goes to the first `end` after `least` and within `most` characters, and answers what stands before it; empty
   * when there is none.
   */
  upTo(end: RegExp, least?: number, most?: number): string;
}

/**
 * Reads a page from its beginning to its end and never goes back, so that no page can make it slow. What isn't found
 * ends the reading.
 */
export function scan(page: string): Scan {
  const tags = /<[a-z][^<>]*>/gi;
  let at = 0;
  return {
    to(sign, within = page.length) {
      tags.lastIndex = at;
      for (let tag = tags.exec(page); tag && tag.index <= at + within; tag = tags.exec(page))
        if (sign.test(tag[0])) {
          at = tags.lastIndex;
          return tag[0];
        }
      at = page.length;
      return "";
    },
    upTo(end, least = 0, most = page.length) {
      const from = at;
      const away = page.slice(from + least, from + most).search(end);
      at = away < 0 ? page.length : from + least + away;
      return away < 0 ? "" : page.slice(from, at);
    },
  };
}
