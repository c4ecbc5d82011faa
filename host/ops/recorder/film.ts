import { dirname } from "node:path";
import { type Reached, whole } from "../../net";
import type { Host } from "../../room";
import type { Channel } from "./channel";
import type { Source } from "./job";
import { isPlaylist } from "./playlist";
import { opened } from "./refusal";
import { spare, type Tape } from "./tape";

/** A download may wait longer than a viewer. */
const SILENCE = 30_000;

/** What tells one version of a file from another. `total` 0: unknown. */
export interface Version {
  total: number;
  tag?: string;
}

export interface FilmOptions {
  host: Host;
  tape: Tape;
  address(signal: AbortSignal): Promise<string>;
  /** What is known of the file. What the provider says of it is written here. */
  version: Version;
  /** Takes over when the address leads to a playlist. */
  list(): Channel;
}

const inRange = ({ headers }: Reached) =>
  /^bytes (?:(\d+)-\d+|\*)\/(\d+)$/.exec(String(headers["content-range"] ?? ""));

function versionOf(answer: Reached): Version {
  const { etag, "last-modified": date, "content-length": length } = answer.headers;
  const total = Number(inRange(answer)?.[2] ?? (answer.status === 206 ? 0 : length)) || 0;
  const strong = etag && !String(etag).startsWith("W/") ? etag : date;
  return { total, ...(strong && { tag: String(strong) }) };
}

/**
 * Downloads a film. After a cut it goes on where it stopped. A server without ranges sends the film from its beginning
 * again: then what is there is passed over. When the film has become another one, the file begins anew.
 */
export function makeFilm({ host, tape, address, version, list }: FilmOptions): Source {
  let stream: Channel | undefined;
  return {
    async receive(signal, met) {
      if (stream) return stream.receive(signal, met);
      const had = tape.size;
      const headers = had ? { range: `bytes=${had}-`, "if-range": version.tag } : undefined;
      const answer = await host.ask(await address(signal), { headers, signal, silence: SILENCE });
      const [, from, size] = inRange(answer) ?? [];
      if (answer.status === 416 && had) {
        answer.body.destroy();
        if (Number(size) === had) return true;
        await tape.clear();
        return false;
      }
      const { body, start } = await opened(answer);
      if (isPlaylist(start)) {
        await tape.clear();
        stream = list();
        met();
        return stream.follow((await whole(body, 16 << 20)).toString(), answer.url, signal);
      }

      const now = versionOf(answer);
      const other = now.tag && version.tag && now.tag !== version.tag;
      const same = (now.total || now.tag) && now.total === version.total && !other;
      if (!had || !same || (answer.status === 206 && Number(from) !== had)) {
        Object.assign(version, { tag: undefined }, now);
        if (had) await tape.clear();
        if (had && answer.status === 206) {
          body.destroy();
          return false;
        }
      }
      await spare(dirname(tape.file), Math.max(0, now.total - tape.size));
      met();
      let skip = answer.status === 206 ? 0 : tape.size;
      for await (const part of body as AsyncIterable<Buffer>) {
        await tape.write(part.subarray(skip));
        skip = Math.max(0, skip - part.length);
      }
      return !now.total || tape.size === now.total;
    },
    end: async () => stream?.end?.(),
  };
}
