import { timingSafeEqual } from "node:crypto";
import type { IncomingMessage } from "node:http";

/** Path and query of a request. Whatever host it claims in its first line plays no part. */
export const address = (req: IncomingMessage): URL =>
  new URL(`http://127.0.0.1${req.url?.startsWith("/") ? req.url : "/"}`);

export function same(given: string | undefined, wanted: string): boolean {
  const [a, b] = [Buffer.from(given ?? ""), Buffer.from(wanted)];
  return a.length === b.length && timingSafeEqual(a, b);
}

/**
 * Who may ask what. Any web page can send requests to loopback, and may have pointed a name of its own at it, so
 * `Host` and `Origin` must be ours. Browsers also say where a request comes from: that tells our pages from those
 * of other programs on this machine, which share our cookies whatever their port.
 */
export function guard(origin: string, token: string) {
  const { host, port } = new URL(origin);
  const cookie = `vyn${port}`;

  const ours = ({ headers: h }: IncomingMessage): boolean =>
    h.host === host &&
    (h.origin === undefined || h.origin === origin) &&
    (h["sec-fetch-site"] === "same-origin" ||
      (h["sec-fetch-site"] === undefined && (!h.referer || h.referer.startsWith(`${origin}/`))));

  return {
    /** Set with each page, for what can't carry a header: scripts, pictures, media, events. */
    cookie: `${cookie}=${token}; Path=/; HttpOnly; SameSite=Strict`,
    /** A page, or a part of one without secrets: only the name must be right. */
    mayLook: (req: IncomingMessage): boolean => req.headers.host === host,
    /** A page that another site opens, and whose window it could go on steering: see `letGo`. */
    isHeld: ({ headers: h }: IncomingMessage): boolean =>
      h["sec-fetch-mode"] === "navigate" && ["cross-site", "same-site"].includes(String(h["sec-fetch-site"])),
    /** What pages load and receive. Never as a page of its own. */
    mayLoad: (req: IncomingMessage): boolean =>
      ours(req) &&
      req.headers["sec-fetch-mode"] !== "navigate" &&
      (req.headers.cookie ?? "")
        .split(/;\s*/)
        .some((c) => c.startsWith(`${cookie}=`) && same(c.slice(cookie.length + 1), token)),
    /** What changes something or answers secrets: only our own scripts know the header. */
    mayAct: (req: IncomingMessage): boolean => ours(req) && same(String(req.headers["x-vyn"] ?? ""), token),
  };
}
