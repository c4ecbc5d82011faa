/*
 * Drives the whole guide in a real browser and reads the outcome from the page: cell titles,
 * scroll positions, focus and visibility. Before each test the clock is set to 14:47 on 12 May
 * 2026, the catalogue and the guide are filled and the grid is opened, so expected pixels follow
 * from 360 px an hour and 72 px a row. Tests change the shared state or the guide directly, then
 * call `tell` and `drawNow` so that the open grid follows. The grid's module lives on between
 * tests: its vertical place and chosen category carry over unless they are set back.
 */
import { afterEach, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { desktop, item, reset, texts } from "../../test/desktop";
import { looks } from "../../test/looks";
import { read } from "../../test/read";
import { guide, holdGuide } from "../common/guide/programmes";
import { st } from "./app/state";
import { player } from "./app/video";
import { drawNow, tell } from "./changes";
import { open } from "./grid";
import { HOUR } from "./lib/units";
import { S } from "./store";
import type { Programme } from "./types/guide";
import { $, $$ } from "./util";

const NOW = new Date(2026, 4, 12, 14, 47).getTime();
/**
 * Counts from midnight of 12 May and may go past 24 or hold fractions: 60 is noon on 14 May, 13.7
 * is 13:42.
 */
const at = (hours: number) => new Date(2026, 4, 12).getTime() + hours * HOUR;
/** The guide is an hour early. */
const OFFSET = HOUR;

const channels = Array.from({ length: 400 }, (_, i) =>
  item(`x${i}`, `Chaîne ${i}`, { tvg: `t${i}`, group: i < 3 ? "Cinéma" : "Sport" }),
);
/** A title an hour, all day long. */
const day = (i: number): Programme[] =>
  Array.from({ length: 48 }, (_, h) => ({
    s: at(h) - OFFSET,
    e: at(h + 1) - OFFSET,
    t: `${h} h sur ${i}`,
    ...(h % 2 && { g: "film" }),
  }));

const scroller = () => $("#gSc")!;
/**
 * A cell's title reads "title · hours". Matching up to the separator keeps "14 h sur 1" from
 * finding "14 h sur 10". Programmes outside the drawn rows and hours are not found.
 */
const cell = (title: string) => $$("#gRows [data-i]").find((el) => el.title.startsWith(`${title} ·`));
const focused = () => (document.activeElement as HTMLElement | null)?.title.split(" · ")[0];
/**
 * The grid draws in an animation frame that its scroll event asks for. Waiting for a second frame
 * lets that drawing finish first.
 */
const frame = () => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)));
async function scroll(left: number, top: number): Promise<void> {
  scroller().scrollTo({ left, top, behavior: "instant" });
  await frame();
}

beforeAll(async () => {
  await desktop();
  vi.spyOn(player, "load").mockImplementation((what) => {
    player.item = what;
  });
});
beforeEach(async () => {
  // Only the date stands still. The filter's delay, animation frames and polling need timers that
  // really run.
  vi.useFakeTimers({ toFake: ["Date"], now: NOW });
  // The last channel has no programmes in the guide, so 401 channels give a count of 400.
  reset({ ch: [...channels, item("none", "Sans programme")] });
  Object.assign(S.o, { epgOffset: 1, anim: false });
  document.body.classList.add("noanim");
  holdGuide({ E: Object.fromEntries(channels.map((c, i) => [c.tvg, day(i)])), N: {}, I: {} });
  await open();
  // Opening works out the horizontal place but keeps the vertical one, which an earlier test may
  // have moved.
  await scroll(scroller().scrollLeft, 0);
});
afterEach(() => {
  vi.useRealTimers();
});

it("opens where the day is now, with what is on and how far it has come", () => {
  expect(texts("#gHours time")[0]).toBe("13:30");
  // From 13:30 to 14:47 are 77 minutes of 6 px, which makes 462. The present moment stands 120 px
  // from the channels.
  expect(scroller().scrollLeft).toBe(462 - 120);
  expect($("#gInfo")!.textContent).toBe("400 chaînes avec programme");
  const on = cell("14 h sur 0")!;
  expect(on.className).toContain("on");
  expect(read(on)).toBe("14 h sur 014:00–15:00 · encore 13 min");
  // The cell starts at 14:00, 180 px into the grid, so the part that has passed is 462 - 180 = 282
  // px.
  expect($("i", on)!.style.width).toBe("282px");
  expect(read(cell("15 h sur 0"))).toContain("15:00–16:00 · Film");
  expect($$(".grid-row").length).toBeLessThan(25);
});

