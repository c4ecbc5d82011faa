/**
 * The zoom of the page's root element, 1 where the host zooms its window. Positions of the pointer and of
 * rectangles are divided by it before they become a style.
 */
export const pageZoom = (): number => Number(getComputedStyle(document.documentElement).zoom) || 1;
