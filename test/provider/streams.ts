import { createReadStream, statSync } from "node:fs";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { barred, type Call, expired, passwordOf, profile, refuse, text } from "./call";
import { FIRST, type LiveKind } from "./catalogue";
import type { FilmKind } from "./media";
import type { Flaws, Loop } from "./ts";

/** Bytes per second of a channel: what its programme doesn't need is filled, as broadcasters do. */
const RATE = 400_000;
/** What a viewer gets at once, so that the picture comes soon. */
const BURST = 1_250_000;
const TICK = 100;
const EMPTY = Buffer.alloc(188, 0xff);
EMPTY.set([0x47, 0x1f, 0xff, 0x10]);
const FILL = Buffer.concat(Array.from({ length: 1000 }, () => EMPTY));

/** The provider's own clock: whoever moves the host's in the same process would get hours of a channel at once. */
const now = Date.now.bind(Date);

/** How far the channels of a viewer are at a moment, in s, and how fast they go on. */
function airing({ house, asked }: Call) {
  const { speed } = profile(house, asked.user);
  return { speed, airtime: (at = now()) => ((at - house.start) / 1000) * speed };
}

/** The newest part of an HLS channel. A stream that was cut or stalled gets no new ones. */
function newest(call: Call, loop: Loop): number {
  const { trouble, since } = call;
  const stopped = trouble?.how === "cut" || trouble?.how === "stall";
  const time = stopped ? Math.min(now(), since + trouble.ms) : now();
  return Math.floor(airing(call).airtime(time) / loop.part);
}

/** What goes wrong in a stream, `ms` after its beginning. */
function flaws({ trouble }: Call, ms: number): Flaws {
  const due = trouble && "ms" in trouble && ms >= trouble.ms;
  return { frozen: due && trouble.how === "freeze", mute: due && trouble.how === "mute" };
}

/** A channel, from a few seconds ago on, at the speed of the clock unless its viewer has another. */
function broadcast(call: Call, loop: Loop) {
  const { res, asked, trouble } = call;
  asked.status = 200;
  res.writeHead(200, { "content-type": "video/mp2t", "cache-control": "no-cache" });
  res.flushHeaders();
  const begun = now();
  const { past } = profile(call.house, asked.user);
  const { speed, airtime } = airing(call);
  let n = Math.floor((airtime() - past) / loop.part);
  let part = loop.render(n, flaws(call, 0));
  let at = 0;
  const fill = (bytes: number) => {
    for (let left = Math.floor(bytes / 188) * 188; left > 0; left -= FILL.length)
      res.write(FILL.subarray(0, left));
  };
  /** Sends all that was broadcast until now. */
  const send = () => {
    let sent = 0;
    const time = airtime() / loop.part;
    while (n < time) {
      const until = n + 1 <= time ? part.length : Math.floor((part.length * (time - n)) / 188) * 188;
      if (until > at) res.write(part.subarray(at, until));
      sent += until - at;
      at = until;
      if (until < part.length) break;
      part = loop.render(++n, flaws(call, now() - begun));
      at = 0;
    }
    return sent;
  };
  fill(BURST - send());
  const timer = setInterval(() => {
    const ms = now() - begun;
    if (trouble?.how === "cut" && ms >= trouble.ms) res.end();
    else if (trouble?.how === "half" && ms >= 1000) res.destroy();
    else if (res.writableNeedDrain || (trouble?.how === "stall" && ms >= trouble.ms)) return;
    else fill((RATE * speed * TICK) / 1000 - send());
  }, TICK);
  res.on("close", () => clearInterval(timer));
}

/** The segments `from` to `to` of a stream. An `end`ed list is a recording. */
function segments(call: Call, loop: Loop, id: string, from: number, to: number, end = false): string {
  const token = call.house.token(call.asked.user);
  const lines = Array.from(
    { length: to - from },
    (_, i) =>
      `#EXTINF:${loop.part.toFixed(3)},\n/hls/${token}/${encodeURIComponent(call.asked.user)}/${id}/${from + i}.ts`,
  );
  const head = `#EXTM3U\n#EXT-X-VERSION:3\n#EXT-X-TARGETDURATION:${Math.ceil(loop.part)}\n#EXT-X-MEDIA-SEQUENCE:${from}\n`;
  return `${head}${end && !from ? "#EXT-X-PLAYLIST-TYPE:VOD\n" : ""}${lines.join("\n")}\n${end ? "#EXT-X-ENDLIST\n" : ""}`;
}