it("keeps titles readable beside the channels, wherever the guide is scrolled to", async () => {
  const covered = () => cell("14 h sur 301")!;
  // The cell goes from 180 px to 537.
  await scroll(280, 300 * 72);
  const text = $("span", covered())!.getBoundingClientRect();
  expect(text.left).toBeGreaterThan($(".grid-ch")!.getBoundingClientRect().right);
  const line = () => getComputedStyle($("small", covered())!).display;
  expect(line()).toBe("block");
  // 60 px stay uncovered: enough for the title, which takes 44, but not for the second line, which
  // takes 91.
  await scroll(537 - 60, 300 * 72);
  expect(line()).toBe("none");
  // Only 25 of 357 px would be left, less than the 30 that a title needs to be readable, so the
  // cell is hidden.
  await scroll(537 - 25, 300 * 72);
  expect(getComputedStyle(covered()).visibility).toBe("hidden");
});

it("looks the same wherever one comes from", async () => {
  const seen = () => {
    const view = scroller().getBoundingClientRect();
    const isIn = (el: Element) => {
      const box = el.getBoundingClientRect();
      return box.right > view.left && box.left < view.right && box.bottom > view.top && box.top < view.bottom;
    };
    // Rows are appended in the order they come into view, so only a sorted list can be compared.
    return $$("#gRows button").filter(isIn).map(looks).sort();
  };
  const { scrollLeft } = scroller();
  const before = seen();
  for (const [left, top] of [
    [300, 0],
    [700, 200],
    [2000, 0],
    [537 - 60, 0],
  ] as const)
    await scroll(left, top);
  await scroll(scrollLeft, 0);
  expect(seen()).toEqual(before);
});

it("tells a channel's versions apart in the narrow column of a phone", async () => {
  const names = ["Canal Horizon des Cimes FHD", "Canal Horizon des Cimes HD"];
  reset({ ch: names.map((name, i) => item(`x${i}`, name, { tvg: `t${i}` })) });
  await page.viewport(360, 740);
  await open();
  await frame();
  const ends = $$(".grid-ch").map((channel) => {
    const mark = $("b > i", channel)!;
    const fits = mark.getBoundingClientRect().right <= channel.getBoundingClientRect().right;
    // A mark that sticks out of its column gives false here instead of its text.
    return fits && mark.textContent!.trim();
  });
  expect(ends).toEqual(["FHD", "HD"]);
  await page.viewport(1440, 900);
});

it("plays what is on, and opens the channel's guide at anything else", async () => {
  await userEvent.click(cell("16 h sur 1")!);
  expect($<HTMLDialogElement>("#dGd")!.open).toBe(true);
  expect($("#gt")!.textContent).toBe("Guide – Chaîne 1");
  $<HTMLDialogElement>("#dGd")!.close();
  // The keyboard goes on from there.
  await userEvent.keyboard("{ArrowDown}");
  expect(focused()).toBe("16 h sur 2");
  await userEvent.click(cell("14 h sur 2")!);
  expect($<HTMLDialogElement>("#dGrid")!.open).toBe(false);
  await vi.waitFor(() => expect(st.cur?.id).toBe("x2"));
});

it("is crossed by keyboard, which stays where it is while the guide is drawn anew", async () => {
  const left = scroller().scrollLeft;
  await userEvent.keyboard("{ArrowRight}");
  expect(scroller().scrollLeft).toBe(left + 360);
  // With no cell focused, the first arrow down enters at what is on now, 14 h in row 0. The second
  // goes to row 1, two steps right reach 16 h, and up keeps that hour in row 0.
  await userEvent.keyboard("{ArrowLeft}{ArrowDown}{ArrowDown}{ArrowRight}{ArrowRight}{ArrowUp}");
  expect(focused()).toBe("16 h sur 0");
  tell("minute");
  drawNow();
  await frame();
  expect(focused()).toBe("16 h sur 0");
  // Twelve steps from 16 h lead to 28 h, four in the morning of the next day. The row depends on
  // the window's height, so it is left open.
  await userEvent.keyboard("{PageDown}{ArrowRight>12/}");
  expect(focused()).toMatch(/^28 h sur \d/);
  expect(document.activeElement!.getBoundingClientRect().right).toBeLessThan(innerWidth + 360);
  await userEvent.keyboard("{Enter}");
  expect($("#gdays [aria-pressed=true]")!.textContent).toBe("mer. 13 mai");
});

it("is entered by keyboard at the hour that the user went to", async () => {
  $("#gEve")!.click();
  scroller().focus();
  await userEvent.keyboard("{ArrowDown}");
  expect(focused()).toBe("21 h sur 0");
});

it("passes channels with nothing on that day", async () => {
  const one = (t: string, from: number) => ({ t, s: at(from) - OFFSET, e: at(from + 0.5) - OFFSET });
  guide.E["t1"] = [one("Après-demain", 60)];
  // Neither programme is on now: one ended at 14:12, the other lies beyond the end of the grid at
  // 15:30 tomorrow. The keyboard skips row 1, and in row 2 falls back to the earlier one.
  guide.E["t2"] = [one("Plus tôt", 13.7), one("Après-demain", 60)];
  tell("epgsync");
  drawNow();
  await userEvent.keyboard("{ArrowDown}{ArrowDown}");
  expect(focused()).toBe("Plus tôt");
});

