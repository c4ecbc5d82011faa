/*
 * Checks that list rows reused while scrolling look the same as rows drawn anew. Each round
 * scatters random state over channels and films, opens a list, sends it thirty keys and records
 * the look of the parts in view by place. The list is then opened again, given the same position,
 * redrawn and recorded, and both records must be equal. The state may change only before the first
 * opening, since both records have to show the same data.
 */
import "../css/tv.css";
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import { page } from "vitest/browser";
import "../../test/tvshell";
import { looks } from "../../test/looks";
import { any, guideOf, motley, NOW, positions, some } from "../../test/motley";
import { running } from "../common/recorder/running";
import type { CatalogItem } from "../js/types/catalog";
import type { RunningRecording } from "../js/types/recording";
import { $, $$, draw, html, sleep } from "../js/util";
import { C } from "./ctx";
import { D, isFav, noteHealth, opt, reindex, S } from "./data";
import { openGrid } from "./grid";
import { Live, type Page } from "./pages";
import { Vod } from "./pages/vod";
import { back, depth, Menu, Screen, setBase, top, type VList } from "./ui";

/* Rows that leave the view show the items that come into it. Nobody may see that they weren't drawn for them. */

const live = motley("live", 160);
const films = motley("film", 160);

beforeAll(async () => {
  // Only the date is faked: it stands at `NOW` for both records, while timers stay real because
  // `seen` waits with `sleep`.
  vi.useFakeTimers({ now: NOW, toFake: ["Date"] });
  // Many rows are in view at once.
  await page.viewport(1920, 4000);
  draw(
    document.body,
    html`<div id="view"></div><nav id="rail"><b class="it">Direct</b></nav><div id="layers"></div>
      <div id="toast"></div>`,
  );
  document.body.style.cssText = "width:1920px;height:4000px";
  setBase(new Screen($("#view")!));
  Object.assign(C, { preview: vi.fn(), previewStop: vi.fn(), previewHold: vi.fn(), home: () => "home" });
  globalThis.__andRecOn = (id) => running.has(id);
  S.srcs = [{ id: "a", kind: "m3u", name: "", at: 0 }];
  S.ch = [...live, ...films];
});
afterEach(() => {
  while (depth() > 1) back();
});
afterAll(() => vi.useRealTimers());

/** Something of everything that a row may tell. */
function happen(): void {
  S.fav = some(4, S.ch).map((c) => c.id);
  S.pos = positions(some(3, films));
  // `showNum` becomes the opposite of what `opt` reports, so that the rounds don't all run with
  // one setting.
  Object.assign(S.o, { dead: {}, showNum: !opt("showNum") });
  for (const { id } of some(8, live)) for (let i = 0; i < 2; i++) noteHealth(id, false);
  running.clear();
  for (const { id } of some(8, live)) running.set(id, { id } as RunningRecording);
  reindex();
  D.E = guideOf(live);
}

/** A list, and in the guide the moment at its left edge. */
type List = VList<CatalogItem> & { from?: number };

function show<P extends Page>(screen: P): P {
  $("#view")!.replaceChildren(screen.el);
  screen.attach(new Menu($("#rail")!));
  screen.el.classList.add("vis");
  screen.dirty = true;
  setBase(screen);
  screen.enter();
  return screen;
}

const LISTS: Record<string, [open: () => List, ...keys: string[]]> = {
  channels: [
    () => {
      const screen = show(new Live());
      // Out of the favourites, to where all channels are.
      screen.select(live.find((c) => !isFav(c.id))!);
      return screen.chL;
    },
    ...["pgdn", "pgdn", "up"],
  ],
  posters: [() => show(new Vod("film")).gr as unknown as List, "pgdn", "pgdn", "up"],
  "rows of the guide": [
    () => {
      // The guide is a layer over the base screen. Closing the one of the previous opening keeps
      // guides from piling up, and `top()` is then the new one.
      while (depth() > 1) back();
      openGrid();
      return top()!.z["rows"] as List;
    },
    ...["pgdn", "pgdn", "up", "right", "right", "left"],
  ],
};

/** What is in view of a list, by place, and the card of the selected channel. */
async function seen({ el, scr }: List): Promise<Record<string, string>> {
  const { top, bottom } = el.getBoundingClientRect();
  // A row that only touches an edge is out: in a list from 100 to 900, a row whose bottom is at
  // 100 doesn't count, one at 101 does.
  const isIn = (row: Element) => {
    const box = row.getBoundingClientRect();
    return box.bottom > top && box.top < bottom;
  };
  $(".sel", el)?.classList.remove("sel");
  const now = () => {
    const parts = $$(".grid-chan, .grid-lane > div, .ch, .card, .inf", scr!.el).filter(isIn);
    return Object.fromEntries(
      parts.map((part) => {
        const { x, y } = part.getBoundingClientRect();
        // The place is the key, not the element, because a reused row may stand anywhere in the
        // DOM.
        return [`${Math.round(x)} ${Math.round(y)}`, looks(part)];
      }),
    );
  };
  // Pictures and the card come once the remote rests.
  await sleep(500);
  // The left `before` is read before the assignment, so this compares the previous record with the
  // new one. It ends once two records 100 ms apart are equal; the first pass compares with "" and
  // never ends it.
  for (let before = ""; ; ) {
    const all = now();
    if (before === (before = JSON.stringify(all))) return all;
    await sleep(100);
  }
}

test.each(Object.entries(LISTS))(
  "%s that took the place of others look as if drawn anew",
  async (_, [open, ...keys]) => {
    for (let round = 0; round < 2; round++) {
      happen();
      const list = open();
      for (let i = 0; i < 30; i++) globalThis.__tvKey(any(...keys), 0);
      // This has to come before the second `open()`, which takes the first list off the page or
      // closes its layer.
      const changed = await seen(list);
      const fresh = open();
      // The old list object still holds its selection and offsets after it has left the page.
      // `from` is undefined except in the guide.
      const { i, off, from } = list;
      Object.assign(fresh, { i, off, from }).redraw();
      fresh.moved();
      const drawn = await seen(fresh);
      // Two empty records would be equal too, so enough parts must have been in view.
      expect(Object.keys(drawn).length).toBeGreaterThan(30);
      expect(changed).toEqual(drawn);
    }
  },
);
