import { readJson } from "../../js/lib/json";
import { causeOf, Refusal, type Voice } from "../../js/lib/refusals";
import { request } from "../../js/net";
import { sleep } from "../../js/util";
import { type Large, requestLarge } from "./away";
import type { Taking } from "./bytes";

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
export const ask = <T>(url: string, read: (answer: Response) => Promise<T>, how?: Asking): Promise<T> =>
  askBy((signal) => request(url, { signal }), read, how);

/** The same for an answer of megabytes: it is received away from the page. */
export const askLarge = <T>(
  url: string,
  read: (body: Promise<Blob>) => Promise<T>,
  how?: Asking & Taking,
): Promise<T> =>
  askBy(
    (stop) => requestLarge(url, stop, how),
    (answer: Large) => read(answer.body()),
    how,
  );

async function askBy<A extends Pick<Response, "ok" | "status">, T>(
  send: (stop: AbortSignal) => Promise<A>,
  read: (answer: A) => Promise<T>,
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
    let answer: A | undefined;
    let failure: Refusal;
    try {
      answer = await send(stop.signal);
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
    // A signal tells only once: the next request would never hear of it.
    if (early?.aborted) throw failure;
  }
}

/** The answer as JSON. */
export async function json(answer: Response): Promise<unknown> {
  const text = await answer.text();
  try {
    return readJson(text);
  } catch {
    throw new Refusal("unreadable");
  }
}
