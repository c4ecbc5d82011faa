import { readFileSync } from "node:fs";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Face } from "../../host/room";
import type { Ctx } from "../../web/js/app/ctx";
import { newPin } from "../../web/js/lib/pin";
import { KEY, type State } from "../../web/js/store";
import type { CatalogItem } from "../../web/js/types/catalog";
import { placesAt } from "../outside";
import { CLIENT } from "../outside/google";
import { type Device, type Program, press, pressUntil, startDevice, startProgram, told } from "../program";
import { join } from "./join";

/*
 * A household moves to other devices, with an account and with a playlist of which each load brings other addresses and
 * some other names: what its people have set is there afterwards.
 */

declare global {
  var __vyn: { ctx: Ctx };
  var __vynGo: (id: string) => void;
}

const PIN = "1234";
const GROUPS = ["SPORT", "CINE", "INFO", "JEUNES"];
let loads = 0;

/**
 * 24 channels in turn in each category, then 4 films. Of four entries, the third has another name each time; those of the
 * channels have one guide id, as versions of one channel do.
 */
function playlist(url: string): string {
  const load = ++loads;
  const entries = Array.from({ length: 28 }, (_, i) => {
    const n = i + 1;
    const [group, file] = n > 24 ? ["VOD", `films/${n}.mkv`] : [GROUPS[n % 4], `live/${n}.ts`];
    const name = `N° ${n}${n % 4 === 3 ? ` (${load})` : ""}`;
    const guide = n < 25 && n % 4 === 3 ? ' tvg-id="jeunes"' : "";
    return `#EXTINF:-1${guide} group-title="${group}",${name}\n${url}/${file}?token=${load}x\n`;
  });
  return `#EXTM3U\n${entries.join("")}`;
}

let lists: Server;
let link = "";
let pc: Program;
const others: Device[] = [];
/** What its people have set on the first PC, and the file of it all. */
let home: { before: unknown; text: string };

beforeAll(async () => {
  lists = createServer((_, res) => void res.end(playlist(link))).listen(0, "127.0.0.1");
  await new Promise((done) => lists.once("listening", done));
  link = `http://127.0.0.1:${(lists.address() as AddressInfo).port}`;
  pc = await startProgram("pc", { user: "demo-move", size: 200, ffmpeg: false });
  const { page } = pc;
  await open(pc);
  await page.waitForSelector("#chs .c[data-id]");
  await add(page);
  await settle(page, await newPin(PIN));
  const before = await household(page);
  await page.evaluate(() => __vyn.ctx.refreshSource(true));
  await page.click("#bSet");
  await page.click("#setnav [data-s=data]");
  const saving = page.waitForEvent("download");
  await page.getByRole("button", { name: "Exporter mes réglages : Exporter" }).first().click();
  home = { before, text: readFileSync(await (await saving).path(), "utf8") };
});
afterAll(async () => {
  for (const device of [...others, pc]) await device?.close();
  lists?.close();
});

async function start(face: Face): Promise<Device> {
  const device = await startDevice(face, undefined, placesAt(pc.outside));
  others.push(device);
  return device;
}

/** Starts a PC that knows the client with which its user may sign in. */
async function open({ page, running }: Device): Promise<void> {
  await page.goto(running.host.origin);
  await page.waitForFunction(() => globalThis.__vyn?.ctx.S);
  await page.evaluate(({ id, secret }) => {
    const { S, saveNow } = __vyn.ctx;
    Object.assign(S.o, { gClient: id, gSecret: secret, gNever: true });
    saveNow();
  }, CLIENT);
}

const add = (page: Page) =>
  page.evaluate((url) => __vyn.ctx.sharedHooks.addSrc({ kind: "m3u", url, name: "Liste" }), link);

/** Everything of a kind that people set. */
const settle = (page: Page, pin: string): Promise<void> =>
  page.evaluate((pin) => {
    const { ctx } = __vyn;
    const { S } = ctx;
    const at = (n: number) => S.ch.find((c) => c.url?.includes(`/${n}.`) && c.s)!;
    const live = S.ch.filter((c) => c.type === "live" && !c.s && ctx.visible(c));
    const [locked, hidden] = [...new Set(live.map((c) => c.group))] as [string, string];
    const [x, y, z] = live.filter((c) => ![locked, hidden].includes(c.group)) as [
      CatalogItem,
      CatalogItem,
      CatalogItem,
    ];
    const names = { SPORT: "Match", CINE: "Films", [locked]: "À nous", [hidden]: "Ailleurs" };
    S.grenK = Object.fromEntries(Object.entries(names).map(([own, name]) => [own, [name, Date.now()]]));
    ctx.applyGren();
    Object.assign(S, { pin, lock: ["Match", "À nous"], hg: ["live|Films", "live|Ailleurs"] });
    S.ord = ["INFO", "Match", "Ailleurs"];
    ctx.setHiddenItems([at(2), at(3), at(26), x], true);
    S.ren = { [at(6).id]: "Ma six", [at(7).id]: "Ma sept", [y.id]: "La mienne" };
    for (const c of [at(7), at(10), at(27), y]) ctx.toggleFav(c.id);
    S.lists = [{ id: "l1", name: "Soir", ids: [at(11).id, at(4).id, z.id] }];
    S.profiles = [...S.profiles, { id: "p1", name: "Zoé", color: "#3da9ff" }];
    const hers = { fav: [at(15).id, at(1).id], lists: [{ id: "l2", name: "À elle", ids: [at(19).id] }] };
    S.pd = { p1: { ...hers, hg: ["live|INFO"], hidK: [ctx.itemKey(at(23))] } };
    for (const n of [25, 27]) ctx.setPos(at(n).url!, 600 + n, 6000);
    ctx.commit();
  }, pin);

