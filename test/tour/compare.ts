/*
 * Compares two albums of screens, matched by their way. For a pair whose files aren't the same
 * bytes, the pictures are measured in a browser page; the lines are compared as lists, whatever
 * the pictures say. What differs is gathered in one list, which feeds both the terminal and a page
 * written to `file`. Screens that only one album has are told apart from those, but they too make
 * the answer false.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Browser } from "playwright-core";
import { html, type Markup } from "../../web/js/util/markup";

/** A screen as the tour has seen it. */
export interface Shown {
  /**
   * Pairs the screens of two albums, so it has to be unique in each: of two alike, the last one
   * would stand for both.
   */
  way: string;
  lines: string[];
  /** A file beside the list. */
  picture: string;
}

/** What the tour has kept of one commit, and where. */
export interface Album {
  /** The commit, or "now". */
  name: string;
  folder: string;
  screens: Shown[];
}

/** How far a point may be from another of the same colour, of 255, and how many may be further. */
const SHADE = 40;
const POINTS = 25;

interface Difference {
  way: string;
  gone: string[];
  come: string[];
  /** Where the pictures differ, in hundredths of their size: left, top, width, height. */
  box?: number[];
  before: string;
  after: string;
}

/** Runs in a page: the part in which two pictures differ. */
async function differing([a, b, shade, most]: [string, string, number, number]): Promise<
  number[] | undefined
> {
  // Decodes inside the browser, so that no library for pictures is needed here. All that the
  // function uses comes in as arguments, because the page doesn't have this module's constants.
  const points = async (data: string) => {
    const picture = new Image();
    picture.src = `data:image/png;base64,${data}`;
    await picture.decode();
    const { width, height } = picture;
    const canvas = new OffscreenCanvas(width, height).getContext("2d")!;
    canvas.drawImage(picture, 0, 0);
    return canvas.getImageData(0, 0, width, height);
  };
  const [one, two] = await Promise.all([points(a), points(b)]);
  const { width, height } = one;
  // Points of two sizes can't be paired by their index, so the whole picture counts as different.
  if (width !== two.width || height !== two.height) return [0, 0, 100, 100];
  let n = 0;
  let [left, top, right, bottom] = [width, height, 0, 0];
  for (let i = 0; i < one.data.length; i += 4) {
    let most = 0;
    // The strongest of red, green and blue decides; the fourth byte, alpha, is left out. With a
    // shade of 40, a red of 100 against 140 is still the same, against 141 it isn't.
    for (let k = i; k < i + 3; k++) most = Math.max(most, Math.abs(one.data[k]! - two.data[k]!));
    if (most <= shade) continue;
    n++;
    const x = (i / 4) % width;
    const y = Math.floor(i / 4 / width);
    left = Math.min(left, x);
    // One past the point, so that a single point gives a box one wide and not zero.
    right = Math.max(right, x + 1);
    top = Math.min(top, y);
    bottom = Math.max(bottom, y + 1);
  }
  // Here `most` is the argument again: 25 such points are let through, 26 make a difference.
  if (n <= most) return;
  // In a picture of 200 by 100, points from x 50 to 99 and y 20 to 29 give 25, 20, 25, 10.
  return [left / width, top / height, (right - left) / width, (bottom - top) / height].map((x) => x * 100);
}

/** The lines of `a` that `b` lacks. */
function missing(a: readonly string[], b: readonly string[]): string[] {
  const left = [...b];
  return a.filter((line) => {
    const at = left.indexOf(line);
    // Each line of `b` answers for one of `a` only: x, x, y against x leaves x, y. A line that
    // merely moved isn't missing.
    if (at >= 0) left.splice(at, 1);
    return at < 0;
  });
}

