import { splitMarks } from "../lib/names";
import { html, type Markup, setText } from "./markup";

/**
 * What an element of class "nl" holds: a name on one line, of which only the beginning is cut. Both parts are always
 * there: `setName` writes into them.
 */
export function nameLine(name: string): Markup {
  const [start, marks] = splitMarks(name);
  return html`<span>${start}</span><i>${marks}</i>`;
}

/** Has an element that holds a `nameLine`, and nothing else, show another name. */
export function setName(el: Element, name: string): void {
  const [start, marks] = splitMarks(name);
  setText(el.firstElementChild!, start);
  setText(el.lastElementChild!, marks);
}
