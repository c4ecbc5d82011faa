import { splitMarks } from "../lib/names";
import { html, type Markup } from "./markup";

/** What an element of class "nl" holds: a name on one line, of which only the beginning is cut. */
export function nameLine(name: string): Markup {
  const [start, marks] = splitMarks(name);
  return html`<span>${start}</span>${marks && html`<i>${marks}</i>`}`;
}
