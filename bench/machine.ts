import { sleep } from "../web/js/util";
import { withBrowser } from "./browser";
import { type Bench, median } from "./table";

const PAGE = "data:text/html,<!doctype html><title>Bench</title><h1>Bonjour</h1>";

/** Draws 200 plain rows and has them laid out, ms. */
const rows = (): number => {
  const from = performance.now();
  const list = document.createElement("ul");
  for (let i = 0; i < 200; i++) {
    const row = list.appendChild(document.createElement("li"));
    for (const text of [`${i}`, `Chaîne ${i}`, "Le journal"])
      row.appendChild(document.createElement("span")).textContent = text;
  }
  document.body.replaceChildren(list);
  document.body.getBoundingClientRect();
  return performance.now() - from;
};

/**
 * What the machine and its browser take for a page that does next to nothing. The limits of the other areas are the
 * product's, whatever it runs on: where these figures have doubled since the last time, so will theirs.
 */
const bench: Bench = (add) =>
  withBrowser(async (browser) => {
    const page = await browser.newPage({ viewport: { width: 1920, height: 1080 } });
    const cdp = await page.context().newCDPSession(page);
    await cdp.send("Emulation.setCPUThrottlingRate", { rate: 6 });
    const pictures: number[] = [];
    const drawings: number[] = [];
    for (let i = 0; i < 9; i++) {
      await page.goto("about:blank");
      await sleep(500);
      await page.goto(PAGE, { waitUntil: "commit" });
      await sleep(1000);
      pictures.push(
        await page.evaluate(() => performance.getEntriesByName("first-contentful-paint")[0]!.startTime),
      );
      drawings.push(await page.evaluate(rows));
    }
    const what = "Une page presque vide, 6 fois plus lente : première image";
    add({ what, value: median(pictures), unit: "ms" });
    add({ what: "… 200 lignes simples dessinées", value: median(drawings), unit: "ms" });
  });

export default bench;
