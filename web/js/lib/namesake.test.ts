/*
 * Runs file names through `itemsIn`, `originsOf` and `namesake` in turn, and compares the group of
 * the item found with the one expected. Each row holds a name, a small catalogue and two answers,
 * for an adult and for a child. The group "Nuit" plays the locked one, so the answers differ where
 * an open item competes with a locked one.
 */
import { expect, test } from "vitest";
import type { CatalogItem } from "../types/catalog";
import { itemsIn, namesake, originsOf } from "./namesake";

/**
 * Without a group an item is open, and without `more` it is a live channel of source "a".
 */
const item = (name: string, group = "Tous", more: Partial<CatalogItem> = {}): CatalogItem => ({
  ...{ id: name, name, group, type: "live", logo: "", tvg: "", s: "a" },
  ...more,
});
const film = { type: "film" } as const;
const mine = { s: "b" };

// Both answers are undefined where no item matches. In the last row the child gets the longer,
// open name, while for the adult the longest of source "a" counts too, and that one is locked.
test.each<[string, readonly CatalogItem[], adult: string | undefined, child: string | undefined]>([
  ["Minuit Le film 2026-05-12 19h00.ts", [item("Minuit", "Nuit")], "Nuit", "Nuit"],
  ["Minuit - Le film 2026-05-12 19h00.ts", [item("|FR| Minuit", "Nuit")], "Nuit", "Nuit"],
  ["FR Minuit Le film.ts", [item("|FR| Minuit", "Nuit")], "Nuit", "Nuit"],
  ["Canal Piou Le film.ts", [item("Canal", "Nuit"), item("Canal Piou")], "Tous", "Tous"],
  ["Canal 10 Le film.ts", [item("Canal 1", "Nuit"), item("Canal 10 HD")], undefined, undefined],
  ["Le Phare S1E4.mkv", [item("Le Phare (2019)", "Nuit", film)], "Nuit", "Nuit"],
  // What a channel showed, and a film with the name of a channel, say nothing of its recording.
  [
    "ZUV HD - Le film 2026-05-12 19h00.ts",
    [item("ZUV HD", "Nuit"), item("Le film", "Tous", film)],
    "Nuit",
    "Nuit",
  ],
  ["Minuit Info 2026-05-12 19h00.ts", [item("Minuit", "Nuit"), item("Minuit", "Tous", film)], "Nuit", "Nuit"],
  [
    "Le Phare.mkv",
    [item("Le Phare", "Nuit", film), item("Le Phare", "Tous", { type: "serie" })],
    "Nuit",
    "Nuit",
  ],
  // The heading of a part of a list.
  ["Minuit Info.ts", [item("Minuit", "Nuit"), item("##### MINUIT #####")], "Nuit", "Nuit"],
  // A child has no code to give; whoever has one is rather asked.
  ["Sport Le match.ts", [item("Sport", "Nuit"), item("Sport")], "Nuit", "Tous"],
  ["Minuit Le film.ts", [item("Minuit", "Nuit"), item("Minuit Le film", "Tous", mine)], "Nuit", "Tous"],
])("%s is called after the right one of %j", (name, items, adult, child) => {
  // `itemsIn` makes an entry for each name asked, even an empty one, so the lookup can't miss.
  const found = originsOf(name, itemsIn([name], items).get(name)!);
  const isShut = ({ group }: CatalogItem) => group === "Nuit";
  // The flag is `child`, so the adult's answer comes first.
  expect([false, true].map((is) => namesake(found, isShut, is)?.group)).toEqual([adult, child]);
});
