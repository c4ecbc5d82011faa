import { randomBytes } from "node:crypto";
import {
  accessSync,
  closeSync,
  constants,
  fsyncSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  type Stats,
  writeSync,
} from "node:fs";
import {
  access,
  type FileHandle,
  mkdir,
  open,
  readdir,
  readFile,
  rename,
  rm,
  stat,
  statfs,
} from "node:fs/promises";
import { homedir } from "node:os";
import { basename, dirname, join, resolve } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { SILENT } from "./keeper";

export interface Home {
  data: string;
  cache: string;
  /** Everything was put elsewhere: nothing goes to the user's own folders either. */
  apart?: boolean;
}

/** The folders of one device: those of XDG, or both under `VYN_HOME`. Only their owner may look inside. */
export function home(device: string, env = process.env): Home {
  const xdg = (name: string, otherwise: string) => env[name] || join(homedir(), otherwise);
  const at = env.VYN_HOME
    ? {
        data: join(resolve(env.VYN_HOME), device),
        cache: join(resolve(env.VYN_HOME), device, "cache"),
        apart: true,
      }
    : {
        data: join(xdg("XDG_DATA_HOME", ".local/share"), "vyn-tv", device),
        cache: join(xdg("XDG_CACHE_HOME", ".cache"), "vyn-tv", device),
      };
  for (const folder of [at.data, at.cache]) makeFolder(folder);
  return at;
}

/** Where the user looks for what this device makes: `name` in a folder of his own, else `apart` with the rest. */
export async function ownFolder(
  home: Home,
  kind: "Pictures" | "Videos",
  name: string,
  apart: string,
): Promise<string> {
  if (home.apart) return join(home.data, apart);
  const settings = join(process.env.XDG_CONFIG_HOME || join(homedir(), ".config"), "user-dirs.dirs");
  const text = await readFile(settings, "utf8").catch(() => "");
  const own = new RegExp(`^XDG_${kind.toUpperCase()}_DIR="(.+)"$`, "m").exec(text)?.[1];
  return join(own?.replace("$HOME", homedir()) ?? join(homedir(), kind), name);
}

/** Bytes that can still be written at a place, which needn't exist yet. Nothing when nobody can tell. */
export async function freeBytes(folder: string): Promise<number | undefined> {
  const disk = await statfs(folder).catch(() => undefined);
  if (disk) return disk.bavail * disk.bsize;
  return dirname(folder) === folder ? undefined : freeBytes(dirname(folder));
}

export function makeFolder(folder: string): void {
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
  } catch (e) {
    throw explain(obstacle(folder) ?? e, folder);
  }
}

/** Where to look on for what is in the way. Nothing is above the top of a drive, which may be missing too. */
const above = (folder: string, { code }: NodeJS.ErrnoException): string | undefined =>
  code === "ENOENT" && dirname(folder) !== folder ? dirname(folder) : undefined;

/** Why nothing can be made at `folder`. Node itself calls a folder on a read-only disk missing. */
function obstacle(folder: string): unknown {
  try {
    accessSync(folder, constants.W_OK);
  } catch (e) {
    const next = above(folder, e as Error);
    return next ? obstacle(next) : e;
  }
}

/** The same on a drive that may take its time, or never answer: nothing else waits for it. */
export async function reachFolder(folder: string): Promise<void> {
  const blocked = (at: string): Promise<unknown> =>
    access(at, constants.W_OK).then(
      () => undefined,
      (e) => {
        const next = above(at, e);
        return next ? blocked(next) : e;
      },
    );
  await mkdir(folder, { recursive: true, mode: 0o700 }).catch(async (e) => {
    // Windows refuses to make the top of a drive, also where it is there.
    if ((await stat(folder).catch(() => undefined))?.isDirectory()) return;
    throw explain((await blocked(folder)) ?? e, folder);
  });
}

