/*
 * Drives the zones with keys in a browser that lays the page out with the TV stylesheet, then
 * checks the selection, the elements that exist and where they stand. Each test builds a zone of
 * fixed pixel size inside a fresh `main`, so the expected counts follow from those sizes. Where
 * speed matters, the tests count layout readings, drawings or the order in which pictures start.
 * Changes that come from an observer, an image event or an animation are waited for instead of
 * being expected at once.
 */
import "../../css/tv.css";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { $, $$, draw, html, type Markup } from "../../js/util";
import { el, fitRow, Grid, Menu, preImg, type RowSpec, Rows, Screen, setBase, VList } from "../ui";

beforeEach(() => {
  draw(document.body, html`<main style="position:fixed;inset:0;width:1600px"></main>`);
});
afterEach(() => {
  // Runs even after a failed test; otherwise counting getters, stubbed image methods or a stopped
  // clock would carry over into the next one.
  vi.restoreAllMocks();
  vi.useRealTimers();
});

/** A zone of the page with the focus. */
function box(size: string): HTMLElement {
  // The size has to be in the style from the start: a windowed zone takes its height from the
  // element when it is reset, and counts with that stored value at each key.
  const at = el(html`<div style="position:relative;${size}"></div>`);
  $("main")!.append(at);
  return at;
}

const LAYOUT = [
  [Element, ["clientHeight", "clientWidth", "scrollHeight", "scrollTop", "getBoundingClientRect"]],
  [HTMLElement, ["offsetHeight", "offsetWidth", "offsetTop"]],
] as const;

/** Counts every reading of the layout. */
function layoutReads(): { n: number } {
  const reads = { n: 0 };
  for (const [type, names] of LAYOUT)
    for (const name of names) {
      const { prototype } = type;
      // Taken before the spy replaces it, so that the spy can pass each reading on and the zone
      // under test still gets real numbers. Each name must be listed with the prototype that owns
      // it, or there is no descriptor.
      const was = Object.getOwnPropertyDescriptor(prototype, name)!;
      const spy = was.get
        ? vi.spyOn(prototype as never, name as never, "get" as never)
        : vi.spyOn(prototype as never, name as never);
      (spy as unknown as { mockImplementation(f: (this: Element) => unknown): void }).mockImplementation(
        function () {
          // The spies count readings by the test as well, so `n` is to be checked before the test
          // measures anything itself.
          reads.n++;
          return was.get ? was.get.call(this) : was.value.call(this);
        },
      );
    }
  return reads;
}

test("of 10,000 rows only those in view exist, and keys read no layout", () => {
  const render = vi.fn((i: number) => html`Chaîne ${i}`);
  const list = new VList(box("height:700px"), { rowH: 100, count: () => 10_000, render });
  list.reset();
  list.focus();
  const reads = layoutReads();
  for (let i = 0; i < 300; i++) list.key("down", 0);
  expect(list.i).toBe(300);
  expect(reads.n).toBe(0);
  // At row 300 the offset is 29,600 px: the row's top at 30,000 less 700 - 200 - 100. Rows 296 to
  // 302 are in view; with two more above and three below, 294 to 305 exist, which makes 12.
  expect($$(".row").length).toBeLessThanOrEqual(12);
  // Each row was drawn once, however often it moved.
  expect(render.mock.calls.length).toBe(new Set(render.mock.calls.map(([i]) => i)).size);

  vi.restoreAllMocks();
  // Ends the slide of the track, since a rectangle read during it would show a place on the way.
  for (const slide of document.getAnimations()) slide.finish();
  const at = $(".row.f")!.getBoundingClientRect();
  const view = list.el.getBoundingClientRect();
  // The margin is two rows, 200 px; one pixel is left for rounding.
  expect(at.top).toBeGreaterThanOrEqual(view.top + 199);
  expect(at.bottom).toBeLessThanOrEqual(view.bottom - 199);

  // The margin is now limited to (300 - 100) / 2 = 100 px, so the offset becomes 29,900 and rows
  // 297 to 304 remain, 8 in all. The observer reports the size only after a layout, hence the
  // wait.
  list.el.style.height = "300px";
  return vi.waitFor(() => expect($$(".row").length).toBeLessThanOrEqual(8));
});

