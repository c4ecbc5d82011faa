/* How the pages on a phone speak with the device that gave them: with the access code that opened them. */

/** A phone that slept doesn't hear of a lost connection: without an answer for `ms`, the device is away. */
async function ask(what: string, ms: number, how?: RequestInit): Promise<Response> {
  const late = new AbortController();
  const timer = setTimeout(() => late.abort(), ms);
  try {
    const answer = await fetch(`/api/${what}${location.search}`, { ...how, signal: late.signal }).catch(
      () => {
        throw new Error("pas de réponse");
      },
    );
    if (!answer.ok) throw new Error(`HTTP ${answer.status}`);
    return answer;
  } finally {
    clearTimeout(timer);
  }
}

/** True when the device refuses the code that opened this page: it has another one by now. */
export const isStale = (e: unknown): boolean => (e as Error).message === "HTTP 403";

/** It rejects with "HTTP " and the status when the device refuses. */
export const get = (what: string): Promise<Response> => ask(what, 5000);
export const post = (what: string, body: string, ms = 30_000): Promise<Response> =>
  ask(what, ms, { method: "POST", headers: { "content-type": "application/json" }, body });
