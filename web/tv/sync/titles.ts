import type { CatalogItem } from "../../js/types/catalog";
import { begunAs } from "../data";
import { forgetPos, forgetSeries } from "./forget";

/** Forgets how far these films and series were watched, whatever account they were begun with. */
export function forgetTitles(items: readonly CatalogItem[]): void {
  const { urls, series } = begunAs(items);
  // The account is told once.
  if (urls.length) forgetPos(urls, !series.length);
  if (series.length) forgetSeries(series);
}
