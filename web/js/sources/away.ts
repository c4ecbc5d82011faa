/*
 * Fetches a large answer in a worker and hands it over in two steps: first the status, then a
 * promise for the body. Requests under way share one worker, but each has its own message channel
 * for status, progress, failure and the finished body. When the worker fails before a status came,
 * the page usually sends the request itself.
 */
import { Refusal } from "../lib/refusals";
import { request } from "../net";
import { bytes, type Taking } from "./bytes";
import type { Question, Word } from "./fetch.worker";

/* Large answers: a page that receives megabytes itself stands still for a moment with each. */

export interface Large {
  ok: boolean;
  status: number;
  /** Only of an answer that is `ok`. */
  body: Promise<Blob>;
}

let worker: Worker | undefined;
/** Answers under way. Without any, the worker goes. */
let open = 0;

/** Asks for a large answer. It fails as `request` does. */
export async function requestLarge(url: string, stop: AbortSignal, taking: Taking = {}): Promise<Large> {
  try {
    return await away(url, stop, taking);
  } catch (e) {
    // Only a failure before the status gets here; a later one rejects `body` and isn't tried
    // again.
    if (e instanceof Refusal || stop.aborted) throw e;
    // Some web views let only the page itself out.
    const answer = await request(url, { signal: stop });
    const { ok, status } = answer;
    return { ok, status, body: ok ? bytes(answer, taking) : new Promise(() => {}) };
  }
}

function away(url: string, stop: AbortSignal, { most, look, came }: Taking): Promise<Large> {
  const helper = (worker ??= new Worker(new URL("./fetch.worker.ts", import.meta.url), { type: "module" }));
  const { port1, port2 } = new MessageChannel();
  open++;
  return new Promise((answered, failed) => {
    let done = (_: Blob) => {};
    // Rejects the whole call until the status is in, and `body` from then on.
    let fail = failed;
    const end = () => {
      stop.removeEventListener("abort", cancel);
      helper.removeEventListener("error", broken);
      port1.postMessage(0);
      port1.close();
      // With two requests open, the first to end leaves 1 and the worker stays; the second leaves
      // 0 and stops it.
      if (--open) return;
      helper.terminate();
      worker = undefined;
    };
    const refuse = (e: unknown) => {
      end();
      fail(e);
    };
    const cancel = () => refuse(stop.reason);
    const broken = () => refuse(new Error("lecture impossible"));
    const hear = (word: Word) => {
      if ("status" in word) {
        const { status } = word;
        const ok = status >= 200 && status < 300;
        const body = new Promise<Blob>((resolve, reject) => {
          done = resolve;
          fail = reject;
        });
        // A failure may come before anyone waits for `body`: this keeps it from counting as
        // unhandled, and whoever awaits `body` still gets it.
        body.catch(() => {});
        answered({ ok, status, body });
        if (!ok) end();
      } else if ("head" in word) look?.(word.head);
      else if ("came" in word) came?.(word.came);
      else if ("why" in word) refuse(word.why ? new Refusal(word.why) : new Error("lecture impossible"));
      else {
        end();
        done(word.body);
      }
    };
    port1.onmessage = ({ data }: MessageEvent<Word>) => {
      try {
        hear(data);
      } catch (e) {
        refuse(e);
      }
    };
    stop.addEventListener("abort", cancel);
    // The worker is shared, so an error event from it fails every request still open.
    helper.addEventListener("error", broken);
    const question: Question = { url, relay: globalThis.__vynRelay, most };
    helper.postMessage(question, [port2]);
  });
}
