import { Refusal } from "../../js/lib/refusals";
import { request } from "../../js/net";
import { bytes, type Taking } from "./bytes";
import type { Question, Word } from "./fetch.worker";

/* Large answers: a page that receives megabytes itself stands still for a moment with each. */

export interface Large extends Pick<Response, "ok" | "status"> {
  body(): Promise<Blob>;
}

let worker: Worker | undefined;
/** Answers under way. Without any, the worker goes. */
let open = 0;
/** In Firefox what a worker has handed over goes with it. */
const stays = "mozInnerScreenX" in globalThis;

/** Asks for a large answer. It fails as `request` does. */
export async function requestLarge(url: string, stop: AbortSignal, taking: Taking = {}): Promise<Large> {
  try {
    return await away(url, stop, taking);
  } catch (e) {
    if (e instanceof Refusal || stop.aborted) throw e;
    // Some web views let only the page itself out.
    const answer = await request(url, { signal: stop });
    const { ok, status } = answer;
    return { ok, status, body: () => bytes(answer, taking) };
  }
}

async function away(url: string, stop: AbortSignal, { most, look, came }: Taking): Promise<Large> {
  const helper = (worker ??= new Worker(new URL("./fetch.worker.ts", import.meta.url), { type: "module" }));
  const { port1: port, port2 } = new MessageChannel();
  open++;
  const over = new AbortController();
  let failed = false;
  let begin = (_: Pick<Response, "ok" | "status">) => {};
  const answer = new Promise<Parameters<typeof begin>[0]>((done) => (begin = done));
  const body = new Promise<Blob>((done, fail) => {
    const broken = new Error("lecture impossible");
    stop.addEventListener("abort", () => fail(stop.reason));
    const end = () => {
      failed = true;
      fail(broken);
    };
    helper.addEventListener("error", end, { signal: over.signal });
    port.onmessage = ({ data }: MessageEvent<Word>) => {
      if ("status" in data) begin(data);
      else if ("came" in data) came?.(data.came);
      else if ("body" in data) done(data.body);
      else if ("why" in data) fail(data.why ? new Refusal(data.why) : broken);
      else
        try {
          look?.(data.head);
        } catch (e) {
          fail(e);
        }
    };
  }).finally(() => {
    port.postMessage(0);
    port.close();
    over.abort();
    if (--open || (stays && !failed)) return;
    helper.terminate();
    worker = undefined;
  });
  const question: Question = { url, relay: globalThis.__vynRelay, most };
  helper.postMessage(question, [port2]);
  // Before there is an answer, what ends its body ends all.
  const { ok, status } = await Promise.race([answer, body as Promise<never>]);
  return { ok, status, body: () => body };
}
