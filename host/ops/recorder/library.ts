import { type FileHandle, open, readdir, rename, rm, stat } from "node:fs/promises";
import { isAbsolute, join, parse } from "node:path";
import { localTime } from "../../../web/js/lib/localtime";
import type { LibraryFile } from "../../../web/js/types/recording";
import { inside, makeFolder, ownFolder } from "../../files";
import type { Host } from "../../room";
import { throwAway } from "./bin";
import { ffmpeg } from "./ffmpeg";
import { spare } from "./tape";

const MEDIA = /\.(ts|mp4|m4v|mkv|webm|avi|mov|mpe?g|flv|wmv|aac|mp3)$/i;
/** A recording carries its start in its name. Only such files are ever tidied away: the folder may hold others. */
const RECORDING = / \d{4}-\d\d-\d\d \d\dh\d\d( \(\d+\))?\.\w+$/;
const DAY = 86_400_000;
const FRESH = 10 * 60_000;
/** How the names of files begin that are being converted. */
const ASIDE = ".vyn-mp4-";

/** A name from outside as that of a file on any system. */
export function cleanTitle(name: string): string {
  const plain = name
    .replace(/[\\/:*?"<>|\p{Cc}\u200e\u200f\u202a-\u202e\u2066-\u2069]+/gu, " ")
    .replace(/\s+/g, " ")
    // File systems count bytes.
    .trim();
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

/** The folder where recordings and downloads are. `busy` tells which of its files are being written. */
export async function openLibrary(host: Host, busy: (file: string) => boolean) {
  const usual = await ownFolder(host, "Videos", "Vyn-IPTV", "enregistrements");
  const folder = () => {
    const { recDir } = host.config();
    return typeof recDir === "string" && isAbsolute(recDir) ? recDir : usual;
  };

  /** A new file that nobody else has. It is read again too, where a recording goes on. */
  async function create(title: string, ending: string, dir = folder()): Promise<[string, FileHandle]> {
    makeFolder(dir);
    for (let i = 1; ; i++) {
      const file = join(dir, `${title}${i > 1 ? ` (${i})` : ""}${ending}`);
      try {
        return [file, await open(file, "wx+")];
      } catch (e) {
        if ((e as NodeJS.ErrnoException).code !== "EEXIST") throw e;
      }
    }
  }

  async function list(): Promise<LibraryFile[] | null> {
    const dir = folder();
    const names = await readdir(dir).catch(() => undefined);
    if (!names) return null;
    const found = await Promise.all(
      names
        .filter((n) => MEDIA.test(n) && inside(dir, n))
        .map(async (name) => {
          const s = await stat(join(dir, name)).catch(() => undefined);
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
    if (await stat(copy).catch(() => undefined)) return;
    await spare(dir, (await stat(file)).size);
    const aside = join(dir, `${ASIDE}${name}.part`);
    try {
      // The kind is given: a list that calls itself a recording could name any file.
      const from = ["-f", "mpegts", "-protocol_whitelist", "file", "-i", `file:${file}`];
      const tracks = ["-map", "0:V?", "-map", "0:a?", "-c", "copy", "-movflags", "+faststart"];
      await ffmpeg([...from, ...tracks, "-f", "mp4", "-y", `file:${aside}`], signal);
      await rename(aside, copy);
    } finally {
      await rm(aside, { force: true });
    }
  }

  // What was left of conversions when the program was ended.
  for (const name of await readdir(folder()).catch(() => [])) {
    if (!name.startsWith(ASIDE)) continue;
    const file = join(folder(), name);
    const left = await stat(file).catch(() => undefined);
    if (left && left.mtimeMs < Date.now() - FRESH) await rm(file).catch(() => {});
  }

  return {
    usual,
    folder,
    create,
    list,
    find,

    /** Names a received file after what it is, and whether all of it is there. */
    async settle(file: string, whole: boolean): Promise<string> {
      const { dir, base, name } = parse(file);
      const title = name.replace(/( \(incomplet\)( \(\d+\))?)?$/, whole ? "" : " (incomplet)");
      const ending = await endingOf(file);
      if (base === `${title}${ending}`) return file;
      const [place, held] = await create(title, ending, dir);
      await held.close();
      await rename(file, place);
      return place;
    },

    async remove(name: string): Promise<boolean> {
      const file = find(name);
      if (!file) return false;
      await throwAway(file);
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
      const { recKeepDays, recMaxGB } = host.config();
      const oldest = Date.now() - (Number(recKeepDays) || Number.POSITIVE_INFINITY) * DAY;
      const most = (Number(recMaxGB) || Number.POSITIVE_INFINITY) * 1e9;
      const files = ((await list()) ?? []).filter((f) => RECORDING.test(f.name));
      let total = files.reduce((n, f) => n + f.size, 0);
      for (const file of files.toReversed()) {
        const { name, size, at, live } = file;
        const over = at < oldest || (total > most && file !== files[0]);
        // The other face of this machine may be writing it.
        if (!over || live || at > Date.now() - FRESH) continue;
        total -= size;
        await throwAway(join(folder(), name)).then(
          () => host.log(`Enregistrement mis à la corbeille : ${name}`),
          (e) => host.log(`Corbeille : ${e.message}`),
        );
      }
    },
  };
}

export type Library = Awaited<ReturnType<typeof openLibrary>>;
