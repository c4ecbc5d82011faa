/*
 * Tells changes and checks which views `drawViews` draws, and when; `drawn` keeps their names in
 * order. The tests build on each other: the views registered by the first one go on listening in
 * the later ones, and `shown` stays true. `ready` holds the need of the latest "catalogue", which
 * a test settles by hand.
 */
import { afterEach, expect, test, vi } from "vitest";
import { drawNow, drawViews, tell, type View } from "./changes";
import type { Change } from "./types/changes";

const drawn: string[] = [];
/**
 * The timer lets the work that was due in the frame finish first.
 */
const frame = () => new Promise((done) => requestAnimationFrame(() => setTimeout(done)));
let shown = false;
let ready: { done(): void } | undefined;

const view = (name: string, on: Change[], more: Partial<View> = {}): View => ({
  on,
  draw: () => void drawn.push(name),
  ...more,
});
const views = [
  view("list", ["catalogue", "fav"]),
  view("broken", ["fav"], {
    draw() {
      throw new Error("this view always fails");
    },
  }),
  view("menu", ["fav"], { shown: () => shown }),
  view("bar", ["fav", "view"]),
];
const needs = (what: Change) =>
  what === "catalogue" ? new Promise<void>((done) => (ready = { done })) : undefined;
afterEach(() => void vi.restoreAllMocks());

test("views are drawn in their order, once a frame, and wait until they are shown", async () => {
  // The failing view's error is thrown again from a timer, and would reach the window unhandled.
  addEventListener("error", (e) => e.preventDefault(), { once: true });
  drawViews(views, needs);
  for (const change of ["view", "fav", "fav"] as const) tell(change);
  expect(drawn.splice(0)).toEqual([]);
  await frame();
  expect(drawn.splice(0)).toEqual(["list", "bar"]);
  shown = true;
  // This marks only the bar, but the menu has been waiting since "fav" and is now shown.
  tell("view");
  drawNow();
  expect(drawn.splice(0)).toEqual(["menu", "bar"]);
  await frame();
  expect(drawn).toEqual([]);
});

test("a view waits for what its change needs, unless somebody can't", async () => {
  tell("catalogue");
  tell("view");
  await frame();
  expect(drawn.splice(0)).toEqual(["bar"]);
  ready!.done();
  await frame();
  expect(drawn.splice(0)).toEqual(["list"]);
  tell("catalogue");
  drawNow();
  // `drawNow` has already taken the list off the waiting views, so the late need draws nothing
  // more.
  ready!.done();
  await frame();
  expect(drawn).toEqual(["list"]);
});

const pointer = (type: string, clientX = 0) => dispatchEvent(new PointerEvent(type, { clientX }));

// From 100, a move to 105 is within the slack of 5 and still a press; 94 is 6 away, and a drag.
test.each([
  ["lets go", "pointerup", 100],
  ["scrolls", "pointercancel", 100],
  ["drags something", "pointermove", 94],
])("what is under a press stays, to be clicked, until the hand %s", async (_, type, x) => {
  drawn.length = 0;
  // No press ends because the machine is slow.
  vi.spyOn(performance, "now").mockReturnValue(performance.now());
  pointer("pointerdown", 100);
  tell("view");
  tell("catalogue");
  ready!.done();
  pointer("pointermove", 105);
  for (let i = 0; i < 3; i++) await frame();
  expect(drawn).toEqual([]);
  pointer(type, x);
  await vi.waitUntil(() => drawn.length === 2);
  // Sorted, because the two come by separate ways, a frame and a settled need.
  expect(drawn.splice(0).sort()).toEqual(["bar", "list"]);
});

test("a press that begins between two long parts of a drawing keeps the second one waiting", async () => {
  let now = performance.now();
  vi.spyOn(performance, "now").mockImplementation(() => now);
  const parts: string[] = [];
  const part = (name: string) =>
    view(name, ["guide"], {
      draw() {
        parts.push(name);
        now += 20;
        if (name === "first") pointer("pointerdown");
      },
    });
  // "guide" has a need here, so its views are drawn in turns, with a look at the press between
  // them. The clock stands still after the first part, so only the release can end the wait.
  drawViews([part("first"), part("second")], async () => {});
  tell("guide");
  await vi.waitUntil(() => parts.length > 0);
  for (let i = 0; i < 3; i++) await frame();
  expect(parts).toEqual(["first"]);
  pointer("pointerup");
  await vi.waitUntil(() => parts.length === 2);
});
