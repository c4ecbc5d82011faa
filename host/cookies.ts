import { hold } from "../web/js/lib/objects";

/*
 * Some providers know their viewer by a cookie, which they set with a redirect or a list, and refuse what comes without
 * it. They are kept in memory only, and go back to the server and folder that they came from.
 */

interface Cookie {
  pair: string;
  path: string;
  secure: boolean;
  end: number;
}

const MOST_SERVERS = 200;
const MOST = 50;
const LONGEST = 4096;
/** What opens a host like this one: it shares the name of its server with every other program here. */
const OURS = /^vyn\d*$/i;

const nameOf = (pair: string): string => pair.split("=", 1)[0]!.trim();

const isIn = (path: string, folder: string): boolean =>
  path === folder || path.startsWith(folder.endsWith("/") ? folder : `${folder}/`);

export function cookieJar() {
  const servers = new Map<string, Map<string, Cookie>>();

  function keep(url: URL, line: string): void {
    const [pair = "", ...attributes] = line.split(";").map((part) => part.trim());
    const name = nameOf(pair);
    // What can't be sent back would spoil every request to come.
    if (!name || OURS.test(name) || pair.length > LONGEST || !/^[\x20-\x7e]+=[\x20-\x7e]*$/.test(pair))
      return;
    const told = new Map(
      attributes.map((a) => [nameOf(a).toLowerCase(), a.slice(a.indexOf("=") + 1).trim()]),
    );
    const given = told.get("path");
    const path = given?.startsWith("/") ? given : url.pathname.replace(/\/[^/]*$/, "") || "/";
    const age = told.get("max-age");
    const until = age === undefined ? Date.parse(told.get("expires") ?? "") : Date.now() + Number(age) * 1000;
    const end = Number.isNaN(until) ? Number.POSITIVE_INFINITY : until;
    const cookies = servers.get(url.hostname) ?? new Map<string, Cookie>();
    hold(cookies, `${name};${path}`, { pair, path, secure: told.has("secure"), end }, MOST);
    hold(servers, url.hostname, cookies, MOST_SERVERS);
  }

  return {
    /** Keeps what an answer from `url` sets. */
    take(url: URL, lines: string | string[] = []): void {
      for (const line of [lines].flat()) keep(url, line);
    },
    /** The cookies for a request to `url`, after those that its caller gives, which hold. */
    with(url: URL, given = ""): string {
      const names = new Set(given.split(";").map(nameOf));
      const own = [...(servers.get(url.hostname)?.values() ?? [])].filter(
        ({ pair, path, secure, end }) =>
          end > Date.now() &&
          isIn(url.pathname, path) &&
          (!secure || url.protocol === "https:") &&
          !names.has(nameOf(pair)),
      );
      return [given, ...own.map(({ pair }) => pair)].filter(Boolean).join("; ");
    },
  };
}
