import { type Asking, ask, askLarge, json } from "../../common/sources";

/** How an answer is had: as JSON, as text, or as bytes that a worker reads piece by piece. */
const AS = {
  j: (url: string, how: Asking) => ask(url, json, how),
  t: (url: string, how: Asking) => ask(url, (answer) => answer.text(), how),
  b: (url: string, how: Asking) => askLarge(url, (body) => body, how),
};
type As = typeof AS;

/** Asks a provider, twice when it can't be reached. The reason of a failure is a French phrase for the user. */
export const get = <T extends keyof As>(url: string, type: T, ms?: number, tries = 2): ReturnType<As[T]> =>
  AS[type](url, { voice: "tv", ms, tries }) as ReturnType<As[T]>;
