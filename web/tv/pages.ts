/*
 * What screens are made of: their base, and what their rows and cards share. Screens that load when they are first
 * opened aren't here: whoever imports this would load them too.
 */
export { becT } from "../common/home/rows";
export { OnAir, Page } from "./pages/base";
export { Live } from "./pages/live";
export { ambiance, GENRE_TILES, LSORT_L, progCard, SORT_C, SORT_L, titleLogo } from "./pages/shared";
