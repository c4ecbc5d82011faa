import type { Readable } from "node:stream";
import type { Wish } from "./args";

/**
 * How ffmpeg tells on its fourth channel which packets it begins with, beside the film that it makes of them. It needs
 * some more than the first: it writes one of a track when the other track has come as far.
 */
export const report = (audio: number): string[] => [
  ...["-map", "0:V:0?", "-map", `0:a:${audio}?`, "-c", "copy", "-t", "20"],
  ...["-flush_packets", "1", "-f", "framecrc", "pipe:3"],
];

/** Seconds from the wanted place to the first packet; nothing while one of the tracks hasn't told its own. */
function earliest(text: string, delay: number): number | undefined {
  const rows = text.slice(0, text.lastIndexOf("\n") + 1);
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
export function beginning(told: Readable, { from, delay }: Wish): Promise<number | null> {
  let text = "";
  return new Promise((done) => {
    const read = (part: Buffer) => {
      text += part;
      const first = earliest(text, delay);
      if (first === undefined) return;
      done(Math.max(0, from + first));
      // The rest only has to be taken.
      told.off("data", read).resume();
    };
    told.on("data", read);
    for (const end of ["close", "error"]) told.on(end, () => done(null));
  });
}
