/*
 * Just enough MPEG-TS to play a short clip for ever: it is taken apart into pictures and sound frames once, and
 * put together again with new times, so that a stream of any length is a pure function of its position.
 */

/** Times are in ticks of 90 kHz. */
interface Unit {
  pts: number;
  dts: number;
  key: boolean;
  data: Buffer;
}

interface Track {
  video: boolean;
  /** Stream type and descriptors of the programme map. */
  type: number;
  info: Buffer;
  units: Unit[];
}

const PACKET = 188;
const HZ = 90_000;

/** What a stream may lack. */
export interface Flaws {
  /** The picture stands still: its slices become filler that no decoder shows. */
  frozen?: boolean;
  /** No sound comes. */
  mute?: boolean;
}

/** An endless stream: part `n` follows part `n - 1`, each begins with a key frame. */
export interface Loop {
  /** Seconds of each part. */
  part: number;
  render(n: number, flaws?: Flaws): Buffer;
  /** Bytes of part `n`, without rendering it. */
  size(n: number): number;
}

/** The first `seconds` of a clip, cut at its key frames. `sound`: only the sound; `langs`: a sound track for each. */
export function makeLoop(file: Buffer, seconds: number, { sound = false, langs = ["fra"] } = {}): Loop {
  const tracks = demux(file);
  const video = tracks.find((t) => t.video);
  const audio = tracks.filter((t) => !t.video);
  const start = video?.units[0]?.pts ?? 0;
  const length = seconds * HZ;
  const cut = (t: Track): Track => ({
    ...t,
    units: t.units
      .filter((u) => u.pts >= start && u.pts < start + length)
      .map((u) => ({ ...u, pts: u.pts - start, dts: u.dts - start })),
  });
  const spoken = langs.flatMap((lang, i) => {
    const t = audio[i] ?? audio[0];
    return t ? [{ ...cut(t), info: Buffer.concat([language(lang), t.info]) }] : [];
  });
  const used = [...(video && !sound ? [cut(video)] : []), ...spoken];
  const keys = (video?.units ?? []).filter((u) => u.key && u.pts < start + length).map((u) => u.pts - start);
  const part = length / keys.length;

  const groups = keys.map((key) =>
    used
      .flatMap((t, pid) =>
        t.units
          .filter((u) => (t.video ? gop(keys, u) : Math.floor(u.pts / part) * part) === key)
          .map((u) => ({ ...u, pid })),
      )
      .sort((a, b) => a.dts - b.dts),
  );
  // Packets that each programme id has sent before each part of a round, for the continuity counters.
  const counts = groups.map((g) =>
    used.map((_, pid) => g.reduce((n, u) => n + (u.pid === pid ? packets(u) : 0), 0)),
  );
  const round = used.map((_, pid) => counts.reduce((n, c) => n + (c[pid] ?? 0), 0));

  const size = (n: number) => (2 + (counts[n % keys.length] ?? []).reduce((a, b) => a + b, 0)) * PACKET;
  /** What one viewer gets, others get too. */
  const made = new Map<string, Buffer>();
  const keep = (key: string, bytes: Buffer) => {
    made.set(key, bytes);
    const [oldest] = made.keys();
    if (made.size > 60) made.delete(oldest!);
    return bytes;
  };
  return {
    part: part / HZ,
    size,
    render(n, { frozen, mute } = {}) {
      const key = [n, frozen, mute].join();
      const known = made.get(key);
      if (known) return known;
      const g = n % keys.length;
      const turn = Math.floor(n / keys.length);
      const cc = used.map((_, pid) => {
        const before = counts.slice(0, g).reduce((sum, c) => sum + (c[pid] ?? 0), 0);
        return (turn * (round[pid] ?? 0) + before) & 15;
      });
      const out = Buffer.alloc(size(n), 0xff);
      let at = table(out, 0, 0, n, PAT);
      at = table(out, at, MAP_PID, n, programMap(used));
      for (const u of groups[g] ?? []) {
        const isVideo = used[u.pid]?.video;
        if (mute && !isVideo) continue;
        const data = frozen && isVideo ? blank(u.data) : u.data;
        at = pes(out, at, u, data, turn * length, cc, !!isVideo);
      }
      return keep(key, out.subarray(0, at));
    },
  };
}

