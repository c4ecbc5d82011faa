/*
 * Feeds a made-up pad to `step` at chosen times and compares the keys and stuck inputs it answers.
 */
import { expect, test } from "vitest";
import { newTrack, type PadState, step } from "./pad";

const pad = (pressed: number[] = [], axes: number[] = [0, 0], id = "pad"): PadState => ({
  id,
  axes,
  buttons: Array.from({ length: 17 }, (_, i) => ({ pressed: pressed.includes(i), value: 0 })),
});

/** The times, ms, at which a pad in one state for so long presses keys, and what it presses. */
function hold(state: PadState, ms: number, track = newTrack()) {
  // The pad is first seen at rest; an input already pressed then would be ignored until let go.
  step(track, pad(), 0);
  const keys: [number, string][] = [];
  const stuck: string[] = [];
  for (let t = 0; t <= ms; t += 20) {
    const now = step(track, state, t);
    keys.push(...now.keys.map((k): [number, string] => [t, k]));
    stuck.push(...now.stuck);
  }
  return { keys, stuck, track };
}

test("an arrow repeats while it is held, a button does not, and the triggers say nothing", () => {
  // The first repeat comes after 380 ms, the others 140 apart: 380 + 140 = 520. The next, at 940,
  // lies beyond 820.
  const down = [0, 380, 520, 660, 800].map((t) => [t, "ArrowDown"]);
  expect(hold(pad([13]), 820).keys).toEqual(down);
  expect(hold(pad([], [0, 0.9]), 820).keys).toEqual(down);
  expect(hold(pad([0, 6, 7]), 5000).keys).toEqual([[0, "Enter"]]);
});

test("what never comes to rest is told once, and heard again once it was let go", () => {
  // Pressed at 0, the button is told at 8020, the first look more than 8000 ms later.
  const { stuck, keys, track } = hold(pad([13]), 9000);
  expect([stuck, keys.filter(([t]) => t > 8000)]).toEqual([["b13"], []]);
  expect(step(track, pad([13]), 30_000)).toEqual({ keys: [], stuck: [] });
  step(track, pad(), 30_020);
  expect(step(track, pad([13]), 30_040).keys).toEqual(["ArrowDown"]);
});

test("a stick that leans when the pad is first seen is not heard before it was at rest", () => {
  const track = newTrack();
  const at = (lean: number, t: number) => step(track, pad([], [0, lean]), t).keys;
  // 0.4 exceeds the rest limit of 0.3, so the stick is ignored, and 0.35 doesn't free it. 0.2
  // does.
  expect([at(0.4, 0), at(0.9, 20), at(0.35, 40), at(0.9, 60)]).toEqual([[], [], [], []]);
  expect([at(0.2, 80), at(0.5, 100), at(0.9, 120)]).toEqual([[], [], ["ArrowDown"]]);
});
