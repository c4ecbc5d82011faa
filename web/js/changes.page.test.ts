import { expect, test, vi } from "vitest";
import { drawNow, drawViews, tell, type View } from "./changes";
import type { Change } from "./types/changes";

const drawn: string[] = [];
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

test("views are drawn in their order, once a frame, and wait until they are shown", async () => {
  addEventListener("error", (e) => e.preventDefault(), { once: true });
  drawViews(views, needs);
  for (const change of ["view", "fav", "fav"] as const) tell(change);
  expect(drawn.splice(0)).toEqual([]);
  await frame();
  expect(drawn.splice(0)).toEqual(["list", "bar"]);
  shown = true;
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
  ready!.done();
  await frame();
  expect(drawn).toEqual(["list"]);
});

test("nothing is drawn anew under a mouse that is down: the row that it stands on would not be clicked", async () => {
  drawn.length = 0;
  const mouse = (type: string) => dispatchEvent(new PointerEvent(type));
  mouse("pointerdown");
  tell("view");
  tell("catalogue");
  ready!.done();
  await frame();
  await frame();
  expect(drawn).toEqual([]);
  mouse("pointerup");
  await vi.waitUntil(() => drawn.length === 2);
  expect(drawn.splice(0).sort()).toEqual(["bar", "list"]);
});
