/*
 * Checks how the host talks to providers: through its relay, its operations for texts and guides,
 * and the stream test. One real host and one local HTTP server serve the whole file. Each test
 * sets `answer` to decide what the server says, asks through the host, and then looks at the
 * result and at `asked`, the requests that really arrived. Servers made of bare sockets stand in
 * where an answer has to break the rules of HTTP. Options set on the shared host stay set, so
 * tests that choose a proxy go back to a direct connection at the end.
 */
import { once } from "node:events";
import { createServer, type IncomingMessage, type RequestListener, type Server } from "node:http";
import { type AddressInfo, connect, createServer as createSocketServer } from "node:net";
import { setTimeout as sleep } from "node:timers/promises";
import { gzipSync } from "node:zlib";
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import { startHost, type TestHost } from "../../test/host";

let host: TestHost;
let provider: Server;
let url = "";
let answer: RequestListener;
let asked: IncomingMessage[] = [];

beforeAll(async () => {
  host = await startHost();
  provider = createServer((req, res) => {
    // Noted before it is answered, so a request whose connection `answer` destroys is counted as
    // well.
    asked.push(req);
    answer(req, res);
  }).listen(0, "127.0.0.1");
  await once(provider, "listening");
  url = `http://127.0.0.1:${(provider.address() as AddressInfo).port}`;
});
afterEach(() => {
  asked = [];
});
afterAll(() => {
  host.end();
  provider.close();
  // Connections that are kept alive would otherwise hold the closed server open.
  provider.closeAllConnections();
});

const relay = (to: string, headers = {}) => host.load(`/relay?u=${encodeURIComponent(to)}`, headers);

test("the relay passes ranges, the final address and the provider's own status", async () => {
  answer = (req, res) => {
    if (req.url === "/a")
      return res.writeHead(302, { location: "/b/c?t=1", "set-cookie": "s=1" }).end("moved");
    const own = { "content-range": "bytes 2-3/9", date: "Tue, 01 Dec 2026 10:00:00 GMT" };
    res.writeHead(req.url === "/full" ? 458 : 206, { ...own, "set-cookie": "s=2" });
    res.end("cd");
  };
  // The referer is sent on purpose: the loop below checks that it doesn't reach the provider.
  const part = await relay(`${url}/a`, { range: "bytes=2-3", referer: `${host.origin}/` });
  expect(part).toMatchObject({ status: 206, body: Buffer.from("cd") });
  expect(part.headers).toMatchObject({
    "x-final-url": `${url}/b/c?t=1`,
    "content-range": "bytes 2-3/9",
    date: "Tue, 01 Dec 2026 10:00:00 GMT",
  });
  expect(part.headers["set-cookie"]).toBeUndefined();
  expect((await relay(`${url}/full`)).status).toBe(458);

  // What says who the user is, or lets a provider into the host, stays here.
  for (const { headers } of asked) {
    expect(headers["user-agent"]).toContain("Chrome/");
    expect(headers.cookie ?? "").not.toContain("vyn");
    for (const name of ["referer", "origin", "x-vyn"]) expect(headers[name], name).toBeUndefined();
  }
  // Index 0 is /a and index 1 is /b/c, where the redirect led: the range has to survive it.
  expect(asked[1]?.headers.range).toBe("bytes=2-3");
});

test("why a video element got nothing is known without asking the provider again", async () => {
  // With `x-why` a request asks what became of the one before it.
  const own = { range: "bytes=0-0", "x-why": "1" };
  answer = (req, res) => void (req.url === "/gone" ? res.writeHead(404).end() : req.socket.destroy());
  await relay(`${url}/gone`, { range: "bytes=0-" });
  expect((await relay(`${url}/gone`, own)).status).toBe(404);
  // The destroyed socket breaks the answer to the host's client too, and that error is expected
  // here.
  await relay(`${url}/cut`, { range: "bytes=0-" }).catch(() => {});
  expect((await relay(`${url}/cut`, own)).headers["x-unreached"]).toBe("cut");
  // Four requests went to the relay but only two to the provider: both questions were answered
  // from what the relay remembered.
  expect(asked.map((req) => req.url)).toEqual(["/gone", "/cut"]);
  // What the element gets after all is served.
  answer = (_, res) => void res.end("film");
  // A new plain request reaches the provider again and gets an answer, which replaces the
  // remembered 404.
  await relay(`${url}/gone`, { range: "bytes=0-" });
  expect((await relay(`${url}/gone`, own)).status).toBe(200);
});

