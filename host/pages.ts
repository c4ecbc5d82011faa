import { createHash } from "node:crypto";
import { readFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import type { IncomingMessage, ServerResponse } from "node:http";
import { join } from "node:path";
import sirv from "sirv";
import { reroute } from "../web/js/lib/reroute";
import type { Face, PageStart } from "./room";

const HOME: Record<Face, string> = { pc: "desktop.html", tv: "index.html" };
/** Classic scripts that a page asks for itself, beside that of its face. */
const INSIDE = ["instant", "old-view"];
/** The first picture waits for this one, and would for the answer to a question too: the page brings it. */
const FIRST = /<script\s+src="\/page\/instant\.js"><\/script>/;

/** Trailers play in frames of this site. */
const FRAMES = "https://www.youtube-nocookie.com";
const POLICY = [
  "default-src 'self'",
  "script-src 'self' blob:",
  "worker-src 'self' blob:",
  "connect-src 'self' blob: data:",
  "img-src 'self' http: https: data: blob:",
  "media-src 'self' http: https: data: blob:",
  "style-src 'self' 'unsafe-inline'",
  "font-src 'self' data:",
  `frame-src ${FRAMES}`,
  "object-src 'none'",
  "base-uri 'none'",
  "form-action 'self'",
  "frame-ancestors 'none'",
  "require-trusted-types-for 'script'",
  "trusted-types vyn default snap",
].join("; ");

/** What tells two builds of the same version apart. */
export function buildOf(dist: string): string {
  try {
    return readFileSync(join(dist, "stamp"), "utf8").trim();
  } catch {
    return "";
  }
}

/**
 * The built pages and page scripts. A page gets the script of this host in place of its `<!--host-->`, which begins
 * with what it must know.
 */
export function pages(dist: string, face: Face, cookie: string, start: () => PageStart) {
  const web = sirv(join(dist, "web"), {
    dev: true,
    etag: true,
    extensions: [],
    setHeaders(res, path) {
      if (path.startsWith("/assets/")) res.setHeader("cache-control", "max-age=31536000, immutable");
    },
  });
  // That of the host which runs. Another one may take its place on the disk meanwhile.
  const build = buildOf(dist);
  const frames = reroute(FRAMES, start().outside);
  const policy = frames === FRAMES ? POLICY : POLICY.replace(FRAMES, new URL(frames).origin);
  // Before the page's modules, which use the host while they load.
  const tag = `<script src="/page/${face}.js"></script>`;
  const code = (name: string) => readFile(join(dist, "page", `${name}.js`), "utf8").catch(() => undefined);

  return {
    async page(req: IncomingMessage, res: ServerResponse, path: string): Promise<void> {
      const name = path === "/" ? HOME[face] : /^\/([\w-]+\.html)$/.exec(path)?.[1];
      res.setHeader("content-security-policy", policy);
      // A second start knows the first by it.
      res.setHeader("x-vyn-tv", `${face} ${start().version} ${build}`);
      if (!name) return web(req, res);
      // The other face is another device: its state must not grow under this address.
      const other = name !== HOME[face] && Object.values(HOME).includes(name);
      const html = other ? undefined : await readFile(join(dist, "web", name), "utf8").catch(() => undefined);
      if (html === undefined) return void res.writeHead(404).end();
      const first = FIRST.test(html) && (await code("instant"))?.replaceAll("</script", "<\\/script");
      if (first) {
        const hash = createHash("sha256").update(first).digest("base64");
        res.setHeader("content-security-policy", policy.replace("script-src", `$& 'sha256-${hash}'`));
      }
      res.writeHead(200, {
        "content-type": "text/html; charset=utf-8",
        "cache-control": "no-store",
        "set-cookie": cookie,
      });
      const page = html.replace("<!--host-->", tag);
      res.end(first ? page.replace(FIRST, () => `<script>${first}</script>`) : page);
    },

    async script(res: ServerResponse, name: string): Promise<void> {
      const text = name === face || INSIDE.includes(name) ? await code(name) : undefined;
      if (text === undefined) return void res.writeHead(404).end();
      res.writeHead(200, { "content-type": "text/javascript; charset=utf-8", "cache-control": "no-store" });
      res.end(name === face ? `globalThis.__vynStart=${JSON.stringify(start())};\n${text}` : text);
    },
  };
}
