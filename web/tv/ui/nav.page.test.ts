/*
 * Drives the key handling and the zones in a real page, mostly under fake timers. Before each test
 * the page is drawn anew with a menu and a list side by side on a fresh base screen, and the tests
 * share these through module variables. Keys enter through the page's keyboard or straight through
 * `__tvKey`, and the results are read from the zones, the mocks and the class names. The layer
 * stack, key times and listeners of `nav` outlive a test, so setup and teardown have to bring them
 * back to a known state.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { draw, html } from "../../js/util";
import {
  $,
  back,
  depth,
  handsOff,
  isFast,
  Layer,
  Menu,
  onAnyKey,
  popLayer,
  pushLayer,
  Screen,
  setBase,
  VList,
  whenIdle,
} from "../ui";
import { inField } from "./nav";

let items: number[];
let ok: ReturnType<typeof vi.fn<(i: number) => void>>;
let screen: Screen;
let list: VList<number>;
let side: Menu;

globalThis.android = { env: () => ({ a11y: true }) } as typeof globalThis.android;

// Each pretended clock starts at 0, while the page's never goes back.
let start = 0;

beforeEach(() => {
  vi.useFakeTimers();
  // `nav` keeps the time of the last key between tests. With a clock behind it, the first key of a
  // test would count as fast.
  vi.advanceTimersByTime((start += 100_000));
  draw(
    document.body,
    html`<main><div id="side"><b class="it">Un</b><b class="it">Deux</b></div>
      <div id="list" style="height:700px;position:relative"></div></main><div id="layers"></div>`,
  );
  items = [];
  ok = vi.fn();
  screen = new Screen($("main")!);
  side = screen.zone("side", new Menu($("#side")!));
  list = screen.zone(
    "list",
    new VList<number>($("#list")!, {
      rowH: 100,
      // A function, because `load` replaces the array instead of changing it.
      items: () => items,
      ok,
      render: (i) => html`<p>Chaîne ${i}</p>`,
    }),
  );
  screen.links = { side: { right: ["missing", "list"] }, list: { left: () => "side" } };
  screen.entry = "list";
  setBase(screen);
});
afterEach(() => {
  while (depth() > 1) popLayer();
  // Ends fast navigation and removes closed layers while the fake clock still exists. The first
  // test has gone back to real timers by now, hence the check.
  if (vi.isFakeTimers()) vi.runOnlyPendingTimers();
  vi.useRealTimers();
});

const load = (n: number) => {
  items = Array.from({ length: n }, (_, i) => i);
  list.reset();
};

test("real keys find a zone to select in, lead to its neighbours and act", async () => {
  vi.useRealTimers();
  await userEvent.keyboard("{ArrowRight}");
  expect([screen.cur, side.i]).toEqual(["side", 0]);
  await userEvent.keyboard("{ArrowRight}");
  expect(screen.cur).toBe("side");

  load(30);
  await userEvent.keyboard("{ArrowRight}{ArrowDown}{ArrowDown}{Enter}");
  expect(screen.cur).toBe("list");
  // Two steps down from 0 select index 2, and here each item equals its index.
  expect(ok).toHaveBeenCalledExactlyOnceWith(2, 2);
  expect($(".on .f")!.textContent).toBe("Chaîne 2");

  // Emptied while it had the focus: OK moves there and acts at once.
  items = [];
  await userEvent.keyboard("{Enter}");
  expect(screen.cur).toBe("side");
  load(5);
  await userEvent.keyboard("{ArrowRight}{ArrowLeft}{ArrowDown}");
  expect([screen.cur, side.i]).toEqual(["side", 1]);
});

test("a held arrow is thinned and counts as fast until it rests", () => {
  load(1000);
  screen.focus("list");
  globalThis.__tvKey("down", 0);
  expect(isFast()).toBe(false);
  const seen = vi.fn();
  onAnyKey(seen);
  for (let rep = 1; rep <= 50; rep++) {
    vi.advanceTimersByTime(20);
    globalThis.__tvKey("down", rep);
  }
  expect(seen.mock.calls.length).toBeGreaterThan(8);
  // Repeats come every 20 ms and one passes after at least 70, so every fourth does: 13 of 50.
  // Were each held back for 300 ms, only about 4 would pass.
  expect(seen.mock.calls.length).toBeLessThanOrEqual(1000 / 70 + 1);
  // Dropped repeats renew the 220 ms too, so it counts from the 50th.
  vi.advanceTimersByTime(219);
  expect([isFast(), !!document.querySelector(".fast")]).toEqual([true, true]);
  vi.advanceTimersByTime(1);
  expect([isFast(), !!document.querySelector(".fast")]).toEqual([false, false]);
});

test("a held arrow stops with the key where drawing takes longer than it repeats", () => {
  load(1000);
  screen.focus("list");
  globalThis.__tvKey("down", 0);
  vi.advanceTimersByTime(100);
  globalThis.__tvKey("down", 1);
  // These waited while the page was drawing.
  const clock = vi.spyOn(performance, "now").mockReturnValue(performance.now() + 100);
  // Only the clock has moved, no frame has run: 100 ms would do for a repeat, but not for one
  // whose predecessor is still being drawn.
  for (const rep of [2, 3, 4]) globalThis.__tvKey("down", rep);
  expect(list.i).toBe(2);
  clock.mockRestore();
  vi.advanceTimersByTime(100);
  globalThis.__tvKey("down", 5);
  expect(list.i).toBe(3);
});

test("a held menu key opens one menu; Play means OK once; a failing listener stops nothing", () => {
  load(3);
  screen.focus("list");
  const menu = vi.fn();
  list.o.menu = menu;
  const log = vi.spyOn(console, "error").mockImplementation(() => {});
  let fail = true;
  onAnyKey(() => {
    if (fail) throw new Error("listener");
  });
  for (const rep of [0, 1, 2, 3]) {
    // Longer than both waiting times, so repeats are held back here by the rules for each key and
    // not by thinning.
    vi.advanceTimersByTime(400);
    globalThis.__tvKey("long", rep);
    globalThis.__tvKey("play", rep);
  }
  // Listeners can't be taken off again, so this one must stop throwing before the next tests.
  fail = false;
  expect(menu).toHaveBeenCalledTimes(1);
  expect(ok).toHaveBeenCalledTimes(1);
  expect(log).toHaveBeenCalled();
  log.mockRestore();
});

test("Back closes layers one by one, then asks the page", () => {
  screen.focus("side");
  side.set(1);
  const open = (onBack?: () => unknown) => {
    const layer = new Layer("dlg", html`<b class="it">OK</b>`);
    layer.onBack = onBack;
    layer.hidden = vi.fn();
    layer.zone("menu", new Menu(layer.el));
    pushLayer(layer);
    layer.focus("menu");
    return layer;
  };
  const first = open();
  // True on the first call, which keeps the layer open, and false on the second, which lets it
  // close.
  const asked = vi.fn(() => asked.mock.calls.length < 2);
  const second = open(asked);
  expect($("#side")!.className).toBe("");

  expect([back(), depth()]).toEqual([true, 3]);
  expect([back(), depth()]).toEqual([true, 2]);
  expect(second.hidden).toHaveBeenCalledOnce();

  // Closed and opened again within its fade-out, a layer stays.
  popLayer(first);
  pushLayer(first);
  vi.advanceTimersByTime(1000);
  expect([first.el.isConnected, second.el.isConnected]).toEqual([true, false]);

  // Closing the last layer gives the focus back to the ground, where the menu still has its second
  // choice.
  expect([back(), depth()]).toEqual([true, 1]);
  expect($("#side.on .f")!.textContent).toBe("Deux");
  expect(back()).toBe(false);
  screen.back = () => true;
  expect(back()).toBe(true);
});

test("waiting work is pushed back by each key", async () => {
  globalThis.__tvKey("d1");
  const done = vi.fn();
  void whenIdle(3000).then(done);
  await vi.advanceTimersByTimeAsync(2900);
  globalThis.__tvKey("d1");
  await vi.advanceTimersByTimeAsync(2900);
  expect(done).not.toHaveBeenCalled();
  // The second key came at 2900, so the wait ends at 5900. The last timer looks at 5950, within
  // these 200 ms.
  await vi.advanceTimersByTimeAsync(200);
  expect(done).toHaveBeenCalled();
});

test("no question opens under the fingers of whoever types, or has just done so", async () => {
  const free: boolean[] = [];
  const after = (ms: number) => {
    vi.advanceTimersByTime(ms);
    free.push(handsOff());
  };
  after(1500);
  let end = (_?: unknown) => {};
  const typed = inField(new Promise((done) => (end = done)));
  after(5000);
  end();
  await typed;
  // The answer itself counts as a key: 1400 ms after it is too soon, 1500 is enough.
  after(1400);
  after(100);
  expect(free).toEqual([true, false, false, true]);
});

test("a screen reader hears where the selection came to rest", () => {
  load(20);
  screen.focus("list");
  const said = new Set<string | null>();
  const wait = (ms: number) => {
    vi.advanceTimersByTime(ms);
    said.add($(".sr")!.textContent);
  };
  wait(150);
  for (let i = 0; i < 5; i++) {
    globalThis.__tvKey("down");
    wait(100);
  }
  wait(50);
  // A set keeps each text once, so a card announced in passing would show up as a third entry.
  expect([...said]).toEqual(["Chaîne 0", "Chaîne 5"]);
});
