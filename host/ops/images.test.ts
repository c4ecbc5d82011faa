import { once } from "node:events";
import { rmSync } from "node:fs";
import { createServer, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { ask, startHost, type TestHost } from "../../test/host";

const PNG = Buffer.concat([Buffer.from("\x89PNG\r\n\x1a\n", "latin1"), Buffer.alloc(100)]);

let host: TestHost;
let provider: Server;
let url = "";
let asked: string[] = [];
let answer: (path: string, res: ServerResponse) => void;

beforeEach(async () => {
  host = await startHost();
  asked = [];
  answer = (_path, res) => void res.writeHead(200, { "content-type": "text/html" }).end(PNG);
  provider = createServer((req, res) => {
    asked.push(req.url ?? "");
    answer(req.url ?? "", res);
  }).listen(0, "127.0.0.1");
  await once(provider, "listening");
  url = `http://127.0.0.1:${(provider.address() as AddressInfo).port}`;
});
afterEach(() => {
  host.end();
  provider.close();
  provider.closeAllConnections();
});

const path = (name: string) => `/img?u=${encodeURIComponent(url + name)}&w=220`;
/** As a browser loads it: sent to wait elsewhere when the picture isn't here yet. */
async function show(name: string) {
  const first = await host.load(path(name));
  return first.status === 307 ? ask(String(first.headers.location)) : first;
}

test("a picture is downloaded once, and shown as what it is", async () => {
  const both = await Promise.all([show("/a"), show("/a")]);
  for (const seen of [...both, await host.load(path("/a"))])
    expect(seen).toMatchObject({ status: 200, body: PNG, headers: { "content-type": "image/png" } });
  expect(asked).toEqual(["/a"]);
  expect(await host.call("img:stats")).toEqual({ n: 1, bytes: PNG.length });
  await host.call("img:clear");
  expect(await host.call("img:stats")).toEqual({ n: 0, bytes: 0 });
  // So does whoever tidies the disk.
  rmSync(host.host.cache, { recursive: true });
  await show("/b");
  expect(await host.call("img:stats")).toMatchObject({ n: 1 });
});

test("pages, scripts and failures are no pictures, and aren't asked for again at once", async () => {
  const bodies: Record<string, string> = {
    "/page": "<!doctype html><script>1</script>",
    "/vector": "<svg xmlns='http://www.w3.org/2000/svg' onload='x()'/>",
    "/empty": "",
  };
  answer = (name, res) =>
    void res.writeHead(name === "/gone" ? 404 : 200, { "content-type": "image/png" }).end(bodies[name]);
  for (const name of [...Object.keys(bodies), "/gone"]) {
    expect((await show(name)).status, name).toBe(404);
    expect((await host.load(path(name))).status, name).toBe(404);
  }
  expect(asked).toHaveLength(4);
});

test("the waiting place serves only addresses that the host sent there", async () => {
  const { headers } = await host.load(path("/a"));
  const other = String(headers.location).replace(/u=.*/, `u=${encodeURIComponent(`${url}/b`)}`);
  expect((await ask(other)).status).toBe(403);
  expect((await ask(other.replace(/s=\w+/, "s=é"))).status).toBe(403);
  expect(asked).toEqual([]);
});

test("pictures ahead of time come one at a time, behind those on the screen", async () => {
  const open: ServerResponse[] = [];
  answer = (_name, res) => void open.push(res);
  const warm = ["/1", "/2", "/3"].map((n, i) => (i ? url + n : path(n)));
  expect(await host.call("img:warm", [...warm, "file:///etc/passwd"])).toBe(3);
  await vi.waitFor(() => expect(asked).toEqual(["/1"]));

  const screen = show("/screen");
  await vi.waitFor(() => expect(asked).toEqual(["/1", "/screen"]));
  expect((await host.load(path("/next"), { "x-pre": "1" })).status).toBe(204);
  open[0]!.end(PNG);
  await new Promise((r) => setTimeout(r, 150));
  expect(asked).toHaveLength(2);
  open[1]!.end(PNG);
  expect((await screen).status).toBe(200);
  await vi.waitFor(() => expect(asked).toEqual(["/1", "/screen", "/next"]));

  expect(await host.call("img:perf")).toMatchObject({ wq: 2 });
  await host.call("img:warm", []);
  open[2]!.end(PNG);
  await vi.waitFor(async () => expect(await host.call("img:perf")).toMatchObject({ wq: 0, loading: 0 }));
  expect(asked).toHaveLength(3);
});
