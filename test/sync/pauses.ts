import { expect, vi } from "vitest";
import { breathe } from "../../web/js/pacing";

/** A run, and what somebody wishes while it is in progress. */
export interface Meeting {
  /** Puts the device in place. */
  before(pause: number): unknown;
  run(): Promise<unknown>;
  wish(): Promise<unknown>;
  /** What holds after both. */
  after(): unknown;
}

/** Has the wish come at each pause of the run, from its beginning until it is over. */
export async function atEachPause({ before, run, wish, after }: Meeting): Promise<void> {
  // Each step of long work takes so long that the page has a turn.
  let now = performance.now();
  const clock = vi.spyOn(performance, "now").mockImplementation(() => (now += 6));
  let pause = 0;
  try {
    for (let isEarly = true; isEarly; pause++) {
      await before(pause);
      let running = true;
      const done = run().finally(() => (running = false));
      for (let i = 0; i < pause && running; i++) await breathe();
      isEarly = running;
      await wish();
      await done;
      after();
    }
  } catch (e) {
    throw new Error(`at pause ${pause}: ${(e as Error).message}`, { cause: e });
  } finally {
    clock.mockRestore();
  }
  expect(pause).toBeGreaterThan(10);
}
