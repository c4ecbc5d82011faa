/* The screens of the television, and what their rows and cards share. */
export { Page } from "./pages/base";
export { Live } from "./pages/live";
export { ambiance, becT, GENRE_TILES, LSORT_L, progCard, SORT_C, SORT_L, titleLogo } from "./pages/shared";
export { Vod } from "./pages/vod";
