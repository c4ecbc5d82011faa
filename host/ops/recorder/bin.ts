import { mkdir, rename, rm, stat, writeFile } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, dirname, join, parse, relative } from "node:path";
import { localTime } from "../../../web/js/lib/localtime";

/** Lays a file into a bin, with the note by which the desktop puts it back to `path`. */
async function lay(file: string, bin: string, path: string): Promise<void> {
  for (const folder of ["files", "info"]) await mkdir(join(bin, folder), { recursive: true, mode: 0o700 });
  const place = path.split("/").map(encodeURIComponent).join("/");
  const note = `[Trash Info]\nPath=${place}\nDeletionDate=${localTime()}\n`;
  const { name, ext } = parse(file);
  for (let i = 1; ; i++) {
    const as = i > 1 ? `${name} ${i}${ext}` : basename(file);
    const info = join(bin, "info", `${as}.trashinfo`);
    try {
      await writeFile(info, note, { flag: "wx", mode: 0o600 });
    } catch (e) {
      if ((e as NodeJS.ErrnoException).code === "EEXIST") continue;
      throw e;
    }
    return rename(file, join(bin, "files", as)).catch(async (e) => {
      await rm(info, { force: true });
      throw e;
    });
  }
}

/** The folder where the disk of this file begins. */
async function diskOf(file: string): Promise<string> {
  const { dev } = await stat(file);
  let top = dirname(file);
  while (dirname(top) !== top && (await stat(dirname(top))).dev === dev) top = dirname(top);
  return top;
}

const isThere = (file: string): Promise<boolean> =>
  stat(file).then(
    () => true,
    () => false,
  );

/** The Finder keeps no notes, and each disk has a bin that only it may open. */
async function layForFinder(file: string): Promise<boolean> {
  const { name, ext } = parse(file);
  let place = join(homedir(), ".Trash", basename(file));
  for (let i = 2; await isThere(place); i++) place = join(homedir(), ".Trash", `${name} ${i}${ext}`);
  return rename(file, place).then(
    () => true,
    (e) => {
      if (e.code === "EXDEV" || e.code === "EPERM") return false;
      throw e;
    },
  );
}

/**
 * Moves a file to the desktop's bin: the user's own, or the one of the disk that it is on. False where there is none:
 * the top folder of many a disk belongs to root.
 */
export async function throwAway(file: string): Promise<boolean> {
  if (process.platform === "win32") return false;
  if (process.platform === "darwin") return layForFinder(file);
  const own = join(process.env.XDG_DATA_HOME || join(homedir(), ".local/share"), "Trash");
  try {
    await lay(file, own, file);
  } catch (e) {
    if ((e as NodeJS.ErrnoException).code !== "EXDEV") throw e;
    const top = await diskOf(file);
    const bin = join(top, `.Trash-${process.getuid?.()}`);
    const barred = await mkdir(bin, { mode: 0o700 }).then(
      () => false,
      ({ code }) => code === "EACCES" || code === "EPERM",
    );
    if (barred) return false;
    await lay(file, bin, relative(top, file));
  }
  return true;
}
