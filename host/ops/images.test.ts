/*
 * Runs a started host against a small provider on the same machine, and checks which pictures it
 * shows, keeps and fetches. Each test sets `answer` to decide what the provider sends, and reads
 * `asked` to see which addresses were really requested, and in what order. A picture is requested
 * at `/img`; one that isn't on the disk leads through a 307 to the waiting place, which downloads
 * it. Where a restart matters, a second host is started on the first one's folders, since the
 * dates and contents of the files are what it has to go by.
 */
import { createHash } from "node:crypto";
import { once } from "node:events";
import { readdirSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { createServer, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { ask, startHost, type TestHost } from "../../test/host";

/**
 * Its signature makes it a PNG, and the zeros behind it give sides of 0 by 0, which is below the
 * limit on pixels.
 */
const PNG = Buffer.concat([Buffer.from("\x89PNG\r\n\x1a\n", "latin1"), Buffer.alloc(100)]);

let host: TestHost;
let provider: Server;
let url = "";
let asked: string[] = [];
let answer: (path: string, res: ServerResponse) => void;

beforeEach(async () => {
  host = await startHost();
  asked = [];
  // Named as a page, so that `image/png` in a result can only come from the bytes.
  answer = (_path, res) => void res.writeHead(200, { "content-type": "text/html" }).end(PNG);
  provider = createServer((req, res) => {
    asked.push(req.url ?? "");
    answer(req.url ?? "", res);
  }).listen(0, "127.0.0.1");
  // Port 0 lets the system choose, so the address can't be read before the server listens.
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
  // Asked for together, the two share one entry in `jobs`; the third load, below, comes from the
  // disk.
  const both = await Promise.all([show("/a"), show("/a")]);
  for (const seen of [...both, await host.load(path("/a"))])
    expect(seen).toMatchObject({ status: 200, body: PNG, headers: { "content-type": "image/png" } });
  expect(asked).toEqual(["/a"]);
  expect(await host.call("img:stats")).toEqual({ n: 1, bytes: PNG.length });
  await host.call("img:clear");
  expect(await host.call("img:stats")).toEqual({ n: 0, bytes: 0 });
  // So does whoever tidies the disk.
  rmSync(host.host.cache, { recursive: true });
  // The store makes its folder again before it writes, so this one is kept although the whole
  // cache went.
  await show("/b");
  expect(await host.call("img:stats")).toMatchObject({ n: 1 });
});

test("pages, scripts and failures are no pictures, and aren't asked for again at once", async () => {
  const bodies: Record<string, string> = {
    "/page": "<!doctype html><script>1</script>",
    "/drawn": "<!-- a --><html><svg xmlns='http://www.w3.org/2000/svg'/></html>",
    "/empty": "",
  };
  // All four claim to be PNGs: three are refused for their bytes, `/gone` for its status.
  answer = (name, res) =>
    void res.writeHead(name === "/gone" ? 404 : 200, { "content-type": "image/png" }).end(bodies[name]);
  for (const name of [...Object.keys(bodies), "/gone"]) {
    expect((await show(name)).status, name).toBe(404);
    // The address is now in `bad`, so this 404 comes at once, without a redirect or a second
    // request.
    expect((await host.load(path(name))).status, name).toBe(404);
  }
  expect(asked).toHaveLength(4);
});

/** The heads of pictures of these sides, as their formats write them. */
const heads = (w: number, h: number): [kind: string, picture: Buffer][] => {
  // Lowest byte first: 4000 in two bytes is a0 0f. A negative number comes out as its two's
  // complement, which the BMP below uses for its height, so the count of pixels has to drop the
  // sign.
  const le = (n: number, bytes: number) =>
    Buffer.from(Array.from({ length: bytes }, (_, i) => (n >>> (8 * i)) & 255));
  const be = (n: number, bytes: number) => le(n, bytes).reverse();
  const made = (...parts: (string | Buffer)[]) =>
    Buffer.concat(
      [...parts, Buffer.alloc(40)].map((p) => (typeof p === "string" ? Buffer.from(p, "latin1") : p)),
    );
  const webp = (...parts: (string | Buffer)[]) => made("RIFF....WEBP", ...parts);
  const ispe = (w: number, h: number) => made("ispe\0\0\0\0", be(w, 4), be(h, 4));
  // Each head puts its sides where `pixelsOf` reads them. In the JPEG, the first segment is 11
  // bytes long and holds a frame of 1 by 1: a reader that searched for the marker instead of
  // jumping over segments would count one pixel and let any size through. The AVIF names a small
  // size after the large one, and the larger must count.
  return [
    ["png", made("\x89PNG\r\n\x1a\n\0\0\0\rIHDR", be(w, 4), be(h, 4))],
    // A preview in its first segment has a frame of its own.
    [
      "jpeg",
      made("\xff\xd8\xff\xe1\0\x0b\xff\xc0\0\x0b\b\0\x01\0\x01\xff\xff\xc2\0\x11\b", be(h, 2), be(w, 2)),
    ],
    ["gif", made("GIF89a", le(w, 2), le(h, 2))],
    ["bmp", made("BM....\0\0\0\0....", le(40, 4), le(w, 4), le(-h, 4))],
    ["webp", webp("VP8X....\0\0\0\0", le(w - 1, 3), le(h - 1, 3))],
    ["webp", webp("VP8 ....\0\0\0\x9d\x01\x2a", le(w, 2), le(h, 2))],
    ["webp", webp("VP8L....\x2f", le((w - 1) | ((h - 1) << 14), 4))],
    ["avif", made("....ftypavif", ispe(w, h), ispe(160, 90))],
  ];
};

test("a picture that would fill the memory isn't shown, whatever its format", async () => {
  // 24 million pixels pass the limit of 40 million, 144 million don't. 12,000 still fits the 14
  // bits that two of the WebP forms have for a side.
  const pictures = [...heads(4000, 6000), ...heads(12_000, 12_000)];
  answer = (name, res) => void res.end(pictures[Number(name.slice(1))]![1]);
  const seen = await Promise.all(pictures.map((_, i) => show(`/${i}`)));
  expect(seen.map((a) => a.status)).toEqual(pictures.map((_, i) => (i < pictures.length / 2 ? 200 : 404)));
});

test("a drawing is a picture, whatever stands before it", async () => {
  // `isDrawing` takes off one part at a time. The `<html>` inside the comment and the `>` inside
  // the doctype's brackets must not end that early.
  const before =
    '\uFEFF<?xml version="1.0"?>\n<!-- <html> -->\n<!DOCTYPE svg PUBLIC "a" "b" [<!ENTITY c "d>">]>\n';
  answer = (_name, res) => void res.end(`${before}<svg xmlns="http://www.w3.org/2000/svg"/>`);
  expect((await show("/logo")).headers).toMatchObject({
    "content-type": "image/svg+xml",
    "content-security-policy": expect.stringContaining("sandbox"),
  });
});

test("a file that a power cut emptied is fetched anew, for the screen and ahead of time", async () => {
  await show("/a");
  await show("/b");
  const home = { data: host.data, cache: host.host.cache };
  const folder = join(home.cache, "images");
  // The length stays the same, so only reading the file shows that it is no picture.
  for (const name of readdirSync(folder)) writeFileSync(join(folder, name), Buffer.alloc(PNG.length));
  // The first host wrote these files itself and wouldn't check them again; a new one does so at
  // the first use.
  const again = await startHost({ home });
  await again.call("img:warm", [`${url}/a`]);
  await vi.waitFor(() => expect(asked).toEqual(["/a", "/b", "/a"]));
  expect((await again.load(path("/b"))).status).toBe(307);
  again.end();
});

test("a logo that was replaced at its address is the new one a month later, and the old one until that has come", async () => {
  for (const name of ["/new", "/gone", "/young"]) await show(name);
  const home = { data: host.data, cache: host.host.cache };
  const folder = join(home.cache, "images");
  const day = 24 * 3600;
  const now = Date.now() / 1000;
  // `utimes` takes seconds: first the last use, then the download. A use two days back makes the
  // next read write the dates again, and it must leave the download's as it was.
  for (const name of readdirSync(folder)) utimesSync(join(folder, name), now - 2 * day, now - 31 * day);
  const young = join(folder, createHash("sha256").update(`${url}/young`).digest("hex").slice(0, 40));
  utimesSync(young, now - 2 * day, now - 29 * day);
  const news = Buffer.concat([PNG, Buffer.from("new")]);
  answer = (name, res) => void (name === "/gone" ? res.writeHead(404).end() : res.end(news));
  asked = [];
  // That it is seen makes it no younger.
  for (let start = 0; start < 2; start++) {
    const again = await startHost({ home });
    const seen = async (name: string) => (await again.load(path(name))).body;
    expect([await seen("/young"), await seen("/gone")]).toEqual([PNG, PNG]);
    if (!start) expect(await seen("/new")).toEqual(PNG);
    await vi.waitFor(async () => expect(await seen("/new")).toEqual(news));
    // When an address was last asked is held in memory only, so each start asks once more; the 404
    // leaves the old file in place.
    await vi.waitFor(() => expect(asked.filter((name) => name === "/gone")).toHaveLength(start + 1));
    expect(await seen("/gone")).toEqual(PNG);
    again.end();
  }
  expect(asked.toSorted()).toEqual(["/gone", "/gone", "/new"]);
});

test("pictures ahead of time push none out: a full store ends them", async () => {
  // 400,108 bytes each, and room is made down to 900,000. `/seen` and `/1` make 800,216, so `/2`
  // is still asked for; with it there would be 1,200,324, so it isn't kept and the queue is
  // emptied before `/3`.
  const large = Buffer.concat([PNG, Buffer.alloc(400_000)]);
  answer = (_name, res) => void res.end(large);
  await host.call("cfg:set", { imgMaxMB: 1 });
  await show("/seen");
  await host.call(
    "img:warm",
    ["/1", "/2", "/3", "/4"].map((name) => url + name),
  );
  await vi.waitFor(async () => expect(await host.call("img:perf")).toMatchObject({ wq: 0, loading: 0 }));
  expect(asked).toEqual(["/seen", "/1", "/2"]);
  expect((await host.load(path("/seen"))).status).toBe(200);
});

test("the waiting place serves only addresses that the host sent there", async () => {
  const { headers } = await host.load(path("/a"));
  // The seal is still that of `/a`, and no longer matches.
  const other = String(headers.location).replace(/u=.*/, `u=${encodeURIComponent(`${url}/b`)}`);
  expect((await ask(other)).status).toBe(403);
  expect((await ask(other.replace(/s=\w+/, "s=é"))).status).toBe(403);
  expect(asked).toEqual([]);
});

test("pictures ahead of time come one at a time, behind those on the screen", async () => {
  const open: ServerResponse[] = [];
  answer = (_name, res) => void open.push(res);
  // The first is given as pages show it, the others as the provider's own addresses; both forms
  // are taken.
  const warm = ["/1", "/2", "/3"].map((n, i) => (i ? url + n : path(n)));
  expect(await host.call("img:warm", [...warm, "file:///etc/passwd"])).toBe(3);
  await vi.waitFor(() => expect(asked).toEqual(["/1"]));

  const screen = show("/screen");
  await vi.waitFor(() => expect(asked).toEqual(["/1", "/screen"]));
  expect((await host.load(path("/next"), { "x-pre": "1" })).status).toBe(204);
  open[0]!.end(PNG);
  // Longer than the pause after a picture and one look at the screen together (20 and 50 ms), so
  // `/next` would have been asked for by now if it didn't wait for `/screen`.
  await new Promise((r) => setTimeout(r, 150));
  expect(asked).toHaveLength(2);
  open[1]!.end(PNG);
  expect((await screen).status).toBe(200);
  await vi.waitFor(() => expect(asked).toEqual(["/1", "/screen", "/next"]));

  expect(await host.call("img:perf")).toMatchObject({ wq: 2 });
  // An empty list empties the queue; otherwise `/2` would follow once `/next` is done.
  await host.call("img:warm", []);
  open[2]!.end(PNG);
  await vi.waitFor(async () => expect(await host.call("img:perf")).toMatchObject({ wq: 0, loading: 0 }));
  expect(asked).toHaveLength(3);
});
