import { html, type Markup, make } from "./util";

/** A piece of something that is drawn again and again: its name among its like, and how it looks now. */
export interface Piece {
  key: string;
  /** One element. With `parts` it is empty. */
  look: Markup;
  parts?: readonly Piece[];
}

interface Drawn {
  el: Element;
  look: string;
}
const held = new WeakMap<Element, ReadonlyMap<string, Drawn>>();

/** New elements for the pieces that look otherwise than before. They are read in one go: that is what costs. */
function renew(pieces: readonly Piece[], before: ReadonlyMap<string, Drawn>): Map<string, Drawn> {
  const looks = pieces.map(({ look }) => look.toString());
  const news = pieces.filter(({ key }, i) => before.get(key)?.look !== looks[i]);
  const made = news.length ? [...make(html`<div>${news.map(({ look }) => look)}</div>`).children] : [];
  const fresh = new Map(news.map(({ key }, i) => [key, made[i]!]));
  return new Map(
    pieces.map(({ key }, i) => [key, { el: fresh.get(key) ?? before.get(key)!.el, look: looks[i]! }]),
  );
}

/**
 * Brings what `at` holds in line with `pieces`. Whatever looks as before stays the very element, with its focus, its
 * pictures and where it was scrolled to. What others have put into `at` is left alone.
 */
export function patch(at: Element, pieces: readonly Piece[]): void {
  const focused = document.activeElement as HTMLElement | null;
  const before = held.get(at) ?? new Map<string, Drawn>();
  const now = renew(pieces, before);
  held.set(at, now);
  for (const [key, { el }] of before) {
    const next = now.get(key);
    if (!next) el.remove();
    else if (next.el !== el) el.replaceWith(next.el);
  }
  let last: Element | null = null;
  for (const { key, parts } of pieces) {
    const { el }: Drawn = now.get(key)!;
    if (parts) patch(el, parts);
    const place: Element | null = last ? last.nextElementSibling : at.firstElementChild;
    if (place !== el) at.insertBefore(el, place);
    last = el;
  }
  // An element that finds another place loses the focus on its way.
  if (focused !== document.activeElement && at.contains(focused)) focused?.focus({ preventScroll: true });
}
