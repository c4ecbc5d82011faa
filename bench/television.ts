import { type App, stored, withApp } from "./app";
import { type Bench, median, quantile } from "./table";

const ROW = ".vl .row";
const HELD_MS = 2000;
const REPEAT_MS = 33;

declare global {
  var layoutReads: number | undefined;
}

/** Counts what makes the browser lay the page out while a key waits. */
function countReads(): void {
  globalThis.layoutReads = 0;
  const count = (owner: object, name: string) => {
    const found = Object.getOwnPropertyDescriptor(owner, name)!;
    const kind = found.get ? "get" : "value";
    const read = found[kind];
    Object.defineProperty(owner, name, {
      ...found,
      [kind](this: unknown, ...args: unknown[]) {
        if (globalThis.event?.type === "keydown") globalThis.layoutReads!++;
        return read.apply(this, args);
      },
    });
  };
  for (const side of ["Width", "Height", "Top", "Left"]) {
    count(HTMLElement.prototype, `offset${side}`);
    for (const box of ["client", "scroll"]) count(Element.prototype, `${box}${side}`);
  }
  count(Element.prototype, "getBoundingClientRect");
}

/** Frames a second while the arrow is held. */
async function held({ page }: App): Promise<number> {
  const frames = page.evaluate(async (ms) => {
    const end = performance.now() + ms;
    let n = 0;
    while (performance.now() < end) {
      await new Promise(requestAnimationFrame);
      n++;
    }
    return (n * 1000) / ms;
  }, HELD_MS);
  for (let t = 0; t < HELD_MS; t += REPEAT_MS) {
    await page.keyboard.down("ArrowDown");
    await page.waitForTimeout(REPEAT_MS);
  }
  await page.keyboard.up("ArrowDown");
  return frames;
}

/** Makes the sources old before the page starts: they are loaded again once it rests. */
function age(): void {
  const state = JSON.parse(localStorage["brontv"] ?? "{}");
  for (const source of state.srcs ?? []) source.at = 0;
  localStorage["brontv"] = JSON.stringify(state);
}

/** The television face on a cheap box: a processor 6 times slower, 85,000 items. */
const bench: Bench = (add) =>
  withApp("tv", 85_000, async (app) => {
    const { page, script } = app;
    await page.waitForSelector(ROW);
    await stored(page);
    await app.calm();

    await app.slow(6);
    await page.addInitScript(age);
    const first = await app.restart(ROW);
    await app.longest();
    add({
      what: "TV, 85 000 éléments, 6 fois plus lente : premier écran",
      value: first,
      unit: "ms",
      limit: 1500,
    });
    // The whole catalogue comes once the remote has been left alone, and then the provider's.
    await page.waitForFunction(() => JSON.parse(localStorage["brontv"]).srcs[0].at, undefined, {
      polling: 500,
    });
    await page.waitForTimeout(5000);
    add({
      what: "… la suite du démarrage et une actualisation : page arrêtée",
      value: await app.calm(),
      unit: "ms",
      limit: 100,
    });

    await page.evaluate(countReads);
    /** Script for each of `n` arrows, until `settle` ms after it. */
    const arrows = async (n: number, settle?: number) => {
      const keys: number[] = [];
      for (let i = 0; i < n; i++) keys.push(await script(() => page.keyboard.press("ArrowDown"), settle));
      return keys;
    };
    const keys = await arrows(300);
    add({ what: "… une flèche : scripts, 99e centile", value: quantile(keys, 0.99), unit: "ms", limit: 10 });
    const rested = median(await arrows(20, 700));
    add({ what: "… une flèche puis le repos, avec fiche et aperçu", value: rested, unit: "ms" });
    const reads = await page.evaluate(() => globalThis.layoutReads!);
    add({ what: "… mesures de la page pendant 320 flèches", value: reads, unit: "", limit: 0 });
    add({ what: "… flèche tenue", value: await held(app), unit: "fps", limit: 30 });

    // By the categories and the rail to the films, which are posters.
    for (const key of ["ArrowLeft", "ArrowLeft", "ArrowDown", "Enter"]) {
      await page.keyboard.press(key);
      await page.waitForTimeout(500);
    }
    await page.waitForSelector(".gr.on .f");
    await app.calm();
    add({ what: "… flèche tenue sur les affiches", value: await held(app), unit: "fps", limit: 30 });
  });

export default bench;