test("a stream player learns who else reads what is behind an address, which is asked once", async () => {
  const list = "#EXTM3U\n#EXTINF:2,\n1.ts\n";
  const stream = Buffer.alloc(1880);
  // Ten packets of 188 bytes, whose sync bytes lie at 60, 248 and so on up to 1752. The first 60
  // bytes are the rest of a packet that was cut.
  for (let at = 60; at < stream.length; at += 188) stream[at] = 0x47;
  answer = (req, res) => {
    if (req.url === "/go") return res.writeHead(302, { location: "/x/list" }).end();
    // The playlist is labelled as a page and packed besides, so it can be recognised only by its
    // unpacked content.
    const packed = { "content-type": "text/html", "content-encoding": "gzip" };
    if (req.url === "/x/list") return res.writeHead(200, packed).end(gzipSync(list));
    if (req.url === "/radio") return res.writeHead(200, { "content-type": "audio/mpeg" }).write("ID3");
    // It begins in the middle of a packet.
    res.write(stream);
  };
  const as = (player: string, path: string) =>
    host.load(`/relay?u=${encodeURIComponent(url + path)}&for=${player}`);
  // 406 tells the player that it is the wrong one, and the text names the one that can play this.
  expect(await as("ts", "/go")).toMatchObject({ status: 406, text: "hls" });
  const found = await as("hls", "/go");
  expect([found.status, String(found.body), found.headers["x-final-url"]]).toEqual([
    200,
    list,
    `${url}/x/list`,
  ]);
  // The two requests are /go and /x/list, both made for the first player. The second player was
  // served from what had been read for it.
  expect(asked).toHaveLength(2);

  // The answer to /live never ends by itself, so after the 406 the relay has to let go of it.
  const gone = vi.fn();
  provider.once("request", (req) => req.once("close", gone));
  expect(await as("hls", "/live")).toMatchObject({ status: 406, text: "ts" });
  await vi.waitFor(() => expect(gone).toHaveBeenCalled());
  expect(await as("ts", "/radio")).toMatchObject({ status: 406, text: "native" });
});

test("a provider's page can't become one of ours", async () => {
  answer = (req, res) => {
    // The path carries the content type, so each round of the loop picks its own.
    res.writeHead(200, { "content-type": decodeURIComponent(req.url!.slice(1)) }).end("<script>1</script>");
  };
  for (const type of [
    "text/html",
    "image/svg+xml",
    "text/javascript",
    "multipart/x-mixed-replace",
    "application/xhtml+xml",
  ]) {
    const { headers } = await relay(`${url}/${encodeURIComponent(type)}`);
    // A browser would run or render the types above. They have to arrive as plain text or as
    // bytes.
    expect(headers["content-type"]).toMatch(/^(text\/plain|application\/octet-stream)$/);
    // Without this header a browser could guess the type from the content and still find a script.
    expect(headers["x-content-type-options"]).toBe("nosniff");
    expect(headers["content-security-policy"]).toContain("sandbox");
  }
});

