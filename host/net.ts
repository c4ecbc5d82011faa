import type { Socket } from "node:net";
import type { Readable } from "node:stream";
import { pipeline, Transform } from "node:stream";
import { createBrotliDecompress, createGunzip, createInflate } from "node:zlib";
import {
  Agent,
  buildConnector,
  type Dispatcher,
  EnvHttpProxyAgent,
  ProxyAgent,
  request,
  Socks5ProxyAgent,
} from "undici";
import { type Cause, Refusal, sentence } from "../web/js/lib/refusals";
import { type Places, reroute } from "../web/js/lib/reroute";
import { cookieJar } from "./cookies";
import { proxyOf } from "./ops/secrets";

export interface Asking {
  method?: string;
  headers?: Record<string, string | undefined>;
  body?: string | Uint8Array;
  signal?: AbortSignal;
  /** Longest silence, ms: before the answer begins, and then between two of its parts. 0: the caller decides. */
  silence?: number;
  /** Another device at home: neither proxy nor redirects. */
  near?: boolean;
}

export interface Reached {
  status: number;
  headers: Record<string, string | string[] | undefined>;
  /** As it came: see `unpacked`. Whoever doesn't read it to its end destroys it. */
  body: Readable;
  /** The address that answered, after redirects. */
  url: string;
}

const AGENTS: Record<string, string> = {
  chrome: `Mozilla/5.0 (${process.platform === "win32" ? "Windows NT 10.0; Win64; x64" : "X11; Linux x86_64"}) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/140.0.0.0 Safari/537.36`,
  vlc: "VLC/3.0.21 LibVLC/3.0.21",
  kodi: "Kodi/21.2 (X11; Linux x86_64) App_Bitness/64",
  smarters: "IPTVSmartersPlayer",
  okhttp: "okhttp/4.12.0",
};

/** The user agent that the options name. */
export function userAgent(config: Readonly<Record<string, unknown>>): string {
  const own = String(config.uaCustom ?? "").replace(/[^\x20-\x7e]/g, "");
  return (config.ua === "custom" && own.trim()) || AGENTS[String(config.ua)] || AGENTS.chrome!;
}

/** Longer than any head that the parser takes. */
const MOST_HEAD = 65_536;

/** The head of an answer without what browsers forgive: the parser refuses a length told twice, or a name in two words. */
function mended(head: string): string {
  const isChunked = /^transfer-encoding[ \t]*:.*chunked/im.test(head);
  const lengths = new Set<string>();
  const [status = "", ...lines] = head.split("\n");
  const kept = lines.flatMap((line) => {
    const [, name, value] = /^([^:\s][^:]*?)[ \t]*:(.*)$/s.exec(line) ?? [];
    if (!name) return [line];
    if (/\s/.test(name)) return [];
    if (name.toLowerCase() === "content-length") {
      if (isChunked || lengths.has(value!.trim())) return [];
      lengths.add(value!.trim());
    }
    return [`${name}:${value}`];
  });
  // Old radio servers begin so what is otherwise an answer like any other.
  return [status.replace(/^ICY /, "HTTP/1.0 "), ...kept].join("\n");
}

const REQUEST = /^[A-Z]+ \S+ HTTP\/1\.1\r\n/;

/** Mends the head of every answer that comes over a connection. It may come in parts. */
function mendHeads(socket: Socket): void {
  const read = socket.read.bind(socket);
  const write = socket.write.bind(socket) as (...args: unknown[]) => boolean;
  /** What has come of a head. Nothing while a body comes. */
  let come: Buffer | undefined;
  // The next request is sent when the answer to the last one is over.
  socket.write = (...args: unknown[]) => {
    if (typeof args[0] === "string" && REQUEST.test(args[0])) come = Buffer.alloc(0);
    return write(...args);
  };
  socket.read = (size) => {
    for (;;) {
      const part: Buffer | null = read(size);
      if (!part || !come) return part;
      const all = Buffer.concat([come, part]);
      const [head] = /^.*?\n\r?\n/s.exec(all.toString("latin1", 0, MOST_HEAD)) ?? [];
      come = head || all.length >= MOST_HEAD ? undefined : all;
      const now = head && mended(head);
      if (now !== head) return Buffer.concat([Buffer.from(now!, "latin1"), all.subarray(head!.length)]);
      if (!come) return all;
    }
  };
}

const LIMIT = { timeout: 15_000 };
const reach = buildConnector(LIMIT);
const CONNECT: { connect: buildConnector.connector } = {
  connect: (to, done) =>
    reach(to, (...found) => {
      if (found[1]) mendHeads(found[1]);
      done(...found);
    }),
};

