import type { CatalogItem } from "../types/catalog";
import { later } from "./ctx";
import { play } from "./play";
import { isLive, st } from "./state";

/** A channel plays; a film or series opens its sheet. */
export async function openItem(c: CatalogItem): Promise<void> {
  if (!isLive(c)) later.openDet(c);
  else await play(c);
}

/** The same by id, for those who know no more of an item. */
export function openId(id: string): void {
  const c = st.byId.get(id);
  if (c) void openItem(c);
}
