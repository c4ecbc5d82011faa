/** What Chromium takes for too many new buffers, in bytes. */
const BUFFERS = 33 << 20;
/** Turns that follow each other so soon are one piece of work, ms. */
const SOON = 300;
let turns = 0;
let last = 0;

/**
 * To be called after each short turn of making many things that stay. Chromium tidies its memory when 16 MB of new
 * things have come together, and the page stands still for up to 80 ms. Asking for large buffers, which needn't be
 * used, makes it tidy earlier, a tenth of that at a time. Now and then it goes through all its memory for that: short
 * work does without.
 *
 * `npm run bench` without it: 370,000 items arrive with a stop of 68 ms, not of 0; 85,000 on a slow device with one of
 * 148 ms, not of 92; and a key waits 25 ms for suggestions, not 13.
 */
export function tidySoon(): void {
  const now = performance.now();
  if (now - last > SOON) turns = 0;
  last = now;
  if (++turns % 4) return;
  try {
    // Without a call of it, the bundler leaves it out.
    new ArrayBuffer(BUFFERS).slice(0, 0);
  } catch {
    // Without that much room it tidies by itself.
  }
}
