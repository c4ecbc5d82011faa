import { createServer, request } from "node:http";
import { syncBuiltinESMExports } from "node:module";
import { connect } from "node:net";
import os from "node:os";
import { createInterface } from "node:readline";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { ask, startHost, type TestHost } from "../../test/host";
import type { HostOps } from "../../web/js/types/host";
import { addresses, listen } from "./remote/door";

/** Without a network of its own this machine has no address to give. */
const atHome = test.skipIf(!addresses().length);

/** Other runs on this machine want ports in a row too. */
const remotePort = 12_000 + (process.pid % 500) * 40;

let host: TestHost;
/** What the page is told. */
const heard: unknown[] = [];

beforeAll(async () => {
  host = await startHost();
  await host.call("cfg:set", { remotePort });
  const listening = new Promise<void>((up) => {
    const events = request(`${host.origin}/events?t=${host.token}`, { headers: { cookie: host.cookie } });
    events.on("response", (res) => {
      const lines = createInterface(res);
      lines.on("line", (line) => line.startsWith("data: ") && heard.push(JSON.parse(line.slice(6))));
      // The host ends first.
      for (const from of [res, lines]) from.on("error", () => {});
      up();
    });
    events.end();
  });
  await listening;
});
afterAll(() => host.end());

test("phones are never sent to cards of VirtualBox or VMware, and to other inner ones last", () => {
  const at = (address: string) => [{ address, internal: false } as os.NetworkInterfaceInfo];
  const cards = vi.spyOn(os, "networkInterfaces").mockReturnValue({
    "VirtualBox Host-Only Network": at("192.168.56.1"),
    "VMware Network Adapter VMnet8": at("192.168.80.1"),
    "vEthernet (WSL)": at("172.20.0.1"),
    "Wi-Fi": at("192.168.1.20"),
  });
  syncBuiltinESMExports();
  expect(addresses()).toEqual(["192.168.1.20", "172.20.0.1"]);
  cards.mockRestore();
  syncBuiltinESMExports();
});

test("a port that the system keeps for itself is passed over", async () => {
  const server = createServer();
  const refuse = () => {
    queueMicrotask(() => server.emit("error", Object.assign(new Error(), { code: "EACCES" })));
    return server;
  };
  // It is tried as the last one too.
  vi.spyOn(server, "listen").mockImplementationOnce(refuse).mockImplementationOnce(refuse);
  expect(await listen(server, remotePort + 20)).toBe(remotePort + 21);
  server.close();
});

type Info = ReturnType<HostOps["remote:info"]>;
const info = () => host.call("remote:info") as Promise<Info>;
const post = async (url: string, body: unknown) =>
  (await ask(url, { method: "POST", body: JSON.stringify(body) })).status;
/** The same code at another address of the phone's door. */
const at = (url: string, path: string) => url.replace(/\/(add)?\?/, `${path}?`);

const refused = async (url: string, paths: string[]) =>
  (await Promise.all(paths.map((path) => ask(at(url, path))))).every(({ status }) => status === 403);

