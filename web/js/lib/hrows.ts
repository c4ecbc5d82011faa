import { still } from "./still";

/** Between two cards, as in the style sheet. */
const GAP = 14;

interface Row {
  /** Width of a card before any fit; how many cards there were at the last one, and how wide the row was. */
  natural: number;
  count: number;
  width: number;
  arrows?: [left: HTMLButtonElement, right: HTMLButtonElement];
}

function arrow(row: HTMLElement, side: "l" | "r"): HTMLButtonElement {
  const button = document.createElement("button");
  button.type = "button";
  button.className = `hsa ${side}`;
  button.tabIndex = -1;
  button.ariaLabel = side === "l" ? "Précédent" : "Suivant";
  const svg = document.createElementNS("http://www.w3.org/2000/svg", "svg");
  const line = document.createElementNS(svg.namespaceURI, "path");
  for (const [name, value] of Object.entries({
    class: "ic",
    width: "22",
    height: "22",
    viewBox: "0 0 24 24",
  }))
    svg.setAttribute(name, value);
  line.setAttribute("d", side === "l" ? "m15 18-6-6 6-6" : "m9 18 6-6-6-6");
  svg.append(line);
  button.append(svg);
  button.addEventListener("click", (e) => {
    e.stopPropagation();
    const page = row.clientWidth + GAP;
    row.scrollBy({ left: side === "l" ? -page : page, behavior: still() ? "instant" : "smooth" });
  });
  return button;
}

/**
 * Rows of cards (class `hscroll`) under `root`, those there and those to come: with a mouse, a whole number of
 * cards fills the width and arrows turn the pages. Fingers keep their natural sliding.
 */
export function initRows(root: HTMLElement = document.body): void {
  if (!globalThis.ResizeObserver) return;
  const rows = new Map<HTMLElement, Row>();
  const resized = new Set<HTMLElement>();
  let scanning = 0;

  /** An arrow shows where there is something to turn to, half way down the cards. Reads first, writes when called. */
  function state(row: HTMLElement): () => void {
    const [left, right] = rows.get(row)?.arrows ?? [];
    if (!left || !right) return () => {};
    const first = row.scrollLeft <= 2;
    const last = row.scrollLeft + row.clientWidth >= row.scrollWidth - 2;
    const top = `${row.offsetTop + row.offsetHeight / 2}px`;
    return () => {
      left.hidden = first;
      right.hidden = last;
      left.style.top = right.style.top = top;
    };
  }

  /** Measures a row, and gives the work of fitting its cards to it. */
  function fitting(row: HTMLElement): (() => void) | undefined {
    const known = rows.get(row);
    if (!known || !row.isConnected) return;
    const cards = row.querySelectorAll<HTMLElement>(".hc");
    known.count = cards.length;
    if (!cards.length || !matchMedia("(pointer: fine)").matches) return () => row.classList.remove("fit");
    known.width = row.clientWidth;
    const width = known.width - 4;
    if (width <= 0) return;
    if (!known.natural) {
      row.classList.remove("fit");
      known.natural = cards[0]!.offsetWidth;
    }
    const n = Math.max(1, Math.floor((width + GAP) / (known.natural + GAP)));
    const parent = row.parentElement!;
    const loose = !known.arrows && getComputedStyle(parent).position === "static";
    return () => {
      row.style.setProperty("--hcw", `${Math.floor(((width - (n - 1) * GAP) / n) * 10) / 10}px`);
      row.classList.add("fit");
      if (loose) parent.style.position = "relative";
      if (!known.arrows) {
        known.arrows = [arrow(row, "l"), arrow(row, "r")];
        row.after(...known.arrows);
        row.addEventListener("scroll", () => state(row)(), { passive: true });
      }
      // Told anew, once this picture is laid out: that is when its arrows find their places.
      sizes.unobserve(row);
      sizes.observe(row);
    };
  }

  /** All rows are measured before the first one changes: after a change, measuring costs a layout. */
  const fitAll = (some: Iterable<HTMLElement>) => {
    for (const work of [...some].map(fitting)) work?.();
  };

  // A fit changes the row's height: done inside the observer's own call, that would be reported as an error.
  const sizes = new ResizeObserver((entries) => {
    const told = entries.map((e) => e.target as HTMLElement);
    for (const row of told) {
      if (rows.get(row)?.width === row.clientWidth) continue;
      if (!resized.size)
        requestAnimationFrame(() => {
          fitAll(resized);
          resized.clear();
        });
      resized.add(row);
    }
    for (const work of told.map(state)) work();
  });

  /** True for a row that is new, or has other cards than before. */
  function isOther(row: HTMLElement): boolean {
    const known = rows.get(row);
    if (!known) {
      rows.set(row, { natural: 0, count: 0, width: 0 });
      sizes.observe(row);
    }
    return known?.count !== row.querySelectorAll(".hc").length;
  }

  function scan(): void {
    scanning = 0;
    for (const [row, { arrows }] of rows) {
      if (row.isConnected) continue;
      sizes.unobserve(row);
      for (const a of arrows ?? []) a.remove();
      rows.delete(row);
    }
    fitAll([...root.querySelectorAll<HTMLElement>(".hscroll")].filter(isOther));
  }

  new MutationObserver((changes) => {
    const added = changes.flatMap((c) => [...c.addedNodes]);
    if (added.some((n) => n instanceof Element && !n.classList.contains("hsa")))
      scanning = scanning || requestAnimationFrame(scan);
  }).observe(root, { childList: true, subtree: true });
  scan();
}
