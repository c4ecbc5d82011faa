import { note } from "../../js/lib/perf";
import { zoomOpen } from "../../js/lib/zoomopen";
import type { CatalogItem } from "../../js/types/catalog";
import { $, top } from "../ui";
import { filmDetails } from "./sheet/film";
import { seriesDetails } from "./sheet/series";

/** Opens the sheet of a film or series. The poster that was selected grows into it. */
export function details(c: CatalogItem): void {
  note("ouverture de fiche");
  // One that is used again for another title holds the old picture until its own has come.
  const poster = $(".page.vis .on .f .po.ld > img, #layers .on .f .po.ld > img");
  // A playlist lists the episodes of its series one by one, each with an address.
  if (c.type === "serie" && !c.url) seriesDetails(c);
  else filmDetails(c);
  if (poster && c.logo) zoomOpen(poster, () => $(".dc > .dpo", top()?.el));
}
