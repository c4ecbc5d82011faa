import { type ChildProcessByStdio, spawn } from "node:child_process";
import type { ServerResponse } from "node:http";
import { createInterface, type Interface } from "node:readline";
import { pipeline, type Readable } from "node:stream";
import { which } from "../../scripts/find.mjs";
import type { ProbeInfo } from "../../web/js/types/playback";
import { whole, within } from "../net";
import { type MakeRoom, str, webUrl } from "../room";
import { beginsElsewhere, convert, input, readWish, subtitle, thumbnail } from "./tx/args";
import { beginning, isReport } from "./tx/begin";
import { openIntake, type Source } from "./tx/intake";
import { describe } from "./tx/probe";
import { makeReel, type Reel } from "./tx/reel";

/** A program, and the lines that it tells beside what it makes. */
type Child = ChildProcessByStdio<null, Readable, Readable> & { told: Interface };

/** Keeps the last `most` results. */
function memory<T>(most: number) {
  const kept = new Map<string, T>();
  return {
    get: (key: string) => kept.get(key),
    drop: (key: string) => kept.delete(key),
    set(key: string, value: T) {
      kept.delete(key);
      kept.set(key, value);
      if (kept.size > most) kept.delete(kept.keys().next().value as string);
      return value;
    },
  };
}

/**
 * Answers without a result: with the provider's refusal, that there is no provider, or as an unknown format. A
 * connection that just ends would be tried again and again by the browser.
 */
function giveUp(res: ServerResponse, source: Source): void {
  if (res.headersSent) res.destroy();
  else res.writeHead(source.status || (source.reached ? 415 : 502), { "cache-control": "no-store" }).end();
}

const VTT = "text/vtt; charset=utf-8";

/** Time, ms, for a provider to answer at all. Its picture may take longer. */
const SILENCE = 8000;

/**
 * ffmpeg in the page's service: what is in a title, the title with sound that browsers decode, its subtitles, and
 * its pictures for the seek bar. Each program ends when the page lets go of what it makes.
 */
