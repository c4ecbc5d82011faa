/*
 * Checks the look in a real page: a test changes the settings in `S`, calls `look()`, then reads
 * the body's classes and the root's style. Timers are fake throughout, so the clock, the
 * screensaver and delayed layout move only when time is advanced. The hooks reset the store, safe
 * mode and the host's globals, but not the window's size or the player: tests that change those
 * put them back themselves.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { page } from "vitest/browser";
import { desktop, item, reset, show } from "../../../test/desktop";
import { drawNow, tell } from "../changes";
import { blend } from "../lib/color";
import { THEMES } from "../lib/themes";
import { pictures } from "../pictures";
import { BOOT } from "../safemode";
import { S } from "../store";
import type { PlayItem } from "../types/playback";
import { $, lum } from "../util";
import { hideOsd } from "./osd";
import { closePl, play } from "./play";
import { player, V } from "./video";

const root = document.documentElement;
const has = (name: string) => document.body.classList.contains(name);
const variable = (name: string) => root.style.getPropertyValue(name);
/**
 * Drawing follows at once, because the expectations read the page right after.
 */
const look = () => {
  tell("look");
  drawNow();
};

beforeAll(async () => {
  // Comes before the page starts, so that timers set on the way up are fake too.
  vi.useFakeTimers();
  await desktop();
});
beforeEach(() => {
  reset({ th: "nuit" });
  BOOT.safe = false;
});
afterEach(() => {
  globalThis.appx = undefined;
  globalThis.__andPlaying = false;
});

test("panels go with their theme's background, and text with the accent", () => {
  look();
  expect([variable("--p1"), variable("--on-a")]).toEqual(["#141b2c", "#1a0f08"]);
  // This background is no longer the theme's own, so `applyLook` removes the panel colours and the
  // variable reads as empty. The blue accent is dark enough for white text.
  Object.assign(S, { bg: "#101010", acc: "#3b4cca" });
  look();
  expect([variable("--p1"), variable("--on-a")]).toEqual(["", "#ffffff"]);
});

test("secondary text can be read in every theme, on the marked row of a panel too", () => {
  // The WCAG ratio with the text as the lighter colour: text darker than its ground would give
  // less than 1 and fail.
  const contrast = (a: string, b: string) => (lum(a) + 0.05) / (lum(b) + 0.05);
  for (const [th, { bg, p2, p3 }] of Object.entries(THEMES)) {
    // The background has to change with the theme, or `applyLook` finds no panels and leaves
    // `--mu` empty.
    Object.assign(S, { th, bg });
    look();
    const worst = Math.min(...[p3, blend("#ffffff", p2, 0.11)].map((on) => contrast(variable("--mu"), on)));
    // The theme's name is in the pair so that a failure tells which one it was.
    expect([th, worst >= 4.5]).toEqual([th, true]);
  }
});

test("light effects and safe mode take the animations away, and full motion brings them back", () => {
  Object.assign(S.o, { autoLite: 1 });
  look();
  // `lite` leaves the glow alone: only safe mode or its own option takes it.
  expect([has("lite"), has("noanim"), has("noblur"), has("noglow")]).toEqual([true, true, true, false]);
  Object.assign(S.o, { motion: "full" });
  look();
  expect([has("lite"), has("noanim"), has("motion-full")]).toEqual([false, false, true]);
  // Motion is still "full" here, which shows that safe mode wins over it.
  BOOT.safe = true;
  look();
  expect([has("noanim"), has("noblur"), has("noglow")]).toEqual([true, true, true]);
});

test("the living-room size goes to the host where it zooms, else to the page", () => {
  Object.assign(S.o, { tvMode: true });
  look();
  expect(variable("zoom")).toBe("1.3");
  const zoom = vi.fn();
  // With a host that zooms, the page's own zoom must go, or both would apply. The host gets the
  // same product, 1 × 1.3.
  globalThis.appx = { zoom };
  look();
  expect(zoom).toHaveBeenCalledWith(1.3);
});

test("the day has its light theme until seven, and the night its filter from ten", () => {
  Object.assign(S.o, { themeAuto: "hours" });
  Object.assign(S.o, { nightMode: "auto" });
  // Setting the clock runs no timer; the 61 seconds do, and they carry it past a full minute. So
  // "18:59" is read at 19:00:31, when the light theme is over, and "21:59" at 22:00:31, when the
  // night has begun.
  const at = (time: string) => {
    vi.setSystemTime(`2026-05-04T${time}:30`);
    vi.advanceTimersByTime(61_000);
    return [has("light"), has("night")];
  };
  expect(at("18:57")).toEqual([true, false]);
  expect(at("18:59")).toEqual([false, false]);
  expect(at("21:59")).toEqual([false, true]);
  expect(at("07:00")).toEqual([true, false]);
});

test("pictures come from the host's cache at the width that the screen needs", () => {
  // The space, `?` and `&` would break the cache's address if they were not encoded: `u` must give
  // back the whole of it.
  const src = "http://tv.example/a b.png?x=1&y=2";
  expect(pictures.src(src, 220)).toBe(src);
  globalThis.appx = {};
  // A dense screen asks for twice the width, 440 for 220.
  const wide = devicePixelRatio > 1.4 ? 2 : 1;
  const asked = (address: string) => new URL(address, "http://page");
  expect(asked(pictures.src(src, 220)).searchParams.get("u")).toBe(src);
  expect(asked(pictures.src(src, 220)).searchParams.get("w")).toBe(String(220 * wide));
  // Embedded pictures, the page's own paths and an empty address stay as they are, even with a
  // host.
  for (const own of ["data:image/png;base64,AA", "/logo.png", ""]) expect(pictures.src(own, 220)).toBe(own);
  Object.assign(S.o, { imgCache: false });
  expect(pictures.src(src)).toBe(src);
});

