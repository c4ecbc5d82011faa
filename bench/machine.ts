import { sleep } from "../web/js/util";
import { withBrowser } from "./browser";
import { type Bench, mean, median } from "./table";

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
 * What the machine and its browser take for a page that does next to nothing: until its first picture, each time in a new
 * browser, and to draw 200 rows. What has to run on a slow device is judged beside it.
 */
export async function plainPage(): Promise<{ picture: number; drawing: number }> {
  const pictures: number[] = [];
  const drawings: number[] = [];
  for (let i = 0; i < 9; i++)
    await withBrowser(async (browser) => {
      const page = await browser.newPage({ viewport: { width: 1920, height: 1080 } });
      await page.goto(PAGE, { waitUntil: "commit" });
      await sleep(1000);
      pictures.push(
        await page.evaluate(() => performance.getEntriesByName("first-contentful-paint")[0]!.startTime),
      );
      drawings.push(await page.evaluate(rows));
    });
  // Pictures come at fixed moments, which a median would choose among.
  return { picture: mean(pictures), drawing: median(drawings) };
}

const bench: Bench = async (add) => {
  const { picture, drawing } = await plainPage();
  add({
    what: "Une page presque vide : première image",
    value: picture,
    unit: "ms",
  });
  add({ what: "… 200 lignes simples dessinées", value: drawing, unit: "ms" });
};

export default bench;
