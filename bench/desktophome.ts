/*
 * Measures how soon the home shows its first cards after a start, how long the page then stands
 * still, and what one redraw costs. The saved state is first filled with a heavy user's history.
 * This needs a catalogue already written and a page at rest, hence `stored` and `calm` before the
 * first restart.
 */
import type { Page } from "playwright-core";
import { KEY } from "../web/js/store";
import { stored, withApp } from "./app";
import { type Bench, median } from "./table";

const CARD = "#home .hc";

/** Makes of the next start that of somebody who has watched, hidden and judged a lot. */
const live = (page: Page) =>
  page.addInitScript((key) => {
    // The script runs at each navigation of the page, before the page's own scripts. The protocol
    // is tested first because an empty page such as `about:blank` may refuse access to its
    // storage. With nothing saved yet there is nothing to extend.
    const text = location.protocol === "http:" && localStorage.getItem(key);
    if (!text) return;
    const state = JSON.parse(text);
    const [{ h, u }] = state.srcs;
    const { host } = new URL(h);
    const many = <T>(n: number, make: (i: number) => T) => Array.from({ length: n }, (_, i) => make(i));
    // Spreads the films over the catalogue: 1000001, 1000008, 1000015 and so on.
    const film = (i: number) => 1_000_001 + i * 7;
    Object.assign(state, {
      fav: many(60, (i) => `x${1001 + i * 9}`),
      hist: many(40, (i) => ({ id: `x${1001 + i * 5}`, at: Date.now() - i * 3_600_000 })),
      pos: Object.fromEntries(
        many(400, (i) => [
          `${h}/movie/${u}/demo/${film(i)}.mkv`,
          { t: 900, d: 5400, at: Date.now() - i * 3_600_000 },
        ]),
      ),
      hidK: many(50_000, (i) => `F|${host}|${2_000_000 + i}`),
    });
    // Judgements alternate: odd numbers are liked, even ones disliked.
    state.o.likes = Object.fromEntries(many(500, (i) => [`titre ${i}|`, i % 2 ? 1 : -1]));
    localStorage.setItem(key, JSON.stringify(state));
  }, KEY);

/** The home of the PC face with 100,000 stored items. */
const bench: Bench = (add) =>
  withApp(
    "pc",
    100_000,
    async (app) => {
      // Only the function is taken out. The page is read from `app` each time, since every restart
      // replaces it.
      const { script } = app;
      await app.page.waitForSelector(CARD);
      await stored(app.page);
      await app.calm();
      const starts: number[] = [];
      // Only the first start gets the script. The later ones go by the state that it saved.
      for (let i = 0; i < 5; i++) starts.push(await app.restart(CARD, i ? undefined : live));
      add({
        what: "Accueil du PC, 100 000 éléments : premières rangées au démarrage",
        value: median(starts),
        unit: "ms",
        limit: 500,
        note: `au plus ${Math.max(...starts).toFixed(0)} ms`,
      });
      // Lists, index, guide and suggestions: the home's own part is its drawing.
      const work = await app.calm();
      add({ what: "… le reste arrive, page arrêtée", value: work, unit: "ms" });

      const times: number[] = [];
      for (let i = 0; i < 20; i++)
        times.push(await script(() => app.page.evaluate(() => dispatchEvent(new Event("vyn:home")))));
      const note = `au plus ${Math.max(...times).toFixed(0)} ms`;
      add({ what: "… un dessin", value: median(times), unit: "ms", limit: 50, note });
    },
    true,
  );

export default bench;
