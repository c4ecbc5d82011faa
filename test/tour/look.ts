import type { Page } from "playwright-core";

/** What a screen shows. */
export interface Look {
  /** Its texts in reading order, each with its element. */
  lines: string[];
  /** The same for all screens that differ in names and numbers only. */
  shape: string;
  /** The same for this screen whenever one is on it again: its texts, but for numbers. */
  place: string[];
  /** Where the selection is. */
  at: string;
  /** Nothing lies over the page. */
  isPage: boolean;
  /** It is asked for something, which the tour doesn't answer. */
  asks: boolean;
}

/** Runs in the page. */
function read(): Look {
  const { tidy, inView, front, selected } = tourEyes;
  const over = front();
  const notices = [...document.querySelectorAll("#toast.show, #toasts")].filter((el) => !over.contains(el));
  const lines: string[] = [];
  const shapes: string[] = [];
  const fixed: string[] = [];

  /** The element, with the next one above that has a name of its own. */
  const hint = (el: Element) => {
    const named = el.closest("[id], [class]");
    const name = named?.id ? `#${named.id}` : named ? `.${named.classList[0]}` : "";
    return named === el ? `${el.localName}${name}` : `${name} ${el.localName}`;
  };
  function add(el: Element, text: string, own: boolean): void {
    lines.push(`${hint(el)}: ${text}`);
    const kind = text.replace(/\d+/g, "#");
    shapes.push(`${el.localName} ${own ? "•" : kind}`);
    // How a stream does that never comes is another thing each time.
    if (!el.closest(".pvw, .tvp .mid, .line, #toast, #toasts, .sr")) fixed.push(kind);
  }
  /** Where the device lives is another place each time, and so many pictures have come ahead of time. */
  function settle(): void {
    const texts = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
    for (let node = texts.nextNode(); node; node = texts.nextNode()) {
      const text = node.nodeValue ?? "";
      const same = text
        .replace(/\/\S*vyn-tour-\w+/g, "/home/camille")
        .replace(/127\.0\.0\.1:\d+/g, "127.0.0.1")
        .replace(/^\d+ images · .+/, "# images");
      if (same !== text) node.nodeValue = same;
    }
  }
  function walk(el: Element, own: boolean): void {
    if (/^(script|style|template|svg|video|canvas|iframe)$/.test(el.localName)) return;
    if (!el.checkVisibility({ opacityProperty: true, visibilityProperty: true } as CheckVisibilityOptions))
      return;
    const isOwn = own || el.getAttribute("translate") === "no";
    if (el instanceof HTMLInputElement) {
      const tick = /^(checkbox|radio)$/.test(el.type) && (el.checked ? "☑" : "☐");
      if (inView(el)) add(el, tick || el.value || `(${el.placeholder})`, !!el.value);
      return;
    }
    const text = tidy(
      [...el.childNodes].map((node) => (node.nodeType === 3 ? node.textContent : "")).join(" "),
    );
    // A name that isn't there is seen as well.
    const blank = isOwn && !own && !tidy(el.textContent);
    if ((text || blank) && inView(el)) add(el, text || "∅", isOwn);
    for (const child of el.children) walk(child, isOwn);
  }
  settle();
  for (const root of [over, ...notices]) walk(root, false);

  const at = selected();
  const { x, y } = at?.getBoundingClientRect() ?? { x: 0, y: 0 };
  const name = over.id || over.classList[0] || "";
  const heading = tidy(over.querySelector("h2, h3, label b")?.textContent);
  return {
    lines,
    shape: [name, at?.closest(".on")?.className, ...new Set(shapes)].join("\n"),
    place: [name, ...fixed],
    at: `${Math.round(x)} ${Math.round(y)}`,
    isPage: over === document.body,
    asks: over !== document.body && /\?$/.test(heading) && lines.length < 9,
  };
}

export const look = (page: Page): Promise<Look> => page.evaluate(read);
