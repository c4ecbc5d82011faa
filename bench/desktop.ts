import type { Page } from "playwright-core";
import { type App, stored, withApp } from "./app";
import { type Bench, median } from "./table";

const ROW = "#chs .c[data-id]";

/** From a click until the picture that it changes is drawn, in ms. */
const click = (page: Page, selector: string): Promise<number> =>
  page.$eval(selector, async (el) => {
    /** Right after the next picture, before what the page itself does then. */
    const picture = () =>
      new Promise<unknown>((done) =>
        requestAnimationFrame(() => {
          const { port1, port2 } = new MessageChannel();
          port1.onmessage = done;
          port2.postMessage(0);
        }),
      );
    await picture();
    const t0 = performance.now();
    const drawn = picture();
    (el as HTMLElement).click();
    await drawn;
    return performance.now() - t0;
  });

/** Scrolls the list by screens: the most script for one of them, and the most rows in the page, in screens. */
async function scroll({ page, script }: App, screens: number): Promise<{ worst: number; rows: number }> {
  const list = await page.$("#chs");
  let [worst, rows] = [0, 0];
  for (let i = 0; i < screens; i++) {
    const ms = await script(() =>
      list!.evaluate((el) => el.scrollBy({ top: el.clientHeight, behavior: "instant" })),
    );
    worst = Math.max(worst, ms);
    const drawn = await list!.evaluate((el, row) => {
      const all = [...document.querySelectorAll(row)];
      const top = Math.min(...all.map((r) => r.getBoundingClientRect().top));
      const bottom = Math.max(...all.map((r) => r.getBoundingClientRect().bottom));
      return (bottom - top) / el.clientHeight;
    }, ROW);
    rows = Math.max(rows, drawn);
  }
  return { worst, rows };
}

/** The PC face with 100,000 stored items. */
const bench: Bench = (add) =>
  withApp("pc", 100_000, async (app) => {
    const { page } = app;
    await page.waitForSelector(ROW);
    await stored(page);
    await app.longest();
    await page.waitForSelector("#chs .c .bar");
    await page.waitForTimeout(2000);
    const guide = await app.longest();
    add({ what: "PC, 100 000 éléments : leur guide arrive, page arrêtée", value: guide, unit: "ms" });

    add({
      what: "… premières lignes au démarrage suivant",
      value: await app.restart(ROW),
      unit: "ms",
      limit: 500,
    });
    await app.calm();

    const change = async (what: string, selectors: string[], before?: string) => {
      const times: number[] = [];
      for (const selector of selectors) {
        if (before) await page.click(before);
        times.push(await click(page, selector));
        await page.waitForTimeout(300);
      }
      const note = `la première fois ${times[0]!.toFixed(0)} ms, au plus ${Math.max(...times).toFixed(0)} ms`;
      add({ what: `… changer ${what}`, value: median(times), unit: "ms", limit: 50, note });
    };
    const tabs = ["film", "serie", "live", "film", "serie", "live", "film"];
    await change(
      "d'onglet",
      tabs.map((tab) => `#tabs [data-t="${tab}"]`),
    );
    await change(
      "de catégorie",
      [6, 8, 10, 12, 14].map((n) => `#gl .gr:nth-of-type(${n}) > .g`),
    );
    await click(page, '#gl .gr[data-g="*"] > .g');
    await change(
      "d'ordre",
      [3, 4, 2, 1, 3].map((n) => `.pop [data-i="${n}"]`),
      "#bSort",
    );

    const { worst, rows } = await scroll(app, 100);
    add({ what: "… un écran plus bas : scripts", value: worst, unit: "ms", limit: 8 });
    // The visible one, 1.2 above and below it, and the rows of posters that begin there.
    add({ what: "… écrans de lignes dans la page", value: rows, unit: "", limit: 4.5 });
  });

export default bench;
