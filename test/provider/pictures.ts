/*
 * Paints logos, posters, film titles and portraits into RGBA pixel arrays and packs them as PNG.
 * The painters take colours and shapes from `dice`, draw with `dot` or, through `write`, with
 * `stroke`, and hand their canvas to `png`. `scene` first fills whole pixels as 32-bit words and
 * mixes its title in afterwards. The painters are wrapped in `once`, so calls with equal arguments
 * can share one Buffer, which callers must not change.
 */
import { crc32, deflateSync } from "node:zlib";
import { dice } from "./catalogue";

/*
 * Logos and posters, drawn in code: letters are strokes on a grid of 4 × 6, posters are hills under a sky.
 * Each picture is a pure function of its number.
 */

const STROKES: Record<string, string> = {
  A: "062046 1434",
  B: "06003041423303 3344453606",
  C: "4130100105163645",
  D: "06002042442606",
  E: "40000646 0333",
  F: "400006 0333",
  G: "41301001051636454323",
  H: "0006 4046 0343",
  I: "2026",
  J: "4045361605",
  K: "0006 400346",
  L: "000646",
  M: "0600234046",
  N: "06004640",
  O: "103041453616050110",
  P: "06003041423303",
  Q: "103041453616050110 3446",
  R: "06003041423303 2346",
  S: "413010010213334445361605",
  T: "0040 2026",
  U: "000516364540",
  V: "002640",
  W: "0016223640",
  X: "0046 4006",
  Y: "002340 2326",
  Z: "00400646",
  "'": "2021",
};

/** Every viewer of a home asks for the same ones. */
function once<A extends unknown[]>(paint: (...of: A) => Buffer): (...of: A) => Buffer {
  const painted = new Map<string, Buffer>();
  return (...of) => {
    const key = of.join();
    const known = painted.get(key) ?? paint(...of);
    // Emptied before the entry goes in, so the map holds 2001 pictures at most and the current one
    // is kept.
    if (painted.size > 2000) painted.clear();
    painted.set(key, known);
    return known;
  };
}

interface Canvas {
  w: number;
  h: number;
  /** RGBA. */
  px: Uint8Array;
}

type Colour = [number, number, number];

/** `Math.hypot` takes several times as long, and pictures are most of what a provider has to do. */
const far = (x: number, y: number) => Math.sqrt(x * x + y * y);

/** Mixes a colour into a pixel; `a` from 0 to 1. */
function dot({ w, h, px }: Canvas, x: number, y: number, colour: Colour, a: number) {
  // Zero must stop here: on a clear pixel `all` would be 0 and the division give NaN. `x` and `y`
  // have to be whole, as they make an index.
  if (a <= 0 || x < 0 || y < 0 || x >= w || y >= h) return;
  const i = (y * w + x) * 4;
  // The old colour counts by its own opacity. At `a` 0.5 an opaque pixel becomes the average of
  // both colours; on a clear one `under` is 0, so the new colour stays pure and only its alpha is
  // halved.
  const under = (px[i + 3]! / 255) * (1 - a);
  const all = a + under;
  for (let k = 0; k < 3; k++) px[i + k] = (colour[k]! * a + px[i + k]! * under) / all;
  px[i + 3] = all * 255;
}

function stroke(c: Canvas, x0: number, y0: number, x1: number, y1: number, width: number, colour: Colour) {
  // The squared length, or 1 when both ends are the same point, which then becomes a round dot.
  const long = (x1 - x0) ** 2 + (y1 - y0) ** 2 || 1;
  for (let y = Math.floor(Math.min(y0, y1) - width); y <= Math.max(y0, y1) + width; y++)
    for (let x = Math.floor(Math.min(x0, x1) - width); x <= Math.max(x0, x1) + width; x++) {
      const t = Math.min(1, Math.max(0, ((x - x0) * (x1 - x0) + (y - y0) * (y1 - y0)) / long));
      const away = far(x - x0 - t * (x1 - x0), y - y0 - t * (y1 - y0));
      // The edge fades over one pixel: at width 11 a pixel is full up to 5 from the line, half at
      // 5.5 and untouched from 6.
      dot(c, x, y, colour, Math.min(1, width / 2 - away + 0.5));
    }
}

