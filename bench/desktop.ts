/*
 * Takes the PC face through a long session and reports how long each action holds up the picture.
 * Clicks and dialogs are timed inside the page until they are drawn, while scrolling and typing
 * are measured as processor time through `App`. The steps share one page and build on each other:
 * the guide filled by `fillGuide` serves the grid and the recording rules, and a dialog left open
 * by one step is used by the next. Reordering them changes what is measured.
 */
import type { Page } from "playwright-core";
import type { Ctx } from "../web/js/app/ctx";
import { normName } from "../web/js/lib/names";
import { type App, stored, withApp } from "./app";
import { type Bench, inLaps, median } from "./table";

const ROW = "#chs .c[data-id]";

/** From a click until the picture that it changes is drawn, in ms. */
const click = (page: Page, selector: string): Promise<number> =>
  page.$eval(selector, async (el) => {
    /** Right after the next picture, before what the page itself does then. */
    const picture = () =>
      new Promise<unknown>((done) =>
        requestAnimationFrame(() => {
          // A frame callback runs before its frame is drawn. The message posted from it arrives as
          // a task of its own, so it is handled once that frame's rendering is over, and without
          // the minimum delay that timers can have.
          const { port1, port2 } = new MessageChannel();
          port1.onmessage = done;
          port2.postMessage(0);
        }),
      );
    // Starts the clock just after a frame, so that each click has about the same wait until the
    // next one.
    await picture();
    const t0 = performance.now();
    // Asked for before the click, so that it is tied to the next frame even if the click's handler
    // keeps the page busy for long.
    const drawn = picture();
    (el as HTMLElement).click();
    await drawn;
    return performance.now() - t0;
  });

/** Scrolls the list by screens: the most script for one of them, and the most rows in the page, in screens. */
async function scroll({ page, script }: App, screens: number): Promise<{ worst: number; rows: number }> {
  const list = await page.$("#chs");
  let rows = 0;
  const times = await inLaps(async () => {
    const lap: number[] = [];
    // Each lap begins at the top again, and the pause keeps the work of this jump out of the first
    // screen's figure.
    await list!.evaluate((el) => el.scrollTo({ top: 0, behavior: "instant" }));
    await page.waitForTimeout(500);
    for (let i = 0; i < screens; i++) {
      lap.push(
        await script(() =>
          list!.evaluate(async (el) => {
            el.scrollBy({ top: el.clientHeight, behavior: "instant" });
            // Its event comes with the next picture, which a busy machine may draw late: two screens would count as one.
            for (let i = 0; i < 2; i++) await new Promise(requestAnimationFrame);
          }),
        ),
      );
      // The height from the top of the highest row to the bottom of the lowest, in list heights.
      // Rows from -960 to 2640 px in a list 800 px high give 3600 / 800 = 4.5.
      const drawn = await list!.evaluate((el, row) => {
        const all = [...document.querySelectorAll(row)];
        const top = Math.min(...all.map((r) => r.getBoundingClientRect().top));
        const bottom = Math.max(...all.map((r) => r.getBoundingClientRect().bottom));
        return (bottom - top) / el.clientHeight;
      }, ROW);
      rows = Math.max(rows, drawn);
    }
    return lap;
  });
  return { worst: Math.max(...times), rows };
}

/** Opens the sheets of some films: first as they are, then with what is known of them by now. */
async function sheets({ page, heaviest }: App): Promise<{ opened: number[]; pieces: number[] }> {
  // Keeps ids and not elements, so that each poster is looked up afresh when it is clicked, even
  // if the list was redrawn in between.
  const ids = await page.$$eval(ROW, (all) => all.slice(0, 7).map((el) => el.dataset["id"]!));
  const pieces: number[] = [];
  const opened: number[] = [];
  for (const id of ids) {
    const poster = `#chs [data-id="${id}"]`;
    await click(page, poster);
    // The trace starts after the click has been drawn: it covers the four seconds in which the
    // sheet fills, not its opening.
    pieces.push(await heaviest(() => page.waitForTimeout(4000)));
    await page.keyboard.press("Escape");
    await page.waitForTimeout(300);
    // The second opening of the same sheet is the one that is timed. The first click's time is
    // dropped.
    opened.push(await click(page, poster));
    await page.keyboard.press("Escape");
    await page.waitForTimeout(300);
  }
  return { opened, pieces };
}

declare global {
  var __vyn: { ctx: Ctx };
}

