import type { ServerResponse } from "node:http";
import { finished, pipeline, Readable } from "node:stream";
import { causeOfError, type Reached, unpacked, whole } from "../net";
import { contend } from "../rivals";
import { type MakeRoom, webUrl } from "../room";
import { watch } from "../viewers";
import { justRefused, noteRefused, noteServed } from "./refused";
import { head } from "./tx/intake";

/** What a page's own code may say to a provider. Cookies and where the page lives stay here. */
const TO_PROVIDER = [
  "accept",
  "accept-encoding",
  "authorization",
  "content-type",
  "if-range",
  "range",
  "x-vyn-key",
];
const TO_PAGE = [
  "accept-ranges",
  "content-encoding",
  "content-length",
  "content-range",
  "date",
  "etag",
  "last-modified",
  "retry-after",
];

const PLAIN =
  /^(audio|video)\/|^image\/(?!svg)|^application\/(json|octet-stream|(x-|vnd\.apple\.)mpegurl|dash\+xml)\b/i;

/** The type under which a provider's answer may reach our origin: never one that a browser runs or lays out. */
export function harmless(type: string): string {
  if (PLAIN.test(type)) return type;
  const charset = /charset=[\w"-]+/i.exec(type)?.[0];
  return /^text\/|xml|javascript/i.test(type)
    ? `text/plain${charset ? `; ${charset}` : ""}`
    : "application/octet-stream";
}

/**
 * Fails the request. Pages' own code asks for the cause. Whatever else reads an address gets no status at all:
 * browsers ask again when a connection just ends, and the provider would be tried twice; an answer that contradicts
 * itself is final.
 */
function breakOff(res: ServerResponse, cause: string | undefined): void {
  if (res.headersSent) res.destroy();
  else if (cause) res.writeHead(502, { "x-unreached": cause }).end();
  else res.socket?.end("HTTP/1.1 200 OK\r\nContent-Length: 0\r\nContent-Length: 1\r\n\r\n");
}

/** Packets of a stream keep step, though it may begin in the middle of one. */
const inStep = (data: Buffer) =>
  [188, 192, 204].some((size) => {
    const sync = (at: number) => data[at] === 0x47;
    for (let i = 0; i < size && i + 2 * size < data.length; i++)
      if (sync(i) && sync(i + size) && sync(i + 2 * size)) return true;
    return false;
  });

/** Which player reads what begins so: one for playlists, one for streams, or the browser itself. */
function readerOf(start: Buffer, type: string): "hls" | "ts" | "native" | undefined {
  if (/^\s*#EXTM3U/.test(start.toString("utf8", 0, 50))) return "hls";
  if (inStep(start) || start.toString("latin1", 0, 3) === "FLV") return "ts";
  const known = /^(audio|video)\//i.test(type) && !/mpegurl|mp2t/i.test(type);
  return known || (start.length > 1000 && !/text|html|json|xml/i.test(type)) ? "native" : undefined;
}

/** A playlist that was turned down, for the player that reads it. */
let kept: { url: string; until: number; answer: Reached } | undefined;

function takeKept(url: string): Reached | undefined {
  if (kept?.url !== url || Date.now() > kept.until) return;
  const { answer } = kept;
  kept = undefined;
  return answer;
}

/**
 * The answer for a stream player, or the name of the one that reads it in its place: many addresses don't tell. A
 * playlist is then kept for a moment. Its player asks next, and some addresses answer only once.
 */
async function suited(url: string, answer: Reached, player: string): Promise<Reached | string> {
  const body = unpacked(answer);
  const reader = readerOf(await head(body), String(answer.headers["content-type"] ?? ""));
  const { "content-encoding": _e, "content-length": _l, ...headers } = answer.headers;
  const plain = body === answer.body ? answer : { ...answer, headers, body };
  if (!reader || reader === player) return plain;
  if (reader === "hls") {
    const text = Readable.from([await whole(body, 16 << 20)]);
    kept = { url, until: Date.now() + 5000, answer: { ...plain, body: text } };
  } else body.destroy();
  return reader;
}

/**
 * The way to providers for pages, which most of them refuse to answer directly. Their status passes unchanged;
 * when nobody answers, the page sees a broken connection, as it would without us. Many accounts allow one
 * connection, so the provider is let go the moment the page lets go.
 */
export const room: MakeRoom = (host) => ({
  routes: [
    {
      path: "/relay",
      async handle(req, res, { searchParams: q }) {
        const url = q.get("u");
        // As a port with a digit too many.
        if (!webUrl(url)) return void res.writeHead(400, { "x-unreached": "name" }).end();
        const gone = new AbortController();
        res.once("close", () => gone.abort());
        const headers = Object.fromEntries(TO_PROVIDER.map((n) => [n, req.headers[n]?.toString()]));
        const method = req.method ?? "GET";
        // The page's own code says what it asks for; a video element doesn't.
        const own = !!req.headers["x-why"];
        const last = own && headers.range === "bytes=0-0" ? justRefused(url) : undefined;
        if (last?.cause) return breakOff(res, last.cause);
        if (last) return void res.writeHead(last.status, { "cache-control": "no-store" }).end();
        try {
          const body = /^(GET|HEAD)$/.test(method) ? undefined : await whole(req, 64 << 20);
          // The page decides how long it waits.
          const how = { method, headers, body, signal: gone.signal, silence: 0 };
          // Players name themselves, or ask for a part of a film. Of a list they go on asking for the parts.
          const begins = q.get("for") || req.headers.range;
          const list = q.get("of");
          if (begins) host.giveWay?.();
          const asking = Promise.resolve(takeKept(url) ?? host.ask(url, how));
          if (begins || list) watch(list ?? url, gone.signal, asking);
          const broken = begins ? contend(host, url, asking) : undefined;
          const given = await asking;
          if (!own && given.status >= 400) noteRefused(url, given.status);
          else noteServed(url);
          const player = given.status < 300 && q.get("for");
          const answer = player ? await suited(url, given, player) : given;
          if (typeof answer === "string") return void res.writeHead(406, answer).end();
          // The page learns the true time from it: this machine's own would say nothing.
          res.sendDate = false;
          for (const name of TO_PAGE) {
            const value = answer.headers[name];
            if (value !== undefined) res.setHeader(name, value);
          }
          res.writeHead(answer.status, {
            "content-type": harmless(String(answer.headers["content-type"] ?? "")),
            "content-security-policy": "sandbox; default-src 'none'",
            "x-content-type-options": "nosniff",
            "cache-control": "no-store",
            "x-final-url": answer.url,
          });
          res.flushHeaders();
          // Told at once: when both sides have closed, nobody knows any more who hung up.
          finished(answer.body, (e) => e && !gone.signal.aborted && broken?.());
          pipeline(answer.body, res, () => {});
        } catch (e) {
          const cause = causeOfError(e) ?? "unreached";
          if (!own && !gone.signal.aborted) noteRefused(url, 0, cause);
          breakOff(res, own ? cause : undefined);
        }
      },
    },
  ],
});
