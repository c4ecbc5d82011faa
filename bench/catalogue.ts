/*
 * Times the catalogue index in this process, then one search letter in a browser page, and hands
 * the figures to the table with their limits. The index works on the shared `S.ch`, so the three
 * timings depend on their order: each leaves behind what the next one starts from.
 */
import { ensureIdx } from "../web/js/app/catalog";
import { chChanged, touch } from "../web/js/app/state";
import { S } from "../web/js/store";
import { withSources } from "./browser";
import { sampleCatalogue, timed } from "./sample";
import { type Bench, median } from "./table";

/** Milliseconds of the catalogue index: keys missing, keys on the items, and nothing changed. */
export function indexTimes(items = sampleCatalogue()): { bare: number; keyed: number; again: number } {
  S.ch = items;
  // The change is announced outside the timed call, so only the rebuilding counts.
  const anew = () => {
    chChanged();
    return timed(ensureIdx);
  };
  touch();
  const bare = anew();
  // The middle of five rebuilds: one slow run, for instance with a garbage collection in it, does
  // not decide the figure.
  const keyed = [0, 1, 2, 3, 4].map(anew).sort((a, b) => a - b)[2]!;
  return { bare, keyed, again: timed(ensureIdx) };
}

/** The index over 100,000 items, as the application makes it. */
const bench: Bench = async (add) => {
  const { bare, keyed, again } = indexTimes();
  add({ what: "Index de 100 000 éléments, sans clés", value: bare, unit: "ms", limit: 1200 });
  add({ what: "… clés gardées sur les éléments", value: keyed, unit: "ms", limit: 150 });
  add({ what: "… rien n'a changé", value: again, unit: "ms", limit: 1 });

  const { pc, tv } = await withSources((page) =>
    page.evaluate(async () => {
      const from = "/bench/searching.ts";
      return (await import(/* @vite-ignore */ from)).searchTimes() as Promise<{ pc: number[]; tv: number[] }>;
    }),
  );
  add({ what: "Une lettre de recherche sur 100 000 titres (PC)", value: median(pc), unit: "ms", limit: 16 });
  add({ what: "… (télévision)", value: median(tv), unit: "ms", limit: 16 });
  add({ what: "… la plus lente, avec les fautes de frappe", value: Math.max(...tv), unit: "ms", limit: 450 });
};

export default bench;
