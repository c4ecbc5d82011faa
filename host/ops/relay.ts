import type { ServerResponse } from "node:http";
import { pipeline } from "node:stream";
import { causeOfError, whole } from "../net";
import { type MakeRoom, webUrl } from "../room";

/** What a page's own code may say to a provider. Cookies and where the page lives stay here. */
const TO_PROVIDER = ["accept", "accept-encoding", "authorization", "content-type", "if-range", "range"];
const TO_PAGE = [
  "accept-ranges",
  "content-encoding",
  "content-length",
  "content-range",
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
        if (!webUrl(url)) return void res.writeHead(400).end();
        const gone = new AbortController();
        res.once("close", () => gone.abort());
        const headers = Object.fromEntries(TO_PROVIDER.map((n) => [n, req.headers[n]?.toString()]));
        const method = req.method ?? "GET";
        try {
          const body = /^(GET|HEAD)$/.test(method) ? undefined : await whole(req, 64 << 20);
          // The page decides how long it waits.
          const answer = await host.ask(url, { method, headers, body, signal: gone.signal, silence: 0 });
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
          pipeline(answer.body, res, () => {});
        } catch (e) {
          breakOff(res, req.headers["x-why"] && (causeOfError(e) ?? "unreached"));
        }
      },
    },
  ],
});
