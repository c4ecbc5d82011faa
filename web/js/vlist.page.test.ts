/*
 * Mounts the windowed list on 5000 items in a real page, inside a box 500 px high, and compares
 * where items stand on the screen with where the list computes them. Before each test the page is
 * drawn anew; `open` then builds the header and spacers that `mount` expects, and `check` compares
 * the range from `info` with the elements found. The tests scroll, jump, swap items and hide the
 * box. The last one looks at what `drop` does to pictures.
 */
import "../css/base.css";
import "../css/scroll.css";
import { beforeEach, expect, test } from "vitest";
import { drop } from "./poster";
import { $, $$, draw, html } from "./util";
import { type ListOptions, mount } from "./vlist";

const N = 5000;
/**
 * One separator in each hundred: items 7, 107, 207 and so on. They differ in height from rows, so
 * a computed place is right only if the separators before it are counted.
 */
const isSep = (i: number) => i % 100 === 7;
const item = (i: number) =>
  isSep(i)
    ? html`<div class="csep" data-id="${i}">—</div>`
    : html`<div class="c" data-id="${i}">Chaîne ${i}</div>`;

const options = (grid: boolean): ListOptions => ({
  n: N,
  grid,
  isSep: (i) => !grid && isSep(i),
  // One element for each item from i to j − 1: the list adds and drops siblings by count, and a
  // second element would shift them all.
  html: (i, j) =>
    html`${Array.from({ length: j - i }, (_, k) => (grid ? html`<div class="c" data-id="${i + k}">${i + k}</div>` : item(i + k)))}`,
  probe: html`<div class="c vprobe">Une chaîne<br>et son programme</div>`,
});

beforeEach(() => {
  // The zoom of an earlier test is an inline style of the root element, which drawing the body
  // anew would leave.
  document.documentElement.removeAttribute("style");
  draw(
    document.body,
    html`<style>
      #chs { height: 500px; width: 620px; overflow: auto; position: relative; }
      #chs.grid { display: grid; grid-template-columns: repeat(auto-fill, minmax(140px, 1fr)); gap: 11px; align-content: start; }
      .head { height: 44px; grid-column: 1 / -1; }
      .c { margin: 3px 0; padding: 5.3px; line-height: 17px; box-sizing: border-box; }
      .csep { line-height: 20px; margin: 9px 0; }
    </style>
    <div id="chs"></div>`,
  );
});

/**
 * The header comes first and the spacers after it, since the list puts its items between the two.
 * `mount` may answer nothing, hence the `?.`; the assertion in the last line hides that from the
 * types, and the test with the hidden box relies on it.
 */
function open(grid: boolean) {
  const el = $("#chs")!;
  el.className = grid ? "virt grid" : "virt";
  draw(
    el,
    html`<div class="head"></div><div class="vsp" id="vtop" hidden></div><div class="vsp" id="vbot" hidden></div>`,
  );
  const list = mount(el, options(grid));
  list?.sync(true);
  return { el, list: list! };
}

/**
 * Distance from the upper edge of the box in pixels of the screen, null for an item that isn't in
 * the page. Under a zoom it must be divided by the factor before it is compared with `scrollTop`.
 */
const place = (i: number) => {
  const shown = $(`[data-id="${i}"]`);
  return shown && shown.getBoundingClientRect().top - $("#chs")!.getBoundingClientRect().top;
};

/** Every row stands where it is computed, and the view is full. */
function check({ el, list }: ReturnType<typeof open>, z = 1) {
  const { a, b, origin, top } = list.info();
  const shown = $$("[data-id]").map((e) => Number(e.dataset["id"]));
  expect(shown).toEqual(Array.from({ length: b - a }, (_, k) => a + k));
  expect(b - a).toBeLessThan(150);
  // The first, middle and last item stand for the rest. Separators are left out, as their margins
  // differ from those of rows.
  for (const i of [a, Math.floor((a + b) / 2), b - 1].filter((i) => $(`.c[data-id="${i}"]`)))
    expect(Math.abs(place(i)! / z - (origin + top(i) - el.scrollTop)), `item ${i}`).toBeLessThan(1);
  // Unless the list ends there, the first item begins above the view and the last one below it, so
  // no hole can be seen.
  expect(a === 0 || place(a)! < 0).toBe(true);
  expect(b === N || place(b - 1)! / z > el.clientHeight).toBe(true);
}