/** Tells on the terminal in what two albums differ, and shows it on a page. True when they don't. */
export async function compare(browser: Browser, was: Album, now: Album, file: string): Promise<boolean> {
  const page = await browser.newPage();
  const before = new Map(was.screens.map((screen) => [screen.way, screen]));
  const found: Difference[] = [];
  for (const after of now.screens) {
    const old = before.get(after.way);
    if (!old) continue;
    const pictures = [join(was.folder, old.picture), join(now.folder, after.picture)] as const;
    const [a, b] = pictures.map((path) => readFileSync(path)) as [Buffer, Buffer];
    // Equal bytes spare the decoding. Other bytes may still hold the same picture, so the page
    // decides.
    const box = a.equals(b)
      ? undefined
      : await page.evaluate(differing, [a.toString("base64"), b.toString("base64"), SHADE, POINTS] as [
          string,
          string,
          number,
          number,
        ]);
    const gone = missing(old.lines, after.lines);
    const come = missing(after.lines, old.lines);
    if (box || gone.length || come.length)
      found.push({ way: after.way, gone, come, box, before: pictures[0], after: pictures[1] });
  }
  await page.close();
  const ways = new Set(now.screens.map(({ way }) => way));
  const lost = was.screens.filter(({ way }) => !ways.has(way));
  const fresh = now.screens.filter(({ way }) => !before.has(way));
  tell(found, lost, fresh);
  writeFileSync(file, String(sheet(found, was, lost, now, fresh)));
  return !found.length && !lost.length && !fresh.length;
}

const LINES = 6;

function tell(found: Difference[], lost: Shown[], fresh: Shown[]): void {
  /** The same change on many screens is said once. */
  const said = new Set<string>();
  const lines = (sign: string, all: string[]) => {
    // `add` answers the set, which is truthy, so a line passes once and is noted at the same time.
    // Lines cut off below are noted too, and aren't told for later screens either.
    const fresh = all.map((line) => `  ${sign} ${line}`).filter((line) => !said.has(line) && said.add(line));
    return [
      ...fresh.slice(0, LINES),
      ...(fresh.length > LINES ? [`  ${sign} … ${fresh.length - LINES} de plus`] : []),
    ];
  };
  for (const { way, gone, come, box } of found) {
    const texts = [...lines("−", gone), ...lines("+", come)];
    // No text is left though lines differ: all of them were told for earlier screens.
    const known = !texts.length && (gone.length || come.length) ? " (comme plus haut)" : "";
    console.info(
      [`${way}${known}${box && !gone.length && !come.length ? " (image seule)" : ""}`, ...texts].join("\n"),
    );
  }
  for (const { way } of lost) console.info(`Seulement avant : ${way}`);
  for (const { way } of fresh) console.info(`Seulement maintenant : ${way}`);
}

function sheet(found: Difference[], was: Album, lost: Shown[], now: Album, fresh: Shown[]): Markup {
  // The box is in hundredths, so the frame fits at whatever width the picture is shown.
  const picture = (path: string, box?: number[]) => {
    const [x, y, w, h] = box ?? [];
    return html`<a href="file://${path}"><img src="file://${path}" loading="lazy">${
      box && html`<i style="left:${x}%;top:${y}%;width:${w}%;height:${h}%"></i>`
    }</a>`;
  };
  const alone = (title: string, { folder }: Album, all: Shown[]) =>
    all.length > 0 &&
    html`<h1>${title}</h1>${all.map(
      ({ way, picture: name }) => html`<h2>${way}</h2><div>${picture(join(folder, name))}</div>`,
    )}`;
  return html`<!doctype html><meta charset="utf-8"><title>Vyn TV : ${found.length} écrans différents</title>
<style>
  body { font: 15px system-ui; margin: 24px; background: #14161c; color: #e6e8ee }
  h2 { font-size: 15px; margin: 32px 0 8px }
  div { display: grid; grid-template-columns: 1fr 1fr; gap: 12px; align-items: start }
  a { position: relative; display: block } img { width: 100%; display: block }
  i { position: absolute; outline: 2px solid #ff5d5d; outline-offset: 2px }
  pre { margin: 0 0 8px; white-space: pre-wrap } .gone { color: #ff8f8f } .come { color: #8fe39b }
</style>
<h1>${found.length} écrans différents</h1>
${found.map(
  ({ way, gone, come, box, before, after }) => html`<h2>${way}</h2>
<pre class="gone">${gone.join("\n")}</pre><pre class="come">${come.join("\n")}</pre>
<div>${picture(before, box)}${picture(after, box)}</div>`,
)}
${alone("Seulement avant", was, lost)}${alone("Seulement maintenant", now, fresh)}`;
}
