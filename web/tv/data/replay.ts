import { catchupUrl, timeshiftBase } from "../../js/lib/catchup";
import type { CatalogItem } from "../../js/types/catalog";
import type { Programme } from "../../js/types/guide";
import { xtOf } from "./sources";

/** The addresses of a past programme, in shown time, like `liveUrls`; null when the provider doesn't keep it. */
export function replayUrl(c: CatalogItem, { s, e }: Programme): [main: string, alternative: string] | null {
  if (c.cu) {
    const url = catchupUrl(c.url, c.cu, s, e);
    return url ? [url, ""] : null;
  }
  const source = xtOf(c);
  if (!source || !c.x) return null;
  const base = timeshiftBase(source, c.x, s, e);
  return base ? [`${base}.ts`, `${base}.m3u8`] : null;
}
