import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";

/* What the test servers have in common. */

export interface Served {
  url: string;
  close(): Promise<void>;
}

/** Serves `answer` on loopback. What it throws is told here and answered with 500. */
export async function listen(
  who: string,
  port: number,
  answer: (req: IncomingMessage, res: ServerResponse) => Promise<unknown>,
): Promise<Served> {
  const server = createServer((req, res) => {
    answer(req, res).catch((e) => {
      console.error(`${who}:`, e);
      if (res.headersSent) res.destroy();
      else res.writeHead(500).end();
    });
  });
  await new Promise<void>((done, failed) => {
    server.once("error", failed);
    server.listen(port, "127.0.0.1", done);
  });
  // A test that is slow to ask again would find its connection being closed.
  server.keepAliveTimeout = 120_000;
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    async close() {
      const closed = new Promise((done) => server.close(done));
      server.closeAllConnections();
      await closed;
    },
  };
}

/** Lets pages read the answer, whatever they sent along. */
export function permit(req: IncomingMessage, res: ServerResponse): void {
  res.setHeader("access-control-allow-origin", "*");
  res.setHeader("access-control-expose-headers", "*");
  res.setHeader("access-control-allow-headers", req.headers["access-control-request-headers"] ?? "*");
}

export async function bodyOf(req: IncomingMessage): Promise<string> {
  let body = "";
  for await (const part of req.setEncoding("utf8")) body += part;
  return body;
}

type Doors = Record<string, (arg: never) => Promise<unknown>>;

/** The control door: a test names what it wants, with one argument. */
export async function control<D extends object>(doors: D, req: IncomingMessage, res: ServerResponse) {
  const [what, arg] = JSON.parse(await bodyOf(req));
  if (!Object.hasOwn(doors, what)) return void res.writeHead(400).end(`no "${what}"`);
  const result = await (doors as Doors)[what]?.((arg ?? undefined) as never);
  res.end(JSON.stringify(result ?? null));
}
