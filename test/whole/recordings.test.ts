/*
 * Follows a PC user who records on an account with one connection, from the first click to the
 * list of finished recordings. The tests share one program and page and run in order, each on rows
 * the earlier ones left alone. Messages on the screen are awaited with `said`, and `watched` then
 * tells whether the player reads from the provider or from the recording.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { type Program, reload, startProgram, told } from "../program";

/* Recordings on an account that allows one connection, with the real recorder and player. */

let program: Program;
let page: Page;

beforeAll(async () => {
  program = await startProgram("pc", { user: "demo-one", size: 300 });
  ({ page } = program);
  // An init script runs before the page's own scripts at every load, so the value is in place
  // after the `reload` below too.
  await page.addInitScript("globalThis.__dualMs = 3000");
  await page.goto(program.running.host.origin);
  await page.waitForSelector("#chs .c[data-id]");
});
afterAll(() => program?.close());

const said = (text: string) => told(page, text);
const row = (n: number) => page.locator("#chs .c[data-id]").nth(n);
const tool = (name: string) => page.click(`#tools [data-do="${name}"]`);

/** How the channel of a row is being watched: from the provider, or from its recording. */
async function watched(n: number, from: "live" | "recrelay"): Promise<void> {
  // The id is taken from the row first, so that the poll also proves that the right channel plays,
  // and not just any.
  const id = await row(n).getAttribute("data-id");
  await expect
    .poll(() =>
      page.evaluate(() => {
        const { player } = (globalThis as unknown as { __vyn: { ctx: { player: Record<string, never> } } })
          .__vyn.ctx;
        const { state, item } = player as unknown as { state: string; item?: { id: string; url: string } };
        // The first part of the path names the origin: `/live/u/p/1.ts` gives `live`,
        // `/recrelay/1.ts` gives `recrelay`. Without an item, `a:b` has a path with no slash and
        // gives `undefined`, so the poll goes on instead of throwing.
        return [state, item?.id, new URL(item?.url ?? "a:b").pathname.split("/")[1]];
      }),
    )
    .toEqual(["playing", id, from]);
}

test("what is watched is recorded over its one connection, and goes on when the recording ends", async () => {
  await row(0).click();
  await watched(0, "live");
  await tool("rec");
  await said("vous regardez le même flux");
  await watched(0, "recrelay");
  await page.waitForTimeout(2000);
  // The same button ends the recording, after two seconds in which it could gather something.
  await tool("rec");
  await said("Enregistrement terminé");
  await watched(0, "live");
});

test("where the provider refuses a second stream, the viewer chooses, and may watch what is recorded", async () => {
  await row(2).click({ button: "right" });
  await page.getByRole("menuitem", { name: "Enregistrer", exact: true }).click();
  await said("on vérifie si votre fournisseur accepte 2 flux");
  await page.getByRole("menuitem", { name: "Enregistrer et regarder" }).click();
  await watched(2, "recrelay");
  expect(await page.locator("#chs .recon").count()).toBe(1);

  // Another channel has to wait until he lets go of the recording.
  await row(3).click();
  await page.getByRole("button", { name: "Arrêter l'enregistrement" }).click();
  await watched(3, "live");
});

test("a planned recording takes the connection, and is there after a restart in between", async () => {
  await row(4).click({ button: "right" });
  await page.getByRole("menuitem", { name: "Programmer un enregistrement" }).click();
  // `toISOString` writes UTC but the form is filled with local time, so the offset is taken off
  // first. At UTC+2 it is -120 minutes, which turns 10:00 into `12:00`; 16 characters keep the
  // minutes and drop the rest.
  const field = (t: number) =>
    new Date(t - new Date().getTimezoneOffset() * 60_000).toISOString().slice(0, 16);
  await page.fill("#rS", field(Date.now()));
  await page.fill("#rTit", "Le film");
  await page.click("#rForm [type=submit]");
  await said("Enregistrement programmé");
  await said("la lecture a été arrêtée");
  const running = page.locator("#rNow li");
  await running.getByText("Le film").waitFor();
  await reload(page);
  await page.waitForSelector("#chs .recon");
  await page.click("#bRec");
  // A bare `0 Mo` doesn't match, so this waits until the recording has really grown after the
  // reload. `\s` also accepts a no-break space before the unit.
  await running.getByText(/[1-9]\d*\sMo/).waitFor();
  await running.getByRole("button", { name: "Arrêter" }).click();
  await page.locator("#rLib").getByRole("button", { name: "Lire" }).first().waitFor();
  const planned = () => page.locator("#rSch li").count();
  await expect.poll(planned).toBe(0);
  // Nor does it begin again.
  await page.waitForTimeout(1000);
  expect(await planned()).toBe(0);
});