const M3U8 = "application/vnd.apple.mpegurl";
/** The parts that a list has. */
const listed = ({ house }: Call, { part }: Loop) => Math.max(8, Math.ceil((house.options.past ?? 0) / part));

function admit(call: Call, password = passwordOf(call.asked.user)): boolean {
  if (password === passwordOf(call.asked.user) && !barred(profile(call.house, call.asked.user))) return true;
  refuse(call, 403);
  return false;
}

function channel(call: Call, id: string): LiveKind | undefined {
  const { stock } = profile(call.house, call.asked.user);
  const i = Number(id) - FIRST.live;
  const kind = i >= 0 && i < stock.sizes.live ? stock.channel(i).kind : "line";
  if (kind !== "line" && kind !== "dead") return kind;
  refuse(call, kind === "dead" ? 503 : 404);
}

/** `/live/user/password/number.ts` or `.m3u8`, also without "live" and ending. */
export async function live(call: Call, _user: string, password: string, id: string, ext = "ts") {
  if (!admit(call, password)) return;
  const kind = channel(call, id);
  // The clip first: making it takes seconds the first time, and a stream counts when it begins.
  const loop = kind && (await call.house.media.live(kind));
  if (!loop || !call.house.enter(call, id, ext === "m3u8")) return;
  if (ext !== "m3u8") return broadcast(call, loop);
  const n = newest(call, loop);
  const over = call.trouble?.how === "cut" && Date.now() > call.since + call.trouble.ms;
  text(call, segments(call, loop, id, n - listed(call, loop), n, over), M3U8);
}

/** A part of an HLS stream. The address carries a token that may run out. */
export async function segment(call: Call, token: string, _user: string, id: string, n: string) {
  if (expired(token)) return refuse(call, 403);
  const [number = "", variant] = id.split(".");
  const kind = (variant as "eng" | undefined) ?? channel(call, number);
  const loop = kind && (await call.house.media.live(kind));
  if (!loop || !call.house.enter(call, number, true)) return;
  // Each part is a request of its own, so the time counts from the moment when the trouble was set.
  text(call, loop.render(Number(n), flaws(call, Date.now() - call.since)), "video/mp2t");
}

/** What was broadcast: `/timeshift/user/password/minutes/2024-01-31:20-30/number.ts` or `.m3u8`, in Paris time. */
export function timeshift(
  call: Call,
  _user: string,
  password: string,
  minutes: string,
  start: string,
  id: string,
  ext = "ts",
) {
  if (!admit(call, password)) return;
  const at = paris(start);
  return Number.isNaN(at) ? refuse(call, 404) : archive(call, id, at, Number(minutes) * 60, ext);
}

async function archive(call: Call, id: string, start: number, seconds: number, ext: string) {
  const { stock, words } = profile(call.house, call.asked.user);
  const i = Number(id) - FIRST.live;
  const days = i >= 0 && i < stock.sizes.live ? stock.channel(i).archive : 0;
  const age = Date.now() - start;
  if (age < 0 || age > (days + 1) * 86_400_000 || !days) return refuse(call, 404);
  if (ext === "m3u8" && words.has("unlisted")) return refuse(call, 404);
  if (!call.house.enter(call, id, true)) return;
  const loop = await call.house.media.live("plain");
  const count = Math.ceil(seconds / loop.part);
  if (ext === "m3u8") return text(call, segments(call, loop, `${id}.plain`, 0, count, true), M3U8);
  const ends: number[] = [];
  for (let n = 0; n < count; n++) ends.push((ends[n - 1] ?? 0) + loop.size(n));
  return ranged(call, ends.at(-1) ?? 0, "video/mp2t", function* (from, to) {
    for (let n = ends.findIndex((e) => e > from); n >= 0 && n < count; n++) {
      const begin = ends[n - 1] ?? 0;
      if (begin > to) return;
      yield loop.render(n).subarray(Math.max(0, from - begin), to + 1 - begin);
    }
  });
}

