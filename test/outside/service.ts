import type { Work } from "./works";

/** One request to a service, with the host name that it was meant for. */
export interface Call {
  /** Who asks: see `keeper`. */
  who: object;
  method: string;
  host: string;
  path: string;
  query: URLSearchParams;
  headers: Readonly<Record<string, string | string[] | undefined>>;
  body: string;
  /** Films, or series, that a search for these words finds here. */
  search(words: string, serie: boolean, year?: number): Work[];
  /** The title that a question begins with, when it is known here. */
  named(question: string, serie: boolean): Work | undefined;
  /** What the embedded player is to do wrong. */
  player?: { error: number; unasked?: boolean };
}

export interface Reply {
  body: string | Buffer;
  type: string;
  status?: number;
  headers?: Record<string, string>;
}

export type Answer = (call: Call, ...parts: string[]) => Reply | undefined;

/** An outside service: one file, and one line in the server's list. */
export interface Service {
  hosts: readonly string[];
  /** Paths, and what answers them. Whatever fits none is answered with 404. */
  routes: readonly (readonly [path: RegExp, answer: Answer])[];
  /** How this service words a refusal, for the reason that a test names where a status has several. */
  refusal?(status: number, reason?: string): Reply;
}

/** What a service remembers between requests: each who asks has his own. */
export function keeper<T>(make: () => T): (call: Pick<Call, "who">) => T {
  const kept = new WeakMap<object, T>();
  return ({ who }) => {
    if (!kept.has(who)) kept.set(who, make());
    return kept.get(who)!;
  };
}

export const json = (body: unknown, status = 200): Reply => ({
  body: JSON.stringify(body),
  type: "application/json; charset=utf-8",
  status,
});
export const page = (body: string, status = 200): Reply => ({
  body,
  type: "text/html; charset=utf-8",
  status,
});
export const picture = (body: Buffer): Reply => ({
  body,
  type: "image/png",
  headers: { "cache-control": "max-age=86400" },
});

/** Text as sites write it into their markup. */
export const esc = (text: string): string =>
  text
    .replaceAll("&", "&amp;")
    .replaceAll('"', "&quot;")
    .replaceAll("'", "&#39;")
    .replaceAll("<", "&lt;")
    .replaceAll(">", "&gt;");

const MONTHS = "janvier février mars avril mai juin juillet août septembre octobre novembre décembre".split(
  " ",
);

/** "2003-05-16" as people write it. */
export function written(date: string): string {
  const [year, month, day] = date.split("-");
  return `${day} ${MONTHS[Number(month) - 1]} ${year}`;
}

/** Letters and hyphens only, as in the addresses of pages. */
export const slug = (text: string): string =>
  text
    .normalize("NFD")
    .replace(/[\u0300-\u036f]/g, "")
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-|-$/g, "");