// The relay is fetched with GET and has no arguments. The others are operations, posted with the
// address as first argument. The stream test is asked for 20 s, more than the 15 s allowed below,
// so that its own end can't pass for letting go.
test.each<[string, unknown[]?]>([["relay"], ["op/web:get", []], ["op/epg:get", []], ["op/net:test", [20]]])(
  "%s lets go of the provider the moment the page lets go",
  async (path, args) => {
    const page = new AbortController();
    const closed = new Promise((done) => {
      // The answer would go on for ever, so only a closed connection can settle `closed`. The page
      // leaves 50 ms after the provider was asked.
      answer = (_req, res) => {
        const stream = setInterval(() => res.write("x".repeat(1000)), 5);
        res.once("close", () => done(clearInterval(stream)));
        setTimeout(() => page.abort(), 50);
      };
    });
    const headers = { cookie: host.cookie, "x-vyn": host.token };
    const how = args && { method: "POST", body: JSON.stringify([url, ...args]) };
    fetch(`${host.origin}/${path}?u=${encodeURIComponent(url)}`, { ...how, headers, signal: page.signal })
      .then((r) => r.text())
      .catch(() => {});
    // The sleep resolves with a text instead of failing, which makes the loser of the race
    // recognisable.
    await expect(Promise.race([closed, sleep(15_000, "still open")])).resolves.not.toBe("still open");
  },
);

test("nobody there, or a stream cut in the middle, is a broken answer and no status", async () => {
  // It accepts a connection and hangs up at once, before any status could be sent.
  const rude = createSocketServer((s) => s.on("error", () => {}).destroy()).listen(0, "127.0.0.1");
  await once(rude, "listening");
  const dead = `http://127.0.0.1:${(rude.address() as AddressInfo).port}/`;
  await expect(relay(dead)).rejects.toThrow();
  expect(await host.call("web:get", dead)).toMatchObject({ ok: false, status: 0, error: "connexion coupée" });
  // The page's own code asks why, and says it.
  const why = async (to: string) => (await relay(to, { "x-why": "1" })).headers["x-unreached"];
  expect(await why(dead)).toBe("cut");
  // A port can't be above 65535, so this address fails before anything is connected.
  expect(await why("http://127.0.0.1:80800")).toBe("name");
  rude.close();
  await once(rude, "close");
  // The same address gave "cut" while somebody listened there. Now the connection itself is
  // refused, which is told apart.
  expect(await why(dead)).toBe("closed");

  answer = (_req, res) => {
    // 100 bytes are promised and 4 are sent, so the broken end can be noticed even though the
    // status was 200.
    res.writeHead(200, { "content-length": 100 }).write("half");
    setTimeout(() => res.destroy(), 50);
  };
  await expect(relay(url)).rejects.toThrow();
});

test("a radio that answers in its own manner is heard", async () => {
  // The status line begins with ICY instead of an HTTP version, so a plain HTTP parser refuses it.
  const radio = createSocketServer((s) =>
    s.once("data", () => s.end("ICY 200 OK\r\ncontent-type: audio/mpeg\r\nicy-br: 128\r\n\r\nICY sound")),
  ).listen(0, "127.0.0.1");
  await once(radio, "listening");
  const heard = await relay(`http://127.0.0.1:${(radio.address() as AddressInfo).port}/;`);
  radio.close();
  expect(heard).toMatchObject({ status: 200, headers: { "content-type": "audio/mpeg" } });
  expect(heard.body.toString()).toBe("ICY sound");
});

