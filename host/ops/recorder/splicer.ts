export const PACKET = 188;
const SYNC = 0x47;
/** So many packets in a row are no accident. */
const SURE = 5;
/** What begins neither soon nor late with packets isn't MPEG-TS. */
const SEARCH = 65_536;
/** A single picture has less than this. */
const LARGEST = 8 << 20;
const BATCH = 256 << 10;
/** After a cut, how much is searched for the way back into the stream, and how long once something comes. */
const MOST = 16 << 20;
const LONGEST = 4000;

/** The place of the first packet, -1 when there is none, and nothing as long as there is too little to say. */
export function firstPacket(b: Uint8Array): number | undefined {
  const last = b.length - (SURE - 1) * PACKET;
  for (let at = 0; at < Math.min(last, SEARCH); at++)
    if (b[at] === SYNC && [1, 2, 3, 4].every((n) => b[at + n * PACKET] === SYNC)) return at;
  return last > SEARCH ? -1 : undefined;
}

/**
 * Whether the packet at `at` begins a picture: its time and data come in no other. In a stream without pictures a piece of
 * `sound` stands for one.
 */
function beginsPicture(b: Uint8Array, at: number, sound: boolean): boolean {
  const flags = b[at + 3]!;
  if (!(b[at + 1]! & 0x40) || !(flags & 0x10)) return false;
  const body = at + 4 + (flags & 0x20 ? 1 + b[at + 4]! : 0);
  if (body > at + PACKET - 20 || b[body] || b[body + 1] || b[body + 2] !== 1) return false;
  const kind = b[body + 3]! & 0xf0;
  return kind === 0xe0 || (sound && (kind === 0xc0 || kind === 0xd0));
}

/** Where a packet comes again, -1 when it doesn't. */
function placeOf(packet: Buffer, b: Buffer): number {
  let at = b.indexOf(packet);
  while (at > 0 && at % PACKET) at = b.indexOf(packet, at + 1);
  return at;
}

const NOTHING: Buffer = Buffer.alloc(0);

export const sizeOf = (parts: readonly Uint8Array[]): number =>
  parts.reduce((n, { length }) => n + length, 0);

/**
 * Makes one stream of what a provider sends over several connections. MPEG-TS comes out in whole packets, and goes on
 * after a cut exactly where it stopped when the provider sends that moment again, as most do. The last picture is
 * therefore held back until the next begins. Everything else passes as it is. It comes out in pieces, as it came in:
 * memory that is only asked for to copy into has to be tidied up.
 *
 * `torn` is told when a stream doesn't go on where it stopped.
 */
