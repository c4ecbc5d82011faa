import { existsSync, readFileSync } from "node:fs";
import { expect, test } from "vitest";
import { faults, missing } from "./translations";

/** Texts that were there before their translation. */
const LEFT = "test/untranslated.txt";

/* `node scripts/texts.mjs` lists them all. */
test("every text of both faces is in the dictionaries", () => {
  const left = new Set(existsSync(LEFT) ? readFileSync(LEFT, "utf8").split("\n") : []);
  const fresh = missing().filter(({ text }) => !left.has(text));
  expect(fresh.map(({ path, text }) => `${path}: ${text}`)).toEqual([]);
});

test("the dictionaries are well made", () => expect(faults()).toEqual([]));
