/*
 * Checks, with real files in temporary folders, that recorded bytes land where they belong. Each
 * packet is 188 bytes filled with one value, so a file's content shows which writes survived and
 * in what order. The clocks are mocked where timing decides the result, so hours of recording pass
 * at once.
 */
import { mkdtempSync, readFileSync, rmSync, truncateSync } from "node:fs";
import { open, readFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { type Past, prepare } from "./begin";
import type { Library } from "./library";
import type { Memory } from "./memory";
import { makeShares } from "./shares";
import { makeTape } from "./tape";

test("a disk that was taken out is written again once it is back, after what it still has", async () => {
  const dir = mkdtempSync(join(tmpdir(), "vyn-tape-"));
  const file = join(dir, "a.ts");
  const handle = await open(file, "wx+");
  const tape = makeTape(file, handle);
  const packet = (of: string) => Buffer.alloc(188, of);
  await tape.write(packet("a"), packet("b"), packet("c"));
  // Closed behind the tape's back, the handle makes the next write fail with something other than
  // a full disk, which is what leads to `reopen`.
  await handle.close();
  // 300 bytes are one whole packet and 112 bytes of the second, so `reopen` sets the size back to
  // 188.
  truncateSync(file, 300);
  // The failed packet isn't tried again: this call only recovers the handle, and "e" then goes to
  // byte 188, over what is left of "b".
  await expect(tape.write(packet("d"))).rejects.toThrow();
  await tape.write(packet("e"));
  await tape.close();
  expect(readFileSync(file).equals(Buffer.concat([packet("a"), packet("e")]))).toBe(true);
  rmSync(dir, { recursive: true });
});

test("of programmes in a row that are shorter than their margins, each has its beginning and little more", async () => {
  const dir = mkdtempSync(join(tmpdir(), "vyn-tape-"));
  const create = async (name: string) => {
    const file = join(dir, name);
    return [file, await open(file, "wx+")] as const;
  };
  const shares = makeShares();
  const around = {
    library: { create } as unknown as Library,
    memory: { begun: [] } as unknown as Memory,
    shares,
  };
  let minute = 0;
  const now = vi.spyOn(performance, "now").mockImplementation(() => minute * 60_000);
  const begins: number[] = [];
  let before: Past | undefined;
  // Every 25 minutes one begins, and each ends 30 minutes late.
  for (const from of [0, 25, 50, 75]) {
    const wish = { id: "c", url: "http://tv.test/1", name: String(from), from: from + 1 };
    const [{ file }, tape] = await prepare(around, wish, dir, 0, before);
    // `minute` runs on across programmes: the second, from 25, gets its first new packet at 55 and
    // its last at 79.
    for (; minute < from + 55; minute++) {
      const next = from + 25;
      if (minute >= next) shares.begin("c", tape, (minute - next) * 60_000);
      await tape.write(Buffer.alloc(188, minute));
    }
    await tape.close();
    before = { file, tape, at: 0 };
    // The first byte is the minute in which the file's first packet came, so a file from 25 that
    // starts with 23 begins 2 minutes early. Minutes end at 129 and fit in a byte.
    begins.push(from - readFileSync(file)[0]!);
  }
  now.mockRestore();
  // Players want a few parts in advance.
  for (const early of begins) expect([0, 1, 2, 3]).toContain(early);
  rmSync(dir, { recursive: true });
});

test("on two channels whose next programmes begin at the same moment, each has its own copy", async () => {
  const dir = mkdtempSync(join(tmpdir(), "vyn-tape-"));
  const shares = makeShares();
  // With the clock standing still, both `begin` calls get the same time, and only the channel and
  // the tape differ.
  const now = vi.spyOn(Date, "now").mockReturnValue(1e12);
  const tapes = await Promise.all(
    ["a", "b"].map(async (id) => {
      const file = join(dir, id);
      const tape = makeTape(file, await open(file, "wx+"));
      await tape.write(Buffer.alloc(188, id));
      return { id, tape };
    }),
  );
  for (const { id, tape } of tapes) shares.begin(id, tape, 0);
  now.mockRestore();
  for (const { id, tape } of tapes) {
    await tape.close();
    const copy = await shares.take(id, tape);
    expect((await readFile(copy!.file)).equals(Buffer.alloc(188, id))).toBe(true);
  }
  rmSync(dir, { recursive: true });
});
