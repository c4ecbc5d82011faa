import { createHash } from "node:crypto";
import { readFile } from "node:fs/promises";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import { type AddressInfo, isIPv4 } from "node:net";
import { networkInterfaces } from "node:os";
import { address, same } from "../../guard";
import { whole } from "../../net";

/* The host's second door, open to the home's network: a few addresses, each behind an access code. */

export interface Answer {
  status?: number;
  headers?: Record<string, string>;
  body?: string | Uint8Array;
}

/** One address of this door. */
export interface Way {
  /** The code that opens it; none while it is closed. */
  code(): string | undefined;
  /** The most bytes that it takes. */
  most?: number;
  answer(req: IncomingMessage, body: Buffer): Answer | Promise<Answer>;
}

/** A wrong code is answered after this long, ms, and so many at a time: whoever tries codes gets nowhere. */
const PAUSE = 1000;
const AT_ONCE = 8;
/** Connections that one device may hold: none can shut the others out. */
const EACH = 20;
/** How long the head of a request may take, ms. */
const HEAD = 10_000;
/** Ports that are tried when the wanted one is taken. */
const PORTS = 20;

const STALE = `<!doctype html><html lang="fr"><meta name="viewport" content="width=device-width"><title>Vyn TV</title>
<body style="margin:0;display:grid;place-items:center;height:90vh;background:#0b0f1a;color:#f4f6fb;font:600 20px sans-serif">
<p>Code invalide – rescannez le QR</p>`;

/** `ways` by method and path, as in "GET /". */
export function openDoor(ways: Readonly<Record<string, Way>>): Server {
  const refused = new Map<string, number>();

  async function refuse(
    { headers, method }: IncomingMessage,
    from: string,
    res: ServerResponse,
  ): Promise<void> {
    refused.set(from, (refused.get(from) ?? 0) + 1);
    await new Promise((done) => setTimeout(done, PAUSE).unref());
    const left = refused.get(from)! - 1;
    if (left) refused.set(from, left);
    else refused.delete(from);
    // Somebody opens an address that he kept from before the code changed.
    const isPage = method === "GET" && /text\/html/.test(headers.accept ?? "");
    res.writeHead(403, isPage ? { "content-type": "text/html; charset=utf-8" } : {}).end(isPage ? STALE : "");
  }

  async function serve(req: IncomingMessage, res: ServerResponse): Promise<unknown> {
    const from = req.socket.remoteAddress ?? "";
    // Not even a right code is looked at among so many wrong ones.
    if ((refused.get(from) ?? 0) >= AT_ONCE) return res.writeHead(403).end();
    const url = address(req);
    const name = `${req.method} ${url.pathname}`;
    const way = Object.hasOwn(ways, name) ? ways[name] : undefined;
    const code = way?.code();
    if (!way || !code || !same(url.searchParams.get("k") ?? "", code)) return refuse(req, from, res);
    const { most = 0 } = way;
    if (Number(req.headers["content-length"]) > most)
      return res.writeHead(413, { connection: "close" }).end();
    const body = await whole(req, most);
    const { status = 200, headers, body: text } = await way.answer(req, body);
    res.writeHead(status, headers).end(text);
  }

  const server = createServer({ connectionsCheckingInterval: 2000 }, (req, res) => {
    res.setHeader("x-content-type-options", "nosniff");
    res.setHeader("cross-origin-resource-policy", "same-origin");
    // The address holds the code.
    res.setHeader("referrer-policy", "no-referrer");
    serve(req, res).catch(() => res.destroy());
  });
  server.headersTimeout = HEAD;
  server.requestTimeout = 60_000;
  server.maxConnections = 100;
  const held = new Map<string, number>();
  server.on("connection", (socket) => {
    const from = socket.remoteAddress ?? "";
    const n = held.get(from) ?? 0;
    if (n >= EACH) return socket.destroy();
    held.set(from, n + 1);
    socket.once("close", () => {
      const left = held.get(from)! - 1;
      if (left) held.set(from, left);
      else held.delete(from);
    });
  });
  return server;
}

/** Opens the door at `last`, else at `port` or the next one that is free. Answers the port. */
export async function listen(server: Server, port: number, last = port): Promise<number> {
  const next = Array.from({ length: PORTS + 1 }, (_, i) => port + i).filter((at) => at < 65_536);
  let taken: unknown;
  for (const at of [last, ...next])
    try {
      await new Promise<void>((up, down) => server.once("error", down).listen(at, "0.0.0.0", up));
      return (server.address() as AddressInfo).port;
    } catch (e) {
      // Windows keeps some ports for itself.
      if (!/^(EADDRINUSE|EACCES)$/.test((e as NodeJS.ErrnoException).code ?? "")) throw e;
      taken = e;
    }
  throw taken;
}

/** Cards of VirtualBox and VMware. Only virtual machines are behind them, never a phone. */
const VIRTUAL = /^(virtualbox|vboxnet|vmware|vmnet)/i;
/** Cards that mostly only programs of this machine use. */
const INNER = /^(docker|br-|veth|virbr|vEthernet)/i;

/** This machine's addresses at home, one a card, those that a phone probably reaches first. */
export const addresses = (): string[] =>
  Object.entries(networkInterfaces())
    .filter(([name]) => !VIRTUAL.test(name))
    .sort(([a], [b]) => Number(INNER.test(a)) - Number(INNER.test(b)))
    .flatMap(([, all = []]) => all.find((one) => !one.internal && isIPv4(one.address))?.address ?? []);

/** A page of one file. Its own script runs, and no other. */
export async function onePage(file: string): Promise<Answer> {
  const page = await readFile(file, "utf8");
  const script = /<script>(.*)<\/script>/s.exec(page)?.[1] ?? "";
  const policy = [
    "default-src 'none'",
    `script-src 'sha256-${createHash("sha256").update(script).digest("base64")}'`,
    "style-src 'unsafe-inline'",
    "img-src data:",
    "connect-src 'self'",
    "base-uri 'none'",
    "form-action 'none'",
    "frame-ancestors 'none'",
    "require-trusted-types-for 'script'",
    "trusted-types vyn",
  ];
  return {
    headers: {
      "content-type": "text/html; charset=utf-8",
      "content-security-policy": policy.join("; "),
      "cache-control": "no-store",
    },
    body: page,
  };
}
