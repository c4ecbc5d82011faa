import { afterEach, expect, test } from "vitest";
import { type Language, speak } from "./locale";
import { actorQuery, cleanSpoken, genreQuery, spokenKind, spokenNames } from "./spoken";

afterEach(() => speak("fr"));

test.each([
  ["Mets France deux", "France 2"],
  ["Mets France deux s'il te plaît.", "France deux"],
  ["est-ce que tu peux mettre la chaîne TF1 !", "TF1"],
  ["Zappe sur RMC Sport un", "RMC Sport 1"],
  ["Mets-moi TF1", "TF1"],
  ["Je veux voir la série Un jour une vie", "Un jour une vie"],
  ["Metropolis", "Metropolis"],
  ["Lancelot", "Lancelot"],
  ["deux", "deux"],
  ["mets le film", "mets le film"],
])("%s: the search is for %s", (text, query) => expect(cleanSpoken(text)).toBe(query));

test.each<[Language, string, string[]]>([
  ["fr", "Mets La Une", ["La Une", "La 1"]],
  ["fr", "Mets France deux s'il te plaît.", ["France deux", "France 2"]],
  ["fr", "Open Range", ["Open Range"]],
  ["en", "Could you play the channel BBC One please?", ["BBC One", "BBC 1"]],
  ["en", "Mets TF1", ["TF1"]],
  ["nl", "Zet VRT één op.", ["VRT één", "VRT 1"]],
  ["nl", "Kijk naar Sta op", ["Sta op"]],
])("in %s, %s names %j", (language, text, names) => {
  speak(language);
  expect(spokenNames(text)).toEqual(names);
});

test.each<[Language, string, string]>([
  ["fr", "la chaîne du film", "film"],
  ["fr", "Mets la série Nora", "serie"],
  ["fr", "la chaîne TF1", "live"],
  ["fr", "les films", ""],
  ["en", "Play the series Nora", "serie"],
])("in %s, %s: the kind is %s", (language, text, kind) => {
  speak(language);
  expect(spokenKind(text)).toBe(kind);
});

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
