/*
 * Cuts a rendered MPEG-TS stream into connections that overlap, break off or leave gaps, and
 * compares what the splicer gives out, byte for byte, with the stream as it should be. `torn`
 * counts the gaps. One test drives the splicer by hand, because there the time between the calls
 * matters.
 */
import { expect, test, vi } from "vitest";
import { media } from "../../../test/provider/media";
import { makeSplicer, sizeOf } from "./splicer";

const loop = await media(undefined, "").live("plain");
const parts = (from: number, to: number) =>
  Buffer.concat(Array.from({ length: to - from }, (_, i) => loop.render(from + i)));

/** What a splicer makes of several connections, each of which comes in pieces. */
function spliced(connections: Buffer[], torn?: () => void): Buffer {
  const splicer = makeSplicer(torn);
  const out: Buffer[] = [];
  for (const connection of connections) {
    out.push(...splicer.cut(true));
    // 7001 is no multiple of 188 (37 packets and 45 bytes), so packets are split between pieces
    // and the splicer has to put them together.
    for (let at = 0; at < connection.length; at += 7001)
      out.push(...splicer.push(connection.subarray(at, at + 7001)));
  }
  return Buffer.concat([...out, ...splicer.end()]);
}

test("a stream goes on after a cut where it stopped, wherever that was", () => {
  const all = parts(10, 16);
  const torn = vi.fn();
  for (const cut of [50_000, 188 * 400, 200_001])
    expect(spliced([all.subarray(0, cut), parts(10, 14), parts(12, 16)], torn).equals(all)).toBe(true);
  // Connections that break off again before they come to that place.
  const soon = [500, 30_000].map((size) => all.subarray(0, size));
  // 500 bytes are too few to recognise packets, which takes more than 752, so that connection
  // doesn't count as the one failed try that `cut` forgives.
  expect(spliced([all.subarray(0, 200_001), ...soon, all], torn).equals(all)).toBe(true);
  expect(torn).not.toHaveBeenCalled();
});

test("what doesn't go on where it stopped is kept whole, and counts as a gap", () => {
  const torn = vi.fn();
  const [first, later] = [parts(0, 2), parts(5, 7)];
  expect(spliced([first, later], torn).equals(Buffer.concat([first, later]))).toBe(true);
  expect(torn).toHaveBeenCalledTimes(1);
});

test("what came after a gap goes on where it stopped, too, however often the line flickers", () => {
  const [first, later] = [parts(0, 2), parts(5, 9)];
  const whole = Buffer.concat([first, later]);
  // With three cuts, the second failed try releases what was waiting and reports the gap. Later
  // connections must then join without reporting it again.
  for (const cuts of [[200_001], [100_001, 200_001, 300_001]]) {
    const torn = vi.fn();
    const short = cuts.map((size) => later.subarray(0, size));
    expect(spliced([first, ...short, later], torn).equals(whole)).toBe(true);
    expect(torn).toHaveBeenCalledTimes(1);
  }
});

test("a reader doesn't wait for ever for the place of the cut, but a provider may take its time to answer", () => {
  vi.useFakeTimers();
  const splicer = makeSplicer();
  splicer.push(parts(0, 1));
  splicer.cut(true);
  // These ten seconds don't count: the limit of four runs from the first piece after the cut.
  vi.advanceTimersByTime(10_000);
  expect(sizeOf(splicer.push(parts(5, 6)))).toBe(0);
  vi.advanceTimersByTime(5000);
  expect(sizeOf(splicer.push(parts(6, 7)))).toBeGreaterThan(parts(5, 6).length);
  vi.useRealTimers();
});

test("damage between packets is left out, and what isn't MPEG-TS passes as it is", () => {
  const good = parts(0, 2);
  const at = 188 * 300;
  const damaged = Buffer.concat([
    Buffer.from("junk"),
    good.subarray(0, at),
    Buffer.alloc(90, 1),
    good.subarray(at),
  ]);
  expect(spliced([damaged]).equals(good)).toBe(true);
  // The text has no capital G, the sync byte 0x47, and is long enough for the search to give up.
  const radio = Buffer.alloc(200_000, "ID3 no packets here");
  expect(spliced([radio, radio]).equals(Buffer.concat([radio, radio]))).toBe(true);
});
