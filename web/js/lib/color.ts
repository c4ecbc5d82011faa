export type Rgb = [red: number, green: number, blue: number];

/** The colour that stands out in RGBA pixels; nothing for a picture without clear colour. */
export function dominant(pixels: ArrayLike<number>): Rgb | undefined {
  const bins = new Map<number, { n: number; r: number; g: number; b: number; sat: number }>();
  for (let i = 0; i + 3 < pixels.length; i += 4) {
    const r = pixels[i]!;
    const g = pixels[i + 1]!;
    const b = pixels[i + 2]!;
    const max = Math.max(r, g, b);
    const min = Math.min(r, g, b);
    const light = (max + min) / 510;
    const sat = max && (max - min) / max;
    if (pixels[i + 3]! < 200 || light < 0.18 || light > 0.85 || sat < 0.28) continue;
    const key = ((r >> 5) << 6) | ((g >> 5) << 3) | (b >> 5);
    let bin = bins.get(key);
    if (!bin) bins.set(key, (bin = { n: 0, r: 0, g: 0, b: 0, sat: 0 }));
    bin.n++;
    bin.r += r;
    bin.g += g;
    bin.b += b;
    bin.sat += sat;
  }
  let best = { n: 0, r: 0, g: 0, b: 0, sat: 0 };
  // A bin's score is its size times (0.5 + its mean saturation).
  for (const bin of bins.values()) if (bin.n / 2 + bin.sat > best.n / 2 + best.sat) best = bin;
  const { n, r, g, b } = best;
  return n < 8 ? undefined : [Math.round(r / n), Math.round(g / n), Math.round(b / n)];
}

export const toHex = (color: Rgb): string => `#${color.map((c) => c.toString(16).padStart(2, "0")).join("")}`;

/** So much of colour `a`, and the rest of `b`; both "#rrggbb". */
export function blend(a: string, b: string, share: number): string {
  const part = (hex: string, i: number) => Number.parseInt(hex.slice(1 + 2 * i, 3 + 2 * i), 16);
  return toHex([0, 1, 2].map((i) => Math.round(part(a, i) * share + part(b, i) * (1 - share))) as Rgb);
}

/** A picture drawn small, for its colours. It fails when that may not be read. */
export async function miniature(src: string): Promise<HTMLCanvasElement> {
  const img = new Image();
  img.crossOrigin = "anonymous";
  img.decoding = "async";
  img.src = src;
  await img.decode();
  const canvas = Object.assign(document.createElement("canvas"), { width: 48, height: 72 });
  canvas.getContext("2d", { willReadFrequently: true })!.drawImage(img, 0, 0, 48, 72);
  return canvas;
}

/** The dominant colour of a miniature as "#rrggbb"; null when it has none. */
export function colorIn(miniature: HTMLCanvasElement): string | null {
  const color = dominant(miniature.getContext("2d")!.getImageData(0, 0, 48, 72).data);
  return color ? toHex(color) : null;
}

/** The dominant colour of a picture as "#rrggbb"; null when it has none or can't be read. */
export async function posterColor(src?: string | null): Promise<string | null> {
  if (!src) return null;
  return miniature(src)
    .then(colorIn)
    .catch(() => null);
}
