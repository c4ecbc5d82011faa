import { sleep } from "../web/js/util";
import { type App, stored, withApp } from "./app";
import { plainPage } from "./machine";
import { type Bench, best, inLaps, LAPS, median, quantile } from "./table";

/** Of the screen itself, not of its last picture. */
const CARD = "#view #pg-home .rw .card";
const ROW = "#view .vl .row";
const HELD_MS = 2000;
const REPEAT_MS = 33;

declare global {
  var layoutReads: number | undefined;
  var sheetOpened: Promise<number> | undefined;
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

/** What each step costs the page while an arrow is held, drawing included, ms. */
const held = async ({ page, work }: App, key = "ArrowDown"): Promise<number> => {
  const spent = await work(async () => {
    for (let t = 0; t < HELD_MS; t += REPEAT_MS) {
      await page.keyboard.down(key);
      await page.waitForTimeout(REPEAT_MS);
    }
    await page.keyboard.up(key);
  });
  return (spent * REPEAT_MS) / HELD_MS;
};

/** From the next key, which opens a sheet, until that begins to show, ms. */
function sheetTime(): void {
  const press = globalThis.__tvKey;
  globalThis.sheetOpened = new Promise((done) => {
    globalThis.__tvKey = async (...key) => {
      globalThis.__tvKey = press;
      const from = performance.now();
      press(...key);
      while (!document.querySelector(".det.in")) await new Promise(requestAnimationFrame);
      done(performance.now() - from);
    };
  });
}

/** Opens the sheets of films on which the selection rested, and uses the arrows while they fill in. */
async function sheets({ page, script, heaviest }: App) {
  const opened: number[] = [];
  const pieces: number[] = [];
  const moves: number[] = [];
  for (let i = 0; i < 5; i++) {
    await page.keyboard.press("ArrowRight");
    await page.waitForTimeout(2500);
    await page.evaluate(sheetTime);
    await page.keyboard.press("Enter");
    opened.push(await page.evaluate(() => globalThis.sheetOpened!));
    for (let n = 0; n < 12; n++)
      moves.push(await script(() => page.keyboard.press(n % 2 ? "ArrowLeft" : "ArrowRight")));
    pieces.push(await heaviest(() => page.waitForTimeout(3500)));
    await page.keyboard.press("Escape");
    await page.waitForTimeout(500);
  }
  return { opened, pieces, moves };
}

/** Makes the sources old before the page starts: they are loaded again once it rests. */
function age(): void {
  const state = JSON.parse(localStorage["brontv"] ?? "{}");
  for (const source of state.srcs ?? []) source.at = 0;
  localStorage["brontv"] = JSON.stringify(state);
}

/** So many of the same key. */
const times = (n: number, key: string): string[] => Array(n).fill(`Arrow${key}`);

/** Script for each key of a way that ends where it began. */
const steps = ({ page, script }: App, way: string[]): Promise<number[]> =>
  inLaps(async () => {
    const times: number[] = [];
    for (const key of way) times.push(await script(() => page.keyboard.press(key)));
    return times;
  });

/** The keys of who looks for something on the home: along eight rows, and back. */
function home(app: App): Promise<number[]> {
  const there = [...times(17, "Right"), "ArrowDown"];
  const back = ["ArrowUp", ...times(17, "Left")];
  const rows = (keys: string[]) => Array(8).fill(keys).flat();
  return steps(app, [...rows(there), ...rows(back)]);
}

/** From the key until the settings are shown, from another screen each time. */
const openSettings = ({ page }: App): Promise<number[]> =>
  page.evaluate(async () => {
    const times: number[] = [];
    const frame = () => new Promise(requestAnimationFrame);
    for (let i = 0; i < 5; i++) {
      const from = performance.now();
      globalThis.__tvKey("blue", 0);
      while (!document.querySelector("#pg-settings.vis .set-rows .it")) await frame();
      await frame();
      await new Promise((done) => setTimeout(done));
      times.push(performance.now() - from);
      globalThis.__vynGo("live");
      await new Promise((done) => setTimeout(done, 500));
    }
    return times;
  });

/** From the confirmed word until its settings are shown. A device's own text field is no part of the page. */
const findSettings = ({ page }: App, words: string[]): Promise<number[]> =>
  page.evaluate(async (words) => {
    const host = globalThis.VynAndroid!;
    const press = (key: string) => globalThis.__tvKey(key, 0);
    const rest = (ms = 0) => new Promise((done) => setTimeout(done, ms));
    const times: number[] = [];
    globalThis.__vynGo("settings");
    for (let i = 0; i < 12; i++) press("up");
    for (const word of words) {
      const asked = new Promise<string>((done) => (host.prompt = done));
      press("ok");
      const id = await asked;
      await rest(500);
      const from = performance.now();
      globalThis.__andPrompt(id, word);
      while (!document.querySelector(".set-rows .it b")!.textContent!.includes(word)) await rest();
      await new Promise(requestAnimationFrame);
      await rest();
      times.push(performance.now() - from);
      // Back to the row of the search.
      press("up");
    }
    return times;
  }, words);

/**
 * The television face, 85,000 items. It has to be quick on a cheap box, whose processor is 6 times slower. Nothing is
 * slowed down here for that: with Chromium's own brake the same takes twice as long one time as the other. Limits are
 * multiples of what a plain page takes on the same machine, and lay a sixth above the program's own times when they were
 * set.
 */
const bench: Bench = async (add) => {
  const plain = await plainPage();
  const limit = (times: number, of: keyof typeof plain = "drawing") =>
    Math.round(times * plain[of] * 10) / 10;
  await withApp("tv", 85_000, async (app) => {
    const key = (what: string, times: number[]) =>
      add({ what, value: quantile(times, 0.99), unit: "ms", limit: limit(0.1) });
    const hold = async (what: string, arrow?: string) =>
      add({ what, value: await held(app, arrow), unit: "ms", limit: limit(0.55) });

    await app.page.waitForSelector(CARD);
    await stored(app.page);
    await app.calm();

    // The device is used for something else, and its storage comes to rest.
    await app.page.evaluate(() => dispatchEvent(new Event("vyn:hidden")));
    await app.page.goto("about:blank");
    await sleep(1000);

    const picture = () => performance.getEntriesByName("first-contentful-paint")[0]!.startTime;
    const pictures: number[] = [];
    const screens: number[] = [];
    for (let i = 0; i < 9; i++) {
      await app.startAlone();
      pictures.push(await app.page.evaluate(picture));
      screens.push(await app.restart(CARD));
    }
    const snap = await app.page.evaluate(() => globalThis.__snapAt);
    const stops: number[] = [];
    for (let i = 0; i < 3; i++) {
      // Such a script takes as long as the first picture may: only these starts have it.
      await app.restart(CARD, (page) => page.addInitScript(age));
      // The whole catalogue comes once the remote has been left alone, and then the provider's.
      const rest = async () => {
        // Not by `waitForFunction`: it gives the page a script of 330 KB to read.
        while (!(await app.page.evaluate(() => JSON.parse(localStorage["brontv"]).srcs[0].at)))
          await sleep(500);
        await sleep(5000);
      };
      stops.push(await app.heaviest(rest));
    }
    add({
      what: "TV, 85 000 éléments : première image",
      value: median(pictures),
      unit: "ms",
      // That page's own time comes in steps of a picture: four times as long would be another limit each time.
      limit: Math.round(plain.picture + 145),
      note: snap ? "" : "sans celle de la dernière fois",
    });
    add({ what: "… premier écran", value: median(screens), unit: "ms", limit: limit(12, "picture") });
    add({
      what: "… la suite du démarrage et une actualisation : travail le plus long",
      value: median(stops),
      unit: "ms",
      limit: limit(1.5),
      note: `au plus ${Math.round(Math.max(...stops))} ms`,
    });
    key("… une flèche dans l'accueil, 99e centile", await home(app));
    await hold("… un pas, flèche tenue dans une rangée", "ArrowRight");
    await hold("… un pas, flèche tenue d'une rangée à l'autre");

    const { page, script } = app;
    await page.evaluate(() => globalThis.__vynGo("live"));
    await page.waitForSelector(ROW);
    await app.calm();
    await page.evaluate(countReads);
    key(
      "… une flèche parmi les chaînes, 99e centile",
      await steps(app, [...times(150, "Down"), ...times(150, "Up")]),
    );
    const rested: number[] = [];
    for (let i = 0; i < 20; i++) rested.push(await script(() => page.keyboard.press("ArrowDown"), 700));
    add({ what: "… une flèche puis le repos, avec fiche et aperçu", value: median(rested), unit: "ms" });
    const reads = await page.evaluate(() => globalThis.layoutReads!);
    add({ what: "… mesures de la page pendant ces flèches", value: reads, unit: "", limit: 0 });
    await hold("… un pas, flèche tenue");

    add({
      what: "… ouvrir le guide : scripts",
      value: await script(() => page.keyboard.press("g")),
      unit: "ms",
    });
    const round = ["Right", "Down", "Left", "Up"].flatMap((key) => times(75, key));
    key("… une flèche dans le guide, 99e centile", await steps(app, round));
    await hold("… un pas, flèche tenue d'une chaîne à l'autre", "ArrowUp");
    await hold("… un pas, flèche tenue dans le temps", "ArrowLeft");
    await page.keyboard.press("Escape");

    // By the categories and the rail to the films, which are posters.
    for (const key of ["ArrowLeft", "ArrowLeft", "ArrowDown", "Enter"]) {
      await page.keyboard.press(key);
      await page.waitForTimeout(500);
    }
    await page.waitForSelector(".gr.on .f");
    await app.calm();
    await hold("… un pas, flèche tenue sur les affiches");

    const { opened, pieces, moves } = await sheets(app);
    add({
      what: "… fiche d'un film, de la touche à la première image",
      value: median(opened),
      unit: "ms",
      limit: limit(3),
    });
    add({
      what: "… une flèche pendant que la fiche se remplit : scripts",
      value: median(moves),
      unit: "ms",
      limit: limit(0.1),
    });
    add({ what: "… ce qui la remplit : travail le plus long", value: median(pieces), unit: "ms" });

    await page.waitForTimeout(3000);
    add({
      what: "… ouvrir les réglages",
      value: median(await openSettings(app)),
      unit: "ms",
      limit: limit(1),
    });
    const words = ["son", "guide", "4k", "chaînes", "code"];
    const all = await findSettings(app, Array(LAPS).fill(words).flat());
    const found = Array.from({ length: LAPS }, (_, i) => all.slice(i * words.length, (i + 1) * words.length));
    add({
      what: "… trouver des réglages, le mot confirmé",
      value: median(best(found)),
      unit: "ms",
      limit: limit(0.55),
    });
  });
};

export default bench;
