/** Width and height of a picture, as its head tells them. Nothing when it doesn't. */
type Sides = readonly [width: number, height: number] | undefined;

/** Markers of a JPEG before its data: those that begin a picture, but for tables that are numbered among them. */
const isFrame = (marker: number) => marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker);
/** Markers without a length. */
const isBare = (marker: number) => marker <= 1 || (marker >= 0xd0 && marker <= 0xd8);

function jpeg(b: Buffer): Sides {
  for (let at = b.indexOf(0xff, 2); at >= 0 && at + 9 <= b.length; at = b.indexOf(0xff, at)) {
    while (b[at] === 0xff) at++;
    const marker = b[at++]!;
    if (isFrame(marker))
      return at + 7 <= b.length ? [b.readUInt16BE(at + 5), b.readUInt16BE(at + 3)] : undefined;
    if (!isBare(marker) && at + 2 <= b.length) at += b.readUInt16BE(at);
  }
}

function webp(b: Buffer): Sides {
  const chunk = b.toString("latin1", 12, 16);
  if (chunk === "VP8X") return [b.readUIntLE(24, 3) + 1, b.readUIntLE(27, 3) + 1];
  if (chunk === "VP8 ") return [b.readUInt16LE(26) & 0x3fff, b.readUInt16LE(28) & 0x3fff];
  const bits = b.readUInt32LE(21);
  return [(bits & 0x3fff) + 1, ((bits >>> 14) & 0x3fff) + 1];
}

/** It may be made of tiles, and have a small copy of itself: the largest size is that of the whole. */
function avif(picture: Buffer): Sides {
  // Behind its head, the same letters may stand by chance.
  const b = picture.subarray(0, 65_536);
  let most: Sides;
  for (let at = b.indexOf("ispe"); at >= 0 && at + 16 <= b.length; at = b.indexOf("ispe", at + 4)) {
    const sides = [b.readUInt32BE(at + 8), b.readUInt32BE(at + 12)] as const;
    if (!most || sides[0] * sides[1] > most[0] * most[1]) most = sides;
  }
  return most;
}

const HEADS: Record<string, (b: Buffer) => Sides> = {
  "image/png": (b) => [b.readUInt32BE(16), b.readUInt32BE(20)],
  "image/gif": (b) => [b.readUInt16LE(6), b.readUInt16LE(8)],
  "image/bmp": (b) =>
    b.readUInt32LE(14) === 12
      ? [b.readUInt16LE(18), b.readUInt16LE(20)]
      : [b.readInt32LE(18), b.readInt32LE(22)],
  "image/jpeg": jpeg,
  "image/webp": webp,
  "image/avif": avif,
};

/** How many pixels a browser would unpack, as far as the picture's head tells. */
export function pixelsOf(picture: Buffer, kind: string): number {
  try {
    const [width, height] = HEADS[kind]?.(picture) ?? [0, 0];
    return Math.abs(width * height);
  } catch {
    // Its head is cut off: no browser shows it.
    return 0;
  }
}