export function makeSplicer(torn: () => void = () => {}) {
  let state: "search" | "packets" | "plain" = "search";
  /** Less than a packet, or too little to know what it is. */
  let rest = NOTHING;
  /** What wasn't given out yet, and how long it is. After a cut it begins with a mark, or there is none. */
  let held: Buffer[] = [];
  let waiting = 0;
  let given = 0;
  let pictures = false;
  /**
   * What came since a cut, until the held mark comes again. When that broke off too, `last` is the part that begins with
   * its last mark: after a gap, only this one comes again.
   */
  let joining:
    | { since: number; size: number; parts: Buffer[]; broke?: boolean; last?: number | undefined }
    | undefined;

  function hold(...parts: Buffer[]): void {
    held = parts;
    waiting = sizeOf(parts);
  }

  function release(): Buffer[] {
    const all = [...held, ...(joining?.parts ?? [])];
    if (joining?.size) torn();
    joining = undefined;
    hold();
    return all;
  }

  /** All whole packets up to the end of `b`, without what is damaged between them. */
  function packets(b: Buffer): Buffer[] {
    const good: Buffer[] = [];
    let from = 0;
    if (rest[0] === SYNC && rest.length + b.length >= PACKET) {
      from = PACKET - rest.length;
      good.push(Buffer.concat([rest, b.subarray(0, from)]));
    } else if (rest.length) b = Buffer.concat([rest, b]);
    let at = from;
    while (at + PACKET <= b.length) {
      if (b[at] === SYNC) {
        at += PACKET;
        continue;
      }
      good.push(b.subarray(from, at));
      while (at < b.length && (b[at] !== SYNC || (b[at + PACKET] ?? SYNC) !== SYNC)) at++;
      from = at;
    }
    rest = b.subarray(at);
    return [...good, b.subarray(from, at)];
  }

  /** What is before the last mark, and what begins with it. */
  function atMark(parts: Buffer[]): [before: Buffer[], from: Buffer[]] {
    let after = 0;
    for (const [i, b] of [...parts.entries()].reverse()) {
      for (let at = b.length - PACKET; at >= 0; at -= PACKET)
        if (beginsPicture(b, at, !pictures)) {
          pictures ||= beginsPicture(b, at, false);
          if (after + b.length - at > LARGEST) return [parts, []];
          return [
            [...parts.slice(0, i), b.subarray(0, at)],
            [b.subarray(at), ...parts.slice(i + 1)],
          ];
        }
      after += b.length;
    }
    return [parts, []];
  }

  /** Gives out everything before the last mark. */
  function split(parts: Buffer[]): Buffer[] {
    const [ready, last] = atMark(parts);
    hold(...last);
    return ready;
  }

  /** A few times a second is enough: each write costs more than what is in it. */
  function pass(parts: Buffer[]): Buffer[] {
    held.push(...parts);
    waiting += sizeOf(parts);
    if (waiting <= BATCH && performance.now() - given <= 250) return [];
    given = performance.now();
    return split(held);
  }

  function join(b: Buffer): Buffer[] {
    const now = joining!;
    now.since ||= Date.now();
    const at = placeOf(held[0]!.subarray(0, PACKET), b);
    if (at >= 0) {
      joining = undefined;
      hold();
      return pass([b.subarray(at)]);
    }
    now.size += b.length;
    const { parts, last } = now;
    if (last !== undefined) {
      const again = placeOf(parts[last]!.subarray(0, PACKET), b);
      if (again >= 0) {
        parts.length = last;
        now.last = undefined;
        b = b.subarray(again);
      }
    }
    parts.push(b);
    return now.size > MOST || Date.now() - now.since > LONGEST ? pass(release()) : [];
  }

  return {
    /** Takes what came; answers what belongs into the file now. */
    push(part: Buffer): Buffer[] {
      if (state === "plain") return [part];
      if (state === "search") {
        const b = Buffer.concat([rest, part]);
        const start = firstPacket(b);
        if (start === undefined) {
          rest = b;
          return [];
        }
        rest = NOTHING;
        state = start < 0 ? "plain" : "packets";
        if (start < 0) return [...release(), b];
        part = b.subarray(start);
      }
      const whole = packets(part);
      return joining ? join(Buffer.concat(whole)) : pass(whole);
    },

    /** The connection broke. `again`: the next one may repeat what came before. */
    cut(again: boolean): Buffer[] {
      if (again && joining && !joining.broke) {
        // It broke off before the place of the last cut came. One more may bring it: until then, what came waits.
        joining.broke = joining.size > 0;
        const [before, from] = atMark(joining.parts);
        joining.parts = [...before, ...from];
        joining.last = from.length ? before.length : undefined;
        joining.since = 0;
        rest = NOTHING;
        state = "search";
        return [];
      }
      const ready = split(release());
      const short = state === "search" ? rest : NOTHING;
      rest = NOTHING;
      state = "search";
      if (again && held.length) joining = { since: 0, size: 0, parts: [] };
      return [...ready, short];
    },

    /** The way back into the stream may take its time: segments come as fast as the line is. */
    patient(): void {
      if (joining) joining.since = Number.POSITIVE_INFINITY;
    },

    /** What is still held, at the end. */
    end(): Buffer[] {
      const short = state === "search" ? rest : NOTHING;
      return [...release(), short];
    },
  };
}
