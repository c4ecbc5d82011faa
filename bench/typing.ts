/*
 * Times the letters typed into three search fields of the desktop page with 370,000 items. For
 * each field `search` restarts the page, clicks `before` to get there, types the texts one after
 * another and reports the slowest letter.
 */
import { stored, withApp } from "./app";
import { typeIn } from "./desktop";
import { type Bench, median } from "./table";

const ROW = "#chs .c[data-id]";

/** Searches in a playlist as large as they come, right after a start: nothing was made ready for them. */
const bench: Bench = (add) =>
  withApp("pc", 370_000, async (app) => {
    await app.page.waitForSelector(ROW);
    await stored(app.page);
    await app.calm();
    const search = async (what: string, field: string, texts: string[], before: string) => {
      await app.restart(ROW);
      await app.page.click(before);
      await app.page.waitForSelector(ROW);
      await app.page.waitForTimeout(2000);
      const times: number[] = [];
      for (const text of texts) {
        times.push(...(await typeIn(app, field, text)));
        // Emptied outside the timing, so that the next text starts from an empty field.
        await app.page.fill(field, "");
      }
      const note = `la première ${times[0]!.toFixed(0)} ms, le plus souvent ${median(times).toFixed(0)} ms`;
      // The slowest time is held to the limit, so one letter above 50 ms breaks it.
      add({ what, value: Math.max(...times), unit: "ms", limit: 50, note });
    };
    await search(
      "PC, 370 000 éléments : une lettre dans la liste des films, au plus",
      "#q",
      ["montagne", "zzz", "été"],
      '#tabs [data-t="film"]',
    );
    await search("… dans la recherche globale", "#palI", ["montagne", "zzz"], "#bPal");
    await search("… dans le guide", "#gQ", ["canal", "zzz"], "#bGrid");
  });

export default bench;
