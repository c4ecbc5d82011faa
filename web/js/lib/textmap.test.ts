/*
 * A text set twice keeps one entry with its later value.
 */
import { expect, test } from "vitest";
import { TextMap } from "./textmap";

test("each of many texts has the value that it was given last", () => {
  // Indices 2500 to 2999 repeat the first 500 texts.
  const ids = Array.from({ length: 3000 }, (_, i) => `b:v${i % 2500}`);
  const map = new TextMap(ids.map((id, i) => [id, i]));
  expect(map.size).toBe(2500);
  expect(ids.slice(500).map((id) => map.get(id))).toEqual(ids.slice(500).map((_, i) => i + 500));
  expect([map.get("b:v2500"), map.has("b:v0"), map.has("")]).toEqual([undefined, true, false]);
});