test("an answer that only a strict parser refuses is read, on every connection", async () => {
  // One fault in each: a length together with chunks, the same length twice, and spaces within a
  // name and before a colon.
  const heads = [
    "HTTP/1.1 200 OK\r\nContent-Length: 9\r\nTransfer-Encoding: chunked\r\n",
    "HTTP/1.1 200 OK\r\nContent-Length: 2\r\nContent-Length: 2\r\n",
    "HTTP/1.1 200 OK\r\nX Powered By: PHP\r\nContent-Length : 2\r\n",
  ];
  let connections = 0;
  const careless = createSocketServer((s) => {
    connections++;
    s.on("error", () => {}).on("data", async (data) => {
      // The digit in the path picks the head. Number 0 needs a chunked body, the other two get the
      // bare two bytes.
      const n = Number(/\/(\d)/.exec(String(data))![1]);
      const head = heads[n]!;
      // The end of the head comes later.
      s.write(head.slice(0, 40));
      await sleep(20);
      s.write(`${head.slice(40)}\r\n${n ? "ok" : "2\r\nok\r\n0\r\n\r\n"}`);
    });
  }).listen(0, "127.0.0.1");
  await once(careless, "listening");
  const at = `http://127.0.0.1:${(careless.address() as AddressInfo).port}`;
  for (const n of [0, 1, 2, 0, 1, 2])
    expect(await host.call("web:get", `${at}/${n}`)).toMatchObject({ status: 200, body: "ok" });
  // Six requests on fewer than five connections mean that some were used again, so the leniency
  // has to hold for later answers on a connection too.
  expect(connections).toBeLessThan(5);

  // It says yes to everything, and always leads there.
  const socks = createSocketServer((s) => {
    // The two steps of SOCKS 5: first "no password needed", then "connected" with an empty IPv4
    // address and port. After that bytes are passed on both ways.
    s.on("error", () => {}).once("data", () => {
      s.write(Uint8Array.of(5, 0));
      s.once("data", () => {
        s.write(Uint8Array.of(5, 0, 0, 1, 0, 0, 0, 0, 0, 0));
        const { port } = careless.address() as AddressInfo;
        s.pipe(connect(port, "127.0.0.1").on("error", () => {})).pipe(s);
      });
    });
  }).listen(0, "127.0.0.1");
  await once(socks, "listening");
  const proxyHost = `socks5://127.0.0.1:${(socks.address() as AddressInfo).port}`;
  await host.call("cfg:set", { proxyMode: "custom", proxyHost });
  for (const n of [0, 1, 2])
    expect(await host.call("web:get", `http://provider.test/${n}`)).toMatchObject({
      status: 200,
      body: "ok",
    });
  // The host is shared, and the next tests need their requests to go straight to the provider.
  await host.call("cfg:set", { proxyMode: "direct" });
  socks.close();
  careless.close();
});

test("a viewer is known by the cookie that a server gave him, there alone", async () => {
  answer = (req, res) => {
    // The first cookie has no path and so holds for /live only, the second holds everywhere. The
    // third has run out, the fourth wants TLS, and the fifth doesn't come back either.
    const set = {
      "set-cookie": ["seen=1", "all=2; Path=/", "old=3; Max-Age=0", "tls=4; Path=/; Secure", "vyn1=5"],
    };
    if (req.url === "/live/1") return res.writeHead(302, { ...set, location: "/live/list" }).end();
    res.end(req.headers.cookie);
  };
  const body = async (to: string, headers = {}) =>
    ((await host.call("stk:req", to, headers)) as { body: string }).body;
  // The same server under another name, which makes it another site as far as cookies go.
  const here = url.replace("127.0.0.1", "localhost");
  expect(await body(`${here}/live/1`)).toBe("seen=1; all=2");
  expect(await body(`${here}/other`)).toBe("all=2");
  // A cookie that the caller names himself wins over the kept one: `all` is sent once, as 0.
  expect(await body(`${here}/other`, { Cookie: "mac=1; all=0" })).toBe("mac=1; all=0");
  expect(await body(`${url}/live/2`)).not.toContain("seen");
});

