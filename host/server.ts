import { randomBytes } from "node:crypto";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { pipeline, Readable } from "node:stream";
import type { Places } from "../web/js/lib/reroute";
import type { OpName, PhoneSource } from "../web/js/types/host";
import { makeHost } from "./core";
import type { Home } from "./files";
import { address, guard, same } from "./guard";
import { whole } from "./net";
import * as rooms from "./ops";
import { mayEnter } from "./owner";
import { pages } from "./pages";
import { type Face, type Host, type MakeRoom, map, type Route } from "./room";

const MOST_ARGUMENTS = 64 << 20;
/** The page that asked the host to end still gets its answer. */
const FAREWELL = 300;
/** Between looks at whether anything still holds a host that was told to end. */
const HELD = 2000;
/**
 * One for all operations: an error made in the answer's end would hold the answer and its connection, and results
 * that are kept hold the signal under which they were found.
 */
const GONE = new DOMException("La page n'attend plus", "AbortError");

export interface Serving {
  face: Face;
  /** 0: any free one. */
  port: number;
  home: Home;
  /** The folder of the built pages (`web`) and page scripts (`page`). */
  dist: string;
  rooms?: Record<string, MakeRoom>;
  /**
   * Where requests for these host names go instead: everything that leaves the host, and what the page shows in
   * frames. For the demonstration and the tests.
   */
  outside?: Places;
  /** Tells the user what he should know at the start. */
  say?: (line: string) => void;
}

export interface Running {
  host: Host;
  /** The account that a page without any source adds. */
  demo?: PhoneSource;
  /** What a device remembers that has never been used: the demonstration begins in the middle of a week. */
  past?: object;
  close(): void;
  closed: Promise<void>;
}

/** An operation with its types put aside: the arguments are checked one by one before it runs. */
interface AnyOp {
  args: ((v: unknown) => boolean)[];
  run(...args: unknown[]): unknown;
  /** As its room has it. */
  when?(): boolean;
}

type Answer = (req: IncomingMessage, res: ServerResponse) => unknown;