it("draws anew what a change concerns, and leaves the other rows as they are", async () => {
  await frame();
  const row = (i: number) => $(`.grid-row[data-r="${i}"]`);
  const [first, second, third] = [row(0), row(1), row(2)];
  guide.E["t1"] = day(1).map((p) => ({ ...p, t: `Autre ${p.t}` }));
  S.fav = ["x2"];
  tell("epgsync");
  drawNow();
  // Identity is compared, not content: an untouched row must keep its very element.
  expect(row(0)).toBe(first);
  expect(row(1)).not.toBe(second);
  expect(read(cell("Autre 14 h sur 1"))).toContain("encore 13 min");
  expect(row(2)).not.toBe(third);
  expect($(".grid-ch b", row(2)!)!.textContent).toBe("★ Chaîne 2");
  // The remaining minutes stand in the cells, so a new minute redraws them all.
  vi.setSystemTime(NOW + 60_000);
  tell("minute");
  drawNow();
  expect(read(cell("14 h sur 0"))).toContain("encore 12 min");
});

it("keeps its rows where they are when others come or go above them", async () => {
  await scroll(scroller().scrollLeft, 100.5 * 72);
  const watched = () => cell("14 h sur 103")!;
  watched().focus({ preventScroll: true });
  const { top } = watched().getBoundingClientRect();
  const { E } = guide;
  const gone = { t1: E["t1"]!, t2: E["t2"]! };
  // First two rows above vanish, then they return. The scroll position has to move by 144 px each
  // time for the watched cell to stay put.
  for (const channels of [{ t1: [], t2: [] }, gone]) {
    Object.assign(E, channels);
    tell("epgsync");
    drawNow();
    await frame();
    expect([focused(), watched().getBoundingClientRect().top]).toEqual(["14 h sur 103", top]);
  }
});

it("leaves hidden categories out, but for the favourites", async () => {
  Object.assign(S, { hg: ["live|Cinéma"], fav: ["x0"] });
  tell("catalogue");
  drawNow();
  expect($("#gInfo")!.textContent).toBe("397 chaînes avec programme");
  // The closed menu holds just the current choice. Focus fills in the others, which must be there
  // to be selected.
  $("#gGrp")!.focus();
  await userEvent.selectOptions($("#gGrp")!, "__fav");
  expect($("#gInfo")!.textContent).toBe("1 chaîne avec programme");
  // Reopening doesn't reset the category, so the next test would begin among the favourites.
  await userEvent.selectOptions($("#gGrp")!, "");
});

it("goes an hour further with each quick press, and to the next day at the hour that is shown", async () => {
  // Smooth scrolling is wanted here: each press must count from where the scroll is heading, not
  // from where it has got to.
  document.body.classList.remove("noanim");
  const before = scroller().scrollLeft;
  await userEvent.keyboard("{ArrowRight}{ArrowRight}{ArrowRight}");
  await expect.poll(() => scroller().scrollLeft).toBe(before + 3 * 360);
  $('[data-day="1"]')!.click();
  // From 13:30 on, the points of today are others.
  await expect.poll(() => scroller().scrollLeft).toBe(before + (3 + 13.5) * 360);
  // Both days begin at midnight, so the same hour has the same place.
  $('[data-day="1"]')!.click();
  await expect.poll(() => scroller().scrollLeft).toBe(before + (3 + 13.5) * 360);
});

it("goes to other days and back, and shows the chosen channels only", async () => {
  await page.getByRole("button", { name: "Jour suivant" }).click();
  expect($("#gDay")!.textContent).toBe("mercredi 13 mai");
  expect(texts("#gHours time")[0]).toBe("00:00");
  $("#gEve")!.click();
  await frame();
  expect([$("#gDay")!.textContent, scroller().scrollLeft]).toEqual(["Aujourd'hui", 7.5 * 360 - 60]);
  expect($("#gBack")!.hidden).toBe(false);
  // It was left open.
  vi.setSystemTime(NOW + 25 * HOUR);
  // It is now 15:47 on the next day, past the end of the 26 hours drawn. The grid has to begin
  // anew, at 14:30.
  $("#gNow")!.click();
  await frame();
  expect([texts("#gHours time")[0], $("#gBack")!.hidden]).toEqual(["14:30", true]);
  $("#gGrp")!.focus();
  await userEvent.selectOptions($("#gGrp")!, "Cinéma");
  expect($("#gInfo")!.textContent).toBe("3 chaînes avec programme");
  await userEvent.type($("#gQ")!, "chaîne 2");
  // Typing is filtered after a delay, and the search runs in turns.
  await vi.waitFor(() => expect($("#gInfo")!.textContent).toBe("1 chaîne avec programme"));
  await userEvent.fill($("#gQ")!, "rien");
  await vi.waitFor(() => expect($("#gNone")!.hidden).toBe(false));
});
