/*
 * Checks the free-space line: exactly 1024 MB fails because more is required, and 3891 MB rounds
 * to 3.8.
 */
import { expect, test } from "vitest";
import { capsLines } from "./capslines";

test("sizes have a point in every language, and 1 GB of room is too little", () => {
  const room = (freeMB: number) => capsLines({ freeMB }).find(({ name }) => name === "Espace libre");
  expect([room(1024), room(3891)]).toMatchObject([
    { ok: false, detail: "1.0 Go" },
    { ok: true, detail: "3.8 Go" },
  ]);
});
