/*
 * Walks the television face through its profiles by keyboard: a PIN is set, a second profile is
 * added, the first is locked, and a reload shows who must give the code. It is one chain on the
 * shared `tv`: each step starts from the focus and settings the last one left, so none can be
 * moved or dropped alone. `rail` reaches a page, `choose` an entry by its label, and `code` types
 * the PIN wherever it is asked for.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { type Program, press, pressUntil, reload, startProgram, told } from "../program";

/** A window that was closed fades away for a moment. */
const SELECTED = ".page.vis .on .f b, .layer:not([inert]) .on .f b";

const HOME = "#pg-home.vis .on .cr .f";

let tv: Program;
const keys = (...list: string[]) => press(tv.page, ...list);
/**
 * SELECTED can match an entry of the page and one of a layer at the same time; the last in
 * document order is read.
 */
const shown = (selector: string) => tv.page.locator(selector).last().innerText();

beforeAll(async () => {
  tv = await startProgram("tv", { user: "demo-one-family" });
  await tv.page.goto(tv.running.host.origin);
  await tv.page.locator(HOME).waitFor();
});
afterAll(() => tv?.close());

/** From whatever has the focus to the entry of the rail. */
async function rail(to: string): Promise<void> {
  // One Escape may only close what lies in front, so it is pressed again until the rail is open.
  await expect
    .poll(async () => {
      await keys("Escape");
      return tv.page.locator("body.railon").count();
    })
    .toBe(1);
  await pressUntil(tv.page, "ArrowDown", async () => (await shown("#rail .f")) === to);
  await keys("Enter");
  await tv.page.locator(".page.vis h1", { hasText: to }).waitFor();
}

test("a family: a code chosen with the arrows, a locked profile, and the question at the next start", async () => {
  const { page } = tv;
  const choose = async (label: string) => {
    await page.locator(".page.vis .list b, .layer.in b", { hasText: label }).first().waitFor();
    await pressUntil(page, "ArrowDown", async () => (await shown(SELECTED)).startsWith(label));
    await keys("Enter");
  };
  // 2, 5, 8, 0 and OK lie on the way.
  const code = async () => {
    await page.locator("dialog.code").waitFor();
    await keys("ArrowRight", "Enter", "ArrowDown", "Enter", "ArrowDown", "Enter", "ArrowDown", "Enter");
    await keys("ArrowRight", "Enter");
  };

  await rail("Profils");
  await choose("Demander le profil au démarrage");
  await choose("Définir un code PIN");
  await code();
  // The same dialog asks twice. Without this wait the second code could be typed into the first
  // question.
  await expect.poll(() => page.locator("dialog.code b").innerText()).toContain("Confirmez");
  await code();
  await told(page, "Code PIN enregistré");

  await keys("ArrowUp", "ArrowUp", "ArrowUp", "ArrowRight", "Enter");
  await page.locator("dialog.ask input").waitFor();
  await page.keyboard.insertText("Zoé");
  await keys("Enter");
  await choose("Adulte");
  await choose("Oui");
  await expect.poll(() => shown(".page.vis .pf.cur b")).toBe("Zoé");
  await choose("Gérer les profils");
  await code();
  await choose("Principal");
  await choose("Verrouiller ce profil");

  // Two presses change the profile; this one wants its code.
  await rail("Profils");
  await keys("ArrowLeft", "Enter");
  await code();
  await page.locator(HOME).waitFor();

  await reload(page);
  await page.locator(".pf-who.in").waitFor();
  expect(await shown(".pf-who .f b")).toBe("Principal");
  await keys("Enter");
  await page.locator("dialog.code").waitFor();
  // Refusing the code leads back to the choice of profiles, where the neighbour, Zoé, opens
  // without one.
  await keys("Escape", "ArrowRight", "Enter");
  await page.locator(HOME).waitFor();
  expect(await page.locator(".pf-who").count()).toBe(0);
  await rail("Profils");
  expect(await shown(".page.vis .pf.cur b")).toBe("Zoé");
});