/** A file error as a sentence for the user. */
export function explain(e: unknown, folder: string): Error {
  const { code, message } = e as NodeJS.ErrnoException;
  if (code === SILENT) return e as Error;
  if (code === "ENOSPC" || code === "EDQUOT")
    return new Error("Le disque est plein : libérez de la place, puis recommencez.", { cause: e });
  if (code === "ENOENT" || code === "ENOTDIR")
    return new Error(`Le dossier ${folder} est introuvable.`, { cause: e });
  if (code === "EACCES" || code === "EPERM" || code === "EROFS")
    return new Error(`Vyn TV n'a pas accès au dossier ${folder} : vérifiez ses droits.`, { cause: e });
  return new Error(`Le dossier ${folder} pose problème : ${message}`, { cause: e });
}

const besideOf = (file: string): string =>
  join(dirname(file), `.${basename(file)}.${randomBytes(4).toString("hex")}.part`);

/** Those who may write in `folder` may read and write the file too. Who may only look there gets nothing. */
async function share(f: FileHandle, { mode, gid }: Stats): Promise<void> {
  const group = await f.chown(-1, gid).then(
    () => mode & 0o020 && 0o060,
    () => 0,
  );
  await f.chmod(0o600 | group | (mode & 0o002 && 0o006));
}

/** How long a virus scanner may hold a new file, ms. */
const HELD = 2000;

/** Renames a file, over another if there is one. Windows refuses it while a virus scanner holds either of them. */
export async function move(file: string, place: string): Promise<void> {
  const last = performance.now() + HELD;
  for (;;)
    try {
      return await rename(file, place);
    } catch (e) {
      const held = /^(EPERM|EACCES|EBUSY)$/.test((e as NodeJS.ErrnoException).code ?? "");
      if (process.platform !== "win32" || !held || performance.now() > last) throw e;
      await sleep(50);
    }
}

/**
 * Writes a file whole or not at all: first beside its place, then over it. `lasting` also outlives a power cut. It is
 * for its owner alone, unless it is to be shared by those of its `folder`.
 */
export async function put(
  file: string,
  content: string | Uint8Array,
  lasting = true,
  folder?: Stats,
): Promise<void> {
  const aside = besideOf(file);
  try {
    const f = await open(aside, "wx", 0o600);
    try {
      await f.writeFile(content);
      if (folder) await share(f, folder);
      if (lasting) await f.sync();
    } finally {
      await f.close();
    }
    await move(aside, file);
  } catch (e) {
    await rm(aside, { force: true }).catch(() => {});
    throw explain(e, dirname(file));
  }
}

/** The same at once, for the few words that a start can't do without. */
export function putSync(file: string, text: string): void {
  const aside = besideOf(file);
  const f = openSync(aside, "wx", 0o600);
  writeSync(f, text);
  fsyncSync(f);
  closeSync(f);
  renameSync(aside, file);
}

/**
 * What `read` makes of a file of the host's own; nothing when there is none. One that is there and can't be read is put
 * aside instead of being written over. `lost` says so, at each start until there is a new one.
 */
export function readOwn<T>(file: string, read: (text: string) => T | null): { found?: T; lost?: true } {
  const aside = `${file}.illisible-`;
  try {
    const found = read(readFileSync(file, "utf8"));
    if (found) return { found };
  } catch (e) {
    const { code = "" } = e as NodeJS.ErrnoException;
    if (code === "ENOTDIR") return {};
    if (code === "ENOENT")
      return readdirSync(dirname(file)).some((name) => name.startsWith(basename(aside)))
        ? { lost: true }
        : {};
  }
  try {
    renameSync(file, aside + Date.now());
  } catch {}
  return { lost: true };
}

/** Removes what a host that was killed while it wrote here left. What is fresh may be of one that still writes. */
export async function sweep(folder: string): Promise<void> {
  for (const name of await readdir(folder).catch(() => [])) {
    if (!/^\..+\.[0-9a-f]{8}\.part$/.test(name)) continue;
    const file = join(folder, name);
    const { mtimeMs = 0 } = (await stat(file).catch(() => undefined)) ?? {};
    if (Date.now() - mtimeMs > 60_000) await rm(file, { force: true }).catch(() => {});
  }
}

/** The path of a file inside `folder`, from a name that came from outside. Nothing when the name would leave it. */
export function inside(folder: string, name: string): string | undefined {
  if (!name || name.length > 240 || name.startsWith(".") || /[\\/:\p{Cc}]/u.test(name)) return;
  return join(folder, name);
}
