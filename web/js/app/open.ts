import type { CatalogItem } from "../types/catalog";
import { hiddenByLock } from "./catalog";
import { later } from "./ctx";
import { openEpisodes } from "./episodes";
import { play } from "./play";
import { isLive, st } from "./state";

/** A channel plays; a film or series opens its sheet, or what stands in for it. What is locked asks for the code. */
export async function openItem(c: CatalogItem): Promise<void> {
  if (isLive(c) || (c.url && !later.openDet)) return play(c);
  if (hiddenByLock(c) && !(await later.unlock?.())) return;
  if (later.openDet) later.openDet(c);
  else void openEpisodes(c);
}

/** The same by id, for those who know no more of an item. */
export function openId(id: string): void {
  const c = st.byId.get(id);
  if (c) void openItem(c);
}
