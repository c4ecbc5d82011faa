import { createHmac, randomBytes } from "node:crypto";
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { hold } from "../../web/js/lib/objects";
import { MINUTE } from "../../web/js/lib/units";
import { address, same } from "../guard";
import { whole, within } from "../net";
import { type MakeRoom, num, strings, webUrl } from "../room";
import { pixelsOf } from "./images/pixels";
import { openStore } from "./images/store";

const MOST = 20 << 20;
/** A browser unpacks a picture to four bytes a pixel, however small it is shown. */
const MOST_PIXELS = 40_000_000;

/** What a picture's first bytes say. Servers often name it wrongly, and some send a page in its place. */
const KINDS: [RegExp, string][] = [
  [/^\xff\xd8\xff/, "image/jpeg"],
  [/^\x89PNG\r\n/, "image/png"],
  [/^RIFF....WEBP/s, "image/webp"],
  [/^GIF8[79]a/, "image/gif"],
  [/^....ftyp(avif|avis|mif1)/s, "image/avif"],
  [/^BM.{4}\0\0\0\0/s, "image/bmp"],
  [/^\0\0[^\0]\0/, "image/x-icon"],
];

/** What may stand before the first element of a drawing. */
const PROLOGUE = /^(?:\s+|<\?.*?\?>|<!--.*?-->|<!doctype[^>[]*(?:\[[^\]]*\]\s*)?>)/is;

/** A page that holds a drawing somewhere is none. */
function isDrawing(picture: Buffer): boolean {
  let text = picture.toString("utf8", 0, 65_536).replace(/^\uFEFF/, "");
  for (let part = ""; (part = PROLOGUE.exec(text)?.[0] ?? ""); ) text = text.slice(part.length);
  return /^<svg[\s/>]/i.test(text);
}

/** Nothing for what is no picture, or one too large to be shown. */
function kindOf(picture: Buffer): string | undefined {
  const head = picture.toString("latin1", 0, 16);
  const [, kind] = KINDS.find(([start]) => start.test(head)) ?? [];
  if (kind) return pixelsOf(picture, kind) > MOST_PIXELS ? undefined : kind;
  return isDrawing(picture) ? "image/svg+xml" : undefined;
}

interface Job {
  done: Promise<Buffer | undefined>;
  stop: AbortController;
  /** Who still wants it. */
  waiting: number;
}

const sleep = (ms: number) => new Promise((r) => setTimeout(r, ms));

/**
 * A browser opens six connections to an address, and logos often sit on servers that never answer: six of those
 * would hold up the next channel. So the page's own address gives only pictures that are already here, and sends
 * the browser to a second one to wait for the others.
 */
