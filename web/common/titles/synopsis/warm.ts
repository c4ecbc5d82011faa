const MOST = 2000;
const warmed = new Set<string>();

/** Loads pictures ahead, each once, so that a sheet opens with them. `src` gives the address that is really loaded. */
export function warmImages(urls: readonly (string | undefined)[], src = (url: string): string => url): void {
  if (typeof Image === "undefined") return;
  for (const url of urls) {
    if (!url || warmed.has(url)) continue;
    if (warmed.size >= MOST) warmed.clear();
    warmed.add(url);
    const image = new Image();
    image.decoding = "async";
    image.src = src(url);
  }
}
