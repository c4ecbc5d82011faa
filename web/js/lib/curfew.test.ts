/*
 * Checks the minutes at which a curfew begins and ends, also across midnight, and how typed times
 * are normalised.
 */
import { expect, test } from "vitest";
import { inCurfew, timeOfDay } from "./curfew";

// "25:00" is cut to 23:59, so 23:58 is still outside. Equal times make an empty curfew.
test.each([
  ["21:00", "07:00", "21:00 06:59", "07:00 20:59"],
  ["7:00", "9:30", "08:15", "09:30 21:00"],
  ["25:00", "06:00", "23:59 05:59", "23:58"],
  ["07:00", "07:00", "", "07:00"],
  ["7h", "09:00", "", "08:00"],
  ["", undefined, "", "23:00"],
])("from %s to %s", (from, to, inside, outside) => {
  // The 59 seconds show that only whole minutes count.
  const test = (times: string) =>
    times.split(" ").flatMap((t) => (t ? [inCurfew(new Date(`2024-03-10T${t}:59`), from, to)] : []));
  expect(test(inside)).not.toContain(false);
  expect(test(outside)).not.toContain(true);
});

test("a remote may have no colon", () => {
  const typed = ["18:00", "1800", "18h00", "7H30", "730", "18", "2460", "180:0", ""];
  expect(typed.map(timeOfDay)).toEqual([
    ...["18:00", "18:00", "18:00", "07:30", "07:30"],
    ...Array<undefined>(4).fill(undefined),
  ]);
});