/** Looks texts up in the open palette, each until its rows are in the page, in ms. */
const lookUp = (page: Page, texts: string[]): Promise<number[]> =>
  page.evaluate(async (texts) => {
    // The palette opens empty before the clock runs, so that no text pays for showing the dialog.
    const times: number[] = [];
    __vyn.ctx.openPalette!("");
    const rows = document.querySelector("#palR")!;
    for (const text of texts) {
      await new Promise((done) => setTimeout(done, 400));
      const t0 = performance.now();
      // Observes before the text is set, or rows replaced at once would go unnoticed. Each text
      // must change the direct children of the list: otherwise this promise never settles and the
      // bench hangs.
      const drawn = new Promise((done) => new MutationObserver(done).observe(rows, { childList: true }));
      __vyn.ctx.openPalette!(text);
      await drawn;
      times.push(performance.now() - t0);
    }
    document.querySelector<HTMLDialogElement>("#dPal")!.close();
    return times;
  }, texts);

/** Gives 3,000 channels a guide of their own, with 250 programmes each. */
const fillGuide = (page: Page): Promise<void> =>
  page.evaluate(() => {
    const { ctx } = __vyn;
    const half = 1_800_000;
    // The current half hour, less 48 of them: the guide begins a day ago. With 250 programmes of
    // 30 minutes it spans 125 hours, so about 101 hours lie ahead.
    const from = Math.floor(Date.now() / half) * half - 48 * half;
    ctx.S.epgMap = {};
    const channels = ctx.ensureIdx().live.filter((c) => !c._r && ctx.visible(c));
    for (const [n, c] of channels.slice(0, 3000).entries()) {
      // The guide key carries the channel's position, and so do its titles. `applyRules` relies on
      // this to find a title on the right channel.
      ctx.S.epgMap[c.id] = `bench${n}`;
      ctx.E[`bench${n}`] = Array.from({ length: 250 }, (_, i) => {
        const s = from + i * half;
        return { s, e: s + half, t: `Le programme ${i % 40} de la chaîne ${n}`, g: i % 3 ? "" : "film" };
      });
    }
  });

/** From a press of its button until a dialog is drawn with its first `row`, in ms. */
const openDialog = (page: Page, button: string, dialog: string, row: string): Promise<number> =>
  page.evaluate(
    async ([button, dialog, row]) => {
      const picture = () => new Promise(requestAnimationFrame);
      // Closes the dialog that the last round left open, so every round times a real opening.
      // After the last round it stays open for the steps that follow.
      document.querySelector<HTMLDialogElement>(dialog)?.close();
      await picture();
      const t0 = performance.now();
      document.querySelector<HTMLElement>(button)!.click();
      // Waits in timers, which give the page room to work between two looks, in case the rows are
      // added after the dialog opens.
      while (!document.querySelector(`${dialog}[open] ${row}`)) await new Promise((done) => setTimeout(done));
      await picture();
      // The frame callback comes before the drawing, so one more task lets the frame be finished
      // before the clock is read.
      await new Promise((done) => setTimeout(done));
      return performance.now() - t0;
    },
    [button, dialog, row] as const,
  );

/** The script of each step, in ms, the most last, while the guide is crossed to the right and then down. */
async function crossGrid({ page, script }: App): Promise<number[]> {
  // Remembers where the grid stood when it opened, to begin each lap from the same place.
  const grid = await page.$("#gSc");
  const from = await grid!.evaluate((el) => [el.scrollLeft, el.scrollTop] as const);
  const times = await inLaps(async () => {
    const lap: number[] = [];
    // 60 steps of 150 px go 9,000 px to the right, then 60 of 400 px go 24,000 px down.
    for (const by of [...Array(60).fill([150, 0]), ...Array(60).fill([0, 400])] as [number, number][])
      lap.push(
        await script(() =>
          grid!.evaluate((el, [left, top]) => el.scrollBy({ left, top, behavior: "instant" }), by),
        ),
      );
    // The way back is one big jump. It is waited for like a step but not kept, so it cannot pass
    // for the slowest one.
    await script(() => grid!.evaluate((el, [x, y]) => el.scrollTo(x, y), from));
    return lap;
  });
  return times.sort((a, b) => a - b);
}

/** The longest work that each letter of a text makes, in ms. */
export async function typeIn({ page, heaviest }: App, field: string, text: string): Promise<number[]> {
  // Letters go to whatever has the focus, so the field must be in the page and able to take it.
  await page.focus(field);
  const times: number[] = [];
  for (const letter of text)
    times.push(
      await heaviest(async () => {
        // One trace for each letter. The 200 ms belong to it, so that work put off by the input
        // handler counts as well.
        await page.keyboard.type(letter);
        await page.waitForTimeout(200);
      }),
    );
  return times;
}

