/*
 * Shows the quick filter as a fixed table in which each choice stands for one value of one field.
 * The ticks are read from `quickFilter` at each opening, and a choice goes back through
 * `setFilter`.
 */
import type { VodFilter } from "../../lib/vod";
import { quickFilter, setFilter } from "../list";
import { type MenuRow, openMenu } from "../menu";

/* The quick filter of films and series: when they were made, their picture and their language. */

const choice = (field: keyof VodFilter, value: string, label: string): MenuRow => ({
  label,
  // There may be no filter at all, or none for this field; the fallback covers both.
  on: () => (quickFilter()?.[field] || "") === value,
  // Only the field of this line is passed, such as `year` with "2020+".
  run: () => setFilter({ [field]: value }),
});

const ROWS: readonly MenuRow[] = [
  { hdr: "Année" },
  choice("year", "", "Toutes"),
  choice("year", "2020+", "2020 et après"),
  choice("year", "2010-2019", "2010 – 2019"),
  choice("year", "<2010", "Avant 2010"),
  { hdr: "Qualité" },
  choice("q", "", "Toutes"),
  choice("q", "4K", "4K"),
  choice("q", "FHD", "Full HD"),
  choice("q", "HD", "HD"),
  { hdr: "Langue" },
  choice("lang", "", "Toutes"),
  choice("lang", "vf", "Français (VF / multi)"),
  choice("lang", "vo", "Version originale sous-titrée"),
  { sep: true },
  { label: "Tout effacer", icon: "x", run: () => setFilter(null) },
];

/**
 * The rows need no subject, and the menu opens at a point, not on an element.
 */
export const fltMenu = (point: { x: number; y: number }): void => openMenu(ROWS, undefined, point);
