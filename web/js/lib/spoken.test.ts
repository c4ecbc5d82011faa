import { expect, test } from "vitest";
import { actorQuery, cleanSpoken, genreQuery, spokenKind } from "./spoken";

test.each([
  ["Mets France deux", "France 2"],
  ["Mets France deux s'il te plaît.", "France deux"],
  ["est-ce que tu peux mettre la chaîne TF1 !", "TF1"],
  ["Zappe sur RMC Sport un", "RMC Sport 1"],
  ["Je veux voir la série Un jour une vie", "Un jour une vie"],
  ["Metropolis", "Metropolis"],
  ["Lancelot", "Lancelot"],
  ["deux", "deux"],
  ["mets le film", "mets le film"],
])("%s: the search is for %s", (text, query) => expect(cleanSpoken(text)).toBe(query));

test.each([
  ["la chaîne du film", "film"],
  ["Mets la série Nora", "serie"],
  ["la chaîne TF1", "live"],
  ["les films", ""],
])("%s: the kind is %s", (text, kind) => expect(spokenKind(text)).toBe(kind));

test.each([
  ["Montre-moi des séries policières.", "serie", "policier"],
  ["film d'action", "film", "action"],
  ["dessins animés pour enfants", "film", "animation"],
  ["un western", "film", "western"],
  ["les comédies", "film", "comedie"],
  ["les films de science-fiction", "film", "science-fiction"],
  ["films avec jo dupuis", undefined, undefined],
  ["séries", undefined, undefined],
])("%s: the genre is %s %s", (text, kind, g) => expect(genreQuery(text)).toEqual(kind && { kind, g }));

test("an actor's name is taken from a request for films", () => {
  expect(actorQuery("Mets les films avec Jo Dupuis-Léger")).toBe("Jo Dupuis-Leger");
  expect(actorQuery("films d'action")).toBe("");
});
