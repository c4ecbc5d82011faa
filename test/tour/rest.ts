import type { Page, Request } from "playwright-core";

/** What never ends, or ends when it likes. */
export const ENDLESS = /\/events\b|\/op\/tx:probe\b|\/(live|movie|series|timeshift|hls|flux|voir)\//;
/** An answer that takes longer isn't waited for any more, ms. */
const PATIENCE = 30_000;

/** And a page that is never done isn't either. */
const LONGEST = 60_000;

/** The time of a page passes only when it waits for nothing: so it is always the same when the same things happen. */
export interface Rest {
  /** Lets so many ms pass. */
  pass(ms: number): Promise<void>;
}

export function restOf(page: Page): Rest {
  const open = new Map<Request, number>();
  page.on("request", (r) => {
    if (r.resourceType() !== "media" && !ENDLESS.test(decodeURIComponent(r.url())))
      open.set(r, performance.now());
  });
  for (const end of ["requestfinished", "requestfailed"] as const)
    page.on(end as "requestfinished", (r) => void open.delete(r));

  const waits = () => {
    const now = performance.now();
    for (const [r, since] of open) if (now - since > PATIENCE) open.delete(r);
    return open.size > 0;
  };
  return {
    async pass(ms) {
      const last = performance.now() + LONGEST;
      for (let left = ms, isCalm = false; left > 0 || !isCalm; ) {
        // What was just pressed may ask for something before any time passes.
        const [rest, busy]: readonly [number, boolean] = await page.evaluate(
          async (ms) => [await tourPass(ms), tourEyes.busy()] as const,
          isCalm ? left : 0,
        );
        if (isCalm) left = rest;
        isCalm = (!busy && !waits()) || performance.now() > last;
        if (!isCalm) await new Promise((done) => setTimeout(done, 10));
      }
    },
  };
}
