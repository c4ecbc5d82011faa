import type { Page } from "playwright-core";
import { afterEach, expect, test } from "vitest";
import { addresses } from "../../host/ops/remote/door";
import { type Program, press, startProgram, told } from "../program";

/* A phone at home: it types a subscription for a PC and for a television, and then drives them. */

let program: Program;
afterEach(() => program?.close());

/** A phone that opens an address, as after reading its QR code. */
async function phoneAt(url: string): Promise<Page> {
  const phone = await program.browser.newPage({
    viewport: { width: 390, height: 844 },
    hasTouch: true,
    isMobile: true,
  });
  phone.on("pageerror", (e) => expect.soft(e).toBeUndefined());
  await phone.goto(url);
  return phone;
}

async function type(phone: Page): Promise<void> {
  const { h, u, p } = program.provider.account;
  await phone.tap("#source [type=submit]");
  await phone.getByText("Remplissez le serveur, l'identifiant et le mot de passe.").waitFor();
  await phone.fill("#h", `${h}/get.php?username=${u}&password=${p}&type=m3u_plus`);
  await phone.fill("#name", "Salon");
  expect(await phone.inputValue("#u")).toBe(u);
  expect(await phone.inputValue("#h")).toBe(h);
  await phone.tap("#source [type=submit]");
  await phone.getByText("Envoyé ✓").waitFor();
}

/** Not in UTF-8, as many such files. */
const SUBTITLES = {
  name: "film.srt",
  mimeType: "text/plain",
  buffer: Buffer.from("1\n00:00:01,000 --> 00:00:02,000\nDéjà là ?", "latin1"),
};

/** Only this machine's own network leads to it: without one there is no phone. */
const atHome = test.skipIf(!addresses().length);

atHome("a PC takes a subscription from a phone, and is driven by it", async () => {
  program = await startProgram("pc", { size: 60, ffmpeg: false });
  const { page, running } = program;
  await page.goto(running.host.origin);
  await page.click("[data-p=phone]");
  const adding = await phoneAt(await page.locator("#phoneQr code").first().innerText());
  await type(adding);
  await page.waitForSelector("#chs .c[data-id]");
  await page.keyboard.press("Escape");

  await page.click("#bSet");
  await page.click("#setnav [data-s=net]");
  await page.locator("[data-k=remote]").check();
  const url = await page.locator(".set-cell .qrcards code").first().innerText();
  await page.keyboard.press("Escape");
  const phone = await phoneAt(url);
  const rows = phone.locator("#list [data-c]");
  const name = await rows.nth(2).locator("span").textContent();
  await rows.nth(2).tap();
  const title = () => phone.locator("#title").innerText();
  await expect.poll(title).toBe(name);
  await phone.tap("[data-c='zap+']");
  await expect.poll(title).not.toBe(name);
  await phone.tap("#mute");
  await expect.poll(() => phone.locator("#mute").innerText()).toBe("Son");
  await phone.fill("#filter", "horizon fhd");
  expect(await rows.count()).toBe(1);

  await phone.setInputFiles("#subs", SUBTITLES);
  await told(page, "Sous-titres chargés : film.srt");
  await phone.fill("#q", "aurore");
  await phone.tap("#find .btn");
  await expect.poll(() => page.locator("input:focus").inputValue()).toBe("aurore");

  // Out of reach for a while, it comes back by itself.
  await phone.context().setOffline(true);
  await phone.getByText("Connexion perdue…").waitFor();
  await phone.context().setOffline(false);
  await phone.getByLabel("Connecté", { exact: true }).waitFor();

  // A new code puts this phone out, and it says why.
  await page.evaluate(() => globalThis.appx!.remote!.newToken!());
  await phone.getByText("Code invalide – rescannez le QR").waitFor();
});

atHome("a television does so too", async () => {
  program = await startProgram("tv", { size: 60, ffmpeg: false });
  const { page, running } = program;
  await page.goto(running.host.origin);
  await page.locator(".page.vis .f").first().waitFor();
  await press(page, "ArrowRight", "ArrowRight", "ArrowRight", "Enter");
  const url = await page.locator(".phone p b").innerText();
  const setup = await phoneAt(url);
  await type(setup);
  await page.locator("#view #pg-home.vis .card").first().waitFor();
  const phone = await phoneAt(url.replace("/setup?", "/?"));
  const row = phone.locator("#list [data-c]").nth(2);
  const name = await row.locator("span").textContent();
  await row.tap();
  await expect.poll(() => phone.locator("#title").innerText()).toBe(name);
  const title = page.locator(".tvp h2");
  await expect.poll(() => title.innerText()).toBe(name);
  await phone.tap("[data-c='zap+']");
  await expect.poll(() => title.innerText()).not.toBe(name);
  await phone.tap("[data-c=prev]");
  await expect.poll(() => title.innerText()).toBe(name);
  await phone.tap("[data-c='key:ok']");
  await page.locator(".tvp").getByText("Programme", { exact: true }).waitFor();
  await phone.setInputFiles("#subs", SUBTITLES);
  await page.getByText("Sous-titres chargés : film.srt").waitFor();
  await phone.tap("[data-c=stop]");
  await expect.poll(() => phone.locator("#title").innerText()).toBe("Aucune lecture");
  await phone.fill("#q", "horizon");
  await phone.tap("#find .btn");
  await page.waitForSelector("body[data-page=search]");

  // What another device holds takes the place of it all, once the viewer agrees.
  const settings = {
    srcs: [{ id: "a", kind: "m3u", name: "Du PC", url: "http://127.0.0.1:9/a.m3u" }],
    fav: [],
    o: {},
  };
  const backup = Buffer.from(JSON.stringify({ settings }));
  await setup.setInputFiles("#backup", { name: "vyn.json", mimeType: "application/json", buffer: backup });
  await setup.getByText("Envoyé ✓ Confirmez sur la TV.").waitFor();
  const question = page.getByText("Sauvegarde reçue du téléphone");
  await question.waitFor();
  const names = () => page.evaluate(() => JSON.parse(localStorage.getItem("brontv") ?? "{}").srcs?.[0]?.name);
  expect(await names()).toBe("Salon");
  await press(page, "ArrowUp", "Enter");
  await question.waitFor({ state: "detached" });
  await expect.poll(names).toBe("Du PC");
});
