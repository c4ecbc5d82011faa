/*
 * Times the suggestions inside a page slowed down through the DevTools protocol and adds five rows
 * to the table. The page does the measuring in `suggesting()`, while this side presses a key over
 * and over, since the page can only time keys that reach it.
 */
import { withSources } from "./browser";
import type { Suggesting } from "./suggesting";
import type { Bench } from "./table";

/** What the homes suggest, on a processor 6 times slower: whatever takes long, the page goes on answering. */
const bench: Bench = async (add) => {
  const { titles, sport, again } = await withSources(async (page) => {
    const cdp = await page.context().newCDPSession(page);
    await cdp.send("Emulation.setCPUThrottlingRate", { rate: 6 });
    let done = false;
    // Not awaited yet: the keys below have to come while it runs.
    const result = page
      .evaluate(async () => {
        const from = "/bench/suggesting.ts";
        return (await import(/* @vite-ignore */ from)).suggesting() as Promise<Suggesting>;
      })
      .finally(() => {
        done = true;
      });
    while (!done) await page.keyboard.press("ArrowDown");
    return result;
  });
  add({ what: "Suggestions parmi 85 000 titres, 6 fois plus lente", value: titles.total, unit: "ms" });
  add({ what: "… une touche attend, 99e centile", value: titles.key, unit: "ms", limit: 16 });
  add({ what: "… à chaque dessin de l'accueil", value: again, unit: "ms", limit: 16 });
  add({ what: "Sport en direct sur 30 000 chaînes", value: sport.total, unit: "ms" });
  add({ what: "… une touche attend, 99e centile", value: sport.key, unit: "ms", limit: 16 });
};

export default bench;
