/** A window over the page: its edges in pixels. */
export type Edges = Pick<DOMRect, "top" | "right" | "bottom">;

/**
 * Where a notice at the bottom of a page covers no window: in its own place ("own"), in the corner beside the window and
 * no wider than the answer, or above it ("top"). Where a window takes everything there is no such place.
 */
export function placeOf(
  window: Edges,
  page: { w: number; h: number },
  notice: { w: number; h: number },
  edge: number,
  least: number,
): "own" | "top" | number {
  const high = notice.h + 2 * edge;
  if (page.h - window.bottom >= high) return "own";
  const beside = page.w - window.right - 2 * edge;
  if (beside >= Math.min(notice.w, least)) return beside;
  return window.top >= high ? "top" : "own";
}
