import { expect, test } from "vitest";
import { faults, missing, styled } from "./translations";

/* `node scripts/texts.mjs` lists them as entries to fill in. */
test("every text of both faces is in the dictionaries", () =>
  expect(missing().map(({ path, text }) => `${path}: ${text}`)).toEqual([]));

test("no words stand in style sheets", () => expect(styled()).toEqual([]));

test("the dictionaries are well made", () => expect(faults()).toEqual([]));