const narrow = (letter: string) => letter === "I" || letter === "'";
/**
 * Grid width plus a gap of 1.6: 4 + 1.6, or 0.8 + 1.6. `measure` takes the last gap off, so "AI"
 * at size 60 is (5.6 + 2.4 - 1.6) * 10 = 64 wide.
 */
const advance = (letter: string) => (narrow(letter) ? 2.4 : 5.6);
const measure = (text: string, size: number) =>
  ([...text].reduce((n, l) => n + advance(l), 0) - 1.6) * (size / 6);

/** Writes capitals, centred on `x`, `size` pixels high. */
function write(c: Canvas, text: string, x: number, y: number, size: number, width: number, colour: Colour) {
  const step = size / 6;
  let left = x - measure(text, size) / 2;
  for (const letter of text) {
    // Two digits are a point, x then y, and neighbouring points are joined: "062046" runs from
    // (0,6) over (2,0) to (4,6). A blank in the string lifts the pen. A character without strokes
    // only moves `left` on.
    for (const line of (STROKES[letter] ?? "").split(" "))
      for (let i = 0; i + 3 < line.length; i += 2) {
        const at = (k: number) => (Number(line[i + k]) - (narrow(letter) && k % 2 === 0 ? 1.6 : 0)) * step;
        stroke(c, left + at(0), y + at(1), left + at(2), y + at(3), width, colour);
      }
    left += advance(letter) * step;
  }
}

/**
 * NFD parts letters from their accents, which the last replacement drops along with digits and
 * other signs. Œ doesn't come apart, so it is spelled out, after the upper case that also turns œ
 * into it.
 */