/** What a PC has of it. Entries go by their numbers: ids and keys may be others on each device. */
const household = (page: Page) =>
  page.evaluate(() => {
    const { ctx } = __vyn;
    const { pin, lock, ord, hg, hidK, ren, fav, lists, profiles, pd, grenK, ch, srcs } = ctx.S;
    const kinds = new Map(srcs.map((s) => [s.id, s.kind]));
    const say = (c: CatalogItem) => `${kinds.get(c.s || "a")} ${/(\d+)\.\w+(\?|$)/.exec(c.url ?? "")?.[1]}`;
    const byId = new Map(ch.map((c) => [c.id, say(c)]));
    const byKey = new Map(ch.map((c) => [ctx.itemKey(c), say(c)]));
    const items = (ids: readonly string[] = []) => ids.map((id) => byId.get(id) ?? id);
    // Older keys of the same entries may stand beside.
    const hidden = (keys: readonly string[] = []) => [...new Set(keys.map((k) => byKey.get(k) ?? k))].sort();
    const listed = (all: typeof lists = []) => all.map(({ name, ids }) => [name, ...items(ids)]);
    const hers = pd["p1"];
    return {
      ...{ pin, ord, lock: [...lock].sort(), hg: [...hg].sort(), hidK: hidden(hidK), lists: listed(lists) },
      ...{ fav: items(fav).sort(), names: profiles.map((p) => p.name) },
      ren: Object.entries(ren)
        .map(([id, name]) => `${items([id])} ${name}`)
        .sort(),
      groups: Object.entries(grenK!)
        .map(([own, [name]]) => `${own} ${name}`)
        .sort(),
      hers: [items(hers?.fav), listed(hers?.lists), hers?.hg, hidden(hers?.hidK)],
      left: ch.flatMap((c) =>
        c.type === "film" && ctx.getPos(c.url!) ? [say(c), ctx.getPos(c.url!)!.t] : [],
      ),
    };
  });

/** The household is there, also after its sources were loaded once more. */
async function isHome(page: Page): Promise<void> {
  await page.evaluate(() => __vyn.ctx.refreshSource(true));
  await expect.poll(() => household(page)).toEqual(home.before);
}

/** Closes all windows. Where there is no source yet, the first start still opens one. */
async function shut(page: Page): Promise<void> {
  if (await page.evaluate(() => !__vyn.ctx.S.srcs.length)) await page.waitForSelector("#dSrc[open]");
  await page.evaluate(() => {
    for (const dialog of document.querySelectorAll<HTMLDialogElement>("dialog[open]")) dialog.close();
  });
}

async function typeCode(page: Page): Promise<void> {
  await page.locator("#askM", { hasText: "Code PIN" }).waitFor();
  await page.locator("#dAsk input:visible").fill(PIN);
  await page.keyboard.press("Enter");
}

/** Imports a backup on a PC. One that a host has kept asks for the code. */
async function bring(page: Page, text: string): Promise<void> {
  await shut(page);
  await page.click("#bSet");
  await page.click("#setnav [data-s=data]");
  const choosing = page.waitForEvent("filechooser");
  await page.getByRole("button", { name: "Importer une sauvegarde" }).first().click();
  const file = { name: "vyn.json", mimeType: "application/json", buffer: Buffer.from(text) };
  await (await choosing).setFiles(file);
  if (JSON.parse(text).kept) await typeCode(page);
  await told(page, "Sauvegarde importée");
  await shut(page);
}

/** Has a PC join the account. */
async function signIn(page: Page): Promise<void> {
  await shut(page);
  await page.click("#bProf");
  const asked = page.waitForEvent("popup");
  await page.click(".pop >> text=Se connecter avec Google");
  const google = await asked;
  await google.click("[value=yes]");
  await google.waitForURL("**/oauth?**");
  await google.close();
  if (await page.evaluate(() => !!__vyn.ctx.S.pin)) await typeCode(page);
  await told(page, "Connecté : ");
  await page.evaluate(() => __vyn.ctx.Cloud!.run());
}

