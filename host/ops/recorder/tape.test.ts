import { mkdtempSync, readFileSync, rmSync, truncateSync } from "node:fs";
import { open } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { makeTape } from "./tape";

test("a disk that was taken out is written again once it is back, after what it still has", async () => {
  const dir = mkdtempSync(join(tmpdir(), "vyn-tape-"));
  const file = join(dir, "a.ts");
  const handle = await open(file, "wx+");
  const tape = makeTape(file, handle);
  const packet = (of: string) => Buffer.alloc(188, of);
  await tape.write(packet("a"), packet("b"), packet("c"));
  await handle.close();
  truncateSync(file, 300);
  await expect(tape.write(packet("d"))).rejects.toThrow();
  await tape.write(packet("e"));
  await tape.close();
  expect(readFileSync(file).equals(Buffer.concat([packet("a"), packet("e")]))).toBe(true);
  rmSync(dir, { recursive: true });
});
