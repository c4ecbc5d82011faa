import "../../js/polyfills";
import { Refusal } from "../../js/lib/refusals";
import { request } from "../../js/net";
import { bytes } from "./bytes";

/* Receives large answers. Each question brings the port for what comes of it; any word from there ends it. */

export interface Question {
  url: string;
  /** The way to providers that the page has. */
  relay: typeof __vynRelay;
  most?: number | undefined;
}

export type Word =
  | { ok: boolean; status: number }
  | { head: Uint8Array }
  /** Bytes that came since the last such word. */
  | { came: number }
  | { body: Blob }
  /** Without a cause nobody knows more. */
  | { why: Refusal["why"] | undefined };

/** How often it tells what came, ms. */
const PACE = 200;

self.onmessage = async ({ data, ports }: MessageEvent<Question>) => {
  const port = ports[0]!;
  const say = (word: Word) => port.postMessage(word);
  const stop = new AbortController();
  port.onmessage = () => stop.abort();
  globalThis.__vynRelay = data.relay;
  let came = 0;
  let told = 0;
  const count = (n: number) => {
    came += n;
    if (performance.now() - told < PACE) return;
    say({ came });
    came = 0;
    told = performance.now();
  };
  try {
    const answer = await request(data.url, { signal: stop.signal });
    const { ok, status } = answer;
    say({ ok, status });
    if (!ok) return stop.abort();
    say({ body: await bytes(answer, { most: data.most, look: (head) => say({ head }), came: count }) });
  } catch (e) {
    say({ why: e instanceof Refusal ? e.why : undefined });
  }
};
