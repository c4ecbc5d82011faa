/*
 * Makes a channel a favourite on one television and expects it on a second one that has only
 * joined the same account. The favourite must be in the synced text before the second one joins.
 */
import { afterEach, expect, test } from "vitest";
import { placesAt } from "../outside";
import { type Device, press, pressUntil, startDevice, startProgram, told } from "../program";
import { join } from "./join";

/* Two televisions of one house, with the account of its owner. */

const open: Device[] = [];
afterEach(async () => {
  for (const device of open.splice(0)) await device.close();
});

test("a new television has the subscription and the favourites of the other one", async () => {
  const salon = await startProgram("tv", { user: "demo-house", size: 60, ffmpeg: false });
  const chambre = await startDevice("tv", undefined, placesAt(salon.outside));
  // Closed in this order: the second television goes before the one whose outside it uses.
  open.push(chambre, salon);
  await join(salon);
  const { page } = salon;
  const name = await page.locator("#pg-home .card.f").first().innerText();
  // The key stays down until the menu has come.
  await page.keyboard.down("Enter");
  await page.getByText("Ajouter aux favoris").waitFor();
  await page.keyboard.up("Enter");
  const chosen = page.locator(".layer .it.f b");
  await pressUntil(page, "ArrowDown", async () => (await chosen.innerText()) === "Ajouter aux favoris");
  await press(page, "Enter");
  await told(page, "Ajouté aux favoris");
  // Matches only a list with an entry in it; an empty one has no quote after the bracket.
  await expect.poll(() => page.evaluate(() => globalThis.gsync!.get!())).toMatch(/"fav":\["/);

  await join(chambre);
  const first = chambre.page.locator("#pg-home .card").first();
  await expect.poll(() => first.innerText()).toContain(name.split("\n")[0]);
  await chambre.page.locator("#pg-home h3", { hasText: "Vos chaînes" }).waitFor();
});
