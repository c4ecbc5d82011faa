import "../test/markup";
import { $ } from "../web/js/util";
import { sampleCatalogue, timed } from "./sample";

/**
 * Milliseconds of the category column with 1,500 categories: counting them, drawing them, drawing them again and
 * one more letter in the filter box. Runs in a page, whose body it takes.
 */
export async function columnTimes(): Promise<{
  count: number;
  first: number;
  again: number;
  letter: number;
}> {
  const { install } = await import("../web/js/app/install");
  install();
  const { ensureIdx } = await import("../web/js/app/catalog");
  const { groups } = await import("../web/js/app/categories");
  const { renderGroups } = await import("../web/js/app/column");
  const { setCatalogue } = await import("../web/js/app/state");
  const items = sampleCatalogue();
  for (const [i, c] of items.slice(0, 15_000).entries()) c.group = `FR | CHAÎNES ${Math.floor(i / 10)}`;
  setCatalogue(items);
  ensureIdx();

  const column = () => {
    renderGroups();
    return $("#gl")!.offsetHeight;
  };
  const times = { count: timed(groups), first: timed(column), again: timed(column) };
  $<HTMLInputElement>("#gq")!.value = "7";
  return { ...times, letter: timed(column) };
}
