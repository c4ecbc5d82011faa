import { createReadStream } from "node:fs";
import { stat } from "node:fs/promises";
import type { IncomingMessage, ServerResponse } from "node:http";
import { extname } from "node:path";
import { pipeline } from "node:stream/promises";

const TYPES: Record<string, string> = {
  ".ts": "video/mp2t",
  ".mp4": "video/mp4",
  ".m4v": "video/mp4",
  ".mov": "video/quicktime",
  ".mkv": "video/x-matroska",
  ".webm": "video/webm",
  ".aac": "audio/aac",
  ".mp3": "audio/mpeg",
};

/** First and last byte that a request wants; nothing when there is no such part. */
export function partOf(range: string | undefined, size: number): [from: number, to: number] | undefined {
  const [, a = "", b = ""] = /^bytes=(\d*)-(\d*)$/.exec(range ?? "") ?? [];
  const from = a ? Number(a) : b ? Math.max(0, size - Number(b)) : 0;
  const to = a && b ? Math.min(Number(b), size - 1) : size - 1;
  return from <= to ? [from, to] : undefined;
}

/** Serves a file, or the part of it that is asked for. */
export async function serveFile(req: IncomingMessage, res: ServerResponse, file: string): Promise<void> {
  const { size } = await stat(file);
  const { range } = req.headers;
  const part = partOf(range, size);
  if (!part) return void res.writeHead(416, { "content-range": `bytes */${size}` }).end();
  const [start, end] = part;
  res.writeHead(range ? 206 : 200, {
    "content-type": TYPES[extname(file).toLowerCase()] ?? "application/octet-stream",
    "content-length": end - start + 1,
    "accept-ranges": "bytes",
    "cache-control": "no-store",
    ...(range && { "content-range": `bytes ${start}-${end}/${size}` }),
  });
  if (req.method === "HEAD") return void res.end();
  // The page may let go at any time.
  await pipeline(createReadStream(file, { start, end, highWaterMark: 1 << 18 }), res).catch(() => {});
}
