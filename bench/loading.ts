import { sleep } from "../web/js/util";
import { stored, withApp } from "./app";
import { plainPage } from "./machine";
import { type Bench, median } from "./table";

interface Sources {
  refreshSource(manual: boolean): Promise<unknown>;
}

const ROW = "#chs .c[data-id]";

/**
 * An account comes in, is read at the next start and loaded again: the longest piece of work for which the page stands
 * still. The smaller one has to do on a processor 6 times slower: its limits are multiples of what a plain page takes.
 */
const bench: Bench = async (add) => {
  const plain = await plainPage();
  for (const [size, limit, first] of [
    [370_000, 50, 500],
    [85_000, Math.round(1.5 * plain.drawing), Math.round(12 * plain.picture)],
  ] as const) {
    const arrivals: number[] = [];
    const rows: number[] = [];
    const rests: number[] = [];
    const refreshes: number[] = [];
    for (let device = 1; device <= 3; device++)
      await withApp("pc", size, async (app) => {
        const { heaviest, calm, restart } = app;
        await app.page.waitForSelector("#chs");
        // The start of the page itself is none of this.
        await sleep(500);
        arrivals.push(await heaviest(() => stored(app.page).then(calm)));
        if (device < 3) return;
        for (let i = 0; i < 3; i++) {
          rows.push(await restart(ROW));
          rests.push(await heaviest(calm));
          const refresh = () =>
            app.page.evaluate(() =>
              (globalThis as unknown as { __vyn: { ctx: Sources } }).__vyn.ctx.refreshSource(true),
            );
          refreshes.push(await heaviest(() => refresh().then(calm)));
        }
      });
    for (const [what, all, most] of [
      [`${size / 1000} 000 éléments : arrivée, écriture comprise`, arrivals, limit],
      ["… premières lignes au démarrage suivant", rows, first],
      ["… la suite de ce démarrage, lecture comprise", rests, limit],
      ["… actualisation, écriture comprise", refreshes, limit],
    ] as const)
      add({
        what,
        value: median(all),
        unit: "ms",
        limit: most,
        note: `au plus ${Math.round(Math.max(...all))} ms`,
      });
  }
};

export default bench;
