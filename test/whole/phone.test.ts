/*
 * Runs the program for real and drives it from browser pages set up as phones: one suite for the
 * PC face, one for the television. `ownProgram` fills the shared `program` and `page` before a
 * suite, so its tests run on one program and find what earlier ones left in it. Tests that drive
 * the face begin with `startWhole`, whose address goes to `phoneAt`; `type` fills in a
 * subscription on the page so opened. What the phone does is then checked on the program's page,
 * on the phone, or on both.
 */
import type { Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, describe, expect, test } from "vitest";
import { addresses } from "../../host/ops/remote/door";
import type { Face } from "../../host/room";
import { type Program, press, startProgram, told } from "../program";

/* A phone at home: it types a subscription for a PC and for a television, and then drives them. */

let program: Program;
let page: Page;
const phones: Page[] = [];
afterEach(async () => {
  // `splice(0)` empties the list as it hands over the pages, so no context is closed a second time
  // after the next test.
  for (const phone of phones.splice(0)) await phone.context().close();
});

/**
 * Called in the body of a `describe`, so that its hooks belong to that suite alone and the program
 * of one face is closed before the other face starts.
 */
const ownProgram = (face: Face) => {
  beforeAll(async () => {
    program = await startProgram(face, { size: 60, ffmpeg: false });
    ({ page } = program);
  });
  // This hook runs even when the start threw, and `program` may then still be unset.
  afterAll(() => program?.close());
};

/** Starts the face with its subscription, which a phone may have typed before. Answers where phones drive it. */
async function startWhole(started: string): Promise<string> {
  const { running, provider } = program;
  running.demo = { kind: "xt", name: "Salon", ...provider.account };
  await running.host.setConfig({ remote: true });
  await page.goto(running.host.origin);
  await page.locator(started).first().waitFor();
  return page.evaluate(async () => (await globalThis.appx!.remote!.info!()).urls[0]!);
}

/** A phone that opens an address, as after reading its QR code. */
async function phoneAt(url: string): Promise<Page> {
  const phone = await program.beside({
    viewport: { width: 390, height: 844 },
    hasTouch: true,
    isMobile: true,
  });
  phones.push(phone);
  // Registered before the page loads, so errors of its start count too. `soft` marks the test as
  // failed without throwing, since a throw in this event handler would not reach the test's own
  // awaits.
  phone.on("pageerror", (e) => expect.soft(e).toBeUndefined());
  await phone.goto(url);
  return phone;
}

/**
 * Sends the form once empty, then once filled. It returns when the phone says that the
 * subscription was sent, not when the program has loaded it, so callers wait for the channels
 * themselves.
 */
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
const atHome = describe.skipIf(!addresses().length);

atHome("a PC", () => {
  ownProgram("pc");
  const ROW = "#chs .c[data-id]";

  test("tells a phone whose code is old to scan again, and shows one that opens", async () => {
    // A page of its own for the false clock, so that the shared `page` keeps real time. It goes
    // into `phones` only to be closed after the test.
    const pc = await program.beside();
    phones.push(pc);
    // Installed before the page loads, so that the timers the page sets can be fired by
    // `fastForward`.
    await pc.clock.install();
    await pc.goto(program.running.host.origin);
    await pc.click("[data-p=phone]");
    const shown = () => pc.locator("#phoneQr code").first().innerText();
    const old = await shown();
    const phone = await phoneAt(old);
    // Each field needs a value, or the form would ask for what is missing, as in `type`, and never
    // send the old code.
    for (const id of ["h", "u", "p"]) await phone.fill(`#${id}`, "x");
    // Stops and starts the offer while the phone still has its form open, which makes the code in
    // that phone's address an old one.
    await pc.evaluate(async () => {
      await globalThis.appx!.phoneStop!();
      await globalThis.appx!.phoneStart!();
    });
    await phone.tap("#source [type=submit]");
    await phone.getByText("Code invalide – rescannez le QR", { exact: true }).waitFor();
    // `25:00` is 25 minutes on the page's clock. The code on the screen must have been replaced by
    // then, and the next line but one shows that the new one opens the form.
    await pc.clock.fastForward("25:00");
    await expect.poll(shown).not.toBe(old);
    await (await phoneAt(await shown())).locator("#source").waitFor();
  });

  // Has to run before the tests that call `startWhole`: it relies on a program without a
  // subscription, whose page still offers the phone as a way to enter one.
  test("takes a subscription from a phone", async () => {
    await page.goto(program.running.host.origin);
    await page.click("[data-p=phone]");
    await type(await phoneAt(await page.locator("#phoneQr code").first().innerText()));
    await page.waitForSelector(ROW);
  });

  test("shows in its settings where a phone drives it", async () => {
    await startWhole(ROW);
    await page.click("#bSet");
    await page.click("#setnav [data-s=net]");
    // `startWhole` has already switched this on, so it is switched off first to see that the
    // setting itself brings the address back.
    await page.locator("[data-k=remote]").uncheck();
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
    // In lower case on purpose, as the filter must not mind capitals. The count below is read
    // once, so the list has to shrink as soon as the text is in.
    await phone.fill("#filter", name!.toLowerCase());
    expect(await rows.count()).toBe(1);
  });

  test("tells a phone of a new favourite, and no row moves under its finger", async () => {
    const phone = await phoneAt(await startWhole(ROW));
    const rows = phone.locator("#list [data-c]");
    await rows.nth(2).waitFor();
    const before = await rows.allInnerTexts();
    const { x, y } = (await rows.nth(1).boundingBox())!;
    // Playwright's `tap` presses and lifts in one go. A finger that stays down needs raw touch
    // events over the DevTools protocol, which only Chromium speaks.
    const fingers = await phone.context().newCDPSession(phone);
    const touch = (type: "touchStart" | "touchEnd", touchPoints: { x: number; y: number }[]) =>
      fingers.send("Input.dispatchTouchEvent", { type, touchPoints });
    // The finger rests on the second row, 9 pixels inside its corner, until `touchEnd` below.
    await touch("touchStart", [{ x: x + 9, y: y + 9 }]);

    await page.locator(ROW).nth(2).click({ button: "right" });
    await page.locator(".pop").getByText("Ajouter aux favoris", { exact: true }).click();
    // The phone asks for the list by itself.
    await phone.waitForResponse(
      async (answer) => answer.url().includes("/api/list") && (await answer.text()).includes('"f":1'),
    );
    // The list with the favourite has arrived, and one more answer about the state gives the phone
    // time to draw it. Without this wait the rows could be equal merely because nothing had
    // happened yet.
    await phone.waitForResponse((answer) => answer.url().includes("/api/state"));
    expect(await rows.allInnerTexts()).toEqual(before);
    // Lifting the finger lets the held list through: the starred row comes first, and the equal
    // count shows that it was moved and not added twice.
    await touch("touchEnd", []);
    await expect.poll(() => rows.first().innerText()).toContain("★");
    expect(await rows.count()).toBe(before.length);
  });

  test("takes subtitles and words from a phone", async () => {
    const phone = await phoneAt(await startWhole(ROW));
    await phone.locator("#list [data-c]").nth(2).tap();
    await phone.setInputFiles("#subs", SUBTITLES);
    await told(page, "Sous-titres chargés : film.srt");
    await phone.fill("#q", "aurore");
    await phone.tap("#find .btn");
    await expect.poll(() => page.locator("input:focus").inputValue()).toBe("aurore");
  });

  test("is found again by a phone that was out of reach, and a new code puts it out", async () => {
    const phone = await phoneAt(await startWhole(ROW));
    await phone.getByLabel("Connecté", { exact: true }).waitFor();
    // Cuts off this phone's context only. The program goes on running, so the phone has to find it
    // again without being reloaded.
    await phone.context().setOffline(true);
    await phone.getByText("Connexion perdue…").waitFor();
    await phone.context().setOffline(false);
    await phone.getByLabel("Connecté", { exact: true }).waitFor();

    // Makes the address the phone has open invalid. Nothing is tapped afterwards, so the phone
    // must find out by itself.
    await page.evaluate(() => globalThis.appx!.remote!.newToken!());
    await phone.getByText("Code invalide – rescannez le QR").waitFor();
  });
});