test("a held arrow speeds up in a list, which lets go of keys at its ends", () => {
  const list = new VList(box("height:700px"), { rowH: 100, count: () => 100, render: (i) => html`${i}` });
  list.reset();
  const at = (k: string, rep = 0) => [list.key(k, rep), list.i];
  expect(at("up")).toEqual([false, 0]);
  expect(at("down", 5)).toEqual([true, 1]);
  expect(at("down", 6)).toEqual([true, 3]);
  // The step is 1 below a repeat of 6, then 2, and 6 from 14 on: 1, 3, 9.
  expect(at("down", 14)).toEqual([true, 9]);
  list.set(97);
  // 97 + 6 is past the end and is clamped to 99, so a long step still reaches the last row.
  expect(at("down", 14)).toEqual([true, 99]);
  expect(at("down")).toEqual([false, 99]);
  // Unlike the arrows, the page keys are consumed even where they can't move.
  expect(at("pgdn")).toEqual([true, 99]);
  expect(at("pgup")).toEqual([true, 91]);
  expect(at("menu")).toEqual([false, 91]);
});

test("a grid moves by rows, follows its columns, and fetches the posters ahead", () => {
  const asked: string[] = [];
  let cols = 4;
  let n = 10;
  const grid = new Grid(box("height:700px;width:900px"), {
    rowH: 300,
    colW: 200,
    cols: () => cols,
    count: () => n,
    render: (i) => html`${i}`,
    pre: (i) => {
      asked.push(String(i));
      return "";
    },
  });
  grid.reset(7);
  const at = (k: string) => [grid.key(k), grid.i];
  expect(at("right")).toEqual([false, 7]);
  // The last row holds only 8 and 9: 7 + 4 = 11 is clamped to 9, so the selection changes column
  // rather than staying put.
  expect(at("down")).toEqual([true, 9]);
  expect(at("right")).toEqual([false, 9]);
  expect(at("down")).toEqual([false, 9]);
  // Three rows up would be 9 - 12 = -3; the column, 1, is the lower limit, so the selection ends
  // in the first row of the same column.
  expect(at("pgup")).toEqual([true, 1]);
  expect(at("up")).toEqual([false, 1]);
  expect(at("left")).toEqual([true, 0]);
  expect(at("left")).toEqual([false, 0]);

  n = 100;
  cols = 5;
  grid.redraw();
  // The redraw has already asked for the pictures ahead; only what the key asks for is to count.
  asked.length = 0;
  grid.key("down");
  const last = Number($$(".cell").at(-1)!.textContent);
  // Two rows of five past the last cell drawn: cells 0 to 19 exist, so 20 to 29 are asked for.
  expect(asked).toEqual(Array.from({ length: 10 }, (_, k) => String(last + 1 + k)));
  // Cell 5 opens the second row of five columns; with the former four it would stand at 200px.
  expect($$(".cell")[5]!.style.left).toBe("0px");

  grid.set(60);
  asked.length = 0;
  grid.key("up");
  // New cells are appended to the track even when they belong above, so after a move up the first
  // in the document isn't the lowest index.
  const first = Number($$(".cell").reduce((a, b) => (+a.textContent! < +b.textContent! ? a : b)).textContent);
  expect(asked).toEqual(Array.from({ length: 10 }, (_, k) => String(first - 10 + k)));
});

test("pictures are fetched three at a time, the newest first, and one that hangs frees its place", async () => {
  vi.useFakeTimers();
  const begun: number[] = [];
  vi.spyOn(HTMLImageElement.prototype, "src", "set").mockImplementation((url) => {
    begun.push(Number(url.slice(1)));
  });
  // A decode that never settles leaves only the time limit to free a place.
  vi.spyOn(HTMLImageElement.prototype, "decode").mockReturnValue(new Promise(() => {}));
  for (let i = 1; i <= 30; i++) preImg(`p${i}`);
  preImg("p4");
  expect(begun).toEqual([1, 2, 3]);
  await vi.advanceTimersByTimeAsync(8000);
  expect(begun).toEqual([1, 2, 3, 30, 29, 28]);
  await vi.advanceTimersByTimeAsync(80_000);
  // Ten more spans of 8 s leave time for 30 more pictures, so those that haven't begun weren't
  // merely waiting for a place. Number 4 is one of them, although it was asked for twice.
  expect(begun).toHaveLength(27);
  expect(begun).not.toContain(4);
});

