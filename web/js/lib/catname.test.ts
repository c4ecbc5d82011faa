/*
 * Runs category labels through categoryName and compares the code and name that it splits off.
 */
import { expect, test } from "vitest";
import { categoryName } from "./catname";

// A code is split off only when text follows it, so "FR|" stays whole. Before a hyphen without
// spaces the word must be a known country or lead tag: "EN-ACTION" gives EN, "SCI-FI" gives none.
test.each([
  ["[FR] ACTION", "FR", "Action"],
  ["FR| SCIENCE-FICTION", "FR", "Science-Fiction"],
  ["| BE - LES FILMS DE GUERRE", "BE", "Les Films de Guerre"],
  ["FR| FILMS D'ACTION (FRANCE)", "FR", "Films d'Action (France)"],
  ["L'ÉQUIPE D'AUJOURD'HUI (UK)", "", "L'Équipe d'Aujourd'hui (UK)"],
  ["TNT FHD", "", "TNT FHD"],
  ["CINÉMA 4K/M6 REPLAY", "", "Cinéma 4K/M6 Replay"],
  ["Sport en direct", "", "Sport en direct"],
  ["VOD ║ FR ║ ÉMISSIONS", "", "Émissions"],
  ["FR ║ ", "", "FR ║ "],
  ["FR|", "", "FR|"],
  ["DE ➾ HEVC", "DE", "Hevc"],
  ["CA➾CANADA", "CA", "Canada"],
  ["FR-ACTION", "FR", "Action"],
  ["VOD - ACTION", "VOD", "Action"],
  ["EN-ACTION", "EN", "Action"],
  ["VOD-ACTION", "VOD", "Action"],
  ["[EN-ACTION]", "EN", "Action"],
  ["SCI-FI", "", "SCI-FI"],
  ["[SCI-FI]", "", "[SCI-FI]"],
  ["TV-RÉALITÉ", "", "TV-Réalité"],
])("%s", (label, code, name) => expect(categoryName(label)).toEqual({ code, name }));
