/*
 * Drives sign-in and syncing of an account through real pages. `study` brings the outside
 * services, and `salon` and the phone are pointed at the same ones, so what one device uploads
 * another can fetch. The helpers press the page's own buttons and wait for what the user is told;
 * the outcome is then read from `__vyn.ctx`. The tests share devices, sign-ins and favourites and
 * so depend on their order: the third, for instance, starts from the one favourite that the first
 * has left.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { room as google } from "../../host/ops/google";
import { openKey, wrap } from "../../host/ops/secrets";
import { type MakeRoom, str } from "../../host/room";
import type { Ctx } from "../../web/js/app/ctx";
import { KEY } from "../../web/js/store";
import { placesAt } from "../outside";
import { CLIENT } from "../outside/google";
import { type Visit, visit } from "../outside/remote";
import { type Device, forgetNotices, type Program, startDevice, startProgram, told } from "../program";

/*
 * Two PCs and a phone of one person. On the second PC there is nothing yet but the client with which he signs in; the
 * phone's own side does that for its page.
 */

declare global {
  var __vyn: { ctx: Ctx };
}

let study: Program;
let salon: Device;
let world: Visit;

const ENTERED = {
  gClient: CLIENT.id,
  gSecret: CLIENT.secret,
  gNever: true,
  wizardDone: true,
  startTab: "last",
  v548: 1,
};

/**
 * Puts the settings in storage before the page's own scripts run, so that its first start already
 * finds them. It has to come before any other visit of the page to the host.
 */
async function begin({ page, running }: Device): Promise<void> {
  await page.addInitScript(
    ([key, o]) => {
      // The script runs for each document the page loads, and one such as about:blank may refuse
      // access to localStorage.
      if (location.protocol !== "http:") return;
      const state = JSON.parse(localStorage.getItem(key) ?? "{}");
      // Nothing is written once a `gClient` is stored, so a reload keeps what the page saved.
      // Stored options are spread last and win over the ones given here.
      if (!state.o?.gClient) localStorage.setItem(key, JSON.stringify({ ...state, o: { ...o, ...state.o } }));
    },
    [KEY, ENTERED] as const,
  );
  await page.goto(running.host.origin);
}

beforeAll(async () => {
  // The order matters: `world` and `salon` both need `study.outside`, which exists only once this
  // has started.
  study = await startProgram("pc", { user: "demo", size: 200, ffmpeg: false });
  world = visit(study.outside, "-");
  salon = await startDevice("pc", undefined, placesAt(study.outside));
  await begin(study);
  await study.page.waitForSelector("#chs .c[data-id]");
  await begin(salon);
});
afterAll(async () => {
  // A start that failed halfway leaves one or both undefined, hence the optional calls.
  await salon?.close();
  await study?.close();
});

/** Presses what leads to Google, and does there what people do. */
async function signIn(page: Page, button: string, how?: { answer: "no" }): Promise<void> {
  // The wait for the popup is set up before the click; a popup that opened sooner would be missed.
  const [google] = await Promise.all([page.waitForEvent("popup"), page.click(button)]);
  await google.click(`[value=${how?.answer ?? "yes"}]`);
  // The answer travels back with this redirect, for a refusal as well, so the window may not be
  // closed before it.
  await google.waitForURL("**/oauth?**");
  await google.close();
}

const favourites = (page: Page) => page.evaluate(() => __vyn.ctx.S.fav.length);

/**
 * `n` counts from zero. The calls use 0, 2 and 3, a new title each time, because the menu entry
 * looked for is the one that adds.
 */
async function like(page: Page, n: number): Promise<void> {
  await page.locator("#chs .c").nth(n).click({ button: "right" });
  await page.locator(".pop").getByText("Ajouter aux favoris", { exact: true }).click();
}

/** Presses a button of the account in the settings, and waits for what the user is told. */
async function account(page: Page, act: string, text: string): Promise<void> {
  // Otherwise the same words from an earlier sync could satisfy the wait below.
  await forgetNotices(page);
  await page.click("#bSet");
  await page.click("#setnav [data-s=account]");
  await page.click(`.cloud-pane [data-do=${act}]`);
  // This button opens a list instead of acting at once: its first entry is taken, then confirmed.
  if (act === "versions") {
    await page.locator(".pop").getByRole("menuitem").first().click();
    await page.click("#askO");
  }
  await told(page, text);
  await page.evaluate(() => document.querySelector<HTMLDialogElement>("#dSet")!.close());
}

test("who signs in on a new PC finds his sources and favourites there", async () => {
  const [a, b] = [study.page, salon.page];
  // Done before the sign-in, so that there is a favourite to carry over to the other PC.
  await like(a, 0);
  await a.click("#bProf");
  await signIn(a, ".pop >> text=Se connecter avec Google", { answer: "no" });
  await told(a, "Connexion refusée.");
  await a.click("#bProf");
  await signIn(a, ".pop >> text=Se connecter avec Google");
  await told(a, "Connecté : zoe@example.com");
  // The callers leave out the first letter, so the text fits with a capital or without.
  await account(a, "sync", "ynchronisé");

  await signIn(b, "#welG");
  await b.locator("#chs .c[data-id]").first().waitFor();
  // Polled, since the channels can be on screen before the favourites have arrived.
  await expect.poll(() => favourites(b)).toBe(1);
  const kept = await b.evaluate((key) => JSON.parse(localStorage.getItem(key)!), KEY);
  // The secret was put into storage as plain text by `begin`; the prefix shows that it has been
  // replaced by a wrapped form since.
  expect([kept.cloud.rt, kept.o.gSecret]).toEqual([
    expect.stringMatching(/^v1:/),
    expect.stringMatching(/^v1:/),
  ]);
});

