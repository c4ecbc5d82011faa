import { expect, test } from "vitest";
import { inCurfew } from "./curfew";

test.each([
  ["21:00", "07:00", "21:00 06:59", "07:00 20:59"],
  ["7:00", "9:30", "08:15", "09:30 21:00"],
  ["25:00", "06:00", "23:59 05:59", "23:58"],
  ["07:00", "07:00", "", "07:00"],
  ["7h", "09:00", "", "08:00"],
  ["", undefined, "", "23:00"],
])("from %s to %s", (from, to, inside, outside) => {
  const test = (times: string) =>
    times.split(" ").flatMap((t) => (t ? [inCurfew(new Date(`2024-03-10T${t}:59`), from, to)] : []));
  expect(test(inside)).not.toContain(false);
  expect(test(outside)).not.toContain(true);
});
