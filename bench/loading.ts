import { stored, withApp } from "./app";
import type { Bench } from "./table";

/** An account of 370,000 entries comes in: how long the page stands still. */
const bench: Bench = (add) =>
  withApp("pc", 370_000, async ({ page, longest, calm, restart }) => {
    const row = "#chs .c[data-id]";
    await page.waitForSelector("#chs");
    await page.waitForTimeout(500);
    // The start of the page itself is none of this.
    await longest();
    await page.waitForSelector(row);
    await stored(page);
    const first = await longest();
    add({ what: "370 000 éléments arrivent : page arrêtée", value: first.work, unit: "ms", limit: 50 });
    add({ what: "… écrire la liste", value: first.stored, unit: "ms" });
    await calm();
    await restart(row);
    await page.waitForTimeout(5000);
    const again = await longest();
    add({ what: "… au démarrage suivant : page arrêtée", value: again.work, unit: "ms" });
    add({ what: "… lire la liste", value: again.stored, unit: "ms" });
  });

export default bench;