atHome("a phone drives the PC while the remote control is on, with the code only", async () => {
  expect((await info()).urls).toEqual([]);
  await host.call("cfg:set", { remote: true });
  const { urls, token } = await info();
  const url = urls[0]!;
  expect(url).toMatch(/^http:\/\/[\d.]+:\d+\/\?k=[0-9a-f]{32}$/);

  expect((await ask(at(url, "/api/list"))).body.toString()).toBe("[]");
  await host.call("remote:list", '[{"id":"x1"}]');
  const list = await ask(at(url, "/api/list"));
  expect(list.body.toString()).toBe('[{"id":"x1"}]');
  const again = { headers: { "if-none-match": list.headers.etag } };
  expect((await ask(at(url, "/api/list"), again)).status).toBe(304);

  expect(await post(at(url, "/api/cmd"), { c: "zap+" })).toBe(200);
  expect(await post(at(url, "/api/cmd"), { c: 3 })).toBe(400);
  expect(await post(at(url, "/api/open"), { url: "file:///etc/passwd" })).toBe(400);
  expect(await post(at(url, "/api/sub"), { name: "a.srt", text: "é".repeat(1_900_000) })).toBe(200);
  expect(await post(at(url, "/api/search"), { q: "x".repeat(70_000) })).toBe(413);
  await expect.poll(() => heard).toContainEqual(["remote:cmd", "zap+"]);

  // Nothing of the host's own door is here, nor the page that adds a source.
  expect(await refused(url, ["/events", "/op/cfg:get", "/desktop.html", "/add"])).toBe(true);

  await host.call("remote:newtoken");
  expect((await ask(url)).body).toHaveLength(0);
  const stale = await ask(url, { headers: { accept: "text/html,*/*" } });
  expect([stale.status, stale.body.toString()]).toEqual([403, expect.stringContaining("rescannez le QR")]);
  expect((await info()).token).not.toBe(token);
  await host.call("cfg:set", { remote: false });
  expect((await info()).urls).toEqual([]);
  await expect(ask(url)).rejects.toThrow("ECONNREFUSED");
});

atHome("a subscription is taken while the PC shows the way, and its code opens nothing else", async () => {
  const { urls } = (await host.call("phone:start")) as { urls: string[] };
  const url = urls[0]!;
  const source = { kind: "m3u", url: "http://tv.test/a.m3u", name: "" };
  expect(await post(at(url, "/api/src"), { ...source, url: 1 })).toBe(400);
  expect(await refused(url, ["/", "/api/state", "/api/report"])).toBe(true);
  expect(await post(at(url, "/api/cmd"), { c: "stop" })).toBe(403);

  expect(await post(at(url, "/api/src"), { ...source, more: "x" })).toBe(200);
  await expect.poll(() => heard).toContainEqual(["phone:src", source]);
  // The form takes the dialog's place, and a wrong password can still be corrected.
  await host.call("phone:stop");
  expect(await post(at(url, "/api/src"), source)).toBe(200);
});

atHome("codes can't be tried fast", async () => {
  await host.call("cfg:set", { remote: true });
  const url = (await info()).urls[0]!;
  const wrong = url.replace(/k=.*/, "k=0");
  const right = async () => (await ask(at(url, "/api/state"))).status;
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  const guesses = Array.from({ length: 8 }, () => ask(wrong));
  // Among so many, even the right one tells nothing.
  await expect.poll(right).toBe(403);
  vi.advanceTimersByTime(900);
  expect(await right()).toBe(403);
  vi.advanceTimersByTime(100);
  vi.useRealTimers();
  expect((await Promise.all(guesses)).every(({ status }) => status === 403)).toBe(true);
  expect(await right()).toBe(200);
});

atHome("a phone's address stays the same, whichever face starts first", async () => {
  const other = await startHost({ face: "tv" });
  const portOf = async ({ call }: TestHost) => new URL(((await call("remote:info")) as Info).urls[0]!).port;
  const set = (of: TestHost, more: object) => of.call("cfg:set", more);
  for (const one of [host, other]) await set(one, { remote: true, remotePort });
  const before = [await portOf(host), await portOf(other)];
  expect(before[0]).not.toBe(before[1]);
  for (const one of [host, other]) await set(one, { remote: false });
  for (const one of [other, host]) await set(one, { remote: true });
  expect([await portOf(host), await portOf(other)]).toEqual(before);
  await set(other, { remotePort: remotePort + 10 });
  expect(await portOf(other)).toBe(`${remotePort + 10}`);
  other.end();
});

atHome("a device that holds connections and says nothing leaves the door open to others", async () => {
  await host.call("cfg:set", { remote: true });
  const url = (await info()).urls[0]!;
  const silent = Array.from({ length: 100 }, () => connect(Number(new URL(url).port), "127.0.0.1"));
  for (const socket of silent) socket.on("error", () => {});
  await expect.poll(() => silent.filter((socket) => socket.closed).length).toBe(80);
  expect((await ask(at(url, "/api/state"))).status).toBe(200);
  for (const socket of silent) socket.destroy();
});
