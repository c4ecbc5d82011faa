/*
 * Checks how guide channels are ranked for a typed name, on a tiny guide whose programmes all run
 * from 0 to 10.
 */
import { expect, it } from "vitest";
import { candidates } from "./epgassoc";
import { normName } from "./names";

const on = (t: string) => [{ s: 0, e: 10, t }];

it("offers the guide's channels for a name, the best first, with what they show", () => {
  const E = { "tf1.fr": on("Film"), series: on("Série"), tf1b: [], m: on("M") };
  const N = { "tf1 series films": "series", tf1: "tf1.fr", m: "m", gone: "gone", tf: "tf1b" };
  expect(candidates(E, N, "TF1 HD", normName, 5)).toEqual([
    { key: "tf1.fr", label: "tf1", now: "Film" },
    { key: "series", label: "tf1 series films", now: "Série" },
  ]);
  // At 10 the programmes are over, as an end is exclusive. The id "tf1b" contains the text: 1.5
  // points, behind 1.984 for the longer name.
  expect(candidates(E, N, "tf1", normName, 10).map((c) => [c.key, c.now])).toEqual([
    ["tf1.fr", ""],
    ["series", ""],
    ["tf1b", ""],
  ]);
  expect(candidates(E, N, "tf1", normName, 5, 1)).toHaveLength(1);
  expect(candidates(E, N, " ", normName)).toEqual([]);
  expect(candidates(E, N, "gone", normName)).toEqual([]);
});
