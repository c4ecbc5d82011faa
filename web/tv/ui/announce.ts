let on: boolean | undefined;
let region: HTMLElement | undefined;
let timer: ReturnType<typeof setTimeout> | undefined;

/** A screen reader runs. Asked of the device once. */
export function speaks(): boolean {
  if (on === undefined) {
    try {
      on = !!globalThis.android?.env().a11y;
    } catch {
      on = false;
    }
  }
  return on;
}

/** In a card's picture stand its initials, or its title once more. */
const IN_PICTURE = ".lg, .po > .t";

/** What an element says, its parts apart from each other. It reads no layout. */
export function textOf(el?: Element | null): string {
  const parts: string[] = [];
  if (el) {
    const texts = document.createTreeWalker(el, NodeFilter.SHOW_TEXT);
    while (texts.nextNode()) {
      const { nodeValue, parentElement } = texts.currentNode;
      if (!parentElement?.matches(IN_PICTURE)) parts.push(nodeValue ?? "");
    }
  }
  return parts.join(" ");
}

/** Has a text spoken. Of a burst only the last one is, so a text that takes work is made then. */
export function announce(text: string | (() => string)): void {
  if (!text || !speaks()) return;
  if (!region) {
    region = document.createElement("div");
    region.className = "sr";
    // It repeats what the page says.
    region.translate = false;
    region.setAttribute("aria-live", "polite");
    region.setAttribute("role", "status");
  }
  if (!region.isConnected) document.body.append(region);
  clearTimeout(timer);
  timer = setTimeout(() => {
    const said = typeof text === "string" ? text : text();
    if (said) region!.textContent = said.replace(/\s+/g, " ").trim().slice(0, 300);
  }, 150);
}
