import { trailersPlay } from "../../common/titles/behind";
import * as synopsis from "../../common/titles/synopsis";
import * as tmdb from "../../common/titles/tmdb";
import * as trailers from "../../common/titles/trailers";
import { getJson, getText } from "../../common/titles/webservices";
import { ytWarm } from "../../js/lib/ytwarm";
import type { CatalogItem } from "../../js/types/catalog";
import { atRest } from "../calm";
import { ficheWarm, trailersOf } from "../trailers";
import { onAnyKey, toast, top } from "../ui";

/* What every screen with films and series relies on, and the sheet of the title that is probably opened next. */

/** The film or series that is selected now. */
function selected(): CatalogItem | undefined {
  const screen = top();
  const zone = screen?.z[screen.cur];
  if (atRest() || !zone?.n) return;
  // What is to be continued stands in its rows with its position.
  const item = zone.item(zone.i) as Partial<CatalogItem & { c: CatalogItem }> | undefined;
  const c = item?.c ?? item;
  return c?.id && (c.type === "film" || c.type === "serie") ? (c as CatalogItem) : undefined;
}

/** Without a key for this long, ms, the selected title is prepared; its trailers are looked for a little later. */
const REST = 600;
let resting: ReturnType<typeof setTimeout> | undefined;
let searching = false;
let searched = "";

function prepare(): void {
  const c = selected();
  // The list under the selection may still be on its way, and the screensaver may go.
  if (!c) {
    resting = setTimeout(prepare, REST);
    return;
  }
  void ficheWarm(c);
  if (!trailersPlay() || globalThis.__vynSafe) return;
  ytWarm();
  resting = setTimeout(search, REST);
}

/** One search at a time: what is selected meanwhile has its turn when it still is then. */
async function search(): Promise<void> {
  const c = selected();
  if (!c || c.id === searched) return;
  if (searching) {
    resting = setTimeout(search, REST);
    return;
  }
  searched = c.id;
  searching = true;
  await trailersOf(c);
  searching = false;
}

/** Before the first screen: it shows titles. */
export function installTitles(): void {
  synopsis.init();
  tmdb.init({ toast: (text) => toast(text, "err", 6000) });
  trailers.init({ getText, getJson, tmdbKnownId: synopsis.tmdbKnownId });
  resting = setTimeout(prepare, REST);
  onAnyKey(() => {
    clearTimeout(resting);
    resting = setTimeout(prepare, REST);
    return false;
  });
}
