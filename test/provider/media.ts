/*
 * Makes live streams and films out of two short clips bundled as data URLs. A live kind goes
 * through loop, which hands the clip, or a version of it that ffmpeg has converted, to makeLoop; a
 * film kind becomes a file on disk. Both ways share make, which runs ffmpeg in a working folder
 * and keeps the result in the cache under its name. Loops then stay in memory, while a film's file
 * is looked for again at each request. Without ffmpeg nothing is converted, and the clips serve
 * for every kind.
 */
import { execFile } from "node:child_process";
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { promisify } from "node:util";
import type { LiveKind } from "./catalogue";
import filmClip from "./media/film.mp4?inline";
import liveClip from "./media/live.mpegts?url&inline";
import { type Loop, makeLoop } from "./ts";

const run = promisify(execFile);
/**
 * Decodes what follows the first comma of a data URL. Without a comma indexOf gives -1, so the
 * slice starts at 0 and takes the whole string.
 */
const bytes = (data: string) => Buffer.from(data.slice(data.indexOf(",") + 1), "base64");

/** Seconds of the clip that channels repeat. */
const ROUND = 8;

/**
 * What films are made of. "mp4" and "mkv" play in any browser; "multi" has French and English sound in AC-3, which
 * browsers leave silent, and three subtitle tracks; "hevc" needs its picture converted; "still" has a picture of 20 s under a longer sound.
 */
export type FilmKind = "mp4" | "mkv" | "multi" | "hevc" | "still";

export interface Media {
  /** Seconds of a film. */
  length: number;
  live(kind: LiveKind | "eng" | "silent" | "low"): Promise<Loop>;
  film(kind: FilmKind): Promise<{ file: string } | { data: Buffer }>;
}

