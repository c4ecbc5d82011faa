/*
 * Runs the real ffmpeg through the host's routes and `tx:` operations against a simulated
 * provider, and checks much of what comes out by reading it with ffmpeg again. A shared host and
 * provider are started once. The `my` fixture gives each test that takes it an account of its own,
 * so that tests can count their own requests and run side by side. After the test's body, the
 * fixture waits for that account's connections to close and checks that none overlapped. The tests
 * that move the clock or make one title give way to another stand outside the concurrent group.
 */
import { execFile } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import { afterAll, test as base, beforeAll, describe, expect, vi } from "vitest";
import { which } from "../../scripts/find.mjs";
import { holdLimits } from "../../test/clock";
import { startHost, type TestHost } from "../../test/host";
import { type Provider, startProvider } from "../../test/provider";
import type { ProbeInfo } from "../../web/js/types/playback";
import { room as relay } from "./relay";
import { room as tx } from "./tx";

/**
 * The room under test offers nothing unless both programs are found, so the suite is skipped when
 * either is missing.
 */
const ffmpeg = which("ffmpeg") && which("ffprobe") ? (which("ffmpeg") as string) : "";
// At most four tests of the concurrent group run at a time. The limit of 240 s is twice the
// longest single wait, `PATIENT`.
vi.setConfig({ maxConcurrency: 4, testTimeout: 240_000 });
/** For whatever must come, on any machine. */
const PATIENT = { timeout: 120_000 };

/** Runs ffmpeg on bytes. Answers both of its outputs. */
const both = (args: string[], input?: Buffer) =>
  new Promise<[out: Buffer, told: string]>((done) => {
    // Sound and pictures must stay bytes, since decoding them as text would spoil them. Each
    // output may reach 256 MiB; beyond that, execFile ends the program.
    const how = { maxBuffer: 1 << 28, encoding: "buffer" } as const;
    // The error is dropped and the promise always resolves, so a failed run shows only in short or
    // empty output, or in what ffmpeg told.
    const child = execFile(ffmpeg, ["-v", "error", ...args], how, (_, out, told) => done([out, `${told}`]));
    // It may have seen enough before the end.
    child.stdin?.on("error", () => {}).end(input);
  });
