/*
 * Drives the guide worker as the page does, in a real browser, and compares its answers. `parse`
 * starts a new worker and leaves it in `worker`, so a later `ask` in the same test reaches the
 * state which that parse left behind.
 */
import { afterEach, expect, it } from "vitest";
import type { GuideParseRequest } from "./types/guide";

let worker: Worker;

/**
 * The handlers are replaced on each call and the promise takes the first answer, so questions must
 * be awaited one by one.
 */
function ask(message: object, transfer: Transferable[] = []): Promise<unknown> {
  return new Promise((done, fail) => {
    worker.onmessage = (e) => done(e.data);
    worker.onerror = (e) => fail(new Error(e.message));
    worker.postMessage(message, transfer);
  });
}

/**
 * The buffer is transferred and unusable afterwards, which is why tests that share `guide` pass a
 * copy.
 */
function parse(bytes: Uint8Array<ArrayBuffer>, o: Partial<GuideParseRequest> = {}): Promise<unknown> {
  worker = new Worker(new URL("./epg.worker.ts", import.meta.url), { type: "module" });
  const request: GuideParseRequest = {
    buf: bytes.buffer,
    now: Date.UTC(2024, 0, 31, 20),
    off: 0,
    ar: [],
    ...o,
  };
  return ask(request, [bytes.buffer]);
}
afterEach(() => worker.terminate());

/**
 * On an ordinary object, assigning to `__proto__` would set the prototype, and `Object.entries`
 * would list nothing.
 */
const guide = new TextEncoder().encode(
  '<programme start="20240131203000 +0000" stop="20240131213000 +0000" channel="__proto__"><title>A</title></programme>',
);

it("hands the guide over at once, odd ids included", async () => {
  const { E, kept } = (await parse(guide.slice())) as { E: object; kept: number };
  expect(kept).toBe(1);
  expect(Object.entries(E)).toMatchObject([["__proto__", [{ t: "A" }]]]);
});

it("holds the guide back until it is asked for, once", async () => {
  expect(await parse(guide.slice(), { lazy: true })).toEqual({ ready: true, kept: 1, total: 1 });
  expect(await ask({ give: true })).toMatchObject({ kept: 1, total: 1, skipped: 0 });
  // Giving the guide away clears it in the worker, so a second request fails.
  expect(await ask({ give: true })).toEqual({ error: "guide perdu" });
});

it("reads a packed guide that something follows, but not one that ends too early", async () => {
  const one = new TextDecoder().decode(guide);
  const text = `<tv>${Array.from({ length: 20_000 }, (_, i) => one.replace("A", `Film ${i ** 3}`)).join("")}</tv>`;
  const zip = new Blob([text]).stream().pipeThrough(new CompressionStream("gzip"));
  const packed = new Uint8Array(await new Response(zip).arrayBuffer());
  // A hundred bytes of filler follow the packed data here; below, the last hundred are cut off
  // instead.
  const followed = new Uint8Array(packed.length + 100).fill(10);
  followed.set(packed);
  expect(await parse(followed)).toMatchObject({ total: 20_000 });
  expect(await parse(packed.slice(0, -100))).toEqual({ error: "fichier compressé abîmé" });
});

it("says why a damaged guide failed", async () => {
  expect(await parse(new Uint8Array([0x1f, 0x8b, 8, 0, 1, 2, 3]))).toEqual({
    error: "fichier compressé abîmé",
  });
});
