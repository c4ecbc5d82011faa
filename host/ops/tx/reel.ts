import type { IncomingMessage, ServerResponse } from "node:http";
import type { Readable } from "node:stream";
import { first } from "./first";

/** Bytes kept behind the reader: what a browser may have dropped again when it comes back. */
const BEHIND = 32 << 20;
/** How long a page may be away. Browsers hang up when they have read enough, and call again later. */
const AWAY = 8000;

export interface Reel {
  /** Answers one request for it, whatever part it asks for. False when that part is gone. */
  serve(req: IncomingMessage, res: ServerResponse): boolean;
  /** Nobody reads it now. */
  readonly idle: boolean;
  end(): void;
}

export interface ReelOptions {
  film: Readable;
  /** After the film's last byte: whether that was its end, and not a failure. */
  whole(): boolean;
  /** Surely more bytes than there will be. */
  size: number;
  /** The page has hung up, or is back. What can't wait answers false and ends. */
  rest(away: boolean): boolean;
  onEnd(): void;
}

const GAP = 2 ** 30;

/**
 * Bytes `from` to `to` of the empty elements that fill `total` bytes after a Matroska file. Players skip each at
 * once; longer ones than these they don't take.
 */
export function filling(total: number, from: number, to: number): Buffer {
  const out = Buffer.alloc(to - from);
  const count = Math.max(1, Math.floor(total / GAP));
  for (let k = Math.max(0, Math.floor(from / GAP) - 1); k < count && k * GAP < to; k++) {
    const head = Buffer.from([0xec, 1, 0, 0, 0, 0, 0, 0, 0]);
    head.writeUInt32BE((k === count - 1 ? total - k * GAP : GAP) - head.length, 5);
    for (let i = 0, at = k * GAP - from; i < head.length; i++, at++)
      if (at >= 0 && at < out.length) out[at] = head[i] ?? 0;
  }
  return out;
}

/**
 * A film while it is being converted, as if it were a file. Browsers only jump properly in what they take for a
 * file: it has a size, and any part of it can be asked for. Nobody knows the size yet, so a larger one is told, and
 * the rest is filled with nothing.
 */
export function makeReel({ film, whole, size, rest, onEnd }: ReelOptions): Reel {
  const parts: Buffer[] = [];
  /** Position of the first part that is kept, and of what comes next from the film. */
  let start = 0;
  let edge = 0;
  /** The film is over; `edge` is its length. */
  let complete = false;
  let over = false;
  let reader: ServerResponse | undefined;
  let timer: NodeJS.Timeout | undefined;

  film.once("end", () => {
    complete = whole();
  });

  function end() {
    if (over) return;
    over = true;
    clearTimeout(timer);
    onEnd();
    film.destroy();
    reader?.destroy();
  }

  /** What comes at `at`; nothing after the end. */
  async function next(at: number): Promise<Buffer | undefined> {
    for (;;) {
      let from = start;
      for (const part of parts) {
        if (at < from + part.length) return part.subarray(at - from);
        from += part.length;
      }
      const part: Buffer | null = film.read();
      if (part) {
        parts.push(part);
        edge += part.length;
        while (edge - start > BEHIND && parts.length > 1) start += parts.shift()?.length ?? 0;
      } else if (complete && at < size) {
        return filling(size - edge, at - edge, Math.min(at - edge + 65_536, size - edge));
      } else if (film.readableEnded || film.destroyed) return;
      else await first(film, "readable", "end", "close");
    }
  }

  async function send(res: ServerResponse, from: number) {
    for (let at = from; ; ) {
      const part = await next(at);
      if (reader !== res || res.destroyed) return;
      // The browser tells a failure from the end by the way in which the connection ends.
      if (!part) return complete ? res.end() : res.destroy();
      at += part.length;
      if (!res.write(part)) await first(res, "drain", "close");
    }
  }

  return {
    end,
    get idle() {
      return !reader;
    },
    serve(req, res) {
      const from = Number(/^bytes=(\d+)-/.exec(req.headers.range ?? "")?.[1] ?? 0);
      if (over || from < start) return false;
      clearTimeout(timer);
      reader?.destroy();
      reader = res;
      rest(false);
      res.once("close", () => {
        if (reader !== res || over) return;
        reader = undefined;
        if (complete || rest(true)) timer = setTimeout(end, AWAY);
        else end();
      });
      res.writeHead(206, {
        "content-type": "video/x-matroska",
        "content-length": size - from,
        "content-range": `bytes ${from}-${size - 1}/${size}`,
        "accept-ranges": "bytes",
        "cache-control": "no-store",
      });
      void send(res, from);
      return true;
    },
  };
}
