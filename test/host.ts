import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { Agent, type IncomingMessage, type OutgoingHttpHeaders, request } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { home } from "../host/files";
import { whole } from "../host/net";
import { type Running, type Serving, serve } from "../host/server";

export interface Answer {
  status: number;
  /** What the server wrote beside the status. */
  text: string;
  headers: IncomingMessage["headers"];
  body: Buffer;
}

export interface Asking {
  method?: string;
  /** Sent as it is, where an address would be tidied up. */
  path?: string;
  headers?: OutgoingHttpHeaders;
  body?: string;
  /** Whose connections it takes. Without one it has its own. */
  agent?: Agent;
}

/** A plain request, with any headers, to any server. */
export function ask(url: string, { body, ...how }: Asking = {}): Promise<Answer> {
  return new Promise((done, failed) => {
    const req = request(url, { agent: false, ...how }, async (res) => {
      const answer = { status: res.statusCode ?? 0, text: res.statusMessage ?? "", headers: res.headers };
      whole(res, 1 << 30).then((bytes) => done({ ...answer, body: bytes }), failed);
    });
    req.on("error", failed).end(body);
  });
}

/** A host as its own page reaches it. */
export interface HostClient {
  origin: string;
  token: string;
  cookie: string;
  /** An operation as the page asks for it: its answer, or its error's text thrown. */
  call(name: string, ...args: unknown[]): Promise<unknown>;
  /** A request as a page's element makes it. */
  load(path: string, headers?: OutgoingHttpHeaders): Promise<Answer>;
}

export async function client(origin: string): Promise<HostClient> {
  const cookie = String((await ask(`${origin}/`)).headers["set-cookie"]).split(";")[0] ?? "";
  const token = cookie.slice(cookie.indexOf("=") + 1);
  // Like a browser. The host asks the system whose each new connection is, and ends those that rest for 5 s.
  const agent = new Agent({ keepAlive: true, timeout: 2000 });
  return {
    origin,
    token,
    cookie,
    load: (path, headers) => ask(origin + path, { headers: { cookie, ...headers } }),
    async call(name, ...args) {
      const body = JSON.stringify(args);
      const how = { method: "POST", headers: { "x-vyn": token }, body, agent };
      const answer = await ask(`${origin}/op/${name}`, how);
      if (answer.status >= 300) throw new Error(answer.body.toString());
      if (answer.headers["x-answer"])
        return { ...JSON.parse(decodeURIComponent(String(answer.headers["x-answer"]))), body: answer.body };
      return answer.status === 204 ? undefined : JSON.parse(answer.body.toString());
    },
  };
}

export interface TestHost extends Running, HostClient {
  /** The device's folders, in a temporary one. */
  data: string;
  end(): void;
}

/** Removes a folder in which something may still be written: Node's own retries don't look for new files. */
function discard(dir: string): void {
  for (let left = 10; ; left--)
    try {
      return rmSync(dir, { recursive: true, force: true, maxRetries: 1 });
    } catch (e) {
      if (!left) throw e;
    }
}

/** A host on a free port, with folders of its own and a page with nothing in it. */
export async function startHost(options: Partial<Serving> = {}): Promise<TestHost> {
  const dir = mkdtempSync(join(tmpdir(), "vyn-host-"));
  const dist = join(dir, "dist");
  for (const folder of ["web", "page"]) mkdirSync(join(dist, folder), { recursive: true });
  writeFileSync(join(dist, "web/desktop.html"), "<!doctype html><title>PC</title><!--host-->");
  writeFileSync(join(dist, "web/index.html"), "<!doctype html><title>TV</title><!--host-->");
  writeFileSync(join(dist, "page/pc.js"), "/* page */");
  const running = await serve({
    face: "pc",
    port: 0,
    home: home("pc", { VYN_HOME: dir }),
    dist,
    ...options,
  });

  return {
    ...running,
    ...(await client(running.host.origin)),
    data: running.host.data,
    end() {
      running.close();
      discard(dir);
    },
  };
}
