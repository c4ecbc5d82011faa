import { execFile, spawnSync } from "node:child_process";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { promisify } from "node:util";
import { afterAll, afterEach, beforeAll, describe, expect, test } from "vitest";
import { which } from "../../scripts/find.mjs";
import { startHost, type TestHost } from "../../test/host";
import { type Provider, startProvider } from "../../test/provider";
import type { ProbeInfo } from "../../web/js/types/playback";
import { room as tx } from "./tx";

const ffmpeg = which("ffmpeg") && which("ffprobe") ? (which("ffmpeg") as string) : "";

/** Runs ffmpeg on bytes. */
const run = (args: string[], input?: Buffer) =>
  spawnSync(ffmpeg, ["-v", "error", ...args, "pipe:1"], { input, maxBuffer: 1 << 28 }).stdout;

describe.skipIf(!ffmpeg)("ffmpeg in the page's service", () => {
  let provider: Provider;
  let host: TestHost;
  /** A server with whatever a test puts there. */
  const shelf = new Map<string, Buffer | string>();
  const server = createServer((req, res) => {
    const found = shelf.get(req.url ?? "");
    res.writeHead(found ? 200 : 404).end(found);
  });
  let files = "";

  beforeAll(async () => {
    provider = await startProvider({ connections: 1 });
    host = await startHost({ rooms: { tx } });
    await new Promise<void>((up) => server.listen(0, "127.0.0.1", up));
    files = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  });
  afterEach(async () => {
    await expect.poll(() => provider.open()).toBe(0);
    // One connection was always enough.
    expect((await provider.asked()).filter((a) => a.others)).toEqual([]);
    await provider.heal();
  });
  afterAll(async () => {
    host.end();
    server.close();
    await provider.close();
  });

  const film = (id = provider.samples.multi, user = "demo") => `${provider.url}/movie/${user}/demo/${id}.mkv`;
  const channel = (id: number, user = "demo") => `${provider.url}/live/${user}/demo/${id}.ts`;
  const probe = (url: string) => host.call("tx:probe", url) as Promise<ProbeInfo>;
  const path = (url: string, more: Record<string, string | number>) =>
    `/tx?${new URLSearchParams({ u: url, a: "0", t: "0", ...Object.fromEntries(Object.entries(more).map(([k, v]) => [k, String(v)])) })}`;

  /** The first `size` bytes of an answer; then the page lets go. */
  async function watch(at: string, size: number): Promise<Buffer> {
    const gone = new AbortController();
    const answer = await fetch(host.origin + at, { headers: { cookie: host.cookie }, signal: gone.signal });
    expect(answer.ok).toBe(true);
    const parts: Buffer[] = [];
    let had = 0;
    for await (const part of answer.body as unknown as AsyncIterable<Uint8Array>) {
      parts.push(Buffer.from(part));
      if ((had += part.length) >= size) break;
    }
    gone.abort();
    return Buffer.concat(parts);
  }

  test("tells what is in a title, once", async () => {
    const info = await probe(film());
    expect(info).toMatchObject({ ok: true, hdr: false, video: { codec: "h264", w: 320 } });
    expect(info.dur).toBeCloseTo(provider.length, 0);
    expect(info.audio.map((a) => [a.lang, a.codec])).toEqual([
      ["fre", "ac3"],
      ["eng", "ac3"],
    ]);
    expect(info.subs.map((s) => [s.lang, s.forced])).toEqual([
      ["fre", false],
      ["fre", true],
      ["eng", false],
    ]);
    const asked = (await provider.asked()).length;
    await probe(film());
    expect(await provider.asked()).toHaveLength(asked);
  });

  test("a probe made ahead lets go of the provider when the user wants another title", async () => {
    await provider.fail({ how: "silence", user: "ahead" });
    await host.call("tx:prefetch", film(provider.samples.mkv, "ahead"));
    await expect.poll(async () => (await provider.asked("ahead")).length).toBe(1);
    expect((await probe(film(provider.samples.mp4))).ok).toBe(true);
    await expect.poll(async () => (await provider.asked("ahead"))[0]?.end).toBeGreaterThan(0);
  });

  /** In these films a tone begins with each key frame: how much later it comes, in ms. */
  function lag(stream: Buffer): number {
    const pictures = spawnSync(
      which("ffprobe") as string,
      ["-v", "error", "-select_streams", "v", "-show_entries", "packet=pts_time", "-of", "csv=p=0", "-"],
      { input: stream },
    );
    const first = Number(String(pictures.stdout).split(/[\n,]/)[0]);
    const rate = 8000;
    const pcm = run(
      [
        "-i",
        "-",
        "-map",
        "0:a",
        "-af",
        "aresample=async=1:first_pts=0",
        "-ac",
        "1",
        "-ar",
        `${rate}`,
        "-f",
        "s16le",
      ],
      stream,
    );
    const loud = (i: number) => Math.abs(pcm.readInt16LE(i * 2));
    // The loudest moment of the second tone, since the first may be cut.
    let top = 0;
    const from = Math.round((first + 2) * rate);
    for (let i = from; i < from + 4 * rate; i++) if (loud(i) > loud(top)) top = i;
    return ((top / rate - first) % 4) * 1000;
  }

  test.each([
    ["as it is", {}, 0],
    ["later", { ad: 400 }, 400],
    ["earlier", { ad: -400 }, 3600],
    ["with its picture converted", { vt: 1, t: 304 }, 0],
  ])("a film from its middle has sound that browsers decode, in time: %s", async (_, more, wanted) => {
    const stream = await watch(path(film(), { t: 305, c: 2, ...more }), 250_000);
    const late = lag(stream);
    expect(Math.min(Math.abs(late - wanted), Math.abs(late - 4000 - wanted))).toBeLessThan(80);
    const what = run(["-i", "-", "-map", "0:a", "-c", "copy", "-t", "1", "-f", "adts"], stream);
    expect(what.readUInt16BE(0) >> 4).toBe(0xfff);
  });

  test("a film being made behaves like a file: it has an end, and parts that can be asked for again", async () => {
    await probe(film());
    const at = path(film(), { t: provider.length - 20 });
    const cookie = `Cookie: ${host.cookie}\r\n`;
    const args = [
      "-v",
      "error",
      "-stats",
      "-headers",
      cookie,
      "-i",
      host.origin + at,
      "-c",
      "copy",
      "-f",
      "null",
      "-",
    ];
    const read = await promisify(execFile)(ffmpeg, args);
    expect(read.stderr).toMatch(/time=00:00:2\d/);

    const part = async (range: string) => {
      const gone = new AbortController();
      const answer = await fetch(host.origin + at, {
        headers: { cookie: host.cookie, range },
        signal: gone.signal,
      });
      const { value } = await (answer.body as ReadableStream<Uint8Array>).getReader().read();
      gone.abort();
      return Buffer.from(value as Uint8Array).subarray(0, 100);
    };
    const first = await part("bytes=0-");
    expect((await part("bytes=60-")).subarray(0, 40)).toEqual(first.subarray(60));
  });

  test("a film that the provider breaks off has no end", { timeout: 15_000 }, async () => {
    await provider.fail({ how: "refuse", status: 403, user: "torn" });
    await provider.fail({ how: "half", user: "torn", times: 1 });
    await expect(host.load(path(film(provider.samples.mp4, "torn"), {}))).rejects.toThrow();
  });

  test("a film in HDR becomes an ordinary picture", async () => {
    const colours = "colorprim=bt2020:transfer=smpte2084:colormatrix=bt2020nc:log-level=none";
    const source = [
      "-f",
      "lavfi",
      "-i",
      "color=0x808080:s=320x180:d=1",
      "-pix_fmt",
      "yuv420p10le",
      "-c:v",
      "libx265",
    ];
    shelf.set(
      "/hdr.mkv",
      run([...source, "-preset", "ultrafast", "-x265-params", colours, "-f", "matroska"]),
    );
    expect((await probe(`${files}/hdr.mkv`)).hdr).toBe(true);
    const stream = await watch(path(`${files}/hdr.mkv`, { vt: 1, hdr: 1 }), 1000);
    const grey = run(["-i", "-", "-frames:v", "1", "-f", "rawvideo", "-pix_fmt", "gray"], stream);
    // Half of the HDR signal is about a hundred candelas: the white of an ordinary screen.
    expect(grey[5000]).toBeGreaterThan(150);
  });

  test("a channel keeps its picture and gets sound that browsers decode, as MPEG-TS", async () => {
    const stream = await watch(path(channel(provider.samples.ac3), { fmt: "ts", live: 1, c: 6 }), 100_000);
    expect(stream[0]).toBe(0x47);
    expect(run(["-i", "-", "-map", "0:a", "-c", "copy", "-f", "adts"], stream).readUInt16BE(0) >> 4).toBe(
      0xfff,
    );
  });

  test("the provider's refusal reaches the page; without an answer there is none", async () => {
    await provider.fail({ how: "refuse", status: 458, user: "full" });
    await provider.fail({ how: "hangup", user: "gone" });
    const live = { fmt: "ts", live: 1 };
    expect((await host.load(path(channel(provider.samples.live, "full"), live))).status).toBe(458);
    expect((await host.load(path(film(undefined, "full"), {}))).status).toBe(458);
    await expect(host.load(path(channel(provider.samples.live, "gone"), live))).rejects.toThrow();
    expect((await probe(film(undefined, "full"))).ok).toBe(false);
  });

  test("a provider's playlist reaches nothing but the web", async () => {
    const clip = Buffer.from(
      await (await fetch(`${provider.url}/hls/0/demo/${provider.samples.live}/3.ts`)).arrayBuffer(),
    );
    shelf.set("/good.m3u8", "#EXTM3U\n#EXT-X-TARGETDURATION:2\n#EXTINF:2,\nclip\n#EXT-X-ENDLIST\n");
    shelf.set("/clip", clip);
    const media = new URL("../../test/provider/media/live.mpegts", import.meta.url).href;
    shelf.set("/bad.m3u8", `#EXTM3U\n#EXT-X-TARGETDURATION:2\n#EXTINF:2,\n${media}\n#EXT-X-ENDLIST\n`);
    expect((await watch(path(`${files}/good.m3u8`, {}), 1000)).length).toBeGreaterThan(0);
    expect((await host.load(path(`${files}/bad.m3u8`, {}))).status).toBe(415);
    for (const at of ["/tx", "/sub", "/thumb"])
      expect((await host.load(`${at}?u=${encodeURIComponent(media)}&i=0&t=0`)).status).toBe(400);
  });

  test("subtitles come as WebVTT", async () => {
    const sub = await host.load(`/sub?u=${encodeURIComponent(film())}&i=2`);
    expect(sub.headers["content-type"]).toContain("text/vtt");
    expect(sub.body.toString()).toMatch(/^WEBVTT\s+00:00.000 --> 00:04.500\nIt is 00:00:00.\n<i>Still.<\/i>/);
    expect((await host.load(`/sub?u=${encodeURIComponent(film())}&i=9`)).status).toBe(415);
  });

  test("seek pictures are made one at a time and kept", async () => {
    const before = (await provider.asked()).length;
    const picture = (t: number) => host.load(`/thumb?u=${encodeURIComponent(film())}&t=${t}`);
    const [a, b] = await Promise.all([picture(30), picture(90)]);
    expect([a.headers["content-type"], a.body.readUInt16BE(0)]).toEqual(["image/jpeg", 0xffd8]);
    expect(a.body.equals(b.body)).toBe(false);
    const made = (await provider.asked()).length;
    expect(made).toBeGreaterThan(before);
    expect((await picture(30)).body.equals(a.body)).toBe(true);
    expect(await provider.asked()).toHaveLength(made);
  });
});
