import { type FileHandle, open, readdir, rm, stat } from "node:fs/promises";
import { dirname, isAbsolute, join, parse } from "node:path";
import type { Clock } from "../../../web/js/lib/clock";
import { localTime } from "../../../web/js/lib/localtime";
import { MEDIA } from "../../../web/js/lib/recrules";
import { DAY } from "../../../web/js/lib/units";
import type { LibraryFile } from "../../../web/js/types/recording";
import { explain, inside, move, ownFolder, reachFolder } from "../../files";
import { askFolder } from "../../keeper";
import type { Host } from "../../room";
import { throwAway } from "./bin";
import { ffmpeg } from "./ffmpeg";
import type { Warn } from "./job";
import { freeIn, spare } from "./tape";

/** A recording carries its start in its name. Only such files are ever tidied away: the folder may hold others. */
const RECORDING = / \d{4}-\d\d-\d\d \d\dh\d\d( \(\d+\))?\.\w+$/;
const FRESH = 10 * 60_000;
/** By age nothing is tidied away so soon after a start, when the clock may be wrong, nor after another limit was chosen. */
export const SURE = 10 * 60_000;
/** How the names of files begin that are being made: conversions, and the beginning of what is recorded next. */
export const ASIDE = ".vyn-mp4-";

/** A name from outside as that of a file on any system. */
export function cleanTitle(name: string): string {
  const plain = name
    .replace(/[\\/:*?"<>|\p{Cc}\u200e\u200f\u202a-\u202e\u2066-\u2069]+/gu, " ")
    .replace(/\s+/g, " ")
    .trim();
  // File systems count bytes.
  const short = Buffer.from(plain)
    .subarray(0, 180)
    .toString()
    .replace(/\ufffd+$/, "");
  return short.replace(/^[. ]+|[. ]+$/g, "") || "Enregistrement";
}

/** A recording's title: what, and when it began. */
export const titleAt = (name: string, at: number): string =>
  `${cleanTitle(name)} ${localTime(new Date(at)).slice(0, 16).replace("T", " ").replace(":", "h")}`;

const KINDS: [start: RegExp, ending: string][] = [
  [/^\x47/, ".ts"],
  [/^.Eß£/s, ".mkv"],
  [/^.{4}(ftyp|styp|moof)/s, ".mp4"],
  [/^FLV/, ".flv"],
  [/^RIFF.{4}AVI /s, ".avi"],
  [/^\xff[\xf0\xf1\xf8\xf9]/, ".aac"],
  [/^(ID3|\xff[\xe2-\xff])/, ".mp3"],
];

/** What a file is, by its first bytes. */
async function endingOf(file: string): Promise<string> {
  const f = await open(file);
  try {
    const { buffer, bytesRead } = await f.read(Buffer.alloc(12), 0, 12, 0);
    const start = buffer.toString("latin1", 0, bytesRead);
    return KINDS.find(([pattern]) => pattern.test(start))?.[1] ?? parse(file).ext;
  } finally {
    await f.close();
  }
}

export interface LibraryOptions {
  host: Host;
  clock: Clock;
  /** Whether this file is being written. */
  busy(file: string): boolean;
  warn: Warn;
}

/** The folder where recordings and downloads are. */
export async function openLibrary({ host, clock, busy, warn }: LibraryOptions) {
  const usual = await ownFolder(host, "Videos", "Vyn-IPTV", "enregistrements");
  const folder = () => {
    const { recDir } = host.config();
    return typeof recDir === "string" && isAbsolute(recDir) ? recDir : usual;
  };

  /** A new file that nobody else has. It is read again too, where a recording goes on. */
  async function create(title: string, ending: string, dir = folder()): Promise<[string, FileHandle]> {
    await askFolder(dir, () => reachFolder(dir));
    for (let i = 1; ; i++) {
      const file = join(dir, `${title}${i > 1 ? ` (${i})` : ""}${ending}`);
      try {
        const drop = (f: FileHandle) => f.close().then(() => rm(file));
        return [file, await askFolder(dir, () => open(file, "wx+"), drop)];
      } catch (e) {
        if ((e as NodeJS.ErrnoException).code !== "EEXIST") throw e;
      }
    }
  }

  /** The first recording makes the usual one. A folder that the user chose is on a drive that isn't there. */
  const lacks = (dir: string) => (e: NodeJS.ErrnoException) => {
    if (dir === usual && e.code === "ENOENT") return null;
    throw explain(e, dir);
  };

  /** Bytes that can still be written there; -1 when nobody can tell. */
  async function free(): Promise<number> {
    const dir = folder();
    await askFolder(dir, () => stat(dir)).catch(lacks(dir));
    return freeIn(dir);
  }

  async function list(): Promise<LibraryFile[] | null> {
    const dir = folder();
    const names = await askFolder(dir, () => readdir(dir)).catch(lacks(dir));
    if (!names) return null;
    const found = await Promise.all(
      names
        .filter((n) => MEDIA.test(n) && inside(dir, n))
        .map(async (name) => {
          const s = await askFolder(dir, () => stat(join(dir, name))).catch(() => undefined);
          return s?.isFile()
            ? [{ name, size: s.size, at: Math.round(s.mtimeMs), live: busy(join(dir, name)) }]
            : [];
        }),
    );
    return found.flat().sort((a, b) => b.at - a.at);
  }

  /** The file of that name, when it is one of the library's and nobody writes it. */
  function find(name: string): string | undefined {
    const file = MEDIA.test(name) ? inside(folder(), name) : undefined;
    return file && !busy(file) ? file : undefined;
  }

  const converting = new Map<string, Promise<void>>();
  async function toMp4(file: string, signal: AbortSignal): Promise<void> {
    const { dir, name } = parse(file);
    const copy = join(dir, `${name}.mp4`);
    const there = await askFolder(dir, async () => {
      if (await stat(copy).catch(() => undefined)) return true;
      await spare(dir, (await stat(file)).size);
    });
    if (there) return;
    const aside = join(dir, `${ASIDE}${name}.part`);
    try {
      // The kind is given: a list that calls itself a recording could name any file.
      const from = ["-f", "mpegts", "-protocol_whitelist", "file", "-i", `file:${file}`];
      const tracks = ["-map", "0:V?", "-map", "0:a?", "-c", "copy", "-movflags", "+faststart"];
      await ffmpeg([...from, ...tracks, "-f", "mp4", "-y", `file:${aside}`], signal);
      await askFolder(dir, () => move(aside, copy));
    } finally {
      await askFolder(dir, () => rm(aside, { force: true }));
    }
  }

  /** What is gone for good the user removes himself. He is told once, and not at every start. */
  async function tellNoBin(dir: string): Promise<void> {
    if (host.config().recNoBin === dir) return;
    await host.setConfig({ recNoBin: dir });
    warn(`Le disque de ${dir} n'a pas de corbeille : supprimez vous-même les anciens enregistrements.`);
  }

  /** Runs since a limit was changed. On the way to the one that he wants, the user passes others. */
  let choosing: ReturnType<typeof setTimeout> | undefined;
  let limits = "";
  host.onConfig(({ recKeepDays, recMaxGB }) => {
    const now = JSON.stringify([recKeepDays, recMaxGB]);
    const changed = limits && now !== limits;
    limits = now;
    if (!changed) return;
    clearTimeout(choosing);
    choosing = setTimeout(() => {
      choosing = undefined;
      void library.tidy();
    }, SURE).unref();
  });

  const library = {
    free,
    usual,
    folder,
    create,
    list,
    find,

    /** Removes what was only half made when the program was ended. */
    async sweep(): Promise<void> {
      const dir = folder();
      for (const name of await askFolder(dir, () => readdir(dir)).catch(() => [])) {
        if (!name.startsWith(ASIDE)) continue;
        const file = join(dir, name);
        const remove = async () => {
          if ((await stat(file)).mtimeMs < Date.now() - FRESH) await rm(file);
        };
        await askFolder(dir, remove).catch(() => {});
      }
    },

    /** Names a received file after what it is, and whether all of it is there. */
    async settle(file: string, whole: boolean): Promise<string> {
      const { dir, base, name } = parse(file);
      const title = name.replace(/( \(incomplet\)( \(\d+\))?)?$/, whole ? "" : " (incomplet)");
      const ending = await askFolder(dir, () => endingOf(file));
      if (base === `${title}${ending}`) return file;
      const [place, held] = await create(title, ending, dir);
      await askFolder(dir, async () => {
        await held.close();
        await move(file, place);
      });
      return place;
    },

    /** Null where there is no bin: then only `forever` removes it. */
    async remove(name: string, forever = false): Promise<boolean | null> {
      const file = find(name);
      if (!file) return false;
      if (!forever) return (await askFolder(dirname(file), () => throwAway(file))) || null;
      await askFolder(dirname(file), () => rm(file));
      return true;
    },

    /** Makes an MP4 beside a recording, with the same picture and sound. */
    convert(name: string, signal: AbortSignal): Promise<void> {
      const file = find(name);
      if (!file || !/\.ts$/i.test(name)) return Promise.reject(new Error("Ce fichier ne se convertit pas."));
      const job = converting.get(file) ?? toMp4(file, signal).finally(() => converting.delete(file));
      converting.set(file, job);
      return job;
    },

    /** Moves recordings to the bin that are older or take more place than the user wants: the oldest first. */
    async tidy(): Promise<void> {
      const dir = folder();
      // Where nothing can be read, nothing is tidied.
      const found = await list().catch(() => null);
      const files = (found ?? []).filter((f) => RECORDING.test(f.name));
      let total = files.reduce((n, f) => n + f.size, 0);
      for (const file of files.toReversed()) {
        // The user may be changing them now.
        if (choosing) return;
        const { recKeepDays, recMaxGB } = host.config();
        const { name, size, at, live } = file;
        const old = clock.over(at + (Number(recKeepDays) || Number.POSITIVE_INFINITY) * DAY, SURE);
        const most = (Number(recMaxGB) || Number.POSITIVE_INFINITY) * 1e9;
        const over = old || (total > most && file !== files[0]);
        // The other face of this machine may be writing it.
        if (!over || live || at > Date.now() - FRESH) continue;
        try {
          if (!(await askFolder(dir, () => throwAway(join(dir, name))))) return await tellNoBin(dir);
          total -= size;
          host.log(`Enregistrement mis à la corbeille : ${name}`);
        } catch (e) {
          host.log(`Corbeille : ${(e as Error).message}`);
        }
      }
    },
  };
  return library;
}

export type Library = Awaited<ReturnType<typeof openLibrary>>;
