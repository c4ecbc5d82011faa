import { afterEach, expect, test } from "vitest";
import { addresses } from "../../host/ops/remote/door";
import { CLIENT } from "../outside/google";
import { type Program, press, startProgram } from "../program";

/* A television with a Google account of its own: the client comes from a phone, the rest from the remote control. */

let program: Program;
afterEach(() => program?.close());

/** Only this machine's own network leads to the phone's page. */
const atHome = test.skipIf(!addresses().length);

atHome("a phone brings the client, and the television joins the account and leaves it", async () => {
  program = await startProgram("tv", { user: "demo-account", size: 60, ffmpeg: false });
  const { page, running, browser } = program;
  const { host } = running;
  await host.setConfig({ remote: true });
  await page.goto(host.origin);
  await page.locator("#pg-home.vis .card").first().waitFor();
  const rail = page.locator("#rail .it");
  expect(await rail.allInnerTexts()).not.toContain("Compte");

  const url = await page.evaluate(async () => (await globalThis.appx!.remote!.info!()).urls[0]!);
  const phone = await browser.newPage();
  await phone.goto(`${url.replace("/?", "/setup?")}#google`);
  await phone.fill("#id", CLIENT.id);
  await phone.fill("#secret", CLIENT.secret);
  await phone.click("#source [type=submit]");
  await phone.getByText("Envoyé ✓").waitFor();
  expect(JSON.stringify(host.config())).not.toContain(CLIENT.secret);

  // What the host can do now, the page finds by itself.
  await page.getByText("Retrouvez tout, partout").waitFor();
  // As on a machine without a desktop: the browser that shows the television opens Google's page too.
  delete host.browse;
  const opened = page.context().waitForEvent("page");
  await press(page, "Enter");
  const google = await opened;
  await google.click("[name=answer][value=yes]");
  await google.getByText("Connexion réussie").waitFor();
  await google.close();
  await expect.poll(() => page.evaluate(() => globalThis.gsync!.status!())).toMatchObject({ signedIn: true });
  await page.locator(".home-corner b", { hasText: "Zoé" }).waitFor();

  await press(page, "Escape");
  const labels = await rail.allInnerTexts();
  const way = labels.indexOf("Compte") - labels.indexOf("Accueil");
  await press(page, ...Array<string>(way).fill("ArrowDown"), "Enter");
  await page.locator(".acc-card", { hasText: "zoe@example.com" }).waitFor();
  await press(page, "ArrowUp");
  await page.locator(".acc-rows .f", { hasText: "Changer ma photo" }).waitFor();
  const last = (await page.locator(".acc-rows .it").count()) - 1;
  await press(page, ...Array<string>(last).fill("ArrowDown"), "Enter");
  await page.getByText("Se déconnecter du compte Google ?").waitFor();
  await press(page, "ArrowUp", "Enter");
  await page.locator(".acc-rows .f").waitFor();
  await page.locator(".acc-card", { hasText: "Pas de compte Google connecté" }).waitFor();
});
