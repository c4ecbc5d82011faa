import { createHash } from "node:crypto";
import { readdir, readFile, rm, stat, utimes } from "node:fs/promises";
import { join } from "node:path";
import { DAY } from "../../../web/js/lib/units";
import { makeFolder, put } from "../../files";

interface Kept {
  size: number;
  /** Last use and download, as the file's two dates tell them to the next start. */
  at: number;
  got: number;
  /** It was read or written since this start: a power cut leaves empty files, and others full of zeros. */
  sound?: true;
  /** When a newer one was last looked for. */
  asked?: number;
}

const fileOf = (url: string) => createHash("sha256").update(url).digest("hex").slice(0, 40);

/** A provider may put another picture at the same address. */
const OLD = 30 * DAY;

/** How full it may be, as a part of what is allowed, after making room. */
const TRIMMED = 0.9;

/**
 * Pictures on the disk, by address. Those not seen for the longest time leave when there are too many, and those that
 * `isPicture` doesn't know at once.
 */
export function openStore(folder: string, isPicture: (file: Buffer) => boolean = () => true) {
  makeFolder(folder);
  /** The least recently used first. */
  const kept = new Map<string, Kept>();
  let bytes = 0;
  let most = Number.POSITIVE_INFINITY;

  async function list() {
    const found: [string, Kept][] = [];
    const names = await readdir(folder);
    for (let i = 0; i < names.length; i += 64) {
      await Promise.all(
        names.slice(i, i + 64).map(async (name) => {
          if (!/^[0-9a-f]{40}$/.test(name)) return rm(join(folder, name), { force: true });
          const s = await stat(join(folder, name)).catch(() => undefined);
          if (s) found.push([name, { size: s.size, at: Math.max(s.atimeMs, s.mtimeMs), got: s.mtimeMs }]);
        }),
      );
    }
    for (const [name, one] of found.sort((a, b) => a[1].at - b[1].at)) {
      kept.set(name, one);
      bytes += one.size;
    }
    await trim();
  }
  const ready = list().catch(() => {});

  async function drop(name: string) {
    bytes -= kept.get(name)?.size ?? 0;
    kept.delete(name);
    await rm(join(folder, name), { force: true }).catch(() => {});
  }

  /** Goes a little below the limit, so that the next picture doesn't start it again. */
  async function trim() {
    if (bytes <= most) return;
    for (const name of [...kept.keys()]) {
      if (bytes <= most * TRIMMED) return;
      await drop(name);
    }
  }

  async function load(name: string, one: Kept): Promise<Buffer | undefined> {
    const file = await readFile(join(folder, name)).catch(() => undefined);
    if (!file || !(one.sound || isPicture(file))) return void (await drop(name));
    one.sound = true;
    return file;
  }

  return {
    async has(url: string): Promise<boolean> {
      await ready;
      const name = fileOf(url);
      const one = kept.get(name);
      return !!one && (one.sound || !!(await load(name, one)));
    },
    /** Whether so many more bytes push no picture out, now or with the next one. */
    async fits(size: number): Promise<boolean> {
      await ready;
      return bytes + size < most * TRIMMED;
    },
    async read(url: string): Promise<Buffer | undefined> {
      await ready;
      const name = fileOf(url);
      const one = kept.get(name);
      if (!one) return;
      kept.delete(name);
      kept.set(name, one);
      if (Date.now() - one.at > DAY) {
        one.at = Date.now();
        utimes(join(folder, name), new Date(), new Date(one.got)).catch(() => {});
      }
      return load(name, one);
    },
    /** Whether a picture that is here is to be fetched anew. Whatever comes of that, it is so again a day later only. */
    isOld(url: string): boolean {
      const one = kept.get(fileOf(url));
      const now = Date.now();
      if (!one || now - one.got < OLD || now - (one.asked ?? 0) < DAY) return false;
      one.asked = now;
      return true;
    },
    async write(url: string, picture: Buffer): Promise<void> {
      await ready;
      const name = fileOf(url);
      // People empty the folder of what can be fetched again.
      makeFolder(folder);
      await put(join(folder, name), picture, false);
      bytes += picture.length - (kept.get(name)?.size ?? 0);
      kept.delete(name);
      const now = Date.now();
      kept.set(name, { size: picture.length, at: now, got: now, sound: true });
      await trim();
    },
    async clear(): Promise<void> {
      await ready;
      for (const name of [...kept.keys()]) await drop(name);
    },
    async stats(): Promise<{ n: number; bytes: number }> {
      await ready;
      return { n: kept.size, bytes };
    },
    async limit(mb: number): Promise<void> {
      most = mb * 1e6;
      await ready;
      await trim();
    },
  };
}
