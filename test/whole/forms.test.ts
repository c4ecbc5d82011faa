import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { HOUR } from "../../web/js/lib/units";
import type { Player } from "../../web/js/player";
import { KEY } from "../../web/js/store";
import type { CatalogItem } from "../../web/js/types/catalog";
import { type Device, type Program, press, pressUntil, SCREEN, startDevice, startProgram } from "../program";
import type { Failure, Provider } from "../provider";

/*
 * What real panels, playlists and portals send, all at once: on a PC and on a television, each is added, plays a channel,
 * and replays a programme.
 */

declare const __vyn: {
  player: Player;
  S: { ch: CatalogItem[] };
  ctx: { runCmd(command: string): void; openGuide(c: CatalogItem, at: number): void };
};
/** The television's screen "Direct". */
interface Live {
  list: CatalogItem[];
  select(c: CatalogItem): void;
}

let program: Program;
let television: Device;
let provider: Provider;

beforeAll(async () => {
  [program, television] = await Promise.all([
    startProgram("pc", { size: 300, ffmpeg: false }),
    startDevice("tv"),
  ]);
  ({ provider } = program);
});
afterAll(() => Promise.all([program?.close(), television?.close()]));

type Kind = "xt" | "m3u" | "stk";
/** What is typed, by the field of the PC's form, in the order in which a television asks. */
type Fields = Record<string, string>;

async function onPc(kind: Kind, fields: Fields): Promise<void> {
  await watchOnPc(kind, fields);
  // The television may take longer: nothing plays on meanwhile.
  await program.page.goto("about:blank");
}

async function watchOnPc(kind: Kind, fields: Fields): Promise<void> {
  const { page, running } = program;
  await page.goto(running.host.origin);
  if (kind !== "xt") await page.click("#bSrc");
  await page.click(`[data-p="${kind}"]`);
  for (const [id, value] of Object.entries(fields)) await page.fill(`#${id}`, value);
  await page.click(`[data-pane="${kind}"] [type=submit]`);
  await page.waitForFunction(() => /^(Source|Échec)/.test(document.querySelector("#msg")!.textContent!));
  expect(await page.textContent("#msg")).toMatch(/^Source chargée/);
  await page.evaluate(() => document.querySelector<HTMLDialogElement>("#dSrc[open]")?.close());

  const { id, arch } = await page.evaluate((portal) => {
    const last = __vyn.S.ch.at(-1)!.s;
    const own = __vyn.S.ch.filter((c) => c.type === "live" && c.s === last && !/Radio/i.test(c.group));
    const { id, arch } = own.find((c) => portal || c.arch)!;
    return { id, arch };
  }, kind === "stk");
  await page.evaluate((id) => __vyn.ctx.runCmd(`play:${id}`), id);
  await page.waitForFunction((id) => __vyn.player.item?.id === id && __vyn.player.state === "playing", id);
  if (!arch) return;
  // Shortly after midnight today has nothing to see again.
  const at = Date.now() - 4 * HOUR;
  await page.evaluate(([id, at]) => __vyn.ctx.openGuide(__vyn.S.ch.find((c) => c.id === id)!, at), [
    id,
    at,
  ] as const);
  await page.locator('#gl2 [data-act="replay"]').last().click();
  await page.waitForFunction(() => __vyn.player.item?.id.includes("@") && __vyn.player.state === "playing");
}

/** Goes to an entry of the list in front, and presses OK. */
async function choose(page: Page, entries: string, text: string, key: "ArrowDown" | "ArrowRight") {
  const chosen = page.locator(`${entries}.f`);
  await chosen.waitFor();
  await pressUntil(page, key, async () => (await chosen.innerText()).includes(text));
  await press(page, "Enter");
}

const WAYS: Record<Kind, string> = { xt: "Xtream", m3u: "M3U", stk: "Portail" };

async function onTelevision(kind: Kind, fields: Fields): Promise<void> {
  // Each is the first subscription of a new television.
  const page = await television.beside({ viewport: SCREEN.tv });
  // A playlist has no guide of its own.
  const state = JSON.stringify({ eu: provider.guide, o: { wizardDone: true } });
  await page.addInitScript(([key, state]) => localStorage.setItem(key, state), [KEY, state] as const);
  await page.goto(television.running.host.origin);
  await choose(page, ".ways .it", WAYS[kind], "ArrowRight");
  for (const text of Object.values(fields)) {
    await page.locator("dialog.ask input").waitFor();
    await page.keyboard.insertText(text);
    await press(page, "Enter");
  }
  await press(page, "Enter");
  await page.locator("#pg-home .on .cr .f").waitFor();
  // What can be seen again stands in the guide, which is read while nobody presses a key.
  if (kind !== "stk")
    await page.waitForFunction((key) => JSON.parse(localStorage.getItem(key)!).elast > 0, KEY);

  /** Waits for the picture of a channel, or of one of its programmes. */
  const playing = (what: "live" | "replay") =>
    page.waitForFunction((what) => {
      const video = document.querySelector<HTMLVideoElement>(".tvp.full video:not(.spare)");
      const shown = document.querySelector(".tvp h2")?.textContent ?? "";
      const isReplay = shown.includes(" – ");
      return isReplay === (what === "replay") && video?.played.length && video.readyState > 2;
    }, what);
  await page.evaluate(() => globalThis.__vynGo("live"));
  await page.waitForFunction((portal) => {
    const live = globalThis.__vynPages["live"] as unknown as Live | undefined;
    const c = live?.list.find((c) => !/Radio/i.test(c.group) && (portal || c.arch));
    if (c) live!.select(c);
    return !!c;
  }, kind === "stk");
  await press(page, "Enter");
  await playing("live");
  // Portals keep no past.
  if (kind !== "stk") {
    await press(page, "Escape");
    await page.locator(".tvp.preview").waitFor();
    await press(page, "ContextMenu");
    await choose(page, ".layer.in .it", "Programme TV et replay", "ArrowDown");
    await page.locator(".progs h2", { hasText: "à revoir" }).waitFor();
    await press(page, "ArrowUp", "Enter");
    await playing("replay");
  }
  await page.close();
}

test.each<[string, Kind, Omit<Failure, "user">[], (p: Provider, user: string) => Fields]>([
  [
    "demo-signs",
    "xt",
    [
      { how: "notice", path: "player_api" },
      { how: "cookie", path: "/live/" },
      { how: "cookie", path: "/hls/" },
      { how: "careless", path: "/timeshift/" },
    ] as Failure[],
    ({ url }, xu) => ({ xh: url, xu, xp: "de#mo/1?%" }),
  ],
  [
    "demo-extgrp-stamps",
    "m3u",
    [
      { how: "refuse", status: 404, path: "player_api" },
      { how: "careless", path: "get.php" },
    ] as Failure[],
    ({ url }, user) => ({ m3u: `${url}/get.php?username=${user}&password=demo&type=m3u_plus` }),
  ],
  [
    "00:1A:79:12:34:5",
    "stk",
    [{ how: "moved", path: ".php" }] as Failure[],
    ({ portal }, km) => ({ kh: portal.url, km }),
  ],
])("%s, a source of kind %s, with %j", async (name, kind, failures, fields) => {
  // Each face is another viewer. Both at once take no longer than one.
  const faces = [
    [onPc, `${name}${kind === "stk" ? "6" : "-pc"}`],
    [onTelevision, `${name}${kind === "stk" ? "7" : "-tv"}`],
  ] as const;
  await Promise.all(
    faces.map(async ([add, user]) => {
      for (const failure of failures) await provider.fail({ ...failure, user } as Failure);
      await add(kind, fields(provider, user));
    }),
  );
});