test("while an arrow is held no picture is fetched ahead, and then the newest first", async () => {
  vi.useFakeTimers();
  const begun: string[] = [];
  vi.spyOn(HTMLImageElement.prototype, "src", "set").mockImplementation((url) => void begun.push(url));
  // Here decoding ends at once, so all ten can pass through within the 500 ms after the last key.
  vi.spyOn(HTMLImageElement.prototype, "decode").mockResolvedValue();
  for (let i = 1; i <= 10; i++) {
    globalThis.__tvKey("down", i);
    preImg(`held${i}`);
    await vi.advanceTimersByTimeAsync(100);
  }
  expect(begun).toEqual([]);
  await vi.advanceTimersByTimeAsync(500);
  expect(begun).toHaveLength(10);
  expect(begun[0]).toBe("held10");
});

test("a logo that fails gives way to the initials", async () => {
  draw(
    document.body,
    html`<div class="lg li">RT<img src="data:image/png,x"></div>
      <div class="lg li">RT<img src="data:image/gif;base64,R0lGODlhAQABAAAAACH5BAEKAAEALAAAAAABAAEAAAICTAEAOw=="></div>`,
  );
  await vi.waitFor(() => expect($$("div").map((d) => d.className)).toEqual(["lg", "lg li ld"]));
  expect($("img")!.className).toBe("bad");
});

const card = (item: unknown): Markup =>
  html`<div class="card" style="width:200px;height:150px">${String(item)}</div>`;
const row = (id: string, n: number): RowSpec => ({
  id,
  title: id,
  items: Array.from({ length: n }, (_, i) => `${id}${i}`),
  card,
});

test("rows keep their place and card through a refresh, and moves read no layout", () => {
  const move = vi.fn();
  const rows = new Rows(box("height:600px;width:1000px"), { move });
  rows.set([row("new", 8), row("none", 0), row("cont", 10), row("live", 3)]);
  rows.focus();
  expect(rows.key("left")).toBe(false);
  expect(rows.key("up")).toBe(false);
  const reads = layoutReads();
  // The row without items is passed over: one step leads from `new` to `cont`.
  rows.key("down");
  for (let i = 0; i < 5; i++) rows.key("right");
  expect(reads.n).toBe(0);
  vi.restoreAllMocks();
  expect([rows.cur(), move.mock.lastCall?.[0], $$(".cr .f").length]).toEqual(["cont5", "cont5", 1]);
  expect(rows.key("menu")).toBe(false);
  expect(rows.key("ok")).toBe(true);

  rows.set([row("cont", 10), row("live", 3)]);
  rows.set([row("cont", 10), row("live", 3)]);
  expect(rows.cur()).toBe("cont5");
  // The selected card is gone, so the last one left in its row takes over.
  rows.set([row("cont", 3), row("live", 3)]);
  expect([rows.cur(), $(".cr .f")!.textContent]).toEqual(["cont2", "cont2"]);
  // Right at the last card and down in the last row are consumed without a move, whereas left and
  // up at the start were let go.
  expect([rows.key("right"), rows.key("down"), rows.key("down"), rows.cur()]).toEqual([
    true,
    true,
    true,
    "live0",
  ]);

  rows.set([]);
  expect([rows.can(), rows.key("ok")]).toEqual([false, false]);
});

test("of a long row only the cards in reach exist, and those that stay the same stay", async () => {
  const rows = new Rows(box("height:600px;width:1000px"));
  rows.set([row("a", 500), row("b", 500)]);
  // `cr` marks the selected row, so the cards of the other row aren't counted.
  const cards = () => $$(".cr .card");
  expect(cards().length).toBeLessThan(15);
  for (let i = 0; i < 20; i++) rows.key("right");
  expect([rows.cur(), $(".cr .f")!.textContent]).toEqual(["a20", "a20"]);
  expect(cards().length).toBeLessThan(35);

  const items = ["new", ...row("a", 500).items];
  rows.set([{ ...row("a", 0), items }, row("b", 500)]);
  // The selection follows the item, not the index: with one card put in front, `a20` is at 21.
  expect([rows.cur(), rows.i, $(".cr .f")!.textContent]).toEqual(["a20", 21, "a20"]);
  await expect.poll(() => cards().length).toBe(31);
  const drawn = cards();
  rows.set([{ ...row("a", 0), title: "A", items }]);
  expect(cards()).toEqual(drawn);
});

