import { createReadStream } from "node:fs";
import { open, rm, stat } from "node:fs/promises";
import { dirname, extname } from "node:path";
import type { RecordingStart } from "../../../web/js/types/recording";
import { move } from "../../files";
import { askFolder } from "../../keeper";
import { cleanTitle, type Library, titleAt } from "./library";
import type { Begun, Memory } from "./memory";
import type { makeShares } from "./shares";
import { makeTape, type Tape } from "./tape";

const FILM = /^\.(mp4|m4v|mkv|webm|avi|mov|mpe?g|ts|flv|wmv)$/i;

/** A recording that has just ended. */
export interface Past {
  file: string;
  tape: Tape;
  at: number;
}

interface Around {
  library: Library;
  memory: Memory;
  shares: ReturnType<typeof makeShares>;
}

/**
 * Opens the file of an earlier run, or one with such `marks`, after its last whole packet. `came`: when something last
 * came, on the clock on the wall; `away`: how long ago that was.
 */
export async function reopen(
  { file, vod }: Begun,
  marks?: ReturnType<Tape["marksFrom"]>,
): Promise<{ tape: Tape; came: number; away: number }> {
  const reach = async () => ({ ...(await stat(file)), handle: await open(file, "r+") });
  const { size, mtimeMs, handle } = await askFolder(dirname(file), reach, (late) => late.handle.close());
  const whole = vod ? size : size - (size % 188);
  const away = Math.max(0, Date.now() - mtimeMs);
  return { tape: makeTape(file, handle, whole, marks), came: mtimeMs, away };
}

/** Its file, with what it has in common with the recording `before` it on the channel. */
export async function prepare(
  { library, memory, shares }: Around,
  o: RecordingStart,
  dir: string,
  until: number,
  before?: Past,
): Promise<[Begun, Tape]> {
  const rests = memory.begun.find((b) => b.id === o.id && b.rests);
  const again = rests && (await reopen(rests).catch(() => undefined));
  if (rests && again) return [Object.assign(rests, { url: o.url, rests: false }), again.tape];
  const start = Date.now();
  const { pathname } = URL.canParse(o.url) ? new URL(o.url) : { pathname: "" };
  const ending = FILM.test(extname(pathname)) ? extname(pathname).toLowerCase() : ".mp4";
  const [file, handle] = o.vod
    ? await library.create(cleanTitle(o.name), ending, dir)
    : await library.create(titleAt(o.name, start), ".ts", dir);
  const begun = { ...o, file, start, until, version: { total: 0 } };
  memory.begun = [...memory.begun.filter((b) => b.id !== o.id), begun];
  const shared = before && (await shares.take(o.id, before.tape));
  if (shared) {
    await handle.close();
    await move(shared.file, file).catch(() => rm(shared.file, { force: true }));
    const { tape } = await reopen(begun, shared.marks);
    if (tape.size) return [begun, tape];
    await tape.close();
  }
  const tape = makeTape(file, shared ? await open(file, "r+") : handle);
  if (o.from && before) {
    const parts = createReadStream(before.file, { start: before.tape.since(start - o.from) });
    for await (const part of parts as AsyncIterable<Buffer>) await tape.write(part);
  }
  return [begun, tape];
}
