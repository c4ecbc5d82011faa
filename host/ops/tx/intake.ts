import { createHash, randomBytes } from "node:crypto";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { finished, pipeline, type Readable } from "node:stream";
import { hold } from "../../../web/js/lib/objects";
import type { Cause } from "../../../web/js/lib/refusals";
import { causeOfError, unpacked, whole } from "../../net";
import { mayEnter } from "../../owner";
import { contend } from "../../rivals";
import type { Host } from "../../room";
import { watch } from "../../viewers";
import { noteRefused, noteServed } from "../refused";
import { first } from "./first";

/** One title that ffmpeg reads. */
export interface Source {
  /** What ffmpeg opens. */
  url: string;
  /** The provider's last refusal, 0 when it has served since. */
  status: number;
  /** The provider broke off, and hasn't served since. */
  broken: boolean;
  /** False until the provider has given something of the title. */
  served: boolean;
  /** False until the provider has answered at all, and why it doesn't. */
  reached: boolean;
  why: Cause;
  /** Bytes of the file, when it is one that can be read from any place; else 0. */
  size: number;
  /** Lets go of the provider until it is called again. ffmpeg waits, and then reads on where it was. */
  rest(on: boolean): void;
  /** Lets go of the provider for good. */
  close(): void;
}

interface Reading extends Source {
  id: string;
  /** The request to the provider, and what it is for: a file is only read in one place at a time. */
  now?: AbortController;
  playlist: boolean;
  /** The addresses that ffmpeg may ask for, by short names: it cuts long ones. */
  names: Map<string, string>;
  /** Called with each request to the provider, which lasts until `gone`. The answer is called when that breaks off. */
  asks(gone: AbortSignal, answer: Promise<unknown>): (() => void) | undefined;
  /** Settled while ffmpeg may read. */
  free: Promise<void>;
}

const PASSED = ["accept-ranges", "content-length", "content-range", "content-type"];
const EXTENSION = /\.(\w{2,5})$/;

/** A channel goes on naming new addresses; a film may name more than 10,000 at once, and needs the first of them. */
const NAMES = 50_000;

/**
 * ffmpeg never talks to a provider itself. It reads from here, so that its requests carry the user's options (user
 * agent, proxy), and so that a playlist can only name what is on the web. When ffmpeg jumps in a file it opens a
 * second connection before it closes the first; many accounts refuse that, so the first is closed here.
 */
