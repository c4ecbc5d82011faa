import { expect } from "vitest";
import { openKey, wrap } from "../../host/ops/secrets";
import { CLIENT } from "../outside/google";
import { type Device, reload } from "../program";

/** Starts a television, and has its viewer join the account. */
export async function join({ page, running: { host } }: Device): Promise<void> {
  await host.setConfig({ gClient: CLIENT.id, gSecret: wrap(openKey(`${host.data}/key`), CLIENT.secret) });
  // The browser that shows the television opens Google's page too.
  delete host.browse;
  await page.goto(host.origin);
  await page.locator("body.ready").waitFor();
  const opened = page.context().waitForEvent("page");
  const joined = page.evaluate(() => globalThis.gsync!.start!());
  const google = await opened;
  await google.click("[name=answer][value=yes]");
  expect(await joined).toMatchObject({ ok: true });
  // A page that is closed on its way to another one may never be gone.
  await google.getByText("Connexion réussie").waitFor();
  await google.close();
  await reload(page);
}
