import { catchupUrl, timeshiftBase } from "../../js/lib/catchup";
import { opt } from "../../js/store";
import type { CatalogItem } from "../../js/types/catalog";
import type { Programme } from "../../js/types/guide";
import { xtOf } from "./sources";

/** The addresses of a past programme, in shown time, like `liveUrls`; null when the provider doesn't keep it. */
export function replayUrl(c: CatalogItem, p: Programme): [main: string, alternative: string] | null {
  // An offset found by the check puts the guide right; one set by the user moves only what is shown.
  const moved = opt("epgOffset") * 3_600_000;
  const [s, e] = [p.s - moved, p.e - moved];
  if (c.cu) {
    const url = catchupUrl(c.url, c.cu, s, e);
    return url ? [url, ""] : null;
  }
  const source = xtOf(c);
  if (!source || !c.x) return null;
  const base = timeshiftBase(source, c.x, s, e);
  return base ? [`${base}.ts`, `${base}.m3u8`] : null;
}
