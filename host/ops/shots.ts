/*
 * Saves a base64 PNG in the user's captures folder, under a name made from the local time, and
 * answers the new file's path.
 */
import { join } from "node:path";
import { makeFolder, ownFolder, put, sweep } from "../files";
import { type MakeRoom, str } from "../room";

const png = (v: unknown): v is string => str(v) && v.startsWith("iVBORw0KGgo") && !/[^\w+/=]/.test(v);

export const room: MakeRoom = (host) => ({
  ops: {
    "shot:save": {
      args: [png],
      async run(picture) {
        const to = await ownFolder(host, "Pictures", "Vyn TV", "captures");
        makeFolder(to);
        await sweep(to);
        // ISO text is in UTC, so the offset is taken off first: at UTC+2 it is -120, which adds
        // two hours.
        const now = new Date(Date.now() - new Date().getTimezoneOffset() * 60_000).toISOString();
        const file = join(to, `Vyn TV ${now.slice(0, 19).replace("T", " ").replaceAll(":", "-")}.png`);
        await put(file, Buffer.from(picture, "base64"));
        return file;
      },
    },
  },
});