/** The clips that everybody has, and with ffmpeg the ones made of them, kept in `cache`. */
export function media(ffmpeg: string | undefined, cache: string): Media {
  const clip = bytes(liveClip);
  const made = new Map<string, Promise<string>>();

  /** Runs ffmpeg once for this file, and keeps the result for later starts too. */
  function make(name: string, steps: (path: (name: string) => string) => string[][]): Promise<string> {
    // The name alone decides whether a kept file is used again, even by a later process. New
    // ffmpeg arguments under an old name have no effect while the old file is there.
    const file = join(cache, name);
    const known = made.get(name);
    // Systems clean their temporary folders.
    if (known)
      return known.then((f) => {
        if (existsSync(f)) return f;
        made.delete(name);
        return make(name, steps);
      });
    const job = (async () => {
      if (existsSync(file)) return file;
      mkdirSync(cache, { recursive: true, mode: 0o700 });
      // The folder lies inside the cache so that the rename below stays on one file system, and
      // readers find a whole file or none. Process number and time keep parallel runs apart.
      const work = join(cache, `${process.pid}-${Date.now()}-${name.replace(/\W/g, "")}`);
      mkdirSync(work);
      try {
        // The folder must exist before steps is called, because the callbacks write their inputs
        // into it. Commands run in turn, as a later one may read an earlier one's output, and the
        // last has to write path(name).
        for (const args of steps((n) => join(work, n)))
          await run(ffmpeg ?? "ffmpeg", ["-v", "error", "-nostdin", "-y", ...args]);
        renameSync(join(work, name), file);
      } finally {
        rmSync(work, { recursive: true, force: true });
      }
      return file;
    })();
    made.set(name, job);
    // A failed job is forgotten, so the next request tries again; whoever holds this promise still
    // gets the error.
    job.catch(() => made.delete(name));
    return job;
  }

  const live = (name: string, codecs: string[]) =>
    make(name, (path) => {
      writeFileSync(path("clip.mpegts"), clip);
      return [["-i", path("clip.mpegts"), ...codecs, "-pes_payload_size", "0", "-f", "mpegts", path(name)]];
    });

  const loops = new Map<string, Promise<Loop>>();
  async function loop(kind: Parameters<Media["live"]>[0]): Promise<Loop> {
    if (kind === "radio") return makeLoop(clip, ROUND, { sound: true });
    if (kind === "eng") return makeLoop(clip, ROUND, { sound: true, langs: ["eng"] });
    if (kind === "silent") return makeLoop(clip, ROUND, { langs: [] });
    if (ffmpeg && kind === "low")
      return makeLoop(
        readFileSync(
          await live("low-2.mpegts", [
            "-an",
            "-vf",
            "scale=320:180",
            "-c:v",
            "libx264",
            "-g",
            "25",
            "-sc_threshold",
            "0",
          ]),
        ),
        ROUND,
        { langs: [] },
      );
    if (ffmpeg && kind === "ac3")
      return makeLoop(
        readFileSync(await live("ac3-2.mpegts", ["-c:v", "copy", "-c:a", "ac3", "-b:a", "96k"])),
        ROUND,
      );
    if (ffmpeg && kind === "hevc") {
      // Key frames come at exactly 25 frames, with none added at scene cuts.
      const video = [
        "-c:v",
        "libx265",
        "-preset",
        "ultrafast",
        "-x265-params",
        "log-level=none:keyint=25:min-keyint=25:scenecut=0:open-gop=0",
      ];
      return makeLoop(readFileSync(await live("hevc-2.mpegts", [...video, "-c:a", "copy"])), ROUND);
    }
    // Takes the remaining kinds, and also "low", "ac3" and "hevc" when there is no ffmpeg.
    return makeLoop(clip, ROUND, { langs: ["fra", "eng"] });
  }

  const film = (kind: FilmKind) => {
    const name = `${kind}-2.${kind === "mp4" ? "mp4" : "mkv"}`;
    return make(name, (path) => {
      writeFileSync(path("clip.mp4"), bytes(filmClip));
      writeFileSync(
        path("fre.srt"),
        spoken((t) => `Il est ${t}.`),
      );
      writeFileSync(
        path("forced.srt"),
        spoken((t) => `[Panneau : ${t}]`, 60),
      );
      writeFileSync(
        path("eng.srt"),
        spoken((t) => `It is ${t}.\n<i>Still.</i>`),
      );
      // French is the clip's own sound, at 330 Hz; English is lower.
      const sounds = {
        mp4: ["-c:a:0", "copy"],
        mkv: ["-c:a:0", "copy"],
        still: ["-c:a:0", "copy"],
        multi: ["-c:a", "ac3", "-ar", "48000", "-ac:a:0", "6", "-b:a:0", "192k", "-b:a:1", "96k"],
        hevc: ["-c:a:0", "eac3", "-ar:a:0", "48000", "-b:a:0", "96k"],
      }[kind];
      const video =
        kind === "hevc" ? ["libx265", "-preset", "ultrafast", "-x265-params", "log-level=none"] : ["copy"];
      // Limits only the first opening of the clip, which gives the picture. The sound comes from a
      // second opening and keeps its full length.
      const pictures = kind === "still" ? ["-t", "20"] : [];
      // Counts the repeats after the first play: 600 / 120 - 1 = 4, so a part of 120 s plays five
      // times.
      const loops = kind === "still" ? "0" : String(LENGTH / 120 - 1);
      // The order matters: input 0 is the part, these become inputs 1 to 3, and the language and
      // forced marks below go by the same places.
      const subs = kind === "multi" ? ["fre", "forced", "eng"] : [];
      return [
        [
          ...[...pictures, "-i", path("clip.mp4"), "-i", path("clip.mp4")],
          ...["-f", "lavfi", "-i", "sine=f=220:r=24000:d=120,volume=0.3"],
          ...["-map", "0:v", "-map", "1:a", "-map", "2:a", "-c:v", ...video, ...sounds],
          ...(kind === "multi" ? [] : ["-c:a:1", "aac", "-aac_coder", "fast", "-b:a:1", "32k"]),
          path("part.mkv"),
        ],
        [
          ...[
            "-stream_loop",
            loops,
            "-i",
            path("part.mkv"),
            ...subs.flatMap((s) => ["-i", path(`${s}.srt`)]),
          ],
          ...[
            "-map",
            "0",
            ...subs.flatMap((_, i) => ["-map", String(i + 1)]),
            "-c",
            "copy",
            "-t",
            String(LENGTH),
          ],
          ...[
            "-metadata:s:a:0",
            "language=fre",
            "-metadata:s:a:1",
            "language=eng",
            "-metadata:s:a:1",
            "title=VO",
          ],
          ...(subs.length ? ["-metadata:s:s:0", "language=fre", "-metadata:s:s:1", "language=fre"] : []),
          ...(subs.length ? ["-disposition:s:1", "forced", "-metadata:s:s:2", "language=eng"] : []),
          ...(kind === "mp4" ? ["-movflags", "+faststart"] : []),
          // Test runs side by side may each make it, while others read it already.
          "-bitexact",
          path(name),
        ],
      ];
    });
  };

  return {
    length: ffmpeg ? LENGTH : 120,
    live(kind) {
      // Requests for one kind share one promise, even while it is pending. A finished loop no
      // longer needs its file in the cache.
      const known = loops.get(kind) ?? loop(kind);
      loops.set(kind, known);
      known.catch(() => loops.delete(kind));
      return known;
    },
    film: async (kind) => (ffmpeg ? { file: await film(kind) } : { data: bytes(filmClip) }),
  };
}

/**
 * Has to be a multiple of 120, or the number of repeats is not whole.
 */
const LENGTH = 600;

/** A line every few seconds that says what time it is in the film. */
export function spoken(line: (time: string) => string, every = 10): string {
  // Cuts the time of day out of an ISO date, so 590 gives 00:09:50.
  const at = (s: number) => new Date(s * 1000).toISOString().slice(11, 19);
  let out = "";
  // Each cue lasts 4.5 s, so `every` must be longer than that to keep them apart. With 10 there
  // are 60 cues, the last from 00:09:50,000 to 00:09:54,500.
  for (let s = 0, n = 1; s < LENGTH; s += every)
    out += `${n++}\n${at(s)},000 --> ${at(s + 4)},500\n${line(at(s))}\n\n`;
  return out;
}