/** The way out that the options choose. It throws when the proxy's address can't be one. */
export function wayOut(config: Readonly<Record<string, unknown>>, key: () => Buffer): Dispatcher {
  if (config.proxyMode === "direct") return new Agent(CONNECT);
  const host = config.proxyMode === "custom" ? proxyOf(config, key) : "";
  if (!host) return new EnvHttpProxyAgent({ ...CONNECT, requestTls: LIMIT, proxyTunnel: false });
  const url = new URL(/^\w+:\/\//.test(host) ? host : `http://${host}`);
  if (/^socks5?h?:$/.test(url.protocol))
    return new Socks5ProxyAgent(url.href.replace(/^\w+:/, "socks5:"), CONNECT);
  if (!/^https?:$/.test(url.protocol)) throw new Error(`proxy: ${url.protocol}`);
  return new ProxyAgent({ uri: url.href, proxyTunnel: false });
}

const isLoopback = (host: string) => /^(localhost|127(\.\d+){3}|\[::1\])$/.test(host);
/** A part of an address as it was typed: many people don't escape a "%" in a password. */
const unescaped = (part: string) => {
  try {
    return decodeURIComponent(part);
  } catch {
    return part;
  }
};
const REDIRECTS = new Set([301, 302, 303, 307, 308]);

/**
 * Asks in the name of the options given by `options`, which may change between two requests. Without a way out only
 * what is near can be reached.
 */
export function outside(options: () => { agent: string; way?: Dispatcher }, places?: Places) {
  const direct = new Agent(CONNECT);
  const cookies = cookieJar();

  return async (url: string, how: Asking = {}): Promise<Reached> => {
    let { method = "GET", body } = how;
    let headers: Record<string, string> = { accept: "*/*", "user-agent": options().agent };
    for (const [name, value] of Object.entries(how.headers ?? {}))
      if (value !== undefined) headers[name.toLowerCase()] = value;
    let to = new URL(url);

    for (let hop = 0; hop < 10; hop++) {
      if (!/^https?:$/.test(to.protocol)) throw new Error("adresse refusée");
      if (to.username) {
        const account = `${unescaped(to.username)}:${unescaped(to.password)}`;
        headers.authorization ??= `Basic ${Buffer.from(account).toString("base64")}`;
        to.username = to.password = "";
      }
      const there = new URL(reroute(to.href, places));
      const dispatcher = how.near || isLoopback(there.hostname) ? direct : options().way;
      if (!dispatcher) throw new Error("adresse du proxy incorrecte");
      const silence = how.silence ?? 60_000;
      // A server that can't be reached is silent too: connecting counts.
      const late = new AbortController();
      const timer = silence && setTimeout(() => late.abort(new DOMException("", "TimeoutError")), silence);
      const cookie = how.near ? headers.cookie : cookies.with(to, headers.cookie);
      const answer = await request(there, {
        dispatcher,
        method: method as Dispatcher.HttpMethod,
        headers: cookie ? { ...headers, cookie } : headers,
        body,
        signal: how.signal ? AbortSignal.any([how.signal, late.signal]) : late.signal,
        headersTimeout: 0,
        bodyTimeout: silence,
      }).finally(() => clearTimeout(timer));
      if (!how.near) cookies.take(to, answer.headers["set-cookie"]);
      // Whoever lets go of a body early is not to be bothered with its end.
      answer.body.on("error", () => {});
      const next = answer.headers.location;
      if (
        how.near ||
        !REDIRECTS.has(answer.statusCode) ||
        typeof next !== "string" ||
        !URL.canParse(next, to)
      )
        return { status: answer.statusCode, headers: answer.headers, body: answer.body, url: to.href };

      await answer.body.dump({ limit: 65_536, signal: AbortSignal.timeout(2000) }).catch(() => {});
      const from = to;
      to = new URL(next, from);
      if (to.origin !== from.origin) {
        const { authorization: _a, cookie: _c, ...rest } = headers;
        headers = rest;
      }
      if (answer.statusCode === 303 || (answer.statusCode < 303 && method === "POST")) {
        method = method === "HEAD" ? "HEAD" : "GET";
        body = undefined;
      }
    }
    throw new Error("trop de redirections");
  };
}

/** Aborted with `signal`, or after `ms`. `any` alone lets go of a timeout, which then may never come. */
export function within(signal: AbortSignal, ms: number): AbortSignal {
  const late = new AbortController();
  setTimeout(() => late.abort(new DOMException("", "TimeoutError")), ms).unref();
  return AbortSignal.any([signal, late.signal]);
}

/** The body without the packing that the server put on it for the way. */
export function unpacked({ headers, body }: Reached): Readable {
  const packing = String(headers["content-encoding"] ?? "").toLowerCase();
  const open = /gzip/.test(packing)
    ? createGunzip()
    : packing === "br"
      ? createBrotliDecompress()
      : packing === "deflate"
        ? createInflate()
        : undefined;
  return open ? pipeline(body, open, () => {}) : body;
}

/** The same body, broken off beyond `most` bytes. */
export function upTo(body: Readable, most: number): Readable {
  let size = 0;
  const count = new Transform({
    transform(part: Buffer, _, done) {
      size += part.length;
      done(size > most ? new Refusal("endless") : null, part);
    },
  });
  return pipeline(body, count, () => {});
}

/** Reads a whole body, up to `most` bytes. */
export async function whole(body: Readable, most: number): Promise<Buffer> {
  const parts: Buffer[] = [];
  let size = 0;
  for await (const part of body as AsyncIterable<Buffer>) {
    if ((size += part.length) > most) {
      body.destroy();
      throw new Refusal("endless");
    }
    parts.push(part);
  }
  return Buffer.concat(parts);
}

const CAUSES: [codes: RegExp, Cause][] = [
  [/^ENOTFOUND$/, "name"],
  [/^ECONNREFUSED$/, "closed"],
  [/^(EAI_AGAIN|ENETUNREACH|EHOSTUNREACH|ENETDOWN)$/, "offline"],
  [/TIMEOUT|ETIMEDOUT/, "late"],
  [/^(ECONNRESET|EPIPE|UND_ERR_SOCKET)$/, "cut"],
  [/CERT|SIGN|TLS|SSL/, "certificate"],
];

/** Why nobody answered; nothing when that can't be told. */
export function causeOfError(e: unknown): Cause | undefined {
  const { code, message, name } = e as NodeJS.ErrnoException;
  if (name === "TimeoutError") return "late";
  if (/HTTP Tunneling/.test(message)) return "proxy";
  return CAUSES.find(([codes]) => codes.test(code ?? ""))?.[1];
}

/** The same in a few words for the user. */
export function reason(e: unknown): string {
  const cause = causeOfError(e);
  return cause ? sentence(cause, "brief") : (e as Error).message || sentence("offline", "brief");
}
