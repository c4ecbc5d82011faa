/*
 * Runs the screensaver's face on fake timers to check that it asks for the weather again while it
 * stands.
 */
import { expect, test, vi } from "vitest";
import { coverPage } from "./saverface";

test("a face that stays all night has the weather of the morning", async () => {
  vi.useFakeTimers();
  let t = 24;
  const uncover = coverPage(async () => ({ t }));
  const shown = () => document.querySelector("#saver .svt")!.textContent;
  await vi.advanceTimersByTimeAsync(0);
  expect(shown()).toBe("24°");
  t = 9;
  // A paint comes every 20 s and every third one asks, so the second asking falls at 60 s.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(shown()).toBe("9°");
  uncover();
  vi.useRealTimers();
});
