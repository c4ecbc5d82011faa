import { expect, test, vi } from "vitest";
import { imgObserve, note, noteKey, setWhere, stats, summary, watchFrames } from "./perf";

const press = () => dispatchEvent(new KeyboardEvent("keydown", { key: "ArrowDown" }));
const block = (ms: number) => {
  for (const end = performance.now() + ms; performance.now() < end; );
};

test("a frame held up by a script while the user moves about is noted with its cause", async () => {
  watchFrames();
  setWhere(() => "live");
  noteKey("ArrowDown");
  press();
  note("guide reçu");
  block(180);
  await vi.waitFor(() => expect(summary().jankWhy).toMatchObject([{ c: "guide reçu", w: "live" }]));
  // Told once a second, while he goes on.
  await vi.waitFor(() => {
    press();
    expect(stats()["frame"]?.last).toBeGreaterThan(90);
  });
});

test("a frame that is slow after the one that answers the key is noted once", async () => {
  const before = summary().jank;
  press();
  await new Promise((done) => setTimeout(done, 300));
  block(150);
  await vi.waitFor(() => expect(summary().jank).toBe(before + 1));
  await new Promise((done) => setTimeout(done, 300));
  expect(summary().jank).toBe(before + 1);
});

test("without any input no frame is asked for", async () => {
  const asked = vi.spyOn(window, "requestAnimationFrame");
  press();
  await vi.waitFor(() => expect(asked).toHaveBeenCalled());
  await new Promise((done) => setTimeout(done, 1400));
  asked.mockClear();
  await new Promise((done) => setTimeout(done, 200));
  expect(asked).not.toHaveBeenCalled();
  asked.mockRestore();
});

test("pictures from the host are timed", async () => {
  imgObserve();
  await fetch("/img?u=none").catch(() => {});
  await vi.waitFor(() => expect(summary().show?.n).toBe(1));
});
