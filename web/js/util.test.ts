/*
 * Checks helpers of `./util` against literal results: ids, formats, shared loading, and how `html`
 * escapes values and ties spaces.
 */
import { expect, test, vi } from "vitest";
import { esc, fmtBytes, fmtDur, fmtT, hash, html, ic, initials, loadOnce, lum } from "./util";

test("stable ids keep their value", () => {
  expect([hash("abc"), hash("")]).toEqual(["7aigaz", "ztntfp"]);
});

test("formats", () => {
  // Seconds are cut, not rounded: 3599.9 must not show an hour.
  expect([3599.9, 3600, -4, undefined].map(fmtT)).toEqual(["59:59", "1:00:00", "0:00", "0:00"]);
  // Rounding carries over: 3599 s make 60 min, shown as 1 h 00.
  expect([0, 1790, 3599, 7500].map(fmtDur)).toEqual(["0 min", "30 min", "1 h 00", "2 h 05"]);
  // Exactly 1024 Mo stays in Mo; one byte more moves to Go.
  expect([1073741825, 1073741824, 1048576].map(fmtBytes)).toEqual(["1,00 Go", "1024 Mo", "1024 Ko"]);
  expect(["la une hd", "!!!", "E\u0301lan", "हिन्दी समाचार"].map(initials)).toEqual(["LU", "?", "É", "हस"]);
  expect([lum("#FFFFFF"), lum("#fff")]).toEqual([1, 0]);
});

test("a part of the program is loaded once, whoever asks meanwhile, and again after a failure", async () => {
  const load = vi.fn(async () => "there").mockRejectedValueOnce(new Error("network"));
  const part = loadOnce(load);
  // Both get the first, failing promise; the next pair shares a second one, hence two calls of
  // `load`.
  const tries = await Promise.allSettled([part(), part()]);
  expect(tries.map(({ status }) => status)).toEqual(["rejected", "rejected"]);
  expect(await Promise.all([part(), part()])).toEqual(["there", "there"]);
  expect(load).toHaveBeenCalledTimes(2);
});

test("markup escapes every outside value", () => {
  expect(esc(undefined) + esc(0)).toBe("0");
  const bad = `"><img src=x onerror=1>'`;
  expect(String(html`<a title="${bad}">${[html`<b>${bad}</b>`, null, 0]}</a>`)).toBe(
    `<a title="&quot;&gt;&lt;img src=x onerror=1&gt;&#39;"><b>&quot;&gt;&lt;img src=x onerror=1&gt;&#39;</b>0</a>`,
  );
  // A name that every object inherits must not pass for a drawing.
  expect(String(ic("constructor"))).toContain("></svg>");
});

test("no line ends inside a French sign or before a unit; attributes stay as they are", () => {
  const name = "a : b !";
  // The second template opens with an attribute, so its values stay untied, as inside a tag.
  const made = String(
    html`<p title="Tri : « ${name} »">« ${name} » : ${12} min, <b>3</b> s ou ${["5 %"]} ? Oui !</p>${html`title="Oui ${"!"} ${name}"`}`,
  );
  expect(made.replaceAll("\u00a0", "_")).toBe(
    `<p title="Tri : « a : b ! »">«_a_: b_!_»_: 12_min, <b>3</b>_s ou 5_%_? Oui_!</p>title="Oui ! a : b !"`,
  );
});
