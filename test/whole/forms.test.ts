import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Player } from "../../web/js/player";
import type { CatalogItem } from "../../web/js/types/catalog";
import { type Program, startProgram } from "../program";
import type { Failure, Provider } from "../provider";

/* What real panels, playlists and portals send, all at once: each is added, plays a channel, and replays a programme. */

declare const __vyn: {
  player: Player;
  S: { ch: CatalogItem[] };
  ctx: { runCmd(command: string): void; openGuide(c: CatalogItem): void };
};

let program: Program;
let provider: Provider;
let page: Page;

beforeAll(async () => {
  program = await startProgram("pc", { size: 300, ffmpeg: false });
  ({ provider, page } = program);
});
afterAll(() => program?.close());

const MAC = "00:1A:79:12:34:56";

test.each<[string, Omit<Failure, "user">[], string, (p: Provider) => Record<string, string>]>([
  [
    "demo-signs",
    [
      { how: "notice", path: "player_api" },
      { how: "cookie", path: "/live/" },
      { how: "cookie", path: "/hls/" },
      { how: "careless", path: "/timeshift/" },
    ] as Failure[],
    "xt",
    ({ url }) => ({ xh: url, xu: "demo-signs", xp: "de#mo/1?%" }),
  ],
  [
    "demo-extgrp-stamps",
    [
      { how: "refuse", status: 404, path: "player_api" },
      { how: "careless", path: "get.php" },
    ] as Failure[],
    "m3u",
    ({ url }) => ({ m3u: `${url}/get.php?username=demo-extgrp-stamps&password=demo&type=m3u_plus` }),
  ],
  [MAC, [{ how: "moved", path: ".php" }] as Failure[], "stk", ({ portal }) => ({ kh: portal.url, km: MAC })],
])("%s with %j", async (user, failures, kind, fields) => {
  for (const failure of failures) await provider.fail({ ...failure, user } as Failure);
  await page.goto(program.running.host.origin);
  if (kind !== "xt") await page.click("#bSrc");
  await page.click(`[data-p="${kind}"]`);
  for (const [id, value] of Object.entries(fields(provider))) await page.fill(`#${id}`, value);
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
  await page.evaluate((id) => __vyn.ctx.openGuide(__vyn.S.ch.find((c) => c.id === id)!), id);
  await page.locator('#gl2 [data-act="replay"]').last().click();
  await page.waitForFunction(() => __vyn.player.item?.id.includes("@") && __vyn.player.state === "playing");
});
