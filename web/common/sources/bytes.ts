import { Refusal } from "../../js/lib/refusals";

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
