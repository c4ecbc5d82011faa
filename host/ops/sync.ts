import { readFile, stat } from "node:fs/promises";
import { isAbsolute, join } from "node:path";
import { explain, put, sweep } from "../files";
import { type MakeRoom, str } from "../room";

/** The document that devices share. Only this one file is ever touched in the folder that the user chose. */
const NAME = "vyn-iptv-sync.json";
const folder = (v: unknown): v is string => str(v) && isAbsolute(v);

async function exists(dir: string): Promise<void> {
  const found = await stat(dir).catch((e) => {
    throw explain(e, dir);
  });
  if (!found.isDirectory()) throw explain({ code: "ENOTDIR" }, dir);
}

export const room: MakeRoom = () => ({
  ops: {
    "sync:read": {
      args: [folder],
      async run(dir) {
        await exists(dir);
        return readFile(join(dir, NAME), "utf8").catch((e) => {
          if (e.code === "ENOENT") return null;
          throw explain(e, dir);
        });
      },
    },
    "sync:write": {
      args: [folder, str],
      async run(dir, text) {
        await exists(dir);
        await sweep(dir);
        await put(join(dir, NAME), text);
        return true;
      },
    },
  },
});
