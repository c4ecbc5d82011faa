import { type Cause, Refusal } from "./lib/refusals";
import { reroute } from "./lib/reroute";

/**
 * The way to a provider. On a device that is the address itself. In a browser most providers refuse a page's
 * requests, so a PC's host relays them. The answer is absolute: workers need it so.
 */
export function via(url: string): string {
  const relay = globalThis.__vynRelay;
  return relay && /^https?:/i.test(url) ? new URL(relay + encodeURIComponent(url), location.href).href : url;
}

/** The address for a frame of another site, which no host can ask for in the page's place. */
export const frameUrl = (url: string): string => reroute(url, globalThis.__vynOutside);

/**
 * `fetch` to a provider. It rejects when the provider can't be reached, with the cause where the host can tell; any
 * status is an answer.
 */
export async function request(url: string, init?: RequestInit): Promise<Response> {
  const to = via(url);
  if (to === url) return fetch(url, init);
  const headers = new Headers(init?.headers);
  headers.set("x-why", "1");
  const answer = await fetch(to, { ...init, headers });
  const cause = answer.headers.get("x-unreached");
  if (cause) throw new Refusal(cause as Cause);
  return answer;
}