test("rows that come above the selected one never show it in another place", async () => {
  const rows = new Rows(box("height:600px;width:1000px"), { topPad: 40 });
  rows.set([row("a", 8), row("b", 8)]);
  rows.focus();
  rows.key("down");
  await vi.waitUntil(() => !document.getAnimations().length);
  /** Where a picture shows it: between two of them the page may be in any state. */
  const place = () =>
    new Promise<number>((done) => {
      // A new observer each time, because it reports once soon after it begins to observe, and
      // later only when the intersection changes.
      const seen = new IntersectionObserver(([entry]) => {
        seen.disconnect();
        done(Math.round(entry!.boundingClientRect.top));
      });
      seen.observe($(".rw.cr")!);
    });
  const shown = [await place()];
  rows.set([row("new", 8), row("a", 8), row("b", 8)]);
  for (let i = 0; i < 6; i++) shown.push(await place());
  expect(shown).toEqual(shown.map(() => shown[0]));
  expect(rows.r).toBe(2);
});

test("a menu knows its choices by attributes; a bar of two lines leads to the nearest button", () => {
  const bar = el(html`<div style="width:440px;display:flex;flex-wrap:wrap">
    ${Array.from({ length: 8 }, (_, i) => html`<b class="it" style="flex:none;width:100px;height:50px">${i}</b>`)}
  </div>`);
  $("main")!.append(bar);
  const menu = new Menu(bar, { dir: "h" });
  menu.set(2);
  // Four buttons of 100 px fit in 440, so 4 to 7 form the second line and 6 is right below 2.
  expect([menu.key("down"), menu.item(menu.i).textContent]).toEqual([true, "6"]);
  expect([menu.key("down"), menu.key("up"), menu.i]).toEqual([false, true, 2]);

  $$(".it", bar)[3]!.hidden = true;
  $$(".it", bar)[4]!.classList.add("dis");
  menu.key("right");
  // From 2, the hidden 3 and the disabled 4 are both skipped.
  expect($$(".f", bar).map((b) => b.textContent)).toEqual(["5"]);
  bar.hidden = true;
  expect([menu.can(), menu.key("ok")]).toEqual([false, false]);
});

test("a bar of buttons shrinks to its width and grows back", () => {
  const bar = el(html`<div class="btns" style="width:700px">
    <b class="btn pri it">Lecture</b>
    ${["Bande-annonce", "Ajouter aux favoris", "À voir plus tard"].map((t) => html`<b class="btn it"><i class="ic"></i><span>${t}</span></b>`)}
  </div>`);
  bar.style.flexWrap = "nowrap";
  $("main")!.append(bar);
  fitRow(bar);
  expect(bar.className).toBe("btns cmp");
  bar.style.width = "250px";
  fitRow(bar);
  expect(bar.className).toBe("btns cmp ovf");
  // Both classes must go in a single call: the fit is found anew, not from the state the last call
  // left.
  bar.style.width = "1500px";
  fitRow(bar);
  expect(bar.className).toBe("btns");
});

test("a zone's selection is shown inside its screen only while it has the focus", () => {
  const screen = new Screen($("main")!);
  const list = screen.zone(
    "a",
    new VList(box("height:200px"), { rowH: 50, count: () => 3, render: (i) => html`${i}` }),
  );
  setBase(screen);
  screen.focus("a");
  const plate = () => getComputedStyle($(".row.f")!, "::before").backgroundColor;
  const lit = plate();
  screen.blurLayer();
  // The row keeps `f` without the focus, so it is still found; only its look changes. Comparing
  // with the lit colour keeps the test independent of the stylesheet's values.
  expect(plate()).not.toBe(lit);
  expect(list.el.classList.contains("on")).toBe(false);
});
