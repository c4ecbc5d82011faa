/*
 * Plays a film or a channel in the desktop page, sends it to the « Salon » TV through the handoff
 * menu, then checks the posted message and what the player here does next. The host's `lanPost` is
 * one mock shared by the tests, and its calls are cleared before each, so the first recorded call
 * belongs to the test that reads it.
 */
import { beforeAll, beforeEach, expect, inject, test, vi } from "vitest";
import { desktop, item, press, reset, texts } from "../../../test/desktop";
import type { Ctx } from "../app/ctx";
import { setOpts } from "../store";
import type { DeviceRecord } from "../types/sync";
import { $ } from "../util";

const { account, samples } = inject("provider");
/**
 * Only the first slash is replaced: `movie/x.mp4` becomes `movie/demo-handoff/<p>/x.mp4`.
 */
const stream = (path: string) => `${account.h}/${path.replace("/", `/demo-handoff/${account.p}/`)}`;
const FILM = item("f1", "Le Film", { type: "film", url: stream(`movie/${samples.mp4}.mp4`) });
const CHANNEL = item("c1", "Une Chaîne", { url: stream(`live/${samples.live}.ts`) });
/**
 * Two addresses, so that a failed post leaves a second one to try.
 */
const device = (name: string, kind: DeviceRecord["kind"]): DeviceRecord => ({
  ...{ id: name, name, kind, k: "ab12", at: 1 },
  urls: ["http://192.168.1.7:47832/?k=ab12", "http://10.0.0.7:47832/?k=ab12"],
});

const posted = vi.fn(async (_url: string, _text: string) => ({ ok: true }));
let ctx: Ctx;
beforeAll(async () => {
  globalThis.appx = { lanPost: posted };
  ctx = await desktop();
});
beforeEach(() => {
  posted.mockClear();
  reset({ ch: [FILM, CHANNEL] });
  void setOpts({ devs: { b: device("Bureau", "pc"), s: device("Salon", "tv") }, devId: "here", maxConn: 2 });
  // Vitest runs a function returned by `beforeEach` after the test: no playback goes on into the
  // next one.
  return () => ctx.stopAll();
});

async function handOver(c: typeof FILM): Promise<string> {
  await ctx.play(c, { pos: c === FILM ? 12 : 0 });
  await vi.waitUntil(() => ctx.player.state === "playing");
  ctx.handoffMenu($("#cmo")!);
  expect(texts(".pop button")).toEqual(["Salon (TV)", "Bureau (PC)"]);
  press("Salon (TV)");
  await vi.waitUntil(() => texts(".toast").some((t) => t.includes("« Salon »")));
  return texts(".toast").find((t) => t.includes("« Salon »"))!;
}
const state = () => (!ctx.player.item ? "closed" : ctx.V.paused ? "paused" : "plays");

// With two connections the film keeps its own and is only paused; with one it has to be closed. A
// precision of -1 allows a difference under 5, so any place between 8 and 18 seconds passes.
test.each([
  ["a film pauses", FILM, 2, { live: false, type: "film", pos: expect.closeTo(13, -1) }, "paused"],
  ["a film frees the only connection", FILM, 1, { live: false, type: "film" }, "closed"],
  ["a channel goes on here too", CHANNEL, 2, { live: true, type: "live", pos: 0 }, "plays"],
])("once it plays elsewhere, %s", async (_, c, maxConn, message, then) => {
  void setOpts({ maxConn });
  expect(await handOver(c)).toBe("Lecture envoyée sur « Salon »");
  await vi.waitUntil(() => state() === then);
  const [url, text] = posted.mock.calls[0]!;
  expect(url).toBe("http://192.168.1.7:47832/api/open?k=ab12");
  expect(JSON.parse(text)).toMatchObject({ name: c.name, url: c.url, from: "PC", ...message });
});

test("a device that can't be reached is tried at each address, and the film stays here", async () => {
  // `mockClear` empties the calls but keeps this rejection, so a test added below would inherit
  // it.
  posted.mockRejectedValue(new Error("injoignable"));
  expect(await handOver(FILM)).toMatch(/^« Salon » ne répond pas/);
  // One call for each address, and a failed sending returns before anything is stopped or paused.
  expect([posted.mock.calls.length, state()]).toEqual([2, "plays"]);
});
