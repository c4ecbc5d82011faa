import type { Interface } from "node:readline";
import type { Wish } from "./args";

/**
 * How ffmpeg tells which packets it begins with, beside the film that it makes of them. It needs some more than the
 * first: it writes one of a track when the other track has come as far. It tells them among its errors: under Windows
 * some installers put a small program before ffmpeg, which hands on no fourth channel.
 */
export const report = (audio: number): string[] => [
  ...["-map", "0:V:0?", "-map", `0:a:${audio}?`, "-c", "copy", "-t", "20"],
  ...["-flush_packets", "1", "-f", "framecrc", "pipe:2"],
];

/** Whether a line is of this report, and no error. */
export const isReport = (line: string): boolean => /^(#|\d+,)/.test(line);

/** Seconds from the wanted place to the first packet; nothing while one of the tracks hasn't told its own. */
function earliest(rows: string, delay: number): number | undefined {
  const tracks = [...rows.matchAll(/^#tb (\d+): (\d+)\/(\d+)\n#media_type \d+: (\w+)$/gm)];
  const times = tracks.flatMap(([, i, num, den, type]) => {
    const [, dts] = new RegExp(`^${i}, *(-?\\d+),`, "m").exec(rows) ?? [];
    const seconds = (Number(dts) * Number(num)) / Number(den);
    return dts ? [type === "audio" ? seconds + delay / 1000 : seconds] : [];
  });
  return times.length && times.length === tracks.length ? Math.min(...times) : undefined;
}

/**
 * Where in its title a film begins that `told` reports on, seconds. A copied picture begins at a key frame, which may
 * be far before the wanted place.
 */
export function beginning(told: Interface, { from, delay }: Wish): Promise<number | null> {
  let rows = "";
  return new Promise((done) => {
    const read = (line: string) => {
      if (!isReport(line)) return;
      rows += `${line}\n`;
      const first = earliest(rows, delay);
      if (first === undefined) return;
      done(Math.max(0, from + first));
      told.off("line", read);
    };
    told.on("line", read).once("close", () => done(null));
  });
}