test.each([
  ["a list with separators", false, 1],
  ["a grid", true, 1],
  ["a zoomed list", false, 1.25],
])("%s shows what the scroll position asks for", (_, grid, z) => {
  Object.assign(document.documentElement.style, { zoom: z });
  const { el, list } = open(grid);
  const whole = el.scrollHeight;
  // The steps take both ways of drawing: 900 to 1500 still overlaps what was shown, while 40,000
  // shares nothing with it and replaces everything. The last value lies past the end, and the
  // browser stops at the furthest position.
  for (const y of [0, 900, 1500, 1300, 40_000, 39_000, whole]) {
    el.scrollTop = y;
    list.sync();
    check({ el, list }, z);
    // The spacers must make up for the items left out, or the scrollbar would jump while
    // scrolling.
    expect(Math.abs(el.scrollHeight - whole)).toBeLessThan(2);
  }
  expect(Math.abs(place(N - 1)! / z + $(".c")!.offsetHeight - el.clientHeight)).toBeLessThan(12);
});

test("a short scroll leaves the page untouched", () => {
  const { el, list } = open(false);
  el.scrollTop = 20_000;
  list.sync();
  const first = $("[data-id]");
  // A draw reaches 1.2 screens past the view, 600 px here, and the next one is due below 0.7, 350
  // px. After 200 px there are still 400 left.
  el.scrollTop += 200;
  list.sync();
  expect($("[data-id]")).toBe(first);
});

test("a jump right after mounting lands where it should, and an item is brought out from under the header", () => {
  const { el, list } = open(false);
  list.scrollTo(90_000);
  expect(el.scrollTop).toBe(90_000);
  check({ el, list });
  // To the nearest point of the screen.
  list.reveal(1000, 44);
  // Item 1000 was above the view, so it stops right under the 44 px header. Item 1100 is then
  // below, and its lower edge meets that of the box, at 500.
  expect(Math.abs(place(1000)! - 44)).toBeLessThan(2);
  list.reveal(1100, 44);
  expect(Math.abs(place(1100)! + $(".c")!.offsetHeight - 500)).toBeLessThan(2);
});

test("other items leave in the page what looks as before, where it stands", () => {
  const { el, list } = open(false);
  el.scrollTop = 20_000;
  list.sync();
  const { a } = list.info();
  const [kept, changed] = [$(`[data-id="${a + 30}"]`)!, $(`[data-id="${a + 31}"]`)!];
  const { html: as } = options(false);
  const other = html`<div class="c" data-id="${a + 31}">Une autre</div>`;
  // A single new item is less than half of what is seen, so the list swaps that element in place
  // instead of drawing everything again.
  const now = { ...options(false), html: (i: number, j: number) => (i === a + 31 ? other : as(i, j)) };
  list.change(now, el.scrollTop);
  expect([kept.isConnected, changed.isConnected, el.scrollTop]).toEqual([true, false, 20_000]);
  expect($(`[data-id="${a + 31}"]`)!.textContent).toBe("Une autre");
  check({ el, list });

  // Most of them are gone, and with them the place where the list stood.
  list.change({ ...options(false), n: 120 }, el.scrollTop);
  list.sync();
  expect($$("[data-id]").at(-1)!.dataset["id"]).toBe("119");
  expect(place(119)! + $(".c")!.offsetHeight).toBeLessThan(501);
});

test.each([false, true])("items without a height can't be windowed (grid: %s)", (grid) => {
  // A hidden box gives every probe a height of 0, so there is no row height to compute with.
  $("#chs")!.hidden = true;
  expect(open(grid).list).toBeUndefined();
});

test("nobody waits for the pictures of what has left the page", async () => {
  const there = "data:image/gif;base64,R0lGODlhAQABAAAAACw=";
  draw(
    document.body,
    html`<div><img src="${there}"><img src="/late.png" loading="lazy" style="margin-top:9000px"></div>`,
  );
  const [whole, late] = $$<HTMLImageElement>("img");
  // Waits until the first picture is complete. The other is lazy and 9000 px down, so that it is
  // still unloaded when `drop` comes.
  await whole!.decode().catch(() => {});
  drop($("div")!);
  await expect.poll(() => late!.getAttribute("src")).toBe("");
  expect(whole!.getAttribute("src")).toBe(there);
});
