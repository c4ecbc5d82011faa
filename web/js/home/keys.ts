import { $$ } from "../util";

/** The card that an arrow key leads to: the next one in its row, or the one above or below. */
function neighbour(card: HTMLElement, key: string): Element | null | undefined {
  if (key === "ArrowLeft") return card.previousElementSibling;
  if (key === "ArrowRight") return card.nextElementSibling;
  const row = card.closest(".home-row")!;
  const all = $$(".home-row", row.parentElement!);
  const next = all[all.indexOf(row as HTMLElement) + (key === "ArrowDown" ? 1 : -1)];
  const { left } = card.getBoundingClientRect();
  return next && $$(".hc", next).find((el) => el.getBoundingClientRect().right > left);
}

export function onKey(e: KeyboardEvent): void {
  const card = e.target as HTMLElement;
  if (!e.key.startsWith("Arrow") || !card.matches(".hc") || e.ctrlKey || e.altKey || e.metaKey) return;
  // The player beside the page listens to them too.
  e.stopPropagation();
  const to = neighbour(card, e.key);
  if (!(to instanceof HTMLElement)) return;
  e.preventDefault();
  to.focus();
}
