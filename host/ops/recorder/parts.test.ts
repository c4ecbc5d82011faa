/*
 * Builds MPEG-TS films byte by byte, writes them to a temporary folder and checks the playlists
 * made of them. Each text from `listOf` goes back through `readPlaylist`, so writer and reader
 * must agree. The films have a known size and clock, which ties byte offsets to seconds.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { listOf } from "./parts";
import { readPlaylist } from "./playlist";

const folder = mkdtempSync(join(tmpdir(), "vyn-parts-"));
afterAll(() => rmSync(folder, { recursive: true }));

const HZ = 90_000;
const packet = (id: number, flags: number, head: number[] = []) => {
  const b = Buffer.alloc(188, 0xff);
  // 0x40 in `flags` marks a packet in which a picture begins, and 0x10 that content follows the
  // header: `timeAt` wants both.
  b.set([0x47, flags | (id >> 8), id & 255, 0x10, ...head]);
  return b;
};
/** A picture at a time, with `size` packets. One that stands alone begins with its settings. */
const picture = (s: number, size: number, alone: boolean) => {
  const t = Math.round((s * HZ) % 2 ** 33);
  const time = [
    0x21 | (Math.floor(t / 2 ** 29) & 0x0e),
    (t / 2 ** 22) & 255,
    ((t / 2 ** 14) & 0xfe) | 1,
    (t / 2 ** 7) & 255,
    ((t << 1) & 0xfe) | 1,
  ];
  const head = [0, 0, 1, 0xe0, 0, 0, 0x80, 0x80, 5, ...time, 0, 0, 1, 9, 0xf0, 0, 0, 1, alone ? 0x67 : 0x41];
  return [packet(256, 0x40, head), ...Array.from({ length: size - 1 }, () => packet(256, 0))];
};
/** Ten pictures a second of 2,000 bytes each, the tenth of each second and a half standing alone. */
const film = (from: number, seconds: number) =>
  Buffer.concat(
    Array.from({ length: seconds * 10 }, (_, i) => picture(from + i / 10, 150, i % 15 === 0)).flat(),
  );

async function read(name: string, content: Buffer) {
  const file = join(folder, name);
  writeFileSync(file, content);
  const text = await listOf(file);
  return { text, list: readPlaylist(text, "http://h.test/rec.m3u8") };
}

test("a recording is listed in parts that begin with a picture, over the end of its clock", async () => {
  // The clock runs out 20 seconds in and starts from zero; `ticks` adds a round, so no length
  // turns negative.
  const content = film(2 ** 33 / HZ - 20, 90);
  const { segments, over } = (await read("L'été 100%.ts", content)).list;
  expect([over, segments.length > 5, segments[0]!.url]).toEqual([
    true,
    true,
    "http://h.test/rec?f=L%27%C3%A9t%C3%A9%20100%25.ts",
  ]);
  expect(segments.reduce((sum, s) => sum + s.seconds, 0)).toBeCloseTo(90, 0);
  let [at, seconds] = [0, 0];
  for (const s of segments) {
    expect(s.range![0]).toBe(at);
    // A picture fills 150 packets, so 1.5 seconds are 15 × 28,200 = 423,000 bytes.
    expect(at).toBe(Math.round(seconds * 10) * 150 * 188);
    // Past 4 bytes of packet header, 14 with the time, 5 of delimiter and 3 of start code lies
    // 0x67, whose low bits are 7.
    expect(content[at + 4 + 14 + 5 + 3]! & 0x1f).toBe(7);
    at += s.range![1];
    seconds += s.seconds;
  }
  expect(at).toBe(content.length);
});

test("where the recorder lost the channel another clock begins, which takes nothing from the length", async () => {
  const content = Buffer.concat([film(5000, 40), film(100, 40)]);
  const { text, list } = await read("cut.ts", content);
  expect(text.match(/DISCONTINUITY/g)).toHaveLength(1);
  // The first film's last picture that stands alone is at second 39 of 40; the rest up to the cut
  // isn't counted.
  expect(Math.abs(list.segments.reduce((sum, s) => sum + s.seconds, 0) - 80)).toBeLessThan(5);
});

test("what isn't MPEG-TS has no parts", async () => {
  expect((await read("page.ts", Buffer.alloc(100_000, "<html>"))).text).toBe("");
});
