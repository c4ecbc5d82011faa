/*
 * Checks the theme colours, the page scale, the seasons and the tips on a page that is drawn again
 * before each test. The four look options are reset with it, but within a test they add up from
 * one call to the next. Tips run on fake timers, and real ones come back after each test.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { read } from "../../test/read";
import { type Options, S, setOpt, setOpts } from "../js/store";
import { draw, html } from "../js/util";
import { installTheme, season } from "./theme";
import { dropTip, TIPS, type TipId, tip } from "./tips";
import { Layer, popLayer, pushLayer, Screen, setBase, toast } from "./ui";

beforeAll(installTheme);
beforeEach(() => {
  draw(document.body, html`<main></main><div id="layers"></div><div id="toast"></div>`);
  S.o = { ...S.o, tvTheme: undefined, tvAccent: undefined, tvFocus: undefined, tvSize: undefined };
});
afterEach(() => vi.useRealTimers());

const color = (name: string) => document.documentElement.style.getPropertyValue(name);

test("the chosen colours and the text that can be read on them", () => {
  const look = (o: Partial<Options>, ...names: string[]) => {
    setOpts(o);
    return names.map(color);
  };
  // Neither name is known: the theme falls back to the night one, though every plain object has a
  // toString, and the accent to the first of ACCENTS.
  expect(look({ tvTheme: "toString", tvAccent: "rouge" }, "--bg", "--a", "--fxt")).toEqual([
    "#0e1322",
    "#ff8a3d",
    "#0b0f1a",
  ]);
  expect(look({ tvAccent: "#ffc83d" }, "--aon")).toEqual(["#1a0f08"]);
  // #4d9bff is 77, 155, 255. For --a2 the red goes 35% of the way to white, 77 + 178 × 0.35 = 139,
  // or 8b; for --adk it goes 30% of the way to black, 54, or 36.
  expect(look({ tvAccent: "#4d9bff" }, "--aon", "--asoft", "--a2", "--adk")).toEqual([
    "#1a0f08",
    "rgba(77, 155, 255, .25)",
    "#8bbeff",
    "#366db3",
  ]);
  expect(look({ tvTheme: "oled" }, "--fx", "--fxt")).toEqual(["#f4f6fb", "#000000"]);
  expect(look({ tvFocus: "accent" }, "--fx", "--fxt", "--adk")).toEqual(["#4d9bff", "#1a0f08", "#1a0f08"]);
});

test("a size outside the table changes nothing; a large one tells the pages", () => {
  const zoom = vi.fn();
  globalThis.appx = { zoom };
  for (const size of ["l", "huge"]) {
    void setOpt("tvSize", size);
    expect(document.body.dataset["sz"]).toBe(size === "l" ? "big" : "");
  }
  expect(zoom.mock.calls).toEqual([[1.12], [1]]);
  globalThis.appx = undefined;
});

test("seasons", () => {
  // 12-31 lies past the start of xmas too, but ny is tested first. Noon without a zone is local
  // time, as season reads it.
  const days = { "12-30": "xmas", "12-31": "ny", "01-06": "ny", "01-07": "", "10-24": "", "10-25": "hw" };
  for (const [day, name] of Object.entries({ ...days, "11-01": "hw", "11-02": "" }))
    expect([day, season(new Date(`2026-${day}T12:00`))]).toEqual([day, name]);
});

test("each tip comes once, at a good moment, away from the others", () => {
  vi.useFakeTimers();
  setBase(new Screen(document.querySelector("main")!));
  const told = document.getElementById("toast")!;
  const ask = (id: TipId, playing = false) => {
    told.textContent = "";
    const planned = tip(id, () => playing);
    vi.advanceTimersByTime(1200);
    return [planned, read(told)];
  };
  Object.assign(S.o, { wizardDone: false });
  expect(ask("live")).toEqual([false, ""]);
  Object.assign(S.o, { wizardDone: true });
  expect(ask("live", true)).toEqual([true, ""]);
  expect(ask("live")).toEqual([true, TIPS.live]);
  expect(ask("live")).toEqual([false, ""]);
  // Planned but not shown, so soon after the last tip; it isn't used up and comes later.
  expect(ask("vod")).toEqual([true, ""]);

  vi.advanceTimersByTime(90_000);
  const sheet = new Layer("", html``);
  pushLayer(sheet);
  // An open layer holds back this tip but not the trailer one.
  expect(ask("vod")).toEqual([true, ""]);
  expect(ask("trailer")).toEqual([true, TIPS.trailer]);
  popLayer(sheet);
  vi.advanceTimersByTime(90_000);
  expect(ask("vod")).toEqual([true, TIPS.vod]);
  dropTip();
  expect(told.className).toBe("");
  toast("Ajouté aux favoris", "ok");
  dropTip();
  // An ordinary message isn't a tip, so dropTip leaves it.
  expect(told.className).toBe("show ok");
});
