import { randomBytes } from "node:crypto";
import type { Stats } from "node:fs";
import { readFile, rm, stat, writeFile } from "node:fs/promises";
import { isAbsolute, join } from "node:path";
import { explain, put, sweep } from "../files";
import { askFolder } from "../keeper";
import { type MakeRoom, str } from "../room";

/** The document that devices share. Only this one file is ever touched in the folder that the user chose. */
const NAME = "vyn-iptv-sync.json";
/** Far more than devices write. To read what is larger would stop this program for seconds. */
const MOST = 24e6;
const folder = (v: unknown): v is string => str(v) && isAbsolute(v);

async function exists(dir: string): Promise<Stats> {
  const found = await stat(dir).catch((e) => {
    throw explain(e, dir);
  });
  if (!found.isDirectory()) throw explain({ code: "ENOTDIR" }, dir);
  return found;
}

export const room: MakeRoom = () => ({
  ops: {
    "sync:read": {
      args: [folder],
      run: (dir) =>
        askFolder(dir, async () => {
          await exists(dir);
          const file = join(dir, NAME);
          const found = await stat(file).catch(() => undefined);
          if (found && found.size > MOST)
            throw new Error(`Le fichier ${file} est trop gros : déplacez-le, puis recommencez.`);
          return readFile(file, "utf8").catch((e) => {
            if (e.code === "ENOENT") return null;
            throw explain(e, dir);
          });
        }),
    },
    "sync:write": {
      args: [folder, str],
      run: (dir, text) =>
        askFolder(dir, async (gone) => {
          const found = await exists(dir);
          await sweep(dir);
          // Other devices may have written since.
          gone.throwIfAborted();
          await put(join(dir, NAME), text, true, found);
          return true;
        }),
    },
    "sync:time": {
      args: [folder],
      run: (dir) =>
        askFolder(dir, async () => {
          // Named as `sweep` knows them, should the host be killed here.
          const file = join(dir, `.time.${randomBytes(4).toString("hex")}.part`);
          try {
            await writeFile(file, "", { flag: "wx", mode: 0o600 });
            return (await stat(file)).mtimeMs;
          } catch (e) {
            throw explain(e, dir);
          } finally {
            await rm(file, { force: true }).catch(() => {});
          }
        }),
    },
  },
});
