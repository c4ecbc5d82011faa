import { afterEach, expect, test } from "vitest";
import { openKey, wrap } from "../../host/ops/secrets";
import { placesAt } from "../outside";
import { CLIENT } from "../outside/google";
import { type Device, press, pressUntil, reload, startDevice, startProgram, told } from "../program";

/* Two televisions of one house, with the account of its owner. */

const open: Device[] = [];
afterEach(async () => {
  for (const device of open.splice(0)) await device.close();
});

/** Starts a television, and has its viewer join the account. */
async function join({ page, running: { host } }: Device): Promise<void> {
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

test("a new television has the subscription and the favourites of the other one", async () => {
  const salon = await startProgram("tv", { user: "demo-house", size: 60, ffmpeg: false });
  const chambre = await startDevice("tv", undefined, placesAt(salon.outside));
  open.push(chambre, salon);
  await join(salon);
  const { page } = salon;
  const name = await page.locator("#pg-home .card.f").first().innerText();
  await page.keyboard.down("Enter");
  await page.getByText("Ajouter aux favoris").waitFor();
  await page.keyboard.up("Enter");
  const chosen = page.locator(".layer .it.f b");
  await pressUntil(page, "ArrowDown", async () => (await chosen.innerText()) === "Ajouter aux favoris");
  await press(page, "Enter");
  await told(page, "Ajouté aux favoris");
  await expect.poll(() => page.evaluate(() => globalThis.gsync!.get!())).toMatch(/"fav":\["/);

  await join(chambre);
  const first = chambre.page.locator("#pg-home .card").first();
  await expect.poll(() => first.innerText()).toContain(name.split("\n")[0]);
  await chambre.page.locator("#pg-home h3", { hasText: "Vos chaînes" }).waitFor();
});
