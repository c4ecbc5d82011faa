import { decodeText } from "../../web/js/lib/decode";
import type { HostResponse, WebRequest } from "../../web/js/types/host";
import { type Asking, reason, unpacked, upTo, userAgent, whole } from "../net";
import { type MakeRoom, map, str, webUrl } from "../room";

const MOST_TEXT = 128 << 20;
/** A channel's address among the guides would never end. */
const MOST_GUIDE = 2 ** 32;
/** Some servers write their whole guide before the first byte leaves. */
const GUIDE_SILENCE = 180_000;

/** What sites about films expect, whatever agent was chosen for providers. */
const VISITOR = { "user-agent": userAgent({}), "accept-language": "fr-FR,fr;q=0.9,en;q=0.5" };
const VISITOR_SILENCE = 10_000;

const texts = (v: unknown): v is Record<string, string> => map(v) && Object.values(v).every(str);
const webRequest = (v: unknown): v is WebRequest =>
  map<Partial<WebRequest>>(v) &&
  webUrl(v.url) &&
  /^(GET|HEAD|POST|PUT|PATCH|DELETE)$/i.test(v.method ?? "GET") &&
  texts(v.headers ?? {}) &&
  str(v.body ?? "");
/** Another device's own door, as its QR code gives it. */
const nearUrl = (v: unknown): v is string => webUrl(v) && new URL(v).pathname.startsWith("/api/");

const good = (status: number) => status >= 200 && status < 300;

export const room: MakeRoom = (host) => {
  /** A request for a text. It never rejects: status 0 says that nobody answered, and `error` why. */
  async function read(url: string, how: Asking = {}): Promise<HostResponse> {
    try {
      const headers = { "accept-encoding": "gzip, deflate, br", ...how.headers };
      const answer = await host.ask(url, { ...how, headers, signal: host.gone() });
      const bytes = await whole(unpacked(answer), MOST_TEXT);
      const body = decodeText(bytes, String(answer.headers["content-type"] ?? ""));
      return { ok: good(answer.status), status: answer.status, body, url: answer.url };
    } catch (e) {
      return { ok: false, status: 0, body: "", error: reason(e) };
    }
  }

  return {
    ops: {
      "web:get": { args: [webUrl], run: (url) => read(url, { headers: VISITOR, silence: VISITOR_SILENCE }) },
      "web:req": {
        args: [webRequest],
        run: ({ method, url, headers, body }) =>
          read(url, { method: method?.toUpperCase(), headers, body: body ?? undefined }),
      },
      "stk:req": { args: [webUrl, texts], run: (url, headers) => read(url, { headers }) },

      // The bytes flow through, still packed when the guide is a .gz: only the page's worker opens them.
      "epg:get": {
        args: [webUrl],
        async run(url) {
          try {
            const answer = await host.ask(url, {
              headers: { "accept-encoding": "gzip" },
              signal: host.gone(),
              silence: GUIDE_SILENCE,
            });
            const { status, body } = answer;
            if (good(status)) return { ok: true, status, body: upTo(body, MOST_GUIDE) };
            body.destroy();
            return { ok: false, status, body: new Uint8Array() };
          } catch (e) {
            return { ok: false, status: 0, body: new Uint8Array(), error: reason(e) };
          }
        },
      },

      "lan:post": {
        args: [nearUrl, str],
        async run(url, body) {
          const headers = { "content-type": "application/json" };
          const answer = await host
            .ask(url, { method: "POST", headers, body, near: true, silence: 8000 })
            .catch((e) => {
              throw new Error(reason(e));
            });
          answer.body.destroy();
          return { ok: good(answer.status) };
        },
      },
    },
  };
};