/** A phone's own side: it reaches the account as that of a television does. */
const native: MakeRoom = async (host) => {
  // The derived object inherits everything from `host` and only hides its `face`, so the phone's
  // real host keeps its own.
  const { ops } = (await google(Object.create(host, { face: { value: "tv" } })))!;
  const { "g:start": connect, "g:status": status, "g:get": get, "g:put": put } = ops!;
  return {
    ops: {
      "gd:connect": connect!,
      "gd:status": status!,
      "sync:read": { args: [str], run: (place) => (place === "gdrive" ? get!.run() : null) },
      "sync:write": { args: [str, str], run: (place, text) => place === "gdrive" && put!.run(text) },
    },
  };
};

test("a phone whose own side holds the account agrees with the PCs", async () => {
  const phone = await startDevice("pc", undefined, placesAt(study.outside), true, { sync: native });
  try {
    const { page, running } = phone;
    const { host } = running;
    // `begin` is not called for the phone: the client goes into the host's configuration, its
    // secret wrapped with the key from that host's data folder.
    await host.setConfig({ gClient: CLIENT.id, gSecret: wrap(openKey(`${host.data}/key`), CLIENT.secret) });
    // Consent is given directly for the URL, so no popup has to be handled as in `signIn`.
    host.browse = async (url) => !!(await world.consent(url));
    await page.setViewportSize({ width: 390, height: 844 });
    await page.addInitScript(() =>
      Object.assign(globalThis, { android: { env: () => ({ model: "Pixel" }) } }),
    );
    await page.goto(host.origin);
    await page.click("#welG");
    await expect.poll(() => favourites(page)).toBe(1);

    const film = "http://films/phone.mkv";
    await page.evaluate((url) => __vyn.ctx.setPos(url, 600, 6000), film);
    const there = async () => {
      // The phone goes first so that its position is uploaded before the PC fetches. Both run
      // again at each poll until the PC knows the 600.
      for (const at of [page, study.page]) await at.evaluate(() => __vyn.ctx.Cloud!.run());
      return study.page.evaluate((url) => __vyn.ctx.getPos(url)?.t, film);
    };
    await expect.poll(there).toBe(600);
  } finally {
    await phone.close();
  }
});

test("an earlier version of the account comes back on every device", async () => {
  const [a, b] = [study.page, salon.page];
  // Makes sure that a state with one favourite is in the account before the second is added. The
  // counts then go 1, 2 on both PCs, and back to 1 once `b` restores the first version listed.
  await account(a, "sync", "ynchronisé");
  await like(a, 2);
  await account(a, "sync", "ynchronisé");
  await account(b, "sync", "ynchronisé");
  expect([await favourites(a), await favourites(b)]).toEqual([2, 2]);
  await account(b, "versions", "rétablie");
  await account(a, "sync", "ynchronisé");
  expect([await favourites(a), await favourites(b)]).toEqual([1, 1]);
});

test("a full Drive is named, a sign-out concerns one device, and a lost grant is told of", async () => {
  const [a, b] = [study.page, salon.page];
  // Only uploads are refused; the new favourite on `b` gives it something to upload.
  await world.fail({ how: "refuse", status: 403, reason: "storageQuotaExceeded", at: "/upload/" });
  await like(b, 3);
  await account(b, "sync", "Votre Google Drive est plein");
  await world.heal();
  await account(a, "out", "Compte Google déconnecté");
  // With a code, another account than the last one is left again unless an adult agrees.
  await a.evaluate(() => {
    const { S } = __vyn.ctx;
    Object.assign(S, { pin: "salt:digest", o: { ...S.o, gLast: "another" } });
  });
  await a.click("#bProf");
  await signIn(a, ".pop >> text=Se connecter avec Google");
  await a.locator("#askM", { hasText: "Code PIN pour utiliser le compte zoe@example.com" }).waitFor();
  await a.click("#askC");
  // Cancelling the question for the code must leave no account behind on `a`, while `b` goes on
  // syncing.
  expect(await a.evaluate(() => __vyn.ctx.S.cloud)).toBe(null);
  await account(b, "sync", "ynchronisé");

  // Two failures are needed: Drive turns the present token down, and the attempt to get a new one
  // is refused as well. The first alone could be overcome by a fresh token.
  await world.fail({ how: "refuse", status: 401, at: "googleapis.com/drive" });
  await world.fail({ how: "refuse", status: 400, reason: "invalid_grant", at: "/token" });
  // The exchange of each minute may be the one that learns it.
  await b.evaluate(() => void __vyn.ctx.Cloud!.run());
  await told(b, "Session Google expirée");
  expect(await b.evaluate(() => __vyn.ctx.S.cloud)).toBe(null);
  // The notice passes; the home page has to go on showing that the account needs a new sign-in.
  await b.evaluate(() => __vyn.ctx.setTab("home"));
  await b.locator(".home-health", { hasText: "Compte Google à reconnecter" }).waitFor();
});