const gop = (keys: number[], u: Unit) => keys.findLast((k) => k <= u.pts) ?? 0;

const MAP_PID = 0x100;
const pidOf = (track: number) => 0x101 + track;
const PAT = Buffer.from([0x00, 0x01, 0xe0 | (MAP_PID >> 8), MAP_PID & 255]);

function language(code: string): Buffer {
  return Buffer.from([0x0a, 4, ...Buffer.from(code), 0]);
}

function programMap(tracks: Track[]): Buffer {
  const clock = pidOf(0);
  return Buffer.concat([
    Buffer.from([0xe0 | (clock >> 8), clock & 255, 0xf0, 0]),
    ...tracks.flatMap(({ type, info }, i) => [
      Buffer.from([type, 0xe0 | (pidOf(i) >> 8), pidOf(i) & 255, 0xf0, info.length]),
      info,
    ]),
  ]);
}

/** A packet with a table: the programme list or the programme map. */
function table(out: Buffer, at: number, pid: number, n: number, body: Buffer): number {
  const section = Buffer.concat([
    Buffer.from([pid ? 2 : 0, 0xb0, body.length + 9, 0, 1, 0xc1, 0, 0]),
    body,
    Buffer.alloc(4),
  ]);
  section.writeUInt32BE(crc(section.subarray(0, -4)), section.length - 4);
  out.set([0x47, 0x40 | (pid >> 8), pid & 255, 0x10 | (n & 15), 0], at);
  section.copy(out, at + 5);
  return at + PACKET;
}

const HEAD = 19;
const packets = (u: Unit) => Math.ceil((u.data.length + HEAD + 8) / (PACKET - 4));

function pes(
  out: Buffer,
  at: number,
  u: Unit & { pid: number },
  data: Buffer,
  shift: number,
  cc: number[],
  video: boolean,
) {
  // Players take a second of lead for granted between the clock and the pictures.
  const dts = u.dts + shift + 2 * HZ;
  const pts = u.pts + shift + 2 * HZ;
  const long = data.length + HEAD - 6;
  const head = Buffer.from([
    0,
    0,
    1,
    video ? 0xe0 : 0xc0,
    0,
    0,
    0x84,
    0xc0,
    10,
    ...time(3, pts),
    ...time(1, dts),
  ]);
  if (long < 65_536) head.writeUInt16BE(long, 4);
  const body = Buffer.concat([head, data]);
  const pid = pidOf(u.pid);
  const clock = dts - HZ;
  for (let from = 0, first = true; from < body.length; first = false) {
    const left = body.length - from;
    const field = first ? 8 : 0;
    const room = PACKET - 4 - field;
    const take = Math.min(left, room);
    const pad = PACKET - 4 - take;
    const count = cc[u.pid] ?? 0;
    cc[u.pid] = (count + 1) & 15;
    out.set([0x47, (first ? 0x40 : 0) | (pid >> 8), pid & 255, (pad ? 0x30 : 0x10) | count], at);
    if (pad) {
      out[at + 4] = pad - 1;
      if (pad > 1) out[at + 5] = first ? 0x10 | (u.key ? 0x40 : 0) : 0;
      if (first) {
        out.writeUInt32BE(Math.floor(clock / 2) >>> 0, at + 6);
        out.set([((clock & 1) << 7) | 0x7e, 0], at + 10);
      }
    }
    body.copy(out, at + PACKET - take, from, from + take);
    from += take;
    at += PACKET;
  }
  return at;
}

const time = (mark: number, t: number) => [
  (mark << 4) | ((Math.floor(t / 2 ** 30) & 7) << 1) | 1,
  (t / 2 ** 22) & 255,
  ((Math.floor(t / 2 ** 15) & 127) << 1) | 1,
  (t / 2 ** 7) & 255,
  ((t & 127) << 1) | 1,
];