export async function openIntake(host: Host) {
  const sources = new Map<string, Reading>();
  const watched = (url: string) => (gone: AbortSignal, answer: Promise<unknown>) => {
    watch(url, gone, answer);
    return contend(host, url, answer);
  };

  const server = createServer((req, res) => {
    const [, id = "", name = ""] = (req.url ?? "").split("/");
    const source = sources.get(id);
    const url = source?.names.get(name);
    if (!source || !url) return void res.writeHead(404).end();
    // A playlist is asked for again and again, and named once.
    hold(source.names, name, url, NAMES);
    serve(source, url, req, res).catch(() => res.destroy());
  });
  // Every user can read in the list of programs what ffmpeg opens.
  server.on("connection", (socket) => mayEnter(socket) || socket.destroy());
  await new Promise<void>((up, down) => server.once("error", down).listen(0, "127.0.0.1", up));
  host.onClose(() => {
    server.close();
    server.closeAllConnections();
  });
  const { port } = server.address() as AddressInfo;

  /** What ffmpeg calls an address. The ending tells it what to expect; segments without one are MPEG-TS. */
  function address({ id, names }: Reading, url: string, otherwise = ""): string {
    const ending = EXTENSION.exec(new URL(url).pathname)?.[0] ?? otherwise;
    const name = createHash("sha256").update(url).digest("base64url").slice(0, 16) + ending;
    hold(names, name, url, NAMES);
    return `http://127.0.0.1:${port}/${id}/${name}`;
  }

  async function serve(source: Reading, url: string, req: IncomingMessage, res: ServerResponse) {
    if (!source.playlist) source.now?.abort();
    const gone = new AbortController();
    source.now = gone;
    res.once("close", () => gone.abort());
    await source.free;
    if (gone.signal.aborted) return;
    source.broken = true;
    const how = { headers: { range: req.headers.range }, signal: gone.signal, silence: 0 };
    const asking = host.ask(url, how);
    const broken = source.asks(gone.signal, asking);
    const answer = await asking.catch((e) => {
      if (gone.signal.aborted) throw e;
      source.why = causeOfError(e) ?? "unreached";
      noteRefused(url, 0, source.why);
      // ffmpeg takes up a broken connection again and again. What never began is the page's to try.
      if (source.reached) throw e;
    });
    if (!answer) return void res.writeHead(502).end();
    source.reached = true;
    source.broken = false;
    if (answer.status >= 400) {
      answer.body.destroy();
      // Asking for what lies behind the end is no refusal.
      if (answer.status !== 416) {
        source.status = answer.status;
        noteRefused(url, answer.status);
      }
      return void res.writeHead(answer.status).end();
    }
    source.served = true;
    noteServed(url);
    const total = /\/(\d+)$/.exec(String(answer.headers["content-range"] ?? ""))?.[1];
    if (total) source.size = Number(total);
    const body = unpacked(answer);
    const start = await head(body);
    if (/^\uFEFF?#EXTM3U/.test(start.toString("utf8", 0, 12))) {
      source.playlist = true;
      const text = (await whole(body, 16 << 20)).toString();
      const own = (to: string) => {
        const at = URL.canParse(to, answer.url) ? new URL(to, answer.url) : undefined;
        return at && /^https?:$/.test(at.protocol) ? address(source, at.href, ".ts") : "about:blank";
      };
      const list = text
        .split(/\r?\n/)
        .map((l) =>
          l.startsWith("#")
            ? l.replace(/URI=(?:"([^"]*)"|([^",]+))/g, (_, quoted, bare) => `URI="${own(quoted ?? bare)}"`)
            : l.trim() && own(l.trim()),
        )
        .join("\n");
      return void res.writeHead(200, { "content-type": "application/vnd.apple.mpegurl" }).end(list);
    }
    for (const name of body === answer.body ? PASSED : ["content-type"]) {
      const value = answer.headers[name];
      if (value !== undefined) res.setHeader(name, value);
    }
    res.writeHead(answer.status);
    source.status = 0;
    // Told at once: when both sides have closed, nobody knows any more who hung up.
    finished(body, (e) => {
      source.broken = !!e && !gone.signal.aborted;
      if (source.broken) broken?.();
    });
    pipeline(body, res, () => {});
  }

  return {
    /** A player reads it, unless somebody else counts what he `asks`. */
    open(url: string, asks: Reading["asks"] = watched(url)): Source {
      let go = () => {};
      const source: Reading = {
        id: randomBytes(18).toString("base64url"),
        url: "",
        status: 0,
        broken: false,
        served: false,
        reached: false,
        why: "late",
        size: 0,
        playlist: false,
        names: new Map(),
        asks,
        free: Promise.resolve(),
        rest(on) {
          go();
          if (!on) return;
          source.free = new Promise((free) => {
            go = free;
          });
          source.now?.abort();
        },
        close() {
          sources.delete(source.id);
          source.now?.abort();
          go();
        },
      };
      source.url = address(source, url);
      sources.set(source.id, source);
      return source;
    },
  };
}

/** The first bytes of a body, which stay in it. */
export async function head(body: Readable): Promise<Buffer> {
  for (;;) {
    const part: Buffer | null = body.read();
    if (part) {
      body.unshift(part);
      return part;
    }
    if (body.readableEnded || body.destroyed) return Buffer.alloc(0);
    await first(body, "readable", "end", "close", "error");
  }
}