const WAYS: Record<string, (page: Page) => Promise<unknown>> = {
  "a new PC": (page) => bring(page, home.text),
  "a PC that has the playlist under another id": async (page) => {
    await add(page);
    await bring(page, home.text);
  },
  "the PC of another household": async (page) => {
    const { h, p } = pc.provider.account;
    await page.evaluate(
      async ([h, p]) => {
        const { S, sharedHooks, toggleFav } = __vyn.ctx;
        await sharedHooks.addSrc({ kind: "xt", h, u: "demo-strangers" }, p);
        toggleFav(S.ch[5]!.id);
      },
      [h, p] as const,
    );
    await bring(page, home.text);
  },
  "a new PC by its account": async (page) => {
    await signIn(pc.page);
    await signIn(page);
  },
  "a new PC that joins the account later": async (page) => {
    await bring(page, home.text);
    await isHome(page);
    await signIn(page);
  },
};

test.each(Object.entries(WAYS))("a household moves to %s", async (_, move) => {
  const next = await start("pc");
  await open(next);
  await move(next.page);
  await isHome(next.page);
});

test("what stands on the first PC is what it was", () => isHome(pc.page));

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
  // The account may have brought its code by now.
  const asked = page.locator("dialog.code").waitFor();
  asked.then(() => press(page, ...PIN, "Enter")).catch(() => {});
  await Promise.all([page.waitForEvent("load"), press(page, "Enter")]);
  await phone.close();
}

/** The television hides and locks the same, and has the same names and favourites. */
async function isOn(tv: Device): Promise<void> {
  const names: State["grenK"] = JSON.parse(home.text).settings.grenK;
  const shut = new Set(Object.entries(names!).flatMap(([own, [name]]) => [own, name]));
  const own = async () =>
    (await shown(tv)).flatMap(({ n, g, f }) =>
      /^(N°|Ma |La )/.test(n) || shut.has(g) ? `${n.replace(/ \(.*/, "")}${f ? " ★" : ""}` : [],
    );
  const rest = [11, 14, 15, 18, 19, 22, 23].map((n) => `N° ${n}`);
  const all = [...rest, "N° 10 ★", "Ma six", "Ma sept ★", "La mienne ★"];
  await expect.poll(async () => (await own()).sort()).toEqual(all.sort());
}

/** Has a television keep a backup, and takes that out of its folder. Only its own host can read the passwords in there. */
async function keptBy({ page }: Device): Promise<string> {
  await page.evaluate(() => __vynGo("settings"));
  await page.locator("#pg-settings.vis").waitFor();
  const chosen = (list: string, text: string) => async () =>
    (await page.locator(`.${list} .it.f`).innerText()).includes(text);
  await pressUntil(page, "ArrowDown", chosen("set-secs", "Application"));
  await page.locator(".set-rows", { hasText: "Sauvegarder maintenant" }).waitFor();
  await press(page, "ArrowRight");
  await pressUntil(page, "ArrowDown", chosen("set-rows", "Sauvegarder maintenant"));
  await press(page, "Enter");
  await told(page, "Sauvegarde enregistrée");
  const text = await page.evaluate(async () => {
    const { backupList, backupRead } = globalThis.appx!;
    return (await backupRead!((await backupList!())[0]!.name))!;
  });
  const file = JSON.parse(text);
  for (const source of file.settings.srcs) if (source.p) source.p = pc.provider.account.p;
  return JSON.stringify(file);
}

test.each([
  ["alone", false],
  ["with an account", true],
])("a household goes from a PC to a television and back, %s", async (_, account) => {
  const [tv, next] = [await start("tv"), await start("pc")];
  // Who watches is asked once the account's profiles are there, which may be in the middle of anything.
  await tv.page.addInitScript((key) => {
    const state = JSON.parse(localStorage[key] ?? "{}");
    localStorage[key] = JSON.stringify({ ...state, o: { ...state.o, gProfAsked: true } });
  }, KEY);
  if (account) await join(tv);
  else await tv.page.goto(tv.running.host.origin);
  await tv.page.locator("body.ready").waitFor();
  const file = JSON.parse(home.text);
  // The phone goes on driving the television that has it.
  file.settings.o.remote = true;
  await send(tv, JSON.stringify(file));
  await isOn(tv);
  if (account) {
    // What two devices write at once is whole minutes later.
    await expect.poll(() => tv.page.evaluate(() => globalThis.gsync!.get!())).toContain("Ma six");
    const chambre = await start("tv");
    await chambre.running.host.setConfig({ remote: true });
    await join(chambre);
    await isOn(chambre);
  }
  await open(next);
  await add(next.page);
  await bring(next.page, await keptBy(tv));
  await isHome(next.page);
});
