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

/** `fetch` to a provider. It rejects when the provider can't be reached; any status is an answer. */
export const request = (url: string, init?: RequestInit): Promise<Response> => fetch(via(url), init);

/** The provider's own address that answered, after redirects: relative addresses count from it. */
export function finalUrl(answer: Response, asked: string): string {
  if (!globalThis.__vynRelay) return answer.url || asked;
  return answer.headers.get("x-final-url") || asked;
}
