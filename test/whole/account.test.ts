import type { Page } from "playwright-core";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { addresses } from "../../host/ops/remote/door";
import { openKey, wrap } from "../../host/ops/secrets";
import { CLIENT } from "../outside/google";
import { type Program, press, startProgram } from "../program";

/* A television with a Google account of its own: the client comes from a phone, the rest from the remote control. */

let program: Program;
let page: Page;

beforeAll(async () => {
  program = await startProgram("tv", { user: "demo-account", size: 60, ffmpeg: false });
  ({ page } = program);
  await program.running.host.setConfig({ remote: true });
  // As on a machine without a desktop: the browser that shows the television opens Google's page too.
  delete program.running.host.browse;
});
afterAll(() => program?.close());

async function start(): Promise<void> {
  await page.goto(program.running.host.origin);
  await page.locator("#pg-home.vis .card").first().waitFor();
}

/** Starts the television with a client, wherever that came from. */
async function startWithClient(): Promise<void> {
  const { host } = program.running;
  await host.setConfig({ gClient: CLIENT.id, gSecret: wrap(openKey(`${host.data}/key`), CLIENT.secret) });
  await start();
}

const signedIn = () => page.evaluate(async () => (await globalThis.gsync!.status!()).signedIn);

/** Does on Google's page what people do, once `ask` has led there. */
async function agree(ask: () => unknown): Promise<void> {
  const opened = page.context().waitForEvent("page");
  void ask();
  const google = await opened;
  await google.click("[name=answer][value=yes]");
  await google.getByText("Connexion réussie").waitFor();
  await google.close();
  await expect.poll(signedIn).toBe(true);
}

const rail = () => page.locator("#rail .it").allInnerTexts();

/** Only this machine's own network leads to the phone's page. */
describe.skipIf(!addresses().length)("a television", () => {
  test("has its client from a phone, and offers the account then", async () => {
    await start();
    expect(await rail()).not.toContain("Compte");
    const url = await page.evaluate(async () => (await globalThis.appx!.remote!.info!()).urls[0]!);
    const phone = await program.beside();
    await phone.goto(`${url.replace("/?", "/setup?")}#google`);
    await phone.fill("#id", CLIENT.id);
    await phone.fill("#secret", CLIENT.secret);
    await phone.click("#source [type=submit]");
    await phone.getByText("Envoyé ✓").waitFor();
    expect(JSON.stringify(program.running.host.config())).not.toContain(CLIENT.secret);
    // What the host can do now, the page finds by itself.
    await page.getByText("Retrouvez tout, partout").waitFor();
  });

  test("joins the account", async () => {
    await startWithClient();
    await page.getByText("Retrouvez tout, partout").waitFor();
    await agree(() => press(page, "Enter"));
    await page.locator(".home-corner b", { hasText: "Zoé" }).waitFor();
  });

  test("leaves the account", async () => {
    await startWithClient();
    if (!(await signedIn())) {
      await agree(() => page.evaluate(() => void globalThis.gsync!.start!()));
      await start();
    }
    await page.locator(".home-corner b", { hasText: "Zoé" }).waitFor();
    await press(page, "Escape");
    const labels = await rail();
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
});
