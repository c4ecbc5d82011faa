import { readFile } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { makeFolder, put, sweep } from "../files";
import { type Host, type MakeRoom, str } from "../room";

const png = (v: unknown): v is string => str(v) && v.startsWith("iVBORw0KGgo") && !/[^\w+/=]/.test(v);

/** Beside the user's own pictures, or in the data folder when everything was put elsewhere. */
async function folder(host: Host): Promise<string> {
  if (process.env.VYN_HOME) return join(host.data, "captures");
  const settings = join(process.env.XDG_CONFIG_HOME || join(homedir(), ".config"), "user-dirs.dirs");
  const own = /^XDG_PICTURES_DIR="(.+)"$/m.exec(await readFile(settings, "utf8").catch(() => ""))?.[1];
  return join(own?.replace("$HOME", homedir()) ?? join(homedir(), "Pictures"), "Vyn TV");
}

export const room: MakeRoom = (host) => ({
  ops: {
    "shot:save": {
      args: [png],
      async run(picture) {
        const to = await folder(host);
        makeFolder(to);
        await sweep(to);
        const now = new Date(Date.now() - new Date().getTimezoneOffset() * 60_000).toISOString();
        const file = join(to, `Vyn TV ${now.slice(0, 19).replace("T", " ").replaceAll(":", "-")}.png`);
        await put(file, Buffer.from(picture, "base64"));
        return file;
      },
    },
  },
});
