/*
 * Has a browser page load the sources, draw the category column and time it there. Only plain
 * numbers come back, since `evaluate` has to serialize its result.
 */
import { withSources } from "./browser";
import type { Bench } from "./table";

/** The category column of the PC face, with 1,500 categories. */
const bench: Bench = async (add) => {
  const t = await withSources((page) =>
    page.evaluate(async () => {
      // The browser resolves this path from the server's root, not from this module.
      const from = "/bench/column.ts";
      const { columnTimes } = await import(/* @vite-ignore */ from);
      return columnTimes() as { count: number; first: number; again: number; letter: number };
    }),
  );
  add({ what: "Colonne de 1500 catégories : compter", value: t.count, unit: "ms" });
  add({ what: "… dessiner", value: t.first, unit: "ms", limit: 50 });
  add({ what: "… une lettre de plus dans le filtre", value: t.letter, unit: "ms", limit: 50 });
};

export default bench;
