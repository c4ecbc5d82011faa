import { createHash } from "node:crypto";
import { readdir, readFile, rm, stat, utimes } from "node:fs/promises";
import { join } from "node:path";
import { makeFolder, put } from "../../files";

interface Kept {
  size: number;
  /** Last use, as the file's date tells it to the next start. */
  at: number;
}

const DAY = 86_400_000;
const fileOf = (url: string) => createHash("sha256").update(url).digest("hex").slice(0, 40);

/** Pictures on the disk, by address. Those not seen for the longest time leave when there are too many. */
export function openStore(folder: string) {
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
          if (s) found.push([name, { size: s.size, at: s.mtimeMs }]);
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
      if (bytes <= most * 0.9) return;
      await drop(name);
    }
  }

  return {
    async has(url: string): Promise<boolean> {
      await ready;
      return kept.has(fileOf(url));
    },
    async read(url: string): Promise<Buffer | undefined> {
      await ready;
      const name = fileOf(url);
      const one = kept.get(name);
      if (!one) return;
      kept.delete(name);
      kept.set(name, one);
      const file = join(folder, name);
      if (Date.now() - one.at > DAY) {
        one.at = Date.now();
        utimes(file, new Date(), new Date()).catch(() => {});
      }
      try {
        return await readFile(file);
      } catch {
        await drop(name);
      }
    },
    async write(url: string, picture: Buffer): Promise<void> {
      await ready;
      const name = fileOf(url);
      // People empty the folder of what can be fetched again.
      makeFolder(folder);
      await put(join(folder, name), picture, false);
      bytes += picture.length - (kept.get(name)?.size ?? 0);
      kept.delete(name);
      kept.set(name, { size: picture.length, at: Date.now() });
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
