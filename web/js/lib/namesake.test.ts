import { expect, test } from "vitest";
import type { CatalogItem } from "../types/catalog";
import { itemsIn, namesake } from "./namesake";

const item = (name: string, group = "Tous", more: Partial<CatalogItem> = {}): CatalogItem => ({
  ...{ id: name, name, group, type: "live", logo: "", tvg: "", s: "a" },
  ...more,
});
const film = { type: "film" } as const;
const mine = { s: "b" };

test.each<[string, readonly CatalogItem[], adult: string | undefined, child: string | undefined]>([
  ["Minuit Le film 2026-05-12 19h00.ts", [item("Minuit", "Nuit")], "Nuit", "Nuit"],
  ["Minuit - Le film 2026-05-12 19h00.ts", [item("|FR| Minuit", "Nuit")], "Nuit", "Nuit"],
  ["FR Minuit Le film.ts", [item("|FR| Minuit", "Nuit")], "Nuit", "Nuit"],
  ["Canal Piou Le film.ts", [item("Canal", "Nuit"), item("Canal Piou")], "Tous", "Tous"],
  ["Canal 10 Le film.ts", [item("Canal 1", "Nuit"), item("Canal 10 HD")], undefined, undefined],
  ["Le Phare S1E4.mkv", [item("Le Phare (2019)", "Nuit", film)], "Nuit", "Nuit"],
  // A child has no code to give; whoever has one is rather asked.
  ["Sport Le match.ts", [item("Sport", "Nuit"), item("Sport")], "Nuit", "Tous"],
  ["Minuit Le film.ts", [item("Minuit", "Nuit"), item("Minuit Le film", "Tous", mine)], "Nuit", "Tous"],
])("%s is called after the right one of %j", (name, items, adult, child) => {
  const found = itemsIn([name], items).get(name)!;
  const isShut = ({ group }: CatalogItem) => group === "Nuit";
  expect([false, true].map((is) => namesake(found, isShut, is)?.group)).toEqual([adult, child]);
});
