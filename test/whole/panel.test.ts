/*
 * Opens a PC that knows no panel, gives it the address and key of one while it runs, and reads
 * from the panel what has arrived.
 */
import { expect, test } from "vitest";
import type { TelemetryClient } from "../../web/js/lib/telem";
import type { State } from "../../web/js/store";
import { startPanel } from "../panel";
import { startDevice } from "../program";
import { door } from "../provider/remote";

test("the panel hears of a PC through its host, with its key, once it has an address", async () => {
  const panel = await startPanel();
  const { page, running, close } = await startDevice("pc");
  try {
    await page.goto(running.host.origin);
    await page.waitForFunction(
      () => (globalThis as never as { __vyn: { ctx: { tel?: unknown } } }).__vyn?.ctx.tel,
    );
    const id = await page.evaluate(
      async ({ url, key }) => {
        const { S, ctx } = (globalThis as never as { __vyn: { S: State; ctx: { tel: TelemetryClient } } })
          .__vyn;
        Object.assign(S.o, { panelUrl: url, panelKey: key });
        // Sends at once instead of at the client's own time. The id then picks this device's beats
        // at the panel.
        await ctx.tel.flush();
        return ctx.tel.id;
      },
      { url: panel.url, key: panel.key },
    );
    const [beat] = await door(panel.url)("beats", id);
    // Other fields may be there too, but subs has to be an empty list.
    expect(beat).toMatchObject({ d: id, dev: { kind: "pc", ver: running.host.version }, subs: [] });
    expect(beat.dev.os).toMatch(/\d/);
  } finally {
    // Runs after a failure as well, and closes the device before the panel.
    await close();
    await panel.close();
  }
});
