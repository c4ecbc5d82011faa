/*
 * Measures how fast and how evenly an address delivers, for pages that start and stop such a test.
 * `measure` reads the address through the host, goes from a playlist to its segments, and feeds
 * the size and waiting time of what arrives to a meter. The result carries the average rate and
 * the weakest whole second. An abort, be it from the time limit, a stop or the page that goes
 * away, ends the reading but keeps what was counted until then.
 */
import { httpMsg } from "../../web/js/lib/refusals";
import type { NetTestResult } from "../../web/js/types/host";
import { reason } from "../net";
import { type Host, type MakeRoom, num, webUrl } from "../room";

/** Counts what arrives, second by second of the time spent waiting for it once the first of it is there. */
function meter() {
  // Bytes by second of receiving: index 0 holds the first 1000 ms, and a second in which nothing
  // came stays 0.
  const seconds: number[] = [];
  let bytes = 0;
  let spent = 0;
  return {
    add(size: number, ms: number) {
      // The first piece adds no time, so a slow start doesn't lower the rate.
      if (bytes) spent += ms;
      bytes += size;
      const s = Math.floor(spent / 1000);
      while (seconds.length <= s) seconds.push(0);
      seconds[s]! += size;
    },
    result: () => {
      // Bits divided by milliseconds are kilobits per second: 100,000 bytes in 100 ms give 8000.
      const kbps = spent ? Math.round((bytes * 8) / spent) : 0;
      // The last second has only begun and would look weak, so it is left out. Without a whole one
      // `min` falls back to the average.
      const full = seconds.slice(0, -1).map((b) => Math.round((b * 8) / 1000));
      return { bytes, kbps, min: full.length ? Math.min(...full) : kbps };
    },
  };
}

/** The addresses of a playlist; one that only names other playlists gives its first. */
const entries = (text: string, base: string) =>
  text
    .split(/\r?\n/)
    .filter((l) => l.trim() && !l.startsWith("#"))
    .map((l) => new URL(l.trim(), base).href);

/** Receives a stream for `ms` from its first byte on. A playlist is followed to its segments, as a player does. */
export async function measure(
  host: Host,
  url: string,
  ms: number,
  stop = new AbortController(),
): Promise<NetTestResult> {
  const t0 = performance.now();
  host.gone()?.addEventListener("abort", () => stop.abort());
  const flow = meter();
  let status: number | undefined;
  let ttfb: number | undefined;
  let timer: NodeJS.Timeout | undefined;

  /** Reads one address to its end. The text of a playlist comes back, everything else is only counted. */
  async function read(from: string): Promise<{ list: string; url: string } | undefined> {
    let last = performance.now();
    const answer = await host.ask(from, { signal: stop.signal, silence: 10_000 });
    status = answer.status;
    if (status >= 400) {
      answer.body.destroy();
      throw new Error(httpMsg(status));
    }
    let list: string | undefined;
    let first = true;
    for await (const part of answer.body as AsyncIterable<Buffer>) {
      const now = performance.now();
      ttfb ??= Math.round(now - t0);
      timer ??= setTimeout(() => stop.abort(), ms);
      if (first && part.toString("latin1", 0, 7) === "#EXTM3U") list = "";
      if (list === undefined) flow.add(part.length, now - last);
      else if (list.length < 1e6) list += part.toString("utf8");
      first = false;
      last = now;
    }
    return list === undefined ? undefined : { list, url: answer.url };
  }

  try {
    let playlist = await read(url);
    const seen = new Set<string>();
    while (playlist) {
      const next = entries(playlist.list, playlist.url);
      if (playlist.list.includes("#EXT-X-STREAM-INF")) {
        playlist = next[0] ? await read(next[0]) : undefined;
        continue;
      }
      const again = playlist.url;
      const fresh = next.filter((segment) => !seen.has(segment));
      // Segments that the slice below skips count as seen too, so a later reading of the list
      // doesn't go back to them.
      for (const segment of fresh) seen.add(segment);
      for (const segment of fresh.slice(-3)) await read(segment);
      if (playlist.list.includes("#EXT-X-ENDLIST") || !next.length) break;
      await new Promise((r) => setTimeout(r, 500));
      playlist = await read(again);
    }
  } catch (e) {
    // After an abort the error only marks the end of the reading, and the counted result below is
    // returned.
    if (!stop.signal.aborted) return { ok: false, ...flow.result(), status, ttfb, error: reason(e) };
  } finally {
    clearTimeout(timer);
  }
  const result = flow.result();
  return { ok: result.bytes > 0, ...result, status, ttfb };
}

export const room: MakeRoom = (host) => {
  const running = new Set<AbortController>();
  return {
    ops: {
      "net:test": {
        args: [webUrl, num],
        async run(url, s) {
          const stop = new AbortController();
          running.add(stop);
          // The wish is kept within 1 to 30 seconds: 0 becomes 1, and 45 becomes 30.
          const result = await measure(host, url, Math.min(Math.max(s, 1), 30) * 1000, stop);
          running.delete(stop);
          return result;
        },
      },
      "net:stop": {
        args: [],
        run() {
          for (const stop of running) stop.abort();
        },
      },
    },
  };
};