/** H.264 slices turned into filler: the picture's time passes, and nothing is shown. */
function blank(data: Buffer): Buffer {
  const out = Buffer.from(data);
  for (let i = out.indexOf("\0\0\x01", 0, "latin1"); i >= 0; i = out.indexOf("\0\0\x01", i + 3, "latin1")) {
    const kind = (out[i + 3] ?? 0) & 31;
    if (kind === 1 || kind === 5) out[i + 3] = 10;
  }
  return out;
}

function demux(file: Buffer): Track[] {
  const tracks = new Map<number, Track>();
  const open = new Map<number, { key: boolean; parts: Buffer[] }>();
  let map = -1;
  const flush = (pid: number) => {
    const o = open.get(pid);
    const track = tracks.get(pid);
    if (!o || !track) return;
    const p = Buffer.concat(o.parts);
    const flags = p[7] ?? 0;
    const pts = stamp(p, 9);
    const dts = flags & 0x40 ? stamp(p, 14) : pts;
    track.units.push({ pts, dts, key: o.key, data: p.subarray(9 + (p[8] ?? 0)) });
  };
  for (let at = 0; at + PACKET <= file.length; at += PACKET) {
    const p = file.subarray(at, at + PACKET);
    const start = !!((p[1] ?? 0) & 0x40);
    const pid = (((p[1] ?? 0) & 31) << 8) | (p[2] ?? 0);
    const adapted = (p[3] ?? 0) & 0x20;
    const body = p.subarray(4 + (adapted ? 1 + (p[4] ?? 0) : 0));
    if (pid === 0) map = body.readUInt16BE(1 + 10) & 0x1fff;
    else if (pid === map) {
      if (!tracks.size) for (const [id, track] of readMap(body.subarray(1))) tracks.set(id, track);
    } else if (tracks.has(pid)) {
      if (start) {
        flush(pid);
        open.set(pid, { key: !!(adapted && p[4] && (p[5] ?? 0) & 0x40), parts: [] });
      }
      open.get(pid)?.parts.push(body);
    }
  }
  for (const pid of tracks.keys()) flush(pid);
  return [...tracks.values()];
}

function* readMap(s: Buffer): Generator<[number, Track]> {
  const end = 3 + (s.readUInt16BE(1) & 0xfff) - 4;
  for (let at = 12 + (s.readUInt16BE(10) & 0xfff); at < end; ) {
    const type = s[at] ?? 0;
    const size = s.readUInt16BE(at + 3) & 0xfff;
    // The language is ours to say; other descriptors tell what the codec is.
    const info = [...descriptors(s.subarray(at + 5, at + 5 + size))].filter((d) => d[0] !== 0x0a);
    const video = type === 0x1b || type === 0x24;
    yield [s.readUInt16BE(at + 1) & 0x1fff, { video, type, info: Buffer.concat(info), units: [] }];
    at += 5 + size;
  }
}

function* descriptors(s: Buffer) {
  for (let at = 0; at < s.length; at += 2 + (s[at + 1] ?? 0)) yield s.subarray(at, at + 2 + (s[at + 1] ?? 0));
}

const stamp = (p: Buffer, at: number) =>
  (((p[at] ?? 0) >> 1) & 7) * 2 ** 30 +
  (p.readUInt16BE(at + 1) >> 1) * 2 ** 15 +
  (p.readUInt16BE(at + 3) >> 1);

const CRC = Uint32Array.from({ length: 256 }, (_, i) => {
  let c = i << 24;
  for (let k = 0; k < 8; k++) c = c & 0x80000000 ? (c << 1) ^ 0x04c11db7 : c << 1;
  return c >>> 0;
});
const crc = (b: Buffer) =>
  b.reduce((c, x) => ((c << 8) ^ (CRC[((c >>> 24) ^ x) & 255] ?? 0)) >>> 0, 0xffffffff);
