import { EventEmitter, once } from "node:events";
import { type FileHandle, open } from "node:fs/promises";
import { dirname } from "node:path";
import { freeBytes } from "../../files";
import { askFolder } from "../../keeper";
import { PACKET, sizeOf } from "./splicer";

/** Bytes that can still be written in a folder that may not answer; -1 when nobody can tell. */
export const freeIn = (dir: string): Promise<number> =>
  askFolder(dir, () => freeBytes(dir)).then(
    (free) => free ?? -1,
    () => -1,
  );

/** What the rest of the machine keeps of the disk. */
const RESERVE = 200_000_000;
/** The disk is looked at again after so many bytes. */
const LOOK = 32 << 20;

export const isFull = (e: unknown): boolean =>
  ["ENOSPC", "EDQUOT"].includes((e as NodeJS.ErrnoException).code ?? "");

/** Fails as a full disk does when less than `bytes` and the reserve are left in `folder`. */
export async function spare(folder: string, bytes = 0): Promise<void> {
  const free = await freeBytes(folder);
  if (free !== undefined && free < RESERVE + bytes)
    throw Object.assign(new Error("disque plein"), { code: "ENOSPC", free });
}

/** Where in the file something stands that came at this time, on the clock of `performance`. */
type Mark = [at: number, size: number];

/** A file that is being received. */
export interface Tape {
  readonly file: string;
  /** Bytes that are surely in it. */
  readonly size: number;
  /** When something last came, on the clock of `performance`. */
  readonly at: number;
  /** Counts all of `parts` or nothing: what a full disk took only half of is written over. */
  write(...parts: Uint8Array[]): Promise<void>;
  /** Begins anew. */
  clear(): Promise<void>;
  /** Takes back its last `bytes`, or fewer. */
  back(bytes: number): Promise<Buffer>;
  close(): Promise<void>;
  /** Where the last `ms` begin, or a little before. */
  since(ms: number): number;
  /** When what a copy from `place` on holds came. */
  marksFrom(place: number): Mark[];
  /** What stands from `place` on and all that still comes, until the file is complete. */
  follow(place: number, gone: AbortSignal): AsyncGenerator<Buffer>;
}

/** Goes on with a file after its first `size` bytes. `earlier`: when those came, as far as that is known. */
export function makeTape(file: string, handle: FileHandle, size = 0, earlier: readonly Mark[] = []): Tape {
  const grown = new EventEmitter().setMaxListeners(0);
  /** Where each second began. */
  const marks: Mark[] = [...earlier.filter(([, place]) => place < size), [performance.now(), size]];
  let at = performance.now();
  let looked = size;
  let closed = false;

  /** Players want a few parts in advance: seconds of a stream, segments of a list. */
  function since(ms: number): number {
    const from = marks.findLastIndex(([t]) => t <= performance.now() - ms);
    const place = marks[Math.max(0, Math.min(from, marks.length - 3))]![1];
    return place - (place % PACKET);
  }

  /** A disk that was taken out and is back has the file, but not for the old handle, nor always all of it. */
  async function reopen(): Promise<void> {
    const found = await open(file, "r+").catch(() => undefined);
    if (!found) return;
    void handle.close().catch(() => {});
    handle = found;
    const { size: there } = await found.stat();
    if (there < size) size = looked = there - (there % PACKET);
  }

  return {
    file,
    since,
    marksFrom(place) {
      const first = marks.findLastIndex(([, size]) => size <= place);
      return marks.slice(Math.max(0, first)).map(([at, size]) => [at, Math.max(0, size - place)]);
    },
    get size() {
      return size;
    },
    get at() {
      return at;
    },
    async write(...parts) {
      const length = sizeOf(parts);
      if (!length) return;
      if (size + length - looked > LOOK) {
        await spare(dirname(file));
        looked = size;
      }
      try {
        for (let done = 0; done < length; ) {
          const left = done ? [Buffer.concat(parts).subarray(done)] : parts;
          done += (await handle.writev(left, size + done)).bytesWritten;
        }
      } catch (e) {
        if (!isFull(e)) await reopen();
        throw e;
      }
      at = performance.now();
      if (at - marks.at(-1)![0] >= 1000) marks.push([at, size]);
      size += length;
      grown.emit("more");
    },
    async clear() {
      await handle.truncate(0);
      size = looked = 0;
      marks.splice(0, marks.length, [performance.now(), 0]);
    },
    async back(bytes) {
      const length = Math.min(bytes, size);
      const { buffer } = await handle.read(Buffer.alloc(length), 0, length, size - length);
      size -= length;
      return buffer;
    },
    async close() {
      if (closed) return;
      closed = true;
      await handle.truncate(size).catch(() => {});
      await handle.close();
      grown.emit("more");
    },
    async *follow(place, gone) {
      const reader = await open(file);
      try {
        while (!gone.aborted) {
          const length = Math.min(size - place, 256 << 10);
          if (length > 0) {
            const { bytesRead, buffer } = await reader.read(Buffer.allocUnsafe(length), 0, length, place);
            place += bytesRead;
            yield buffer.subarray(0, bytesRead);
          } else if (closed) return;
          else await once(grown, "more", { signal: gone }).catch(() => {});
        }
      } finally {
        await reader.close();
      }
    },
  };
}
