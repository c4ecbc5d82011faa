import { $$ } from "../util";

const FOCUSABLE = "button:not(:disabled)";

/** What up and down lead to in a part of the home: the card below or above `left`, else its first button. */
function entry(part: Element, left: number): HTMLElement | undefined {
  if (!part.matches(".home-row")) return $$(FOCUSABLE, part)[0];
  const cards = $$("button.hc", part);
  return cards.find((el) => el.getBoundingClientRect().right > left) ?? cards.at(-1);
}

/** Up and down change rows. One whose cards are still to come is passed. */
export function onKey(e: KeyboardEvent): void {
  const el = e.target as HTMLElement;
  const down = e.key === "ArrowDown";
  if ((!down && e.key !== "ArrowUp") || e.ctrlKey || e.altKey || e.metaKey) return;
  // The player beside the page listens to them too.
  e.stopPropagation();
  const parts = [...(e.currentTarget as HTMLElement).children];
  const here = parts.findIndex((part) => part.contains(el));
  const { left } = el.getBoundingClientRect();
  const head = !!el.closest(".home-row > header");
  const ahead = down ? parts.slice(head ? here : here + 1) : parts.slice(0, here).reverse();
  for (const part of ahead) {
    const to = entry(part, left);
    if (!to) continue;
    e.preventDefault();
    to.focus({ preventScroll: true });
    // With its title, and then the card itself.
    part.scrollIntoView({ block: "nearest" });
    to.scrollIntoView({ block: "nearest", inline: "nearest" });
    return;
  }
}