atHome("a television", () => {
  ownProgram("tv");
  const CARD = "#view #pg-home.vis .card";
  /** It begins where it was left. */
  const ANY = `${CARD}, #view #pg-search.vis`;

  test("takes a subscription from a phone", async () => {
    await page.goto(program.running.host.origin);
    await page.locator(".page.vis .f").first().waitFor();
    // The keys count from where the focus begins, hence the wait for a first `.f` above. Three
    // steps to the right and Enter lead to the address shown in `.phone`.
    await press(page, "ArrowRight", "ArrowRight", "ArrowRight", "Enter");
    await type(await phoneAt(await page.locator(".phone p b").innerText()));
    await page.locator(CARD).first().waitFor();
  });

  test("is driven by a phone", async () => {
    const phone = await phoneAt(await startWhole(ANY));
    const row = phone.locator("#list [data-c]").nth(2);
    const name = await row.locator("span").textContent();
    await row.tap();
    await expect.poll(() => phone.locator("#title").innerText()).toBe(name);
    // The title on the television itself, checked besides the phone's, which alone would not prove
    // that the player followed.
    const title = page.locator(".tvp h2");
    await expect.poll(() => title.textContent()).toBe(name);
    await phone.tap("[data-c='zap+']");
    await expect.poll(() => title.textContent()).not.toBe(name);
    await phone.tap("[data-c=prev]");
    await expect.poll(() => title.textContent()).toBe(name);
    await phone.tap("[data-c='key:ok']");
    await page.locator(".tvp").getByText("Programme", { exact: true }).waitFor();
    await phone.setInputFiles("#subs", SUBTITLES);
    await page.getByText("Sous-titres chargés : film.srt").waitFor();
    await phone.tap("[data-c=stop]");
    await expect.poll(() => phone.locator("#title").innerText()).toBe("Aucune lecture");
    await phone.fill("#q", "horizon");
    await phone.tap("#find .btn");
    await page.waitForSelector("body[data-page=search]");
  });

  test("takes what another device holds in the place of it all, once the viewer agrees", async () => {
    const phone = await phoneAt((await startWhole(ANY)).replace("/?", "/setup?"));
    // Nothing has to answer at the source's address, as the test reads only the name that gets
    // stored.
    const settings = {
      srcs: [{ id: "a", kind: "m3u", name: "Du PC", url: "http://127.0.0.1:9/a.m3u" }],
      fav: [],
      o: {},
    };
    const backup = Buffer.from(JSON.stringify({ settings }));
    await phone.setInputFiles("#backup", { name: "vyn.json", mimeType: "application/json", buffer: backup });
    await phone.getByText("Envoyé ✓ Confirmez sur la TV.").waitFor();
    const question = page.getByText("Sauvegarde reçue du téléphone");
    await question.waitFor();
    const names = () =>
      page.evaluate(() => JSON.parse(localStorage.getItem("brontv") ?? "{}").srcs?.[0]?.name);
    // Receiving the file changes nothing yet: the old source stays until the viewer has answered.
    expect(await names()).toBe("Salon");
    await press(page, "ArrowUp", "Enter");
    await question.waitFor({ state: "detached" });
    await expect.poll(names).toBe("Du PC");
  });
});
