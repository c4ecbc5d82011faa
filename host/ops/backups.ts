/*
 * Stores texts from the page as dated files in one folder: a daily one, or one tied to a version.
 * A second write for the same day, or day and version, replaces the first. Each write then thins
 * out the daily files; that and listing go by file names alone.
 */
import { readdir, readFile, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import { newestFirst } from "../../web/js/lib/copies";
import { localTime } from "../../web/js/lib/localtime";
import { openOutside } from "../desktop";
import { inside, makeFolder, put, sweep } from "../files";
import { type MakeRoom, maybe, str } from "../room";

const DAILY = /^auto-\d{4}-\d\d-\d\d\.json$/;
const BEFORE_UPDATE = /^avant-maj-\d{4}-\d\d-\d\d-v[\w.]+\.json$/;
const KEPT = 7;

const today = () => localTime().slice(0, 10);

export const room: MakeRoom = (host) => {
  const folder = join(host.data, "sauvegardes");
  makeFolder(folder);
  void sweep(folder);

  const names = async () =>
    newestFirst((await readdir(folder)).filter((n) => DAILY.test(n) || BEFORE_UPDATE.test(n)));

  return {
    ops: {
      "bk:write": {
        args: [(v): v is string => str(v) && v.startsWith("{"), maybe(str)],
        async run(text, version) {
          // Keeps only word characters and dots, so "../2.0" becomes "..2.0" and no separator gets
          // into the name. If nothing is left, as from "/", the text counts as a daily copy.
          const of = version?.replace(/[^\w.]/g, "").slice(0, 40);
          await put(join(folder, of ? `avant-maj-${today()}-v${of}.json` : `auto-${today()}.json`), text);
          // Copies made before an update neither count towards the seven nor are removed.
          const old = (await names()).filter((n) => DAILY.test(n)).slice(KEPT);
          await Promise.all(old.map((n) => rm(join(folder, n), { force: true })));
          return { ok: true };
        },
      },
      "bk:list": {
        args: [],
        run: async () =>
          Promise.all(
            (await names()).map(async (name) => ({ name, size: (await stat(join(folder, name))).size })),
          ),
      },
      "bk:read": {
        args: [str],
        async run(name) {
          const file = inside(folder, name);
          return file ? readFile(file, "utf8").catch(() => null) : null;
        },
      },
      ...(openOutside && { "bk:open": { args: [], run: () => void openOutside?.(folder) } }),
    },
  };
};
