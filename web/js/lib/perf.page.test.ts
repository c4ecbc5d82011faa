import { expect, test, vi } from "vitest";
import { imgObserve, note, noteKey, setWhere, stats, summary, watchFrames } from "./perf";

const press = () => dispatchEvent(new KeyboardEvent("keydown", { key: "ArrowDown" }));
const sleep = (ms: number) => new Promise((done) => setTimeout(done, ms));
const block = (ms: number) => {
  for (const end = performance.now() + ms; performance.now() < end; );
};

test("a frame held up by a script while the user moves about is noted with its cause", async () => {
  watchFrames();
  setWhere(() => "live");
  noteKey("ArrowDown");
  // A machine with much to do may draw nothing for seconds: such a frame says nothing of the page, but the next one does.
  const held = () => {
    press();
    note("guide reçu");
    block(180);
  };
  const why = expect.objectContaining({ c: "guide reçu", w: "live" });
  await vi.waitFor(() => {
    held();
    expect(summary().jankWhy).toContainEqual(why);
  });
  // Told once a second, while he goes on.
  await vi.waitFor(() => {
    held();
    expect(stats()["frame"]?.last).toBeGreaterThan(90);
  });
});

test("a frame that is slow after the one that answers the key is noted once", async () => {
  // Others may be slow too, where the machine has much to do.
  await vi.waitFor(async () => {
    press();
    await sleep(300);
    const before = summary().jank;
    block(150);
    await sleep(300);
    expect(summary().jank).toBe(before + 1);
  });
});

test("without any input no frame is asked for", async () => {
  const asked = vi.spyOn(window, "requestAnimationFrame");
  await vi.waitFor(() => {
    press();
    expect(asked).toHaveBeenCalled();
  });
  await sleep(1400);
  asked.mockClear();
  await sleep(200);
  expect(asked).not.toHaveBeenCalled();
  asked.mockRestore();
});

test("pictures from the host are timed", async () => {
  imgObserve();
  await fetch("/img?u=none").catch(() => {});
  await vi.waitFor(() => expect(summary().show?.n).toBe(1));
});
