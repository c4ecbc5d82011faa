import { sleep } from "../web/js/util";
import { stored, withApp } from "./app";
import { plainPage } from "./machine";
import { type Bench, least } from "./table";

interface Sources {
  refreshSource(manual: boolean): Promise<unknown>;
}

const ROW = "#chs .c[data-id]";

/**
 * An account comes in, is read at the next start and loaded again: how long the page stands still. What a slow device
 * may take is a multiple of what a plain page takes there.
 */
const bench: Bench = async (add) => {
  const plain = await plainPage();
  for (const [size, slower, limit, first] of [
    [370_000, 1, 50, 500],
    [85_000, 6, Math.round(plain.drawing), Math.round(11 * plain.picture)],
  ] as const) {
    const arrivals: number[] = [];
    const rows: number[] = [];
    const rests: number[] = [];
    const refreshes: number[] = [];
    for (let device = 1; device <= 3; device++)
      await withApp("pc", size, async (app) => {
        const { longest, calm, restart, slow } = app;
        await app.page.waitForSelector("#chs");
        await sleep(500);
        await slow(slower);
        // The start of the page itself is none of this.
        await longest();
        await stored(app.page);
        arrivals.push(await calm());
        if (device < 3) return;
        for (let i = 0; i < 3; i++) {
          rows.push(await restart(ROW));
          await longest();
          rests.push(await calm());
          await app.page.evaluate(() =>
            (globalThis as unknown as { __vyn: { ctx: Sources } }).__vyn.ctx.refreshSource(true),
          );
          refreshes.push(await calm());
        }
      });
    const entries = `${size / 1000} 000 éléments${slower > 1 ? `, ${slower} fois plus lente` : ""}`;
    for (const [what, all, most] of [
      [`${entries} : arrivée, écriture comprise`, arrivals, limit],
      ["… premières lignes au démarrage suivant", rows, first],
      ["… la suite de ce démarrage, lecture comprise", rests, limit],
      ["… actualisation, écriture comprise", refreshes, limit],
    ] as const)
      add({
        what,
        value: least(all),
        unit: "ms",
        limit: most,
        note: `au plus ${Math.round(Math.max(...all))} ms`,
      });
  }
};

export default bench;