/** Plans every airing of 50 programmes, each on another channel, in ms. */
const applyRules = (page: Page): Promise<number> =>
  page.evaluate(
    (titles) => {
      const { ctx } = __vyn;
      globalThis.rec ??= {};
      // Keeps the channels that `fillGuide` gave a guide, in the same order, so that the nth one
      // has the titles ending in n. Its 250 programmes repeat 40 titles, so number 7 comes at 7,
      // 47, 87 and so on up to 247: seven airings.
      const channels = ctx.ensureIdx().live.filter((c) => ctx.S.epgMap?.[c.id]);
      ctx.S.rules = titles.map(({ title, key }, n) => ({
        id: `u${n}`,
        cid: channels[n]!.id,
        key,
        title,
        name: "",
      }));
      const t0 = performance.now();
      // A run that plans nothing would look very fast, so it fails instead of giving a figure.
      if (!ctx.applyRules!()) throw new Error("nothing was planned");
      return performance.now() - t0;
    },
    Array.from({ length: 50 }, (_, n) => {
      // Keys are made here, outside the page, so that normalizing names is not part of the time.
      const title = `Le programme 7 de la chaîne ${n}`;
      return { title, key: normName(title) };
    }),
  );

/** The PC face with 100,000 stored items. */
const bench: Bench = (add) =>
  withApp("pc", 100_000, async (app) => {
    let { page } = app;
    await page.waitForSelector(ROW);
    // The restart below is to read the catalogue from storage, so it must have been written
    // completely by then.
    await stored(page);
    // Reading the longest stop also resets it: what loading the lists cost is thrown away, and the
    // next reading holds the guide alone.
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
    // A restart opens another page, and the old variable would still point to the one before.
    ({ page } = app);
    await app.calm();

    const change = async (what: string, selectors: string[], before?: string) => {
      const times: number[] = [];
      for (const selector of selectors) {
        // Opens the menu that holds the choice. This click is not part of the time.
        if (before) await page.click(before);
        times.push(await click(page, selector));
        await page.waitForTimeout(300);
      }
      const note = `la première fois ${times[0]!.toFixed(0)} ms, au plus ${Math.max(...times).toFixed(0)} ms`;
      add({ what: `… changer ${what}`, value: median(times), unit: "ms", limit: 50, note });
    };
    // Neighbours differ, so each click really changes the tab.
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
      "#lSort",
    );

    // Its names are made ready in quiet moments.
    await page.waitForTimeout(25_000);
    const looked = await lookUp(page, ["la", "nuit", "le lac noir", "canal", "montagne", "zz", "aurore hd"]);
    add({
      what: "… une recherche dans la palette",
      value: median(looked),
      unit: "ms",
      limit: 50,
      note: `la première ${looked[0]!.toFixed(0)} ms, au plus ${Math.max(...looked).toFixed(0)} ms`,
    });

    await click(page, '#tabs [data-t="film"]');
    const { opened, pieces } = await sheets(app);
    add({ what: "… ouvrir la fiche d'un film", value: median(opened), unit: "ms", limit: 100 });
    add({
      what: "… ce qui la remplit : travail le plus long",
      value: median(pieces),
      unit: "ms",
      limit: 16,
      note: `au plus ${Math.max(...pieces).toFixed(0)} ms`,
    });

    const { worst, rows } = await scroll(app, 100);
    add({ what: "… un écran plus bas : scripts", value: worst, unit: "ms", limit: 8 });
    // The visible one, 1.2 above and below it, and the rows of posters that begin there.
    add({ what: "… écrans de lignes dans la page", value: rows, unit: "", limit: 4.5 });

    await fillGuide(page);
    const times: number[] = [];
    // Seven rounds: the median tells the usual opening, while the first, which may have more to
    // prepare, goes into the note.
    for (let i = 0; i < 7; i++) times.push(await openDialog(page, "#bGrid", "#dGrid", ".grid-row"));
    add({
      what: "… ouvrir le guide de 3 000 chaînes et 750 000 programmes",
      value: median(times),
      unit: "ms",
      limit: 100,
      note: `la première fois ${times[0]!.toFixed(0)} ms`,
    });
    // Needs the guide that the last round left open. The times come back sorted, so the last one
    // is the slowest step.
    const steps = await crossGrid(app);
    add({
      what: "… le parcourir : scripts d'une image",
      value: steps.at(-1)!,
      unit: "ms",
      limit: 8,
      note: `le plus souvent ${median(steps).toFixed(1)} ms`,
    });
    add({
      what: "… appliquer 50 règles d'enregistrement",
      value: await applyRules(page),
      unit: "ms",
      limit: 50,
    });

    // Closes the guide, so that it does not lie over the settings button.
    await page.keyboard.press("Escape");
    const settings: number[] = [];
    for (let i = 0; i < 7; i++) settings.push(await openDialog(page, "#bSet", "#dSet", ".set-row"));
    add({
      what: "… ouvrir les réglages",
      value: median(settings),
      unit: "ms",
      limit: 100,
      note: `la première fois ${settings[0]!.toFixed(0)} ms`,
    });
    // The search field is in the settings dialog, still open from the last round.
    const letters = await typeIn(app, "#setq", "le son des films");
    add({
      what: "… y taper une lettre : travail le plus long",
      value: median(letters),
      unit: "ms",
      limit: 16,
      note: `au plus ${Math.max(...letters).toFixed(0)} ms`,
    });
  });

export default bench;
