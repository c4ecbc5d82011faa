/*
 * Compares drawing in English with drawing in French, for the lists and for the guide, from times
 * that `spokenTimes()` takes inside a page. The French time sets the limits.
 */
import { withSources } from "./browser";
import type { Bench } from "./table";

/** What another language than French costs while lists and the guide are drawn. */
const bench: Bench = async (add) => {
  const { apply, list, grid } = await withSources((page) =>
    page.evaluate(async () => {
      const from = "/bench/spoken.ts";
      const { spokenTimes } = (await import(/* @vite-ignore */ from)) as typeof import("./spoken");
      return spokenTimes();
    }),
  );
  add({ what: "Traduire une page de 5 000 textes déjà vus", value: apply, unit: "ms" });
  // With 20 ms in French, the first English drawing may take 30 ms and a later one 22 ms.
  const cost = (what: string, { french, first, again }: typeof list) => {
    const note = `en français ${french.toFixed(1)} ms`;
    add({
      what: `${what} : en anglais la première fois`,
      value: first,
      unit: "ms",
      limit: Math.round(french * 15) / 10,
      note,
    });
    add({ what: "… ensuite", value: again, unit: "ms", limit: Math.round(french * 11) / 10, note });
  };
  cost("100 000 éléments", list);
  cost("Guide de 3 000 chaînes", grid);
};

export default bench;
