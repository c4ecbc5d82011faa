/*
 * Checks that learned original titles are stored once, found by a piece of them, and dropped by
 * age beyond the limit.
 */
import { expect, test } from "vitest";
import { noteOrig, type OriginalTitles, origHits } from "./origtitles";

test("a title is found by what it is called originally", () => {
  const state: OriginalTitles = {};
  // The calls share one state, so the second finds its trimmed name already stored.
  expect([
    noteOrig(state, "Le Meilleur Voyage", " A Melhor Viagem "),
    noteOrig(state, "Le meilleur voyage !", "A Melhor Viagem"),
    noteOrig(state, "Élan", "ELAN."),
    noteOrig(state, "Constructor", "Il costruttore"),
    noteOrig(state, "千と千尋", "Spirited Away"),
  ]).toEqual([true, false, false, true, false]);
  expect([origHits(state, "viagém"), origHits(state, "vi"), origHits({}, "viagem")]).toEqual([
    ["le meilleur voyage"],
    [],
    [],
  ]);
});

test("the oldest of 1,500 titles make room", () => {
  const state: OriginalTitles = {};
  // Title 7 has the lowest time, so age decides, not insertion order.
  for (let i = 0; i < 1500; i++) noteOrig(state, `Titre ${i}`, "Title", i === 7 ? 1 : 100 + i);
  noteOrig(state, "Titre 1500", "Title", 5000);
  expect([Object.keys(state.otit ?? {}).length, state.otit?.["titre 7"]]).toEqual([1500, undefined]);
});