test("the screensaver comes after five quiet minutes, and never over a picture", () => {
  const move = () => dispatchEvent(new PointerEvent("pointermove"));
  move();
  // 299 s is just short of the five minutes; the next 2 s bring it to 301.
  vi.advanceTimersByTime(299_000);
  expect($("#saver")).toBeNull();
  vi.advanceTimersByTime(2000);
  expect($("#saver .svhh")!.textContent).toMatch(/^\d\d$/);
  move();
  expect($("#saver")).toBeNull();

  globalThis.__andPlaying = true;
  vi.advanceTimersByTime(600_000);
  expect($("#saver")).toBeNull();
  globalThis.__andPlaying = false;
  document.body.classList.add("mvon");
  vi.advanceTimersByTime(600_000);
  expect($("#saver")).toBeNull();
  // Has to go first, so that only the option can hold the screensaver back in the last step.
  document.body.classList.remove("mvon");
  Object.assign(S.o, { saver: "off" });
  vi.advanceTimersByTime(600_000);
  expect($("#saver")).toBeNull();
});

const room = () => ["narrow", "fold", "short", "low", "pl"].filter(has).join(" ");
/**
 * The event is sent by hand once the new width has arrived, so that the layout is worked out from
 * the final size.
 */
const turn = async (width: number, height: number) => {
  await page.viewport(width, height);
  await vi.waitFor(() => expect(innerWidth).toBe(width));
  dispatchEvent(new Event("resize"));
};

test("the layout goes by the room that the chosen size leaves, and a keyboard on the screen changes nothing", async () => {
  for (const [width, height, z, classes] of [
    [1440, 900, 1, ""],
    [1440, 900, 1.5, "short"],
    [800, 1000, 1, "fold"],
    [800, 1000, 1.2, "narrow"],
    [390, 844, 1, "narrow"],
    [600, 960, 1, "narrow"],
    [680, 650, 1, "fold"],
    [550, 500, 1, "narrow short"],
    [844, 390, 1, "fold short low"],
    [844, 390, 1.5, "fold short low"],
  ] as const) {
    // What counts is the size divided by the zoom: 1440 × 900 at 1.5 leaves 960 × 600, which is
    // "short", and 800 at 1.2 leaves about 667, which turns "fold" into "narrow".
    await turn(width, height);
    S.z = z;
    look();
    expect([width, z, room()]).toEqual([width, z, classes]);
  }
  // The last row left the zoom at 1.5.
  S.z = 1;
  look();
  for (const [width, height, left, classes] of [
    [390, 844, 420, "narrow short low"],
    [600, 960, 500, "fold short"],
  ] as const) {
    await turn(width, height);
    // A window that loses height but no width while a field has the focus is taken for one with a
    // keyboard on the screen.
    $("#q")!.focus();
    await turn(width, left);
    expect(room()).toBe("narrow");
    $("#q")!.blur();
    // Once the field is left, the same height counts after a short delay: 390 × 420 is then
    // "narrow short low".
    vi.advanceTimersByTime(600);
    expect(room()).toBe(classes);
  }
  await turn(1440, 900);
});

test("a channel fills a phone on its side, and Back gives the list with the picture beside it", async () => {
  // Only notes what would play, so no stream is opened.
  vi.spyOn(player, "load").mockImplementation((what) => void (player.item = what));
  const c = item("a", "Une", { url: "http://tv/1" });
  show([c]);
  await turn(390, 844);
  await play(c);
  expect(room()).toBe("narrow");
  await turn(844, 390);
  expect(room()).toBe("fold short low pl");
  // On its side, the first Back leaves the full picture and keeps the channel; upright, further
  // down, it ends playback.
  closePl();
  expect([room(), player.item?.id]).toEqual(["fold short low", "a"]);
  await play(c);
  await turn(390, 844);
  expect([room(), player.item?.id]).toEqual(["narrow", "a"]);
  closePl();
  expect(player.item).toBeNull();
  await turn(1440, 900);
});

test("a tap shows the controls and the next one hides them; only the sign of a paused picture plays", async () => {
  player.item = { id: "a", name: "Une", url: "http://tv/1", live: true } as PlayItem;
  const plays = vi.spyOn(V, "play").mockResolvedValue();
  const stage = $("#stage")!;
  hideOsd();
  // A bare `click()` does not say what kind of pointer made it, so a `pointerdown` goes before.
  // The count returned adds up over all taps.
  const tap = (at: string, pointerType = "touch") => {
    const el = $(at)!;
    el.dispatchEvent(new PointerEvent("pointerdown", { bubbles: true, pointerType }));
    el.click();
    vi.advanceTimersByTime(300);
    return [stage.classList.contains("osd"), plays.mock.calls.length];
  };
  expect([tap("#v"), tap("#v"), tap("#v")]).toEqual([
    [true, 0],
    [false, 0],
    [true, 0],
  ]);
  expect(tap("#psd")[1]).toBe(1);
  // A mouse click on the picture does play, hence 2 after the 1 of the sign.
  expect(tap("#v", "mouse")[1]).toBe(2);
  player.item = null;
});
