import DRAWINGS from "virtual:icons";
import MARK from "../../icon.svg?raw";
import { type Markup, make, own } from "./markup";

/** The mark of Vyn TV. Drawn in place, it costs a start less than as a picture, which is a page of its own. */
export const mark = (): Markup => own(MARK);

/** One line icon in the current text colour; an unknown name gives an empty icon of the same size. */
export function ic(name: string, size = 18): Markup {
  const drawing = Object.hasOwn(DRAWINGS, name) ? DRAWINGS[name] : "";
  return own(
    `<svg class="ic" width="${+size}" height="${+size}" viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="2" stroke-linecap="round" stroke-linejoin="round" aria-hidden="true">${drawing}</svg>`,
  );
}

/** Puts its icon into every element that asks for one with `data-ic`; a second pass does nothing. */
export function hydrate(root: ParentNode = document): void {
  for (const el of root.querySelectorAll<HTMLElement>("[data-ic]")) {
    el.prepend(make(ic(el.dataset["ic"]!, Number(el.dataset["s"]) || 18)));
    el.removeAttribute("data-ic");
  }
}
