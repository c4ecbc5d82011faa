/*
 * Checks updates against a release server of the test's own, on a PC that asks for them and on a
 * television that offers them by itself. Both devices get the same server, whose state decides
 * what is served and records what was installed. That state outlives a test, so the second one has
 * to reset it.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { press, reload, startDevice, told } from "../program";
import { startReleases } from "../releases";

let releases: Awaited<ReturnType<typeof startReleases>>;
beforeAll(async () => {
  releases = await startReleases();
});
afterAll(() => releases?.close());

test("PC: a new version is explained, installed only as it was published, and missed when it isn't there", async () => {
  const { page, running, close } = await startDevice("pc", undefined, undefined, false, {
    updates: releases.room,
  });
  const { state } = releases;
  try {
    await page.goto(running.host.origin);
    // Until the first start has asked for a source, it would do so over what is shown here.
    await page.waitForSelector("#dSrc[open]");
    const look = () =>
      page.evaluate(() =>
        (globalThis as never as { __vyn: { ctx: { checkUpdate(): void } } }).__vyn.ctx.checkUpdate(),
      );
    await look();
    const dialog = page.locator("#dUpd");
    await dialog.locator("li", { hasText: "Plus rapide au démarrage" }).waitFor();
    expect(await dialog.innerText()).not.toMatch(/fichier|S'installe|`/);

    state.altered = true;
    await dialog.getByText("Mettre à jour").click();
    await told(page, "rien n'est installé");
    expect(state.installed).toEqual([]);

    // The same release is now left as published. The page is loaded anew, so the dialog has to be
    // asked for again.
    state.altered = false;
    await reload(page);
    await page.waitForSelector("#dSrc[open]");
    await look();
    await dialog.getByText("Mettre à jour").click();
    await told(page, "Vyn TV va redémarrer");
    expect(state.installed).toEqual(["9.0.0"]);
    const backups = await page.evaluate(() => globalThis.appx!.backupList!());
    // After both attempts there is exactly one backup, the one made before the update.
    expect(backups.map(({ name }) => name)).toEqual([expect.stringContaining("avant-maj")]);

    // The program that runs is still the old one, so after this start the page must notice that
    // 9.0.0 is absent.
    await reload(page);
    await told(page, "La mise à jour 9.0.0 ne s'est pas installée");
  } finally {
    await close();
  }
});

test("television: a new version is offered by itself, and installed by OK", async () => {
  const { page, running, close } = await startDevice("tv", undefined, undefined, false, {
    updates: releases.room,
  });
  // The test before left 9.0.0 in this list. Without the reset the poll below would succeed at
  // once, before anything was installed.
  releases.state.installed = [];
  try {
    await page.goto(running.host.origin);
    await page.locator(".layer.in .btn.f", { hasText: "Mettre à jour" }).waitFor();
    await press(page, "Enter");
    await expect.poll(() => releases.state.installed).toEqual(["9.0.0"]);
  } finally {
    await close();
  }
});
