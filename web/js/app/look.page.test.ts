import "../../css/desktop.css";
import { afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { S } from "../store";
import { $, draw, html } from "../util";
import { ctx, provide } from "./ctx";
import { installLook } from "./look";

const options = { ...S.o };
const root = document.documentElement;
const has = (name: string) => document.body.classList.contains(name);
const variable = (name: string) => root.style.getPropertyValue(name);
let playing = false;

beforeAll(() => {
  draw(document.body, html`<div id="view"><video id="v"></video></div>`);
  provide({
    V: $<HTMLVideoElement>("#v")!,
    isPlaying: () => playing,
    updVol() {},
    subStyle() {},
    syncPower() {},
  });
  vi.useFakeTimers();
  installLook();
});
beforeEach(() => {
  S.o = { ...options };
  Object.assign(S, { acc: "#ff8a3d", bg: "#0e1322", tx: "#e8ebf5", th: "nuit", z: 1, w1: 250 });
  provide({ safe: false });
});
afterEach(() => {
  globalThis.appx = undefined;
  playing = false;
});

test("panels go with their theme's background, and text with the accent", () => {
  ctx.applyAll();
  expect([variable("--p1"), variable("--on-a")]).toEqual(["#141b2c", "#1a0f08"]);
  Object.assign(S, { bg: "#101010", acc: "#3b4cca" });
  ctx.applyAll();
  expect([variable("--p1"), variable("--on-a")]).toEqual(["", "#ffffff"]);
});

test("light effects and safe mode take the animations away, and full motion brings them back", () => {
  Object.assign(S.o, { autoLite: 1 });
  ctx.applyAll();
  expect([has("lite"), has("noanim"), has("noblur"), has("noglow")]).toEqual([true, true, true, false]);
  Object.assign(S.o, { motion: "full" });
  ctx.applyAll();
  expect([has("lite"), has("noanim"), has("motion-full")]).toEqual([false, false, true]);
  provide({ safe: true });
  ctx.applyAll();
  expect([has("noanim"), has("noblur"), has("noglow")]).toEqual([true, true, true]);
});

test("the living-room size goes to the host where it zooms, else to the page", () => {
  Object.assign(S.o, { tvMode: true });
  ctx.applyAll();
  expect(variable("zoom")).toBe("1.3");
  const zoom = vi.fn();
  globalThis.appx = { zoom };
  ctx.applyAll();
  expect(zoom).toHaveBeenCalledWith(1.3);
});

test("the day has its light theme until seven, and the night its filter from ten", () => {
  Object.assign(S.o, { themeAuto: "hours" });
  Object.assign(S.o, { nightMode: "auto" });
  const at = (time: string) => {
    vi.setSystemTime(`2026-05-04T${time}:30`);
    vi.advanceTimersByTime(60_000);
    return [has("light"), has("night")];
  };
  expect(at("18:57")).toEqual([true, false]);
  expect(at("18:59")).toEqual([false, false]);
  expect(at("21:59")).toEqual([false, true]);
  expect(at("07:00")).toEqual([true, false]);
});

test("pictures come from the host's cache at the width that the screen needs", () => {
  const src = "http://tv.example/a b.png?x=1&y=2";
  expect(ctx.imgSrc(src, 220)).toBe(src);
  globalThis.appx = {};
  const wide = devicePixelRatio > 1.4 ? 2 : 1;
  const asked = (address: string) => new URL(address, "http://page");
  expect(asked(ctx.imgSrc(src, 220)).searchParams.get("u")).toBe(src);
  expect(asked(ctx.imgSrc(src, 220)).searchParams.get("w")).toBe(String(220 * wide));
  for (const own of ["data:image/png;base64,AA", "/logo.png", ""]) expect(ctx.imgSrc(own, 220)).toBe(own);
  Object.assign(S.o, { imgCache: false });
  expect(ctx.imgSrc(src)).toBe(src);
});

test("the screensaver comes after five quiet minutes, and never over a picture", () => {
  const move = () => dispatchEvent(new PointerEvent("pointermove"));
  move();
  vi.advanceTimersByTime(299_000);
  expect($("#saver")).toBeNull();
  vi.advanceTimersByTime(2000);
  expect($("#saver .svhh")!.textContent).toMatch(/^\d\d$/);
  move();
  expect($("#saver")).toBeNull();

  playing = true;
  vi.advanceTimersByTime(600_000);
  expect($("#saver")).toBeNull();
  playing = false;
  document.body.classList.add("mvon");
  vi.advanceTimersByTime(600_000);
  expect($("#saver")).toBeNull();
  document.body.classList.remove("mvon");
  Object.assign(S.o, { saver: "off" });
  vi.advanceTimersByTime(600_000);
  expect($("#saver")).toBeNull();
});