const run = async (args: string[], input?: Buffer) => (await both([...args, "pipe:1"], input))[0];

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
  let pass = (_ms: number) => {};

  beforeAll(async () => {
    pass = holdLimits(5000);
    provider = await startProvider({ connections: 1 });
    host = await startHost({ rooms: { relay, tx } });
    await new Promise<void>((up) => server.listen(0, "127.0.0.1", up));
    // Port 0 above lets the system choose a free port, so this address is known only once the
    // server listens.
    files = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  });
  afterAll(async () => {
    host.end();
    server.close();
    await provider.close();
  });

  /** An account for each test. It allows one connection, which must always be enough. */
  const account = (user: string) => ({
    user,
    film: (id = provider.samples.multi) => `${provider.url}/movie/${user}/demo/${id}.mkv`,
    channel: (id: number) => `${provider.url}/live/${user}/demo/${id}.ts`,
    asked: () => provider.asked(user),
  });
  // Counted up so that no two tests share an account. The user is part of each address, and the
  // host remembers probes by address, so one test's results can't answer another's question
  // either.
  let accounts = 0;
  const test = base.extend<{ my: ReturnType<typeof account> }>({
    // biome-ignore lint/correctness/noEmptyPattern: Vitest reads the names from here
    my: async ({}, use) => {
      const my = account(`demo-${++accounts}`);
      await use(my);
      // Runs after the test's body. The host may need a moment to close its connections once the
      // page has let go, and a connection that never closes fails the test here.
      await vi.waitUntil(async () => !(await provider.open(my.user)), PATIENT);
      expect((await my.asked()).filter((a) => a.others)).toEqual([]);
    },
  });

  const probe = (url: string) => host.call("tx:probe", url) as Promise<ProbeInfo>;
  // The defaults come first, so `more` replaces them: `{ t: 587 }` gives `a=0&t=587`. The host
  // files a running film and its beginning under this whole query, so equal arguments must give
  // equal text.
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
      // Parts are kept whole, so the result may be longer than `size`; it is shorter when the
      // answer ends first.
      if ((had += part.length) >= size) break;
    }
    gone.abort();
    return Buffer.concat(parts);
  }

  /** The codec of a film's sound. In these films a tone begins with each key frame: how much later it comes, in ms. */
  async function hear(stream: Buffer): Promise<{ codec?: string; late: number }> {
    const rate = 8000;
    // `first_pts=0` fills the time before the first sound with silence. Sample i then stands for
    // second i / 8000 of the stream's own clock, which makes it comparable with the packet times.
    const sound = ["-map", "0:a", "-af", "aresample=async=1:first_pts=0", "-ac", "1", "-ar", `${rate}`];
    // A line for each track and packet, where ffmpeg tells its errors.
    const packets = ["-map", "0", "-c", "copy", "-f", "framecrc", "pipe:2"];
    const [pcm, told] = await both(["-i", "-", ...sound, "-f", "s16le", "pipe:1", ...packets], stream);
    // Takes the third column of the first fitting packet line of track 0, the time at which it is
    // shown: `0, 0, 80, …` gives 0.08 s. Without such a line this is NaN, and the comparison in
    // the test fails.
    const first = Number(/^0, *-?\d+, *(\d+)/m.exec(told)?.[1]) / 1000;
    const loud = (i: number) => Math.abs(pcm.readInt16LE(i * 2));
    // The loudest moment of the second tone, since the first may be cut.
    let top = 0;
    // Tones come every four seconds, so a window from 2 s to 6 s after the first picture holds the
    // second one, even when it is 400 ms early or late. The stream needs sound up to the end of
    // that window, since reading past the buffer throws.
    const from = Math.round((first + 2) * rate);
    for (let i = from; i < from + 4 * rate; i++) if (loud(i) > loud(top)) top = i;
    // The remainder drops the four seconds between two tones. With the first picture at 1 s and
    // the loudest moment at 5.4 s, 4.4 % 4 leaves 400 ms.
    return { codec: /^#codec_id 1: (\w+)/m.exec(told)?.[1], late: ((top / rate - first) % 4) * 1000 };
  }

  test("a probe made ahead lets go of the provider when the user wants another title, or a channel", async ({
    my,
  }) => {
    const channel = `/relay?u=${encodeURIComponent(my.channel(provider.samples.live))}&for=ts`;
    for (const [i, want] of [() => probe(my.film()), () => watch(channel, 1000)].entries()) {
      // The probe ahead has a user of its own, so its hanging connection doesn't count as an
      // overlap on the account that `my` checks.
      const ahead = account(`${my.user}-ahead${i}`);
      await provider.fail({ how: "silence", user: ahead.user });
      await host.call("tx:prefetch", ahead.film());
      // The request must have reached the provider first; otherwise there would be no connection
      // yet to let go of.
      await vi.waitUntil(async () => (await ahead.asked()).length, PATIENT);
      await want();
      await vi.waitUntil(async () => (await ahead.asked())[0]?.end, PATIENT);
    }
  });

  test("a provider that answers nothing isn't waited for", async ({ my }) => {
    await provider.fail({ how: "silence", user: my.user });
    const info = probe(my.film());
    await vi.waitUntil(async () => (await my.asked()).length, PATIENT);
    // Ten seconds is more than the 8 s that the host allows for silence and less than the 30 s for
    // a whole probe, so it is the silence that ends this one, with "late".
    pass(10_000);
    expect(await info).toMatchObject({ ok: false, why: "late" });
  });

  test("a film being made behaves like a file: it has an end, and parts that can be asked for again", async ({
    my,
  }) => {
    await probe(my.film());
    // Twenty seconds before the end, so that the whole rest is soon read. The last packet must
    // then be shown later than second 19.
    const at = path(my.film(), { t: provider.length - 20 });
    const headers = ["-headers", `Cookie: ${host.cookie}\r\n`];
    const read = await run([...headers, "-i", host.origin + at, "-c", "copy", "-f", "framecrc"]);
    // A line for each packet: track, and when it is decoded and shown, in ms.
    const seconds = Number(String(read).trim().split("\n").at(-1)?.split(",")[2]) / 1000;
    expect(seconds).toBeGreaterThan(19);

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
    // This has to come first: a range from byte 0 starts a new ffmpeg, while one from a later byte
    // is served from the film that is already running. Bytes 60 to 99 of this part must equal the
    // first 40 of the next.
    const first = await part("bytes=0-");
    expect((await part("bytes=60-")).subarray(0, 40)).toEqual(first.subarray(60));
  });

  const shell = test.skipIf(process.platform === "win32");
  shell(
    "an ffmpeg that is handed three channels only tells where a film begins, and its errors",
    async ({ my }) => {
      const dir = mkdtempSync(join(tmpdir(), "vyn-shim-"));
      const error = "[http @ 0x1] http://127.0.0.1:1/a,b#1: 403";
      // The error is written in two pieces, 0.2 s apart and with a line break only after the
      // second. The host must still log it as one line.
      const halves = `printf '${error.slice(0, 30)}' >&2; sleep 0.2; echo '${error.slice(30)}' >&2`;
      // `3>&-` closes the fourth channel, which leaves ffmpeg with input, output and errors.
      // `exec` puts ffmpeg in the shell's place, so that the host's kill reaches ffmpeg itself.
      const script = `#!/bin/sh\n${halves}\nexec '${ffmpeg}' "$@" 3>&-\n`;
      writeFileSync(join(dir, "ffmpeg"), script, { mode: 0o755 });
      // The room looks for its programs while the host starts, so the changed PATH is needed only
      // until then. The old folders stay in it, because ffprobe must be found as well.
      vi.stubEnv("PATH", dir + delimiter + process.env["PATH"]);
      const own = await startHost({ rooms: { tx } });
      vi.unstubAllEnvs();
      const at = path(my.film(), { t: 587 });
      const answer = await fetch(own.origin + at, { headers: { cookie: own.cookie } });
      // `slice(4)` takes off `/tx?` and leaves the query under which the host filed the beginning.
      expect(await own.call("tx:begin", at.slice(4))).toBeCloseTo(583.9, 0);
      const log = (await own.call("tx:log")) as string[];
      await answer.body?.cancel();
      // Each log line begins with a time such as `12:34:56` and a space, nine characters that
      // differ from run to run.
      expect(log.map((line) => line.slice(9))).toEqual(["lecture : piste 1, à 587 s", error]);
      own.end();
      rmSync(dir, { recursive: true });
    },
  );

  describe.concurrent("for titles that have nothing to do with each other", () => {
    test("tells what is in a title, once", async ({ my }) => {
      const info = await probe(my.film());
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
      // The second probe must be answered from memory, so the number of requests at the provider
      // may not grow.
      const asked = (await my.asked()).length;
      await probe(my.film());
      expect(await my.asked()).toHaveLength(asked);
    });

    // Each row holds a name, what is added to the query, and how late the tone should be in ms.
    // Lateness is counted from the key frame before, so sound that comes 400 ms early reads as
    // 3600.
    test.for<[string, Record<string, number>, number]>([
      ["as it is", {}, 0],
      ["later", { ad: 400 }, 400],
      ["earlier", { ad: -400 }, 3600],
      ["with its picture converted", { vt: 1, t: 584 }, 0],
      ["for Firefox", { opus: 1, c: 6 }, 0],
    ])(
      "a film from its middle has sound that browsers decode, in time: %s",
      async ([, more, wanted], { my }) => {
        // Some ten seconds. The host makes what follows too, until it hears that nobody looks: there isn't much.
        const stream = await watch(path(my.film(), { t: 585, c: 2, ...more }), 120_000);
        const { codec, late } = await hear(stream);
        // A tone a little early wraps round to almost four seconds: for a wanted 0, 3990 is 3990
        // off by the first measure but only 10 by the second.
        expect(Math.min(Math.abs(late - wanted), Math.abs(late - 4000 - wanted))).toBeLessThan(80);
        expect(codec).toBe(more["opus"] ? "opus" : "aac");
      },
    );

    test("a film whose picture is copied begins at a key frame, and tells where", async ({ my }) => {
      const begin = async (more: Record<string, number>) => {
        const at = path(my.film(), { fast: 1, ...more });
        // An answer that nobody holds any more is closed with the next tidying of the memory.
        const answer = await fetch(host.origin + at, { headers: { cookie: host.cookie } });
        // The host files the beginning before it sends the head of its answer, so this question
        // can't come too early.
        const second = await host.call("tx:begin", at.slice(4));
        await answer.body?.cancel();
        return second;
      };
      // With 0 digits, `toBeCloseTo` accepts less than half a second of difference. A copied
      // picture can only start at a key frame, here about three seconds before the second asked
      // for.
      expect(await begin({ t: 587 })).toBeCloseTo(583.9, 0);
      expect(await begin({ t: 587, ad: -2000 })).toBeCloseTo(582, 0);
      // No beginning is filed for a converted picture, so the answer is null.
      expect(await begin({ t: 587, vt: 1 })).toBeNull();
    });

    test("a film that the provider breaks off has no end", async ({ my }) => {
      await provider.fail({ how: "refuse", status: 403, user: my.user });
      await provider.fail({ how: "half", user: my.user, times: 1 });
      // Where nothing of it was made yet, the answer is a refusal.
      const broken = host.load(path(my.film(provider.samples.mp4), {})).then(
        ({ status }) => status >= 400,
        (e) => e.code === "ECONNRESET",
      );
      // A refusal or a reset connection gives true. An answer that ends normally gives false,
      // since a player would take the broken film for a complete one.
      expect(await broken).toBe(true);
    });

    test("a film in HDR becomes an ordinary picture", async () => {
      // These parameters label the stream as BT.2020 with the PQ curve, which is what the probe
      // has to recognise as HDR.
      const colours = "colorprim=bt2020:transfer=smpte2084:colormatrix=bt2020nc:log-level=none";
      const source = ["-f", "lavfi", "-i", "color=0x808080:s=320x180:d=1", "-pix_fmt", "yuv420p10le"];
      const codec = ["-c:v", "libx265", "-preset", "ultrafast", "-x265-params", colours];
      shelf.set("/hdr.mkv", await run([...source, ...codec, "-f", "matroska"]));
      expect((await probe(`${files}/hdr.mkv`)).hdr).toBe(true);
      const stream = await watch(path(`${files}/hdr.mkv`, { vt: 1, hdr: 1 }), 1000);
      // One byte for each pixel of a single frame. The source is one flat grey, so the choice of
      // byte 5000 doesn't matter; left unconverted, it would stay near 128.
      const grey = await run(["-i", "-", "-frames:v", "1", "-f", "rawvideo", "-pix_fmt", "gray"], stream);
      // Half of the HDR signal is about a hundred candelas: the white of an ordinary screen.
      expect(grey[5000]).toBeGreaterThan(150);
    });

    test("a channel keeps its picture and gets sound that browsers decode, as MPEG-TS", async ({ my }) => {
      const stream = await watch(
        path(my.channel(provider.samples.ac3), { fmt: "ts", live: 1, c: 6 }),
        100_000,
      );
      // 0x47 is the sync byte that begins each MPEG-TS packet.
      expect(stream[0]).toBe(0x47);
      const sound = await run(["-i", "-", "-map", "0:a", "-c", "copy", "-f", "adts"], stream);
      // ADTS frames begin with twelve set bits. The shift drops the lower four of sixteen: 0xfff1
      // becomes 0xfff.
      expect(sound.readUInt16BE(0) >> 4).toBe(0xfff);
    });

    test("the provider's refusal reaches the page, and that nobody answers", async ({ my }) => {
      const gone = account(`${my.user}-gone`);
      await provider.fail({ how: "refuse", status: 458, user: my.user });
      await provider.fail({ how: "hangup", user: gone.user });
      const live = { fmt: "ts", live: 1 };
      // The provider's own status, here 458, is passed on unchanged. One that hangs up gives no
      // status and counts as not reached, which becomes 502 below.
      expect((await host.load(path(my.channel(provider.samples.live), live))).status).toBe(458);
      expect((await host.load(path(my.film(), {}))).status).toBe(458);
      expect((await host.load(path(gone.channel(provider.samples.live), live))).status).toBe(502);
      expect((await probe(my.film())).ok).toBe(false);
      // Nothing should listen on this port, so the connection is refused at once: "closed", where
      // silence would give "late".
      expect(await probe("http://127.0.0.1:9/1.mkv")).toMatchObject({ ok: false, why: "closed" });
    });

    test("a provider's playlist reaches nothing but the web", async ({ my }) => {
      const clip = Buffer.from(
        await (await fetch(`${provider.url}/hls/0/${my.user}/${provider.samples.live}/3.ts`)).arrayBuffer(),
      );
      shelf.set("/good.m3u8", "#EXTM3U\n#EXT-X-TARGETDURATION:2\n#EXTINF:2,\nclip\n#EXT-X-ENDLIST\n");
      shelf.set("/clip", clip);
      const media = new URL("../../test/provider/media/live.mpegts", import.meta.url).href;
      // Differs from the good playlist only in its segment, a `file:` address. As the good one
      // plays, the refusal can't be due to the format of the list.
      shelf.set("/bad.m3u8", `#EXTM3U\n#EXT-X-TARGETDURATION:2\n#EXTINF:2,\n${media}\n#EXT-X-ENDLIST\n`);
      // Its segments would be fetched past the user's proxy.
      shelf.set(
        "/dash",
        `<MPD type="static" mediaPresentationDuration="PT2S" profiles="urn:mpeg:dash:profile:isoff-main:2011"><Period>
          <AdaptationSet contentType="video"><Representation id="0" bandwidth="1" mimeType="video/mp4">
          <BaseURL>${files}/clip</BaseURL></Representation></AdaptationSet></Period></MPD>`,
      );
      expect((await watch(path(`${files}/good.m3u8`, {}), 1000)).length).toBeGreaterThan(0);
      // 415 means that the list itself was fetched without a refusal, but that ffmpeg made nothing
      // of it.
      for (const bad of ["bad.m3u8", "dash"])
        expect((await host.load(path(`${files}/${bad}`, {}))).status, bad).toBe(415);
      // Here the local address is asked for directly, and each route turns it down before a
      // program starts.
      for (const at of ["/tx", "/sub", "/thumb"])
        expect((await host.load(`${at}?u=${encodeURIComponent(media)}&i=0&t=0`)).status).toBe(400);
    });

    test("subtitles come as WebVTT", async ({ my }) => {
      const sub = await host.load(`/sub?u=${encodeURIComponent(my.film())}&i=2`);
      expect(sub.headers["content-type"]).toContain("text/vtt");
      expect(sub.body.toString()).toMatch(
        /^WEBVTT\s+00:00.000 --> 00:04.500\nIt is 00:00:00.\n<i>Still.<\/i>/,
      );
      // The film's subtitle tracks are numbered 0 to 2, so track 9 yields no text and the answer
      // is 415.
      expect((await host.load(`/sub?u=${encodeURIComponent(my.film())}&i=9`)).status).toBe(415);
      // From the viewer's place they have the film's own times.
      const later = await host.load(`/sub?u=${encodeURIComponent(my.film())}&i=0&t=290`);
      // Second 290 is 4 min 50 s; times counted from the start of the excerpt would begin at
      // 00:00.
      expect(later.body.toString()).toMatch(/^WEBVTT\s+04:50.000 --> 04:54.500\n/);
    });

    test("seek pictures are made one at a time and kept", async ({ my }) => {
      const before = (await my.asked()).length;
      const picture = (t: number) => host.load(`/thumb?u=${encodeURIComponent(my.film())}&t=${t}`);
      // Both are asked for at once on an account with one connection. They must be made in turn,
      // or the fixture finds an overlap afterwards.
      const [a, b] = await Promise.all([picture(30), picture(90)]);
      expect([a.headers["content-type"], a.body.readUInt16BE(0)]).toEqual(["image/jpeg", 0xffd8]);
      expect(a.body.equals(b.body)).toBe(false);
      const made = (await my.asked()).length;
      expect(made).toBeGreaterThan(before);
      // The same second again must give the same bytes from memory, with no further request to the
      // provider.
      expect((await picture(30)).body.equals(a.body)).toBe(true);
      expect(await my.asked()).toHaveLength(made);
    });
  });
});