/** Wall-clock time in Paris to ms; NaN when it can't be read. */
function paris(text: string): number {
  const m = /^(\d{4}-\d\d-\d\d):(\d\d)-(\d\d)$/.exec(text);
  const utc = m ? Date.parse(`${m[1]}T${m[2]}:${m[3]}:00Z`) : Number.NaN;
  if (Number.isNaN(utc)) return utc;
  const there = new Intl.DateTimeFormat("sv", {
    timeZone: "Europe/Paris",
    dateStyle: "short",
    timeStyle: "medium",
  });
  return utc - (Date.parse(`${there.format(utc).replace(" ", "T")}Z`) - utc);
}

/** Channels of playlists whose archive is asked by time: in the query, or in the name of the file. */
export async function flux(call: Call, _user: string, id: string, file: string) {
  if (!admit(call)) return;
  const q = call.url.searchParams;
  const named = /^(?:index|mono|video)-(\d+)-(\d+)\.m3u8$|^timeshift_abs-(\d+)\.ts$/.exec(file);
  const stamp = q.get("from")?.replace(/^(....)(..)(..)(..)(..)(..)$/, "$1-$2-$3T$4:$5:$6Z");
  const told = stamp && Date.parse(stamp) / 1000;
  const from = Number(named?.[1] ?? named?.[3] ?? told ?? q.get("utc") ?? 0);
  const ext = file.endsWith(".m3u8") ? "m3u8" : "ts";
  if (from) return archive(call, id, from * 1000, Number(named?.[2] ?? 3600), ext);
  return file === "master.m3u8" || /^(high|low|fra|eng|subs)\.m3u8$/.test(file)
    ? versions(call, id, file)
    : live(call, _user, passwordOf(call.asked.user), id, ext);
}

/** A channel behind a script, as public lists name many: its address doesn't say that a playlist comes, or lies. */
export function script(call: Call, user: string, id: string) {
  call.asked.status = 302;
  call.res.writeHead(302, { location: `/flux/${encodeURIComponent(user)}/${id}/mono.m3u8` }).end();
}

/** A channel in two qualities with two sound tracks and subtitles, each a list of its own. */
async function versions(call: Call, id: string, file: string) {
  if (!channel(call, id) || !call.house.enter(call, id, true)) return;
  if (file === "master.m3u8")
    return text(
      call,
      `#EXTM3U
#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID="son",NAME="Français",LANGUAGE="fr",DEFAULT=YES,AUTOSELECT=YES,URI="fra.m3u8"
#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID="son",NAME="English",LANGUAGE="en",AUTOSELECT=YES,URI="eng.m3u8"
#EXT-X-MEDIA:TYPE=SUBTITLES,GROUP-ID="texte",NAME="Français",LANGUAGE="fr",URI="subs.m3u8"
#EXT-X-STREAM-INF:BANDWIDTH=400000,RESOLUTION=640x360,CODECS="avc1.64001e,mp4a.40.2",AUDIO="son",SUBTITLES="texte"
high.m3u8
#EXT-X-STREAM-INF:BANDWIDTH=150000,RESOLUTION=320x180,CODECS="avc1.64000d,mp4a.40.2",AUDIO="son",SUBTITLES="texte"
low.m3u8
`,
      M3U8,
    );
  const kind =
    { high: "silent", low: "low", fra: "radio", eng: "eng", subs: "subs" }[file.replace(".m3u8", "")] ?? "";
  const loop = await call.house.media.live("plain");
  const n = newest(call, loop);
  const list = segments(call, loop, `${id}.${kind}`, n - listed(call, loop), n);
  text(call, kind === "subs" ? list.replace(/\.ts$/gm, ".vtt") : list, M3U8);
}