/** Serves one face on loopback: its pages, the host's operations, and the events that the host pushes. */
export async function serve(o: Serving): Promise<Running> {
  let open = (_: Answer): void => {};
  // The port is taken before the rooms are made. Who comes meanwhile waits: a page that is refused stays blank.
  const ready = new Promise<Answer>((done) => (open = done));
  const server = createServer(async (req, res) => (await ready)(req, res));
  // An answer may take as long as the provider behind it.
  server.requestTimeout = 0;
  await new Promise<void>((up, down) => server.once("error", down).listen(o.port, "127.0.0.1", up));
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const token = randomBytes(24).toString("base64url");
  const may = guard(origin, token);

  const closers: (() => unknown)[] = [];
  const ending: unknown[] = [];
  const listening = new Set<ServerResponse>();
  let asking: AbortSignal | undefined;
  const close = () => {
    clearTimeout(leaving);
    for (const f of closers.splice(0)) ending.push(f());
    server.close();
    server.closeAllConnections();
  };
  const holders: (() => boolean)[] = [];
  let leaving: ReturnType<typeof setTimeout> | undefined;
  function leave(wait = FAREWELL): void {
    clearTimeout(leaving);
    leaving = setTimeout(() => (holders.some((f) => f()) ? leave(HELD) : close()), wait);
  }
  const host = makeHost({
    face: o.face,
    home: o.home,
    origin,
    dist: o.dist,
    outside: o.outside,
    cookie: may.cookie.split(";")[0] ?? "",
    gone: () => asking,
    emit(channel, data) {
      for (const res of listening) res.write(`data: ${JSON.stringify([channel, data])}\n\n`);
      return listening.size > 0;
    },
    seen: () => listening.size > 0,
    quit: () => leave(),
    holds: (f) => void holders.push(f),
    onClose: (f) => void closers.push(f),
  });

  const ops = new Map<string, AnyOp>();
  const routes: Route[] = [];
  for (const [name, make] of Object.entries(o.rooms ?? rooms)) {
    try {
      const room = await make(host);
      for (const [op, it] of Object.entries(room?.ops ?? {}))
        ops.set(op, { ...(it as AnyOp), when: room?.when });
      routes.push(...(room?.routes ?? []));
    } catch (e) {
      // The others still serve; what this one offers is absent.
      o.say?.((e as Error).message);
      host.log(`${name} : ${(e as Error).message}`);
    }
  }

  const running: Running = {
    host,
    close,
    closed: new Promise((done) => server.once("close", () => done(Promise.all(ending).then(() => {})))),
  };
  const { page, script } = pages(o.dist, o.face, may.cookie, () => ({
    face: o.face,
    version: host.version,
    token,
    ops: [...ops.keys()].filter((name) => ops.get(name)?.when?.() !== false) as OpName[],
    demo: running.demo,
    past: running.past,
    outside: o.outside,
  }));

  async function operate(name: string, req: IncomingMessage, res: ServerResponse) {
    const refuse = (status: number, text: string) =>
      void res.writeHead(status, { "content-type": "text/plain; charset=utf-8" }).end(text);
    const op = ops.get(name);
    if (!op) return refuse(404, `Opération inconnue : ${name}`);
    let args: unknown;
    try {
      args = JSON.parse((await whole(req, MOST_ARGUMENTS)).toString());
    } catch {}
    if (!Array.isArray(args)) return refuse(400, "Arguments illisibles");
    // The bridge writes absent arguments as null, also those that an operation doesn't have.
    const given = args.map((a) => a ?? undefined);
    const right =
      given.every((a, i) => i < op.args.length || a === undefined) && op.args.every((ok, i) => ok(given[i]));
    if (!right) return refuse(400, `Arguments refusés : ${name}`);

    const gone = new AbortController();
    res.once("close", () => gone.abort(GONE));
    const run = () => {
      asking = gone.signal;
      try {
        return op.run(...given.slice(0, op.args.length));
      } finally {
        asking = undefined;
      }
    };
    let result: unknown;
    try {
      result = await run();
    } catch (e) {
      host.log(`${name} : ${(e as Error).message}`);
      return refuse(500, (e as Error).message);
    }
    if (result === undefined) return void res.writeHead(204).end();
    const { body, ...rest }: Record<string, unknown> = map(result) ? result : {};
    if (!(body instanceof Uint8Array || body instanceof Readable)) {
      res.writeHead(200, { "content-type": "application/json" });
      return void res.end(JSON.stringify(result));
    }
    res.writeHead(200, {
      "content-type": "application/octet-stream",
      "x-answer": encodeURIComponent(JSON.stringify(rest)),
    });
    if (body instanceof Readable) pipeline(body, res, () => {});
    else res.end(body);
  }

  function listen(res: ServerResponse) {
    clearTimeout(leaving);
    res.writeHead(200, { "content-type": "text/event-stream", "cache-control": "no-store" });
    res.write("retry: 1000\n\n");
    listening.add(res);
    res.once("close", () => listening.delete(res));
  }

  async function route(req: IncomingMessage, res: ServerResponse): Promise<unknown> {
    const url = address(req);
    const path = url.pathname;
    const forbid = () => res.writeHead(403).end();
    const turnAway = (why: string) =>
      res.writeHead(403, { "content-type": "text/plain; charset=utf-8" }).end(why);
    const looks = req.method === "GET" || req.method === "HEAD";
    if (!mayEnter(req.socket)) {
      res.setHeader("x-vyn-tv", "foreign");
      return turnAway("Vyn TV est ouvert ici par un autre utilisateur de cette machine.");
    }
    if (!may.mayLook(req)) return turnAway(`Vyn TV n'est pas à cette adresse : ouvrez ${origin}`);

    if (path.startsWith("/op/"))
      return req.method === "POST" && may.mayAct(req) ? operate(path.slice(4), req, res) : forbid();
    // A page of an earlier run is refused here, and loads itself again.
    if (path === "/events")
      return may.mayLoad(req) && same(url.searchParams.get("t") ?? "", token) ? listen(res) : forbid();
    if (path.startsWith("/page/"))
      return looks && may.mayLoad(req) ? script(res, path.slice(6).replace(/\.js$/, "")) : forbid();
    const room = routes.find((r) => (r.path.endsWith("/") ? path.startsWith(r.path) : path === r.path));
    if (room) return room.open || may.mayLoad(req) ? room.handle(req, res, url) : forbid();
    if (!looks) return forbid();
    // Somebody comes back.
    if (path === "/") clearTimeout(leaving);
    return may.isHeld(req) ? letGo(res, url) : page(req, res, path);
  }

  /**
   * A page that another site opened must not stay in its hands. The policy that separates them makes a browser throw
   * away the process which it has ready, and doubles the time to the first picture: so only an empty page has it, which
   * then opens the real one.
   */
  function letGo(res: ServerResponse, { pathname, search }: URL) {
    res.writeHead(200, {
      "content-type": "text/html; charset=utf-8",
      "cache-control": "no-store",
      "cross-origin-opener-policy": "same-origin",
      refresh: `0;url=${origin}${pathname}${search}`,
    });
    res.end("<!doctype html>");
  }

  open(async (req, res) => {
    res.setHeader("x-content-type-options", "nosniff");
    res.setHeader("cross-origin-resource-policy", "same-origin");
    res.setHeader("referrer-policy", "strict-origin-when-cross-origin");
    try {
      await route(req, res);
    } catch (e) {
      host.log(`${req.method} ${req.url} : ${(e as Error).message}`);
      if (res.headersSent) res.destroy();
      else res.writeHead(500).end();
    }
  });
  return running;
}
