import { inQuery } from "../../js/lib/streams";
import { opt } from "../../js/store";

/**
 * The address through which a picture is shown. Where the host has a `cache`, it keeps the picture, and makes it as small
 * as the screen needs: `scale` is what a point of the page takes there.
 */
export function pictureSrc(
  url: string | null | undefined,
  width: number,
  cache: string | false | undefined,
  scale: () => number,
): string {
  if (!url || !cache || !/^https?:/i.test(url)) return url || "";
  // The browser keeps what an address gave, also after the host's cache was cleared.
  const since = opt("imgAt");
  return `${cache}?u=${inQuery(url)}${width ? `&w=${Math.round(width * scale())}` : ""}${since ? `&n=${since}` : ""}`;
}
