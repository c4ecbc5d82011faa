import { expect, test } from "vitest";
import { backdropOf, ownTitle } from "./fiche";

test("the picture behind a sheet is the first address that can be one", () => {
  expect(backdropOf({ backdrop_path: ["", " http://tv.test/a.jpg "] })).toBe("http://tv.test/a.jpg");
  expect(backdropOf({ backdrop_path: "", backdrop: "https://tv.test/b" })).toBe("https://tv.test/b");
  expect([backdropOf({ backdrop_path: "http://nowhere" }), backdropOf(null)]).toEqual(["", ""]);
});

test.each([
  ["La Nuit du nord - S02E10", ""],
  ["FR| La Nuit S2 E10 – Le Retour", "Le Retour"],
  ["Épisode 3", ""],
  ["Le Retour", "Le Retour"],
])("the episode « %s » is called « %s »", (title, own) => expect(ownTitle(title)).toBe(own));