export const room: MakeRoom = async (host) => {
  const store = openStore(join(host.cache, "images"), (file) => !!kindOf(file));
  host.onConfig((c) => void store.limit(num(c.imgMaxMB) && c.imgMaxMB > 0 ? c.imgMaxMB : 300));

  const jobs = new Map<string, Job>();
  /** Addresses that gave no picture, until when they aren't asked again. */
  const bad = new Map<string, number>();
  const perf = { hits: 0, loaded: 0, failed: 0, ms: 0 };

  const isBad = (url: string) => (bad.get(url) ?? 0) > Date.now();
  function blame(url: string, ms: number) {
    perf.failed++;
    hold(bad, url, Date.now() + ms, 5000);
  }

  let told = false;
  function cantKeep(e: Error) {
    if (!told) host.log(`Cache d'images : ${e.message}`);
    told = true;
    queue = new Set();
  }

  async function download(url: string, signal: AbortSignal): Promise<Buffer | undefined> {
    const t0 = Date.now();
    try {
      const headers = { accept: "image/avif,image/webp,image/*;q=0.9,*/*;q=0.5" };
      const limit = within(signal, MINUTE);
      const answer = await host.ask(url, { headers, signal: limit, silence: 15_000 });
      if (answer.status !== 200) {
        answer.body.destroy();
        return void blame(url, answer.status < 500 ? 10 * MINUTE : MINUTE);
      }
      const picture = await whole(answer.body, MOST);
      if (!kindOf(picture)) return void blame(url, 10 * MINUTE);
      perf.loaded++;
      perf.ms += Date.now() - t0;
      if (url === ahead && !(await store.fits(picture.length))) {
        queue = new Set();
        return picture;
      }
      await store.write(url, picture).catch(cantKeep);
      return picture;
    } catch {
      if (!signal.aborted) blame(url, MINUTE);
    }
  }

  const end = (url: string, job: Job) => jobs.get(url) === job && jobs.delete(url);

  function begin(url: string): Job {
    const stop = new AbortController();
    const job: Job = { stop, waiting: 0, done: download(url, stop.signal).finally(() => end(url, job)) };
    jobs.set(url, job);
    return job;
  }

  /** The picture at `url`, asked once for all who want it, and dropped when nobody does any more. */
  async function get(url: string, gone?: AbortSignal): Promise<Buffer | undefined> {
    if (isBad(url) || gone?.aborted) return;
    const job = jobs.get(url) ?? begin(url);
    job.waiting++;
    gone?.addEventListener("abort", () => {
      if (--job.waiting) return;
      job.stop.abort();
      end(url, job);
    });
    return job.done;
  }

  // Ahead of time: one at a time, behind the screen's own pictures, slowly while a video plays.
  let queue = new Set<string>();
  /** The one on its way that nobody has asked to see. */
  let ahead: string | undefined;
  let soon: string[] = [];
  /** Seen lately, and old: shown as they are until newer ones have come. */
  const old = new Set<string>();
  let working = false;
  let onScreen = 0;
  let pace = 20;

  async function work() {
    if (working) return;
    working = true;
    for (;;) {
      while (onScreen) await sleep(50);
      const next = soon.pop();
      const url = next ?? queue.values().next().value ?? old.values().next().value;
      if (url === undefined) break;
      queue.delete(url);
      const again = old.delete(url);
      if (!again && (await store.has(url))) continue;
      // What comes ahead of time takes no other picture's place: that one would have to be fetched again.
      if (!next && !again && !(await store.fits(0))) {
        queue = new Set();
        continue;
      }
      ahead = next || again ? undefined : url;
      await get(url);
      if (!next) await sleep(pace);
    }
    working = false;
  }
  host.onClose(() => {
    queue = new Set();
    soon = [];
    old.clear();
    for (const job of jobs.values()) job.stop.abort();
  });

  function send(res: ServerResponse, picture: Buffer | undefined) {
    const kind = picture && kindOf(picture);
    if (!kind) {
      res.writeHead(404, { "cache-control": "no-store" }).end();
      return;
    }
    res.writeHead(200, {
      "content-type": kind,
      "content-length": picture.length,
      "cache-control": "private, max-age=86400",
      "content-security-policy": "sandbox; default-src 'none'",
      "x-content-type-options": "nosniff",
    });
    res.end(picture);
  }

  const seal = randomBytes(32);
  const signed = (url: string) => createHmac("sha256", seal).update(url).digest("hex");

  const lounge = createServer(async (req, res) => {
    const { searchParams: q } = address(req);
    const url = q.get("u") ?? "";
    if (req.method !== "GET" || !same(q.get("s") ?? "", signed(url))) return void res.writeHead(403).end();
    const gone = new AbortController();
    res.once("close", () => gone.abort());
    res.setHeader("access-control-allow-origin", host.origin);
    res.setHeader("cross-origin-resource-policy", "cross-origin");
    onScreen++;
    if (url === ahead) ahead = undefined;
    const picture = await get(url, gone.signal).finally(() => onScreen--);
    if (!gone.signal.aborted) send(res, picture);
  });
  await new Promise<void>((up, down) => lounge.once("error", down).listen(0, "127.0.0.1", up));
  host.onClose(() => {
    lounge.close();
    lounge.closeAllConnections();
  });
  const { port } = lounge.address() as AddressInfo;

  /** The picture's own address, from that address or from the one through which pages show it. */
  function source(address: string): string | undefined {
    if (!URL.canParse(address, host.origin)) return;
    const at = new URL(address, host.origin);
    const url = at.origin === host.origin && at.pathname === "/img" ? at.searchParams.get("u") : address;
    return webUrl(url) ? url : undefined;
  }

  return {
    routes: [
      {
        path: "/img",
        async handle(req, res, { searchParams: q }) {
          const url = q.get("u");
          if (!webUrl(url)) return void res.writeHead(400).end();
          const here = await store.read(url);
          if (here) perf.hits++;
          if (here && store.isOld(url)) {
            old.add(url);
            void work();
          }
          if (here || isBad(url)) return send(res, here);
          if (req.headers["x-pre"]) {
            // Its turn may come late, and the browser needs the connection.
            soon.push(url);
            soon = soon.slice(-50);
            void work();
            return void res.writeHead(204, { "cache-control": "no-store" }).end();
          }
          const wait = `http://127.0.0.1:${port}/img?${new URLSearchParams({ s: signed(url), u: url, n: q.get("n") ?? "" })}`;
          res.writeHead(307, { location: wait, "cache-control": "no-store" }).end();
        },
      },
    ],
    ops: {
      "img:warm": {
        args: [strings],
        run(addresses) {
          if (!addresses.length) queue = new Set();
          const urls = addresses.map(source).filter((u) => u !== undefined);
          for (const url of urls) if (queue.size < 20_000) queue.add(url);
          void work();
          return urls.length;
        },
      },
      "img:perf": {
        args: [],
        run: () => ({
          wq: queue.size + soon.length,
          loading: jobs.size,
          hits: perf.hits,
          loaded: perf.loaded,
          failed: perf.failed,
          ms: perf.loaded ? Math.round(perf.ms / perf.loaded) : 0,
        }),
      },
      "img:stats": { args: [], run: store.stats },
      "img:clear": {
        args: [],
        async run() {
          bad.clear();
          await store.clear();
        },
      },
      "img:pace": {
        args: [num],
        run(n) {
          pace = n > 0 ? 2000 : 20;
        },
      },
    },
  };
};
