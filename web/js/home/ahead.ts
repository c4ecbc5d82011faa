import { ficheWarm } from "../fiche";
import { tabs } from "../tabs";
import type { CatalogItem } from "../types/catalog";
import { sleep } from "../util";

const MOST = 6;
const PAUSE = 600;

const idle = (): Promise<unknown> =>
  new Promise((done) => ("requestIdleCallback" in globalThis ? requestIdleCallback(done) : setTimeout(done)));

/** Prepares the sheets of the first titles, one by one, for as long as the user stays at home. */
export async function prepare(titles: readonly CatalogItem[]): Promise<void> {
  for (const c of [...new Set(titles)].slice(0, MOST)) {
    if (tabs.current !== "home") return;
    await ficheWarm(c);
    await sleep(PAUSE);
    await idle();
  }
}