export const room: MakeRoom = async (host) => {
  const ffmpeg = which("ffmpeg");
  const ffprobe = which("ffprobe");
  if (!ffmpeg || !ffprobe) return;

  const intake = await openIntake(host);
  const running = new Set<Child>();
  host.onClose(() => {
    for (const child of running) child.kill("SIGKILL");
  });

  const lines: string[] = [];
  function note(line: string) {
    lines.push(`${new Date().toISOString().slice(11, 19)} ${line}`);
    if (lines.length > 200) lines.shift();
  }

  /** Starts a program that lives as long as `signal` lets it. */
  function start(program: string, args: string[], signal: AbortSignal): Child {
    const made = spawn(program, ["-hide_banner", "-v", "error", ...args], {
      stdio: ["ignore", "pipe", "pipe"],
    });
    const child: Child = Object.assign(made, { told: createInterface({ input: made.stderr }) });
    const kill = () => void child.kill("SIGKILL");
    running.add(child);
    signal.addEventListener("abort", kill, { once: true });
    if (signal.aborted) kill();
    child.once("close", () => {
      running.delete(child);
      signal.removeEventListener("abort", kill);
    });
    child.on("error", (e) => note(e.message));
    // It only knows the intake's own addresses, which say nothing about the account.
    child.told.on("line", (line) => {
      // The intake hangs up on purpose.
      if (line.trim() && !isReport(line) && !/ends prematurely/.test(line)) note(line.trim().slice(0, 300));
    });
    return child;
  }

  /** All that a program writes, or nothing when it failed or was ended. */
  async function collect(program: string, args: string[], signal: AbortSignal, most: number) {
    const child = start(program, args, signal);
    const ended = new Promise<number | null>((done) => child.once("close", done));
    const out = await whole(child.stdout, most).catch(() => undefined);
    return (await ended) === 0 && out?.length ? out : undefined;
  }

  const probes = memory<{ info: Promise<ProbeInfo>; stop: AbortController }>(300);
  /** What the converter needs to know of titles. */
  const about = memory<{ length: number; hlg: boolean }>(300);
  /** The probe made ahead of time that still runs. It gives way to whatever the user really asks for. */
  let ahead: string | undefined;

  function giveWay(url: string) {
    if (ahead === undefined || ahead === url) return;
    probes.get(ahead)?.stop.abort();
    ahead = undefined;
  }
  host.giveWay = () => giveWay("");

  function probe(url: string, early: boolean): Promise<ProbeInfo> {
    const known = probes.get(url);
    if (known) {
      // Somebody waits for it now.
      if (!early && ahead === url) ahead = undefined;
      return known.info;
    }
    const stop = new AbortController();
    const source = intake.open(url);
    const args = ["-print_format", "json", "-show_format", "-show_streams", ...input(source.url)];
    const limit = within(stop.signal, 30_000);
    const t0 = Date.now();
    // A large file may take its time, but a provider that doesn't answer at all won't soon.
    const silence = setTimeout(() => source.reached || stop.abort(), SILENCE);
    // The program takes a moment to die, and whoever it gives way to asks at once.
    stop.signal.addEventListener("abort", source.close);
    if (early) ahead = url;
    const info = collect(ffprobe as string, args, limit, 4 << 20)
      .then((json) => {
        const { info: found, hlg } = describe(json?.toString() ?? "{}");
        if (found.ok) about.set(url, { length: found.dur, hlg });
        if (!source.reached) found.why = source.why;
        else if (!source.served && source.status) found.status = source.status;
        note(
          `analyse : ${found.ok ? "lue" : `sans résultat ${source.status || ""}`} en ${Date.now() - t0} ms`,
        );
        return found;
      })
      .finally(() => {
        clearTimeout(silence);
        source.close();
        if (ahead === url) ahead = undefined;
      });
    const entry = probes.set(url, { info, stop });
    // What failed may work the next time.
    const forget = () => probes.get(url) === entry && probes.drop(url);
    info.then((found) => found.ok || forget(), forget);
    return info;
  }

  /** Films being watched, by what was asked. */
  const reels = new Map<string, Reel>();
  /** Where in their titles the last ones begin, by the same. */
  const begins = memory<Promise<number | null>>(20);

  const texts = memory<Buffer>(10);
  const pictures = memory<Buffer>(400);
  /** One picture at a time: each takes a connection of the provider. */
  let turn: Promise<unknown> = Promise.resolve();

  /** Ends with the answer: the page has let go, or has everything. */
  function until(res: ServerResponse): AbortSignal {
    const gone = new AbortController();
    res.once("close", () => gone.abort());
    return gone.signal;
  }

  function send(res: ServerResponse, type: string, body: Buffer) {
    res
      .writeHead(200, { "content-type": type, "content-length": body.length, "cache-control": "no-store" })
      .end(body);
  }

  return {
    ops: {
      "tx:probe": {
        args: [webUrl],
        run(url) {
          giveWay(url);
          return probe(url, false);
        },
      },
      "tx:prefetch": {
        args: [webUrl],
        run(url) {
          giveWay(url);
          void probe(url, true).catch(() => {});
        },
      },
      "tx:begin": { args: [str], run: async (query) => (await begins.get(query)) ?? null },
      "tx:log": { args: [], run: () => lines },
    },
    routes: [
      {
        path: "/tx",
        async handle(req, res, { searchParams: q }) {
          const url = q.get("u");
          if (!webUrl(url)) return void res.writeHead(400).end();
          const wish = readWish(q);
          const key = q.toString();
          const known = reels.get(key);
          // Further parts of a film belong to what is running; its beginning is asked for by a new start.
          if (/^bytes=[1-9]/.test(req.headers.range ?? "") && known?.serve(req, res)) return;
          giveWay("");
          for (const other of reels.values()) if (other.idle || other === known) other.end();

          const { length = 0, hlg } = about.get(url) ?? {};
          const source = intake.open(url);
          const stop = new AbortController();
          const end = () => {
            stop.abort();
            source.close();
          };
          let reel: Reel | undefined;
          res.once("close", () => reel ?? end());
          const child = start(ffmpeg, convert(source.url, wish, length, hlg), stop.signal);
          note(
            `lecture : piste ${wish.audio + 1}, à ${wish.from} s${wish.convert ? ", image convertie" : ""}`,
          );
          // Nothing is told of any other, so whoever asks would wait until that film is over.
          if (beginsElsewhere(wish)) begins.set(key, beginning(child.told, wish));
          const silence = setTimeout(() => source.reached || child.kill("SIGKILL"), SILENCE);
          // The status says whether there is a picture, so it waits for the first bytes.
          const some = await new Promise<boolean>((done) => {
            child.stdout.once("readable", () => done(child.stdout.readableLength > 0));
            child.once("error", () => done(false));
          });
          clearTimeout(silence);
          if (stop.signal.aborted) return;
          if (!some) return giveUp(res, source);
          if (wish.live || wish.ts) {
            const type = wish.ts ? "video/mp2t" : "video/x-matroska";
            res.writeHead(200, { "content-type": type, "cache-control": "no-store" });
            pipeline(child.stdout, res, () => {});
            return;
          }
          const mine = makeReel({
            film: child.stdout,
            whole: () => !source.broken && !source.status,
            // A converted picture may be larger than the one it is made of.
            size: source.size ? source.size * 4 + 4e9 : 64e9,
            rest(away) {
              if (source.size) source.rest(away);
              return source.size > 0;
            },
            onEnd() {
              if (reels.get(key) === mine) reels.delete(key);
              end();
            },
          });
          reel = mine;
          reels.set(key, mine);
          mine.serve(req, res);
        },
      },
      {
        path: "/sub",
        async handle(_req, res, { searchParams: q }) {
          const url = q.get("u");
          const track = Number(q.get("i"));
          const from = Math.trunc(Number(q.get("t")));
          if (!webUrl(url) || !Number.isInteger(track) || track < 0 || !(from >= 0))
            return void res.writeHead(400).end();
          const key = `${track} ${url}`;
          const known = texts.get(key);
          if (known) return send(res, VTT, known);
          giveWay("");
          const source = intake.open(url);
          const gone = until(res);
          gone.addEventListener("abort", source.close);
          const child = start(ffmpeg, subtitle(source.url, track, from), gone);
          const ended = new Promise<number | null>((done) => child.once("close", done));
          const parts: Buffer[] = [];
          let size = 0;
          child.stdout.on("data", (part: Buffer) => {
            if ((size += part.length) > 16 << 20) return void child.kill("SIGKILL");
            // The page shows the first lines long before the last ones are read.
            if (!parts.length) res.writeHead(200, { "content-type": VTT, "cache-control": "no-store" });
            parts.push(part);
            res.write(part);
          });
          const whole = (await ended) === 0 && !source.broken && !source.status;
          source.close();
          if (res.closed) return;
          if (!parts.length || !whole) return giveUp(res, source);
          res.end();
          if (!from) texts.set(key, Buffer.concat(parts));
        },
      },
      {
        path: "/thumb",
        async handle(_req, res, { searchParams: q }) {
          const url = q.get("u");
          const at = Math.trunc(Number(q.get("t")));
          if (!webUrl(url) || !(at >= 0)) return void res.writeHead(400).end();
          const key = `${at} ${url}`;
          const signal = until(res);
          const job = turn.then(async () => {
            const known = pictures.get(key);
            if (known || signal.aborted) return known;
            const source = intake.open(url);
            const limit = within(signal, 15_000);
            const picture = await collect(ffmpeg, thumbnail(source.url, at), limit, 1 << 20);
            source.close();
            return picture && pictures.set(key, picture);
          });
          turn = job.catch(() => {});
          const picture = await job;
          if (res.closed) return;
          if (picture) send(res, "image/jpeg", picture);
          else res.writeHead(404, { "cache-control": "no-store" }).end();
        },
      },
    ],
  };
};
