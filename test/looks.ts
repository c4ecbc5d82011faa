/*
 * How a part of the page looks, to compare what was changed in place with the same drawn anew. Markup may differ where
 * nobody can tell: what counts are texts and where they stand, pictures, colours, and what a screen reader says.
 */

const SAID = ["aria-label", "aria-pressed", "aria-current", "aria-valuetext", "title"];

const numbers = (...values: number[]): string => values.map((v) => Math.round(v)).join(" ");

function places(rects: Iterable<DOMRect>, { x, y }: DOMRect): string {
  return [...rects].map((r) => numbers(r.x - x, r.y - y, r.width, r.height)).join(", ");
}

function lines(node: Node, from: DOMRect): string[] {
  if (node instanceof Text) {
    const range = document.createRange();
    range.selectNodeContents(node);
    const text = node.data.replace(/\s+/g, " ").trim();
    // What isn't to be translated is a name.
    return text
      ? [`${places(range.getClientRects(), from)} ${node.parentElement!.translate ? "" : "own "}“${text}”`]
      : [];
  }
  if (!(node instanceof Element)) return [];
  const box = node.getBoundingClientRect();
  if (!box.width || !box.height) return [];
  if (node instanceof SVGElement) return [`${places([box], from)} ${node.outerHTML}`];
  const style = getComputedStyle(node);
  const about = [
    node.localName,
    style.color,
    style.backgroundColor,
    style.backgroundImage,
    style.opacity,
    node.getAttribute("src"),
    node instanceof HTMLInputElement && `${node.value} ${node.checked}`,
    ...SAID.map((name) => node.getAttribute(name)),
  ];
  const inside = (style.opacity === "0" ? [] : [...node.childNodes]).flatMap((child) => lines(child, from));
  return [`${places([box], from)} ${about.filter(Boolean).join(" ")}`, ...inside.map((line) => `  ${line}`)];
}

export const looks = (el: Element): string => lines(el, el.getBoundingClientRect()).join("\n");
