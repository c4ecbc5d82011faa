import { causeOf, Refusal, type Voice } from "../lib/refusals";
import { request } from "../net";
import { sleep } from "../util";

export interface Asking {
  /** In whose words a failure is told. */
  voice?: Voice;
  /** Time for one whole answer, ms. */
  ms?: number;
  /** Requests in all while nobody answers. */
  tries?: number;
  /** Ends the time early, for all requests. */
  stop?: AbortSignal;
}

/** Asks a provider, and reads its answer to the end. It fails with a `Refusal`, whose message is for the user. */
export async function ask<T>(
  url: string,
  read: (answer: Response) => Promise<T>,
  { voice, ms = 90_000, tries = 1, stop: early }: Asking = {},
): Promise<T> {
  for (let left = tries - 1; ; left--) {
    const stop = new AbortController();
    let late = false;
    const end = () => {
      late = true;
      stop.abort();
    };
    const timer = setTimeout(end, ms);
    early?.addEventListener("abort", end);
    let answer: Response | undefined;
    let failure: Refusal;
    try {
      answer = await request(url, { signal: stop.signal });
      if (answer.ok) return await read(answer);
      const { status } = answer;
      failure = new Refusal(causeOf(status), voice, status);
      // A server that is busy gets one more chance, its last, whatever happened before.
      if (status >= 500 && tries > 1) left = tries = 1;
      else left = 0;
    } catch (e) {
      const known = !late && e instanceof Refusal;
      failure = new Refusal(late ? "late" : known ? e.why : "unreached", voice);
      // What came was no use, and would be none again.
      if (known && answer) left = 0;
    } finally {
      clearTimeout(timer);
      early?.removeEventListener("abort", end);
      // The rest of an answer would keep one of the account's connections.
      stop.abort();
    }
    if (left < 1 || early?.aborted) throw failure;
    await sleep(1500);
  }
}

/** The answer as JSON. */
export async function json(answer: Response): Promise<unknown> {
  const text = await answer.text();
  try {
    return JSON.parse(text);
  } catch {
    throw new Refusal("unreadable");
  }
}

/** Guides have gigabytes at most. What is longer doesn't end: the address is that of a channel. */
const MOST = 2 ** 32;
/** Enough for the first 4000 characters of any text. */
const HEAD = 16_000;

export interface Taking {
  /** The answer is refused beyond these bytes, counted after unpacking. */
  most?: number;
  /** Sees the beginning as soon as it is there. What it throws ends the answer. */
  look?(head: Uint8Array): void;
  /** Told of every part that comes. */
  came?(bytes: number): void;
}

/** The bytes of a large answer; the browser may keep them on the disk. */
export async function bytes(answer: Response, { most = MOST, look, came }: Taking = {}): Promise<Blob> {
  const head = new Uint8Array(HEAD);
  let size = 0;
  /** Browsers hide why a stream was broken off. */
  let fault: unknown;
  const see = (part: Uint8Array) => {
    if (look && size < HEAD) head.set(part.subarray(0, HEAD - size), size);
    const before = size;
    size += part.length;
    came?.(part.length);
    if (size > most) throw new Refusal("endless");
    if (before < HEAD && size >= HEAD) look?.(head);
  };
  const through = new TransformStream<Uint8Array<ArrayBuffer>, Uint8Array<ArrayBuffer>>({
    transform(part, out) {
      try {
        see(part);
      } catch (e) {
        fault = e;
        throw e;
      }
      out.enqueue(part);
    },
  });
  const body = await new Response(answer.body?.pipeThrough(through)).blob().catch((e) => {
    throw fault ?? e;
  });
  if (size < HEAD) look?.(head.subarray(0, size));
  return body;
}
