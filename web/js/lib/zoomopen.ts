import { still } from "./still";

export interface Rect {
  left: number;
  top: number;
  width: number;
  height: number;
}

const large = (r?: Rect): r is Rect => !!r && r.width >= 20 && r.height >= 20;

/** Where the copy of a poster grows to: the sheet's poster, or the middle of a screen of W × H. */
export function targetRect(W: number, H: number, to?: Rect): Rect {
  if (to && to.width > 20 && to.height > 20) return to;
  const height = Math.round(H * 0.62);
  const width = Math.round((height * 2) / 3);
  return { left: Math.round((W - width) / 2), top: Math.round((H - height) / 2), width, height };
}

/** The transform that brings `a` onto `b`, from the top left corner. */
export const moveTo = (a: Rect, b: Rect): string =>
  `translate(${Math.round(b.left - a.left)}px, ${Math.round(b.top - a.top)}px) ` +
  `scale(${(b.width / a.width).toFixed(4)}, ${(b.height / a.height).toFixed(4)})`;

let running: HTMLElement | undefined;

/**
 * A poster grows into its title sheet. `target` is asked on the next frame, when the sheet stands, for the poster
 * in it. It never delays the sheet: what can't be animated opens without.
 */
export function zoomOpen(
  picture?: HTMLElement | null,
  target?: () => Element | null | undefined,
  ms = 340,
): void {
  try {
    const from = picture?.getBoundingClientRect();
    if (!picture?.animate || still() || !large(from) || from.bottom <= 0 || from.top >= innerHeight) return;

    running?.remove();
    const copy = new Image();
    running = copy;
    const own = picture as Partial<HTMLImageElement>;
    const src = own.currentSrc || own.src || picture.querySelector("img")?.src;
    if (src) copy.src = src;
    Object.assign(copy.style, {
      position: "fixed",
      left: `${from.left}px`,
      top: `${from.top}px`,
      width: `${from.width}px`,
      height: `${from.height}px`,
      margin: "0",
      zIndex: "9000",
      pointerEvents: "none",
      borderRadius: "12px",
      boxShadow: "0 30px 90px rgba(0, 0, 0, .6)",
      background: "#111",
      objectFit: "cover",
      transformOrigin: "0 0",
    });
    document.body.append(copy);
    // On a page that is itself scaled, a pixel of the copy would not be one of the rectangles.
    const scale = copy.getBoundingClientRect().width / from.width;
    if (Math.abs(scale - 1) > 0.001) copy.style.setProperty("zoom", String(1 / scale));

    const end = () => copy.remove();
    setTimeout(end, ms + 600);
    requestAnimationFrame(() => {
      try {
        const there = moveTo(from, targetRect(innerWidth, innerHeight, target?.()?.getBoundingClientRect()));
        copy.animate(
          [
            { transform: "none", opacity: 1 },
            { transform: there, opacity: 1, offset: 0.75 },
            { transform: there, opacity: 0 },
          ],
          { duration: ms + 160, easing: "cubic-bezier(0.2, 0.7, 0.2, 1)", fill: "forwards" },
        ).onfinish = end;
      } catch {
        end();
      }
    });
  } catch {
    running?.remove();
  }
}
