import { splitMarks } from "../lib/names";
import { html, type Markup } from "./markup";

/**
 * What an element of class "nl" holds: a name on one line, of which only the beginning is cut. Both parts are always
 * there: whoever changes the name in place writes into them.
 */
export function nameLine(name: string): Markup {
  const [start, marks] = splitMarks(name);
  return html`<span>${start}</span><i>${marks}</i>`;
}