/** Subtitles of the channel above: what time it is in the stream. */
export async function captions(call: Call, token: string, _user: string, _id: string, n: string) {
  if (expired(token)) return refuse(call, 403);
  const { part: length } = await call.house.media.live("plain");
  const at = (s: number) => new Date(s * 1000).toISOString().slice(11, 23);
  const start = Number(n) * length;
  // The streams' clocks begin at 2 s.
  const map = "X-TIMESTAMP-MAP=MPEGTS:180000,LOCAL:00:00:00.000";
  text(call, `WEBVTT\n${map}\n\n${at(start)} --> ${at(start + length)}\nPartie ${n}\n`, "text/vtt");
}

/** A film or an episode. */
export async function film(call: Call, _user: string, password: string, id: string) {
  if (!admit(call, password)) return;
  const { stock } = profile(call.house, call.asked.user);
  const i = Number(id) - (Number(id) >= FIRST.episode ? FIRST.episode : FIRST.films);
  if (!(i >= 0) || (Number(id) < FIRST.episode && i >= stock.sizes.films)) return refuse(call, 404);
  const { trouble } = call;
  const how = trouble?.how;
  const kind: FilmKind = how === "freeze" ? "still" : how === "mute" ? "multi" : filmKind(Number(id));
  const made = await call.house.media.film(kind);
  if (!call.house.enter(call, id, true)) return;
  if (trouble?.how === "late") await new Promise((done) => setTimeout(done, trouble.ms));
  const size = "file" in made ? statSync(made.file).size : made.data.length;
  await ranged(
    call,
    size,
    kind === "mp4" || "data" in made ? "video/mp4" : "video/x-matroska",
    (start, end) =>
      "file" in made ? createReadStream(made.file, { start, end }) : [made.data.subarray(start, end + 1)],
  );
}

/** Each fourth film is an MP4, as its entry says; most others have sound that browsers can't decode. */
export const filmKind = (id: number): FilmKind => {
  const i = id >= FIRST.episode ? id : id - FIRST.films;
  if (id < FIRST.episode && i % 4 === 0) return "mp4";
  return i % 16 === 7 ? "hevc" : i % 4 === 2 ? "mkv" : "multi";
};

async function ranged(
  call: Call,
  whole: number,
  type: string,
  read: (from: number, to: number) => Iterable<Buffer> | Readable,
) {
  const { req, res, asked, trouble } = call;
  const m = trouble?.how === "whole" ? null : /^bytes=(\d*)-(\d*)$/.exec(req.headers.range ?? "");
  const from = m ? (m[1] ? Number(m[1]) : whole - Number(m[2])) : 0;
  const size = trouble?.how === "short" ? Math.ceil((from + whole) / 2) : whole;
  const to = Math.min(size - 1, m?.[1] && m[2] ? Number(m[2]) : size - 1);
  if (from > to || from < 0) {
    asked.status = 416;
    return void res.writeHead(416, { "content-range": `bytes */${size}` }).end();
  }
  asked.status = m ? 206 : 200;
  res.writeHead(asked.status, {
    "content-type": type,
    "content-length": to - from + 1,
    "accept-ranges": "bytes",
    ...(m && { "content-range": `bytes ${from}-${to}/${size}` }),
  });
  if (req.method === "HEAD") return void res.end();
  const half = trouble?.how === "half";
  const source = read(from, half ? from + Math.floor((to - from) / 2) : to);
  if (trouble?.how === "cut" || trouble?.how === "stall") setTimeout(() => res.destroy(), trouble.ms).unref();
  const body = source instanceof Readable ? source : Readable.from(source, { objectMode: false });
  if (half) {
    for await (const b of body) res.write(b);
    setTimeout(() => res.destroy(), 20);
  } else
    await pipeline(trouble?.how === "thin" ? thinly(body, trouble.rate, from) : body, res).catch(() => {});
}

async function* thinly(body: AsyncIterable<Buffer>, rate: number, from: number) {
  const step = Math.ceil(rate / 10);
  for await (const part of body) {
    from += part.length;
    if (from < BURST) yield part;
    else
      for (let at = 0; at < part.length; at += step) {
        yield part.subarray(at, at + step);
        await new Promise((done) => setTimeout(done, 100));
      }
  }
}
