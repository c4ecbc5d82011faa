import { readFileSync } from "node:fs";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Face } from "../../host/room";
import type { Ctx } from "../../web/js/app/ctx";
import { newPin } from "../../web/js/lib/pin";
import { KEY } from "../../web/js/store";
import { placesAt } from "../outside";
import { type Device, type Program, press, startDevice, startProgram, told } from "../program";
import { join } from "./join";

/* A household moves from one kind of device to the other, and back: what its people have set is there afterwards. */

declare global {
  var __vyn: { ctx: Ctx };
}

let pc: Program;
const others: Device[] = [];
/** What its people have set on the first PC, the provider's names of the categories in that, and the file of it all. */
let home: { before: unknown; groups: string[]; text: string };

beforeAll(async () => {
  pc = await startProgram("pc", { user: "demo-move", size: 200, ffmpeg: false });
  const { page, running } = pc;
  await page.goto(running.host.origin);
  await page.waitForSelector("#chs .c[data-id]");
  const groups = await settle(page, await newPin("1234"));
  const before = await household(page);
  await page.click("#bSet");
  await page.click("#setnav [data-s=data]");
  const saving = page.waitForEvent("download");
  await page.getByRole("button", { name: "Exporter mes réglages : Exporter" }).first().click();
  const file = JSON.parse(readFileSync(await (await saving).path(), "utf8"));
  // The phone goes on driving the television that has it.
  file.settings.o.remote = true;
  home = { before, groups, text: JSON.stringify(file) };
});
afterAll(async () => {
  for (const device of [...others, pc]) await device?.close();
});

async function start(face: Face): Promise<Device> {
  const device = await startDevice(face, undefined, placesAt(pc.outside));
  others.push(device);
  return device;
}

/** Everything of a kind that people set, done on a PC. Answers the provider's names of its first categories. */
const settle = (page: Page, pin: string): Promise<string[]> =>
  page.evaluate(async (pin) => {
    const { ctx } = __vyn;
    const { S } = ctx;
    const live = S.ch.filter((c) => c.type === "live" && c.group);
    const groups = [...new Set(live.map((c) => c.group))];
    const [locked, hidden, rest] = groups.map((g) => live.filter((c) => c.group === g)) as [
      typeof live,
      typeof live,
      typeof live,
    ];
    S.grenK = { [groups[0]!]: ["Match", Date.now()], [groups[1]!]: ["Ailleurs", Date.now()] };
    ctx.applyGren();
    Object.assign(S, { pin, lock: ["Match"], hg: ["live|Ailleurs"], ord: [groups[2], "Match", "Ailleurs"] });
    ctx.setHiddenItems([rest[0]!], true);
    S.ren = { [rest[1]!.id]: "Ma chaîne" };
    S.fav = [rest[1]!.id, rest[2]!.id];
    S.lists = [{ id: "l1", name: "Soir", ids: [rest[2]!.id, locked[0]!.id] }];
    S.profiles = [...S.profiles, { id: "p1", name: "Zoé", color: "#3da9ff" }];
    S.pd = { p1: { fav: [hidden[0]!.id], lists: [], hg: [`live|${groups[2]}`], hidK: [...S.hidK] } };
    ctx.commit();
    return groups.slice(0, 3);
  }, pin);

/** What a PC remembers of it. */
const household = (page: Page) =>
  page.evaluate(() => {
    const { pin, lock, ord, hg, hidK, ren, fav, lists, profiles, pd, grenK } = __vyn.ctx.S;
    const { fav: hers, hg: hidden, hidK: items } = pd["p1"]!;
    const names = profiles.map((p) => [p.id, p.name]);
    const groups = Object.entries(grenK!).map(([own, [name]]) => [own, name]);
    return JSON.parse(
      JSON.stringify({ pin, lock, ord, hg, hidK, ren, fav, lists, names, groups, hers, hidden, items }),
    );
  });

/** The channels that a television shows, as it tells them a phone. */
async function shown({ page }: Device): Promise<{ n: string; g: string; f: number }[]> {
  const url = await page.evaluate(async () => (await globalThis.appx!.remote!.info!()).urls[0]!);
  return (await fetch(url.replace("/?", "/api/list?"))).json();
}

/** Sends a television a backup from a phone, and agrees there. */
async function send(tv: Device, text: string): Promise<void> {
  const { page, running } = tv;
  await running.host.setConfig({ remote: true });
  const url = await page.evaluate(async () => (await globalThis.appx!.remote!.info!()).urls[0]!);
  const phone = await tv.beside();
  await phone.goto(url.replace("/?", "/setup?"));
  const file = { name: "vyn.json", mimeType: "application/json", buffer: Buffer.from(text) };
  await phone.setInputFiles("#backup", file);
  await page.getByText("Sauvegarde reçue du téléphone").waitFor();
  await press(page, "ArrowUp");
  await Promise.all([page.waitForEvent("load"), press(page, "Enter")]);
  await phone.close();
}

/** Imports a backup on a PC. */
async function bring({ page, running }: Device, text: string): Promise<void> {
  await page.goto(running.host.origin);
  await page.waitForSelector("#dSrc[open]");
  await page.evaluate(() => {
    for (const dialog of document.querySelectorAll<HTMLDialogElement>("dialog[open]")) dialog.close();
  });
  await page.click("#bSet");
  await page.click("#setnav [data-s=data]");
  const choosing = page.waitForEvent("filechooser");
  await page.getByRole("button", { name: "Importer une sauvegarde" }).first().click();
  const file = { name: "vyn.json", mimeType: "application/json", buffer: Buffer.from(text) };
  await (await choosing).setFiles(file);
  await told(page, "éléments chargés");
}

/** What a television remembers. Only its own host can read the passwords in there. */
async function copyOf({ page }: Device): Promise<string> {
  const settings = JSON.parse((await page.evaluate((key) => localStorage.getItem(key), KEY))!);
  for (const source of settings.srcs) source.p = pc.provider.account.p;
  return JSON.stringify({ settings });
}

/** The television hides and locks the same categories, and has the same names. */
async function isThere(tv: Device): Promise<void> {
  await expect.poll(async () => (await shown(tv)).length, { timeout: 60_000 }).toBeGreaterThan(0);
  const channels = await shown(tv);
  const groups = new Set(channels.map((c) => c.g));
  expect(home.groups.map((name) => groups.has(name))).toEqual([false, false, true]);
  expect(channels.filter((c) => c.f).map((c) => c.n)).toContain("Ma chaîne");
}

test.each([
  ["alone", false],
  ["with an account", true],
])("a household goes from a PC to a television and back, %s", async (_, account) => {
  const [tv, next] = [await start("tv"), await start("pc")];
  if (account) await join(tv);
  else await tv.page.goto(tv.running.host.origin);
  await tv.page.locator("body.ready").waitFor();
  await send(tv, home.text);
  await isThere(tv);
  if (account) {
    const chambre = await start("tv");
    await chambre.running.host.setConfig({ remote: true });
    await join(chambre);
    await isThere(chambre);
  }
  await bring(next, await copyOf(tv));
  expect(await household(next.page)).toEqual(home.before);
});