// The second server answers with the headers it got, so the test can read what went along with the
// redirect.
test("redirects never lead out of http, and take no secrets to another server", async () => {
  const other = createServer((req, res) => res.end(JSON.stringify(req.headers))).listen(0, "127.0.0.1");
  await once(other, "listening");
  const there = `http://localhost:${(other.address() as AddressInfo).port}/`;
  answer = (req, res) =>
    void res.writeHead(302, { location: req.url === "/file" ? "file:///etc/passwd" : there }).end();

  expect(await host.call("web:get", `${url}/file`)).toMatchObject({ ok: false, status: 0 });
  const box = { Cookie: "mac=1", Authorization: "Bearer 2", "X-User-Agent": "box" };
  const seen = JSON.parse(((await host.call("stk:req", url, box)) as { body: string }).body);
  // Index 0 was the request for /file, so this is the box's own request. The provider it was meant
  // for does get the secrets.
  expect(asked[1]?.headers).toMatchObject({
    cookie: expect.stringMatching(/^mac=1/),
    authorization: "Bearer 2",
  });
  // A header that is no secret follows the redirect, so not simply everything was dropped.
  expect(seen).toMatchObject({ "x-user-agent": "box" });
  expect(`${seen.cookie} ${seen.authorization}`).not.toMatch(/mac|Bearer/);
  other.close();
});

test("an account in the address is sent as it was typed", async () => {
  answer = (req, res) => res.end(req.headers.authorization);
  const sent = async (account: string) =>
    ((await host.call("web:get", url.replace("//", `//${account}@`))) as { body: string }).body;
  // A lone percent sign is no valid escape and has to be taken literally instead of raising an
  // error, while %40 in the next line does become an @.
  expect(await sent("joe:100%")).toBe(`Basic ${btoa("joe:100%")}`);
  expect(await sent("joe:p%40ss")).toBe(`Basic ${btoa("joe:p@ss")}`);
});

test("texts are unpacked, a guide stays as it came", async () => {
  const packed = gzipSync("<tv>é</tv>");
  answer = (_req, res) => {
    res.writeHead(200, { "content-encoding": "gzip", "content-type": "text/xml" }).end(packed);
  };
  expect(await host.call("web:get", url)).toMatchObject({ ok: true, status: 200, body: "<tv>é</tv>" });
  // The guide comes back as the very bytes that were sent, although the answer declares them as
  // gzip.
  expect(await host.call("epg:get", url)).toEqual({ ok: true, status: 200, body: packed });
  answer = (_req, res) => void res.writeHead(404).end("no");
  expect(await host.call("epg:get", url)).toMatchObject({ ok: false, status: 404 });
});

test("user agent and proxy follow the options, and a wrong proxy lets nothing out", async () => {
  answer = (req, res) => void res.end(req.headers["user-agent"]);
  // A line break can't stand in a header. It is taken out, and "Box 1" remains.
  await host.call("cfg:set", { ua: "custom", uaCustom: "Box\r\n 1" });
  expect(await host.call("web:req", { url })).toMatchObject({ body: "Box 1" });
  // Sites about films get a visitor who reads French, whatever providers get.
  answer = (req, res) => void res.end(`${req.headers["user-agent"]} ${req.headers["accept-language"]}`);
  expect(await host.call("web:get", url)).toMatchObject({ body: expect.stringMatching(/Chrome\/.* fr-FR,/) });

  // A proxy sees the whole address. Loopback never goes through it.
  answer = (req, res) => void res.end(`proxy ${req.url}`);
  await host.call("cfg:set", { proxyMode: "custom", proxyHost: url.slice(7) });
  expect(await host.call("web:get", "http://provider.test/x")).toMatchObject({
    body: "proxy http://provider.test/x",
  });
  expect(await host.call("web:get", `${url}/x`)).toMatchObject({ body: "proxy /x" });
  // Its password rests wrapped.
  answer = (req, res) => void res.end(req.headers["proxy-authorization"]);
  const wrapped = await host.call("sec:enc", `joe:s3cret@${url.slice(7)}`);
  await host.call("cfg:set", { proxyHost: wrapped });
  expect(await host.call("web:get", "http://provider.test/x")).toMatchObject({
    body: `Basic ${btoa("joe:s3cret")}`,
  });
  // An unknown scheme, a wrapped value with something appended, and a wrapped value without
  // content. Each has to end with status 0, not in a request that goes out without the proxy.
  for (const proxyHost of ["ftp://nowhere", `${wrapped}AAAA`, "v1:"]) {
    await host.call("cfg:set", { proxyHost });
    expect(await host.call("web:get", "http://provider.test/x"), proxyHost).toMatchObject({ status: 0 });
  }
  await host.call("cfg:set", { proxyMode: "direct" });
});