const capitals = (s: string) =>
  s
    .normalize("NFD")
    .toUpperCase()
    .replaceAll("Œ", "OE")
    .replace(/[^A-Z' ]/g, "");

/**
 * HSL to RGB: `h` in degrees, `s` and `l` from 0 to 1. `h` may pass 360, as `k` wraps at 12, but
 * must not be negative. hue(0, 1, 0.5) gives 255, 0, 0.
 */
function hue(h: number, s: number, l: number): Colour {
  const f = (n: number) => {
    const k = (n + h / 30) % 12;
    return 255 * (l - s * Math.min(l, 1 - l) * Math.max(-1, Math.min(k - 3, 9 - k, 1)));
  };
  return [f(0), f(8), f(4)];
}

/** A channel's logo with the initials of its name; some are a coloured plate, some only letters. */
export const logo = once((seed: number, name: string): Buffer => {
  const c: Canvas = { w: 240, h: 135, px: new Uint8Array(240 * 135 * 4) };
  const h = dice(seed, 360);
  const plate = dice(seed + 1, 3) > 0;
  if (plate) {
    const round = 12 + dice(seed + 2, 40);
    for (let y = 0; y < c.h; y++) {
      const [r, g, b] = hue(h + y / 4, 0.62, 0.42);
      for (let x = 0; x < c.w; x++) {
        const dark = 1 - x / 630;
        // Distance beyond the inner rectangle, 0 within it; together with `dy` it rounds the
        // corners. With `round` 12 the left edge is where 20 - x = 12, at x = 8, and the right one
        // at 231.
        const dx = Math.max(0, round - x + 8, x - (c.w - 9 - round));
        const dy = Math.max(0, round - y + 8, y - (c.h - 9 - round));
        dot(c, x, y, [r * dark, g * dark, b * dark], Math.min(1, round - far(dx, dy) + 0.5));
      }
    }
  }
  // "L'Été" becomes "L'ETE" and then "LE". A name without letters, such as "24", leaves nothing
  // and gets two bars instead.
  const letters = capitals(name)
    .split(/[ ']+/)
    .map((w) => w[0] ?? "")
    .join("")
    .slice(0, 3);
  const ink: Colour = plate ? [255, 255, 255] : hue(h, 0.75, 0.62);
  if (letters) write(c, letters, c.w / 2, 38, 60, 11, ink);
  else
    for (const r of [16, 32])
      stroke(c, c.w / 2 - r, c.h / 2 + 16 - r, c.w / 2 + r, c.h / 2 + 16 - r, 10, ink);
  return png(c);
});

/** Hills under a sky, with the title when there is one. */
export const scene = once((seed: number, w: number, h: number, title?: string): Buffer => {
  const c: Canvas = { w, h, px: new Uint8Array(w * h * 4) };
  const tone = dice(seed, 360);
  const other = tone + 30 + dice(seed + 1, 120);
  const sun = {
    x: w * (0.2 + dice(seed + 2, 60) / 100),
    y: h * (0.2 + dice(seed + 3, 25) / 100),
    r: w * (0.08 + dice(seed + 4, 9) / 100),
  };
  // From back to front. The waves add at most 1.7 / 14 of the height, so the tops stay between
  // about 0.30 and 0.96 of it. The row fills below rely on that, as they check no bounds.
  const ridges = [0, 1, 2, 3].map((k) => {
    const [a, b, d] = [5, 6, 7].map((n) => dice(seed + n + k * 10, 628) / 100) as [number, number, number];
    const high = h * (0.42 + k * 0.14);
    return (x: number) =>
      high +
      (h / 14) *
        (Math.sin((x / w) * 4 + a) + 0.5 * Math.sin((x / w) * 9 + b) + 0.2 * Math.sin((x / w) * 23 + d));
  });
  const px = new Uint32Array(c.px.buffer);
  const ink = (colour: Colour) => new Uint32Array(Uint8Array.of(...colour, 255).buffer)[0]!;
  const sky = Array.from({ length: h }, (_, y) =>
    ink(hue(other + (tone - other) * (y / h), 0.55, 0.2 + 0.42 * (y / h))),
  );
  const hills = ridges.map((_, k) => ink(hue(tone, 0.4, 0.34 - k * 0.08)));
  const bright = ink(hue(other, 0.8, 0.82));
  // The sky, the sun in it, and the hills before both.
  for (let y = 0; y < h; y++) {
    px.fill(sky[y]!, y * w, (y + 1) * w);
    // Half the sun's width in this row. Above and below the sun the root is NaN, which fails the
    // test, so nothing is drawn.
    const half = Math.sqrt(sun.r ** 2 - (y - sun.y) ** 2);
    if (half > 0) px.fill(bright, y * w + Math.ceil(sun.x - half), y * w + Math.ceil(sun.x + half));
  }
  ridges.forEach((ridge, k) => {
    const tops = Array.from({ length: w }, (_, x) => Math.ceil(ridge(x)));
    const low = Math.max(...tops);
    for (let y = Math.min(...tops); y < low; y++)
      for (let x = 0; x < w; x++) if (y >= tops[x]!) px[y * w + x] = hills[k]!;
    px.fill(hills[k]!, low * w);
  });
  const lines = broken(capitals(title ?? ""), w * 0.86);
  const top = h - 28 - lines.length * 38;
  lines.forEach((line, i) => {
    write(
      c,
      line,
      w / 2,
      top + i * 38,
      Math.min(24, (24 * w * 0.86) / measure(line, 24)),
      3.4,
      [255, 255, 255],
    );
  });
  return png(c);
});

/** Words in lines that fit into a width, in letters 24 pixels high. */
function broken(text: string, width: number): string[] {
  const lines: string[] = [];
  for (const word of text.split(" "))
    if (lines.length && measure(`${lines.at(-1)} ${word}`, 24) < width) lines[lines.length - 1] += ` ${word}`;
    else lines.push(word);
  return lines;
}

/** A title as its film writes it, on nothing. */
export const lettering = once((seed: number, w: number, title: string): Buffer => {
  const lines = broken(capitals(title), 300);
  const size = Math.min(60, ...lines.map((line) => (w * 0.92) / measure(line, 1)));
  // Two lines of size 60 make 60 * 3.6 = 216 pixels: they begin at 30 and 120, and 36 pixels stay
  // free below. The pixel array follows separately because it needs this height.
  const c: Canvas = { w, h: Math.ceil(size * (0.6 + lines.length * 1.5)), px: new Uint8Array(0) };
  c.px = new Uint8Array(w * c.h * 4);
  const ink = dice(seed, 3) ? hue(dice(seed + 1, 360), 0.7, 0.82) : ([255, 255, 255] as Colour);
  lines.forEach((line, i) => {
    write(c, line, w / 2, size * (0.5 + i * 1.5), size, size / 6, ink);
  });
  return png(c);
});

/** Somebody before a wall: shoulders, face and hair. */
export const portrait = once((seed: number, w: number, h: number): Buffer => {
  const c: Canvas = { w, h, px: new Uint8Array(w * h * 4) };
  const tone = dice(seed, 360);
  const skin = hue(20 + dice(seed + 1, 12), 0.45, 0.45 + dice(seed + 2, 35) / 100);
  const hair = hue(25, 0.5, 0.1 + dice(seed + 3, 45) / 100);
  const long = 0.24 + dice(seed + 4, 3) * 0.09;
  /** Ellipses from back to front: centre, half width and half height in shares of the picture's width. */
  const shapes: [x: number, y: number, rx: number, ry: number, Colour][] = [
    [0.5, 0.42 + long - 0.24, 0.25, long + 0.05, hair],
    [0.5, 1.12, 0.44, 0.4, hue(tone + 150, 0.45, 0.35)],
    [0.5, 0.72, 0.09, 0.16, skin],
    [0.5, 0.48, 0.18, 0.23, skin],
    [0.46, 0.27, 0.2, 0.11, hair],
  ];
  for (let y = 0; y < h; y++) {
    const wall = hue(tone, 0.35, 0.62 - (0.25 * y) / h);
    for (let x = 0; x < w; x++) {
      dot(c, x, y, wall, 1);
      for (const [cx, cy, rx, ry, colour] of shapes) {
        // Heights count from the bottom edge, which is 1, in units of the width: in a picture of
        // 200 × 300, y = 100 is 0, and above that there is only wall. `away` is 1 on the ellipse's
        // edge.
        const away = far((x / w - cx) / rx, ((y - h) / w + 1 - cy) / ry);
        dot(c, x, y, colour, Math.min(1, (1 - away) * rx * w + 0.5));
      }
    }
  }
  return png(c);
});

function png({ w, h, px }: Canvas): Buffer {
  const wide = w * 4;
  // One more byte per row: PNG wants a filter type before the pixels, and 0 means none.
  const rows = new Uint8Array((wide + 1) * h);
  for (let y = 0; y < h; y++) rows.set(px.subarray(y * wide, (y + 1) * wide), y * (wide + 1) + 1);
  const size = Buffer.alloc(13);
  size.writeUInt32BE(w, 0);
  size.writeUInt32BE(h, 4);
  size.set([8, 6], 8);
  return Buffer.concat([
    Buffer.from("\x89PNG\r\n\x1a\n", "latin1"),
    chunk("IHDR", size),
    chunk("IDAT", deflateSync(rows, { level: 1 })),
    chunk("IEND", Buffer.alloc(0)),
  ]);
}

/**
 * The length counts the data alone, while the checksum covers name and data; with the name these
 * make the 12 extra bytes.
 */
function chunk(name: string, data: Buffer): Buffer {
  const out = Buffer.alloc(12 + data.length);
  out.writeUInt32BE(data.length, 0);
  out.write(name, 4, "latin1");
  data.copy(out, 8);
  out.writeUInt32BE(crc32(out.subarray(4, 8 + data.length)), 8 + data.length);
  return out;
}
