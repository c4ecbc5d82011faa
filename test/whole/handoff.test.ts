/*
 * Starts a PC and a television on one provider account, gives each the device record of the other
 * and sends a film across in both directions. The setup runs in a fixed order: the provider, the
 * PC and its record, then the television, whose stored state receives that record before its page
 * loads. The tests share both pages, and the second one goes on with the film that the first has
 * left on the television. When addresses() is empty, neither the setup nor the tests do anything.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { addresses } from "../../host/ops/remote/door";
import type { Player } from "../../web/js/player";
import { KEY } from "../../web/js/store";
import type { CatalogItem } from "../../web/js/types/catalog";
import type { DeviceRecord } from "../../web/js/types/sync";
import { type Device, press, pressUntil, startDevice, told } from "../program";
import { type Provider, startProvider } from "../provider";

/* Two devices of one home: a film that was begun at one of them goes on at the other. */

declare const __vyn: {
  player: Player;
  S: { ch: CatalogItem[]; o: { devs?: Record<string, DeviceRecord> } };
  ctx: { play(c: CatalogItem, o: { pos: number }): unknown };
};

const open: { close(): unknown }[] = [];
afterAll(async () => {
  // splice(0) empties the list as it reads it, and reverse() closes the devices before the
  // provider they were started with.
  for (const one of open.splice(0).reverse()) await one.close();
});
async function opened<T extends { close(): unknown }>(one: Promise<T>): Promise<T> {
  // Noted as soon as it has started, so that a setup that fails halfway still closes what came
  // before. A rejected promise notes nothing and passes its error on.
  open.push(await one);
  return one;
}

/** What the account's other devices know of this one. */
async function record({ page }: Device, name: string, kind: DeviceRecord["kind"]): Promise<DeviceRecord> {
  await page.evaluate(() => globalThis.appx!.cfgSet!({ remote: true }));
  // The addresses and the token are read only after info() says that the remote is on.
  await page.waitForFunction(async () => (await globalThis.appx!.remote!.info!()).on);
  const { urls, token = "" } = await page.evaluate(() => globalThis.appx!.remote!.info!());
  return { id: name, name, kind, urls, k: token, at: Date.now() };
}

/** Where the television's film is, in seconds. */
const filmAt = (tv: Page): Promise<number> =>
  tv.evaluate(
    () => document.querySelector<HTMLVideoElement>(".tvp.full video:not(.spare)")?.currentTime ?? 0,
  );

let provider: Provider;
let desk: Device;
let box: Device;
let pc: Page;
let tv: Page;
/** The television, as the PC knows it. */
let salon: DeviceRecord;

beforeAll(async () => {
  // The same condition skips the tests, so the variables that stay unset here are not read by
  // them.
  if (!addresses().length) return;
  provider = await opened(startProvider({ size: 60 }));
  const account = { ...provider.account, u: "demo-one-handoff" };
  desk = await opened(startDevice("pc", account));
  pc = desk.page;
  await pc.goto(desk.running.host.origin);
  await pc.waitForSelector("#chs .c[data-id]");
  const desktop = await record(desk, "Bureau", "pc");

  box = await opened(startDevice("tv", account));
  tv = box.page;
  // Runs before the page's own scripts at each load, so the television knows the PC from its first
  // start. The rest of the stored state is kept; only devs and tvHomePv are replaced.
  await tv.addInitScript(
    ([key, devs]) => {
      const state = JSON.parse(localStorage.getItem(key) ?? "{}");
      // A preview at home would take the account's only connection.
      const o = { ...state.o, devs, tvHomePv: false };
      localStorage.setItem(key, JSON.stringify({ ...state, o }));
    },
    [KEY, { pc: desktop }] as const,
  );
  await tv.goto(box.running.host.origin);
  await tv.locator("#view #pg-home.vis .card").first().waitFor();
  salon = await record(box, "Salon", "tv");
});

/** Only this machine's own network leads from one to the other. */
describe.skipIf(!addresses().length)("a film goes on at the other device", () => {
  test("from the PC to the television", async () => {
    await pc.evaluate(
      ([salon, vid]) => {
        // The PC was opened before the television had a record, so the record goes straight into
        // its living state.
        __vyn.S.o.devs = { tv: salon };
        const film = __vyn.S.ch.find((c) => c.type === "film" && Number(c.vid) === vid)!;
        void __vyn.ctx.play(film, { pos: 20 });
      },
      [salon, provider.samples.mp4] as const,
    );
    // Later than 20, not equal to it: the film has to move on from where it was told to begin.
    await pc.waitForFunction(() => __vyn.player.state === "playing" && __vyn.player.time() > 20);
    await pc.evaluate(() => document.querySelector<HTMLElement>("#cmo")!.click());
    await pc.getByRole("menuitem", { name: "Continuer sur un autre appareil" }).click();
    await pc.getByRole("menuitem", { name: "Salon (TV)" }).click();
    await told(pc, "Lecture envoyée sur « Salon »");
    await expect.poll(() => filmAt(tv)).toBeGreaterThanOrEqual(20);
    // The PC has let go of the film once the other device has it.
    expect(await pc.evaluate(() => __vyn.player.item)).toBe(null);
  });

  test("from the television to the PC", async () => {
    // Needed only if no film is left from the test before, for instance when this one runs alone.
    if (!(await tv.locator(".tvp.full").count())) {
      box.running.host.emit("open:item", `v${provider.samples.mp4}`);
      await expect.poll(() => filmAt(tv)).toBeGreaterThan(0);
    }
    await press(tv, "ArrowDown");
    const button = tv.locator(".tvp .acts .f");
    await pressUntil(tv, "ArrowRight", async () => (await button.innerText()) === "Continuer sur…");
    await press(tv, "Enter");
    await tv.getByText("Bureau (PC)").waitFor();
    // Read before the Enter that sends the film. With 25.4 here, the PC passes only once its own
    // time is beyond 25.4.
    const left = await filmAt(tv);
    await press(tv, "Enter");
    // On the page: its player has made room for the other one.
    await told(tv, "Lecture envoyée sur « Bureau »");
    await pc.waitForFunction((t) => __vyn.player.state === "playing" && __vyn.player.time() > t, left);
  });
});