test("a host name that is played elsewhere is asked there by everything, and only there", async () => {
  const trial = await startHost({
    outside: { "films.test": `${url}/here/films.test`, "www.youtube-nocookie.com": `${url}/tube` },
  });
  // The redirect is relative to the root of films.test, so the host has to resolve it against the
  // public name first and only then map it: /new becomes /here/films.test/new.
  answer = (req, res) =>
    req.url?.endsWith("/old") ? void res.writeHead(302, { location: "/new" }).end() : void res.end(req.url);
  expect(await trial.call("web:get", "https://films.test/old")).toMatchObject({
    body: "/here/films.test/new",
  });
  // Neither the capitals nor the plain http keep the name from being mapped.
  expect(await trial.call("web:req", { url: "http://FILMS.test/?a=1" })).toMatchObject({
    body: "/here/films.test/?a=1",
  });
  // The page is told the public address, not the local one that was really asked.
  const relayed = await trial.load(`/relay?u=${encodeURIComponent("https://films.test/b")}`);
  expect([relayed.body.toString(), relayed.headers["x-final-url"]]).toEqual([
    "/here/films.test/b",
    "https://films.test/b",
  ]);
  // This name only begins like the mapped one, and must not be taken for it.
  expect(await trial.call("web:get", "https://films.test.invalid/")).toMatchObject({ status: 0 });
  // Frames are loaded by the page itself.
  const { headers } = await trial.load("/");
  expect(headers["content-security-policy"]).toContain(`frame-src ${url};`);
  trial.end();
});

test("the stream test follows a playlist to its segments", async () => {
  answer = (req, res) => {
    if (req.url === "/live.m3u8") res.end("#EXTM3U\n#EXT-X-STREAM-INF:BANDWIDTH=1\nlow/list.m3u8\n");
    else if (req.url === "/low/list.m3u8")
      res.end("#EXTM3U\n#EXTINF:2,\n1.ts\n#EXTINF:2,\n2.ts\n#EXT-X-ENDLIST\n");
    else if (req.url?.endsWith(".ts")) res.end(Buffer.alloc(50_000));
    else res.writeHead(403).end();
  };
  // Two segments of 50,000 bytes make the 100,000. The text of both playlists isn't counted.
  expect(await host.call("net:test", `${url}/live.m3u8`, 1)).toMatchObject({
    ok: true,
    status: 200,
    bytes: 100_000,
  });
  expect(await host.call("net:test", `${url}/other`, 1)).toMatchObject({ ok: false, status: 403, bytes: 0 });
});

test("a channel that is slow to start isn't uneven for that", async () => {
  answer = async (_req, res) => {
    await sleep(1100);
    res.write(Buffer.alloc(50_000));
    await sleep(100);
    res.end(Buffer.alloc(50_000));
  };
  const { ttfb, min } = (await host.call("net:test", url, 1)) as { ttfb: number; min: number };
  expect(ttfb).toBeGreaterThan(1000);
  // If the wait of 1.1 s counted, the first second would be empty and `min` would be 0. As it is,
  // about 100 ms are measured, no second is whole, and `min` equals the average.
  expect(min).toBeGreaterThan(0);
});

test("a stream test that is no longer wanted ends at once", async () => {
  answer = (_req, res) => {
    const stream = setInterval(() => res.write("x".repeat(1000)), 5);
    res.once("close", () => clearInterval(stream));
    setTimeout(() => void host.call("net:stop"), 100);
  };
  const from = Date.now();
  // Stopping is no failure: bytes had arrived before the stop, so the result is `ok`.
  expect(await host.call("net:test", url, 20)).toMatchObject({ ok: true });
  expect(Date.now() - from).toBeLessThan(15_000);
});
