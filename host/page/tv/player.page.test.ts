import { afterEach, beforeEach, expect, inject, test, vi } from "vitest";
import { remote } from "../../../test/provider/remote";
import { S } from "../../../web/js/store";
import type { PlayerEvent, PlayerRequest, PlayItem } from "../../../web/js/types/playback";
import "../tvplayer";

const provider = inject("provider");
const control = remote(provider);
const tv = globalThis.__vynTvPlayer!;
const { samples, account } = provider;

let user: string;
let told: PlayerEvent[];
let previews: unknown[];
let n = 0;

beforeEach(() => {
  // An account that allows one connection.
  user = `demo-one-tv${Date.now()}${++n}`;
  told = [];
  previews = [];
  globalThis.__andPl = (e) => void told.push(e);
  globalThis.__andEmit = (_, state) => void previews.push(state);
});
afterEach(async () => {
  tv.stop();
  tv.previewStop();
  await control.heal(user);
});

const channel = (id = samples.live, more: Partial<PlayItem> = {}): PlayItem => ({
  id: `c${id}`,
  name: `Chaîne ${id}`,
  url: `${provider.url}/live/${user}/${account.p}/${id}.ts`,
  live: true,
  type: "live",
  ...more,
});
const film = (): PlayItem => ({
  id: "f",
  name: "Film",
  url: `${provider.url}/movie/${user}/${account.p}/${samples.mp4}.mp4`,
  live: false,
  type: "film",
});
const play = (item: PlayItem, more: Partial<PlayerRequest> = {}) =>
  tv.play({ item, pos: 0, list: [], skip: 10, ...more } as PlayerRequest);
const kinds = () => told.map((e) => e.t).filter((t) => !["stat", "q", "perf"].includes(t));
const until = (t: PlayerEvent["t"]) =>
  vi.waitUntil(() => told.find((e) => e.t === t), { timeout: 15_000, interval: 20 });

test("a search through the channels loads and reports only the one it ends on", async () => {
  const list = [1, 2, 3, 4].map((num) => channel(samples.live, { id: `c${num}`, num: String(num) }));
  play(list[0]!, { list, showNum: true });
  await until("ok");
  for (let i = 0; i < 3; i++) tv.key("up", i);
  expect(document.querySelector(".tvp h2")?.textContent).toContain("4");
  await vi.waitUntil(() => told.some((e) => e.t === "ok" && e.id === "c4"), { timeout: 15_000 });
  expect(told.filter((e) => e.t === "zap").at(-1)).toEqual({ t: "zap", id: "c4" });
  expect(told.filter((e) => e.t === "zap" && ["c1", "c3"].includes(e.id))).toEqual([]);

  for (const d of ["d9", "d9"]) tv.key(d, 0);
  expect(await until("num")).toEqual({ t: "num", n: 99 });
});

test("one end is told for each title that is left, none for one that is replaced", async () => {
  play(channel());
  play(film(), { pos: 30 });
  await until("perf");
  tv.key("right", 0);
  await vi.waitUntil(() => document.querySelector("video")!.currentTime >= 40);
  tv.back(false);
  tv.stop();
  expect(kinds()).toEqual(["pos", "closed"]);
  expect(told.find((e) => e.t === "pos")).toMatchObject({ url: film().url, pos: expect.closeTo(40, -1) });
  expect(tv.open()).toBe(false);
});

test("a previewed channel goes on over the whole screen and back, on one connection", async () => {
  const box = { x: 20, y: 10, w: 160, h: 90, r: 8, bg: "#000", vw: innerWidth, vol: 0, dec: "auto", alt: "" };
  const { id, name, url } = channel();
  const preview = () => tv.preview({ ...box, id, name, url });
  preview();
  await vi.waitUntil(() => previews.includes("playing"), { timeout: 15_000 });
  expect(document.querySelector(".tvp .pic")!.getBoundingClientRect()).toMatchObject({ x: 20, width: 160 });

  tv.previewHold();
  play(channel());
  await until("ok");
  tv.back(false);
  preview();
  expect(previews).toEqual(["playing", "playing"]);
  const live = (await control.asked(user)).filter((a) => JSON.stringify(a).includes("/live/"));
  expect(live).toHaveLength(1);
});

test("cuts are reported, and a channel that cuts again gets the largest buffer", async () => {
  play(channel());
  await until("ok");
  const cuts = () => kinds().filter((t) => t === "cut").length;
  for (let n = 1; n <= 2; n++) {
    await vi.waitUntil(() => document.querySelector("video")!.readyState > 2, { timeout: 15_000 });
    await new Promise((r) => document.querySelector("video")!.requestVideoFrameCallback(r));
    await control.cut(user);
    await vi.waitUntil(() => cuts() === n, { timeout: 15_000 });
    expect(kinds().includes("robust")).toBe(n === 2);
  }
});

test("another address is tried when one fails, and a channel without any is told to be gone", async () => {
  Object.assign(S.o, { maxRetry: 1 });
  const url = `${provider.url}/live/${user}/${account.p}/999999.ts`;
  play(channel(0, { url }));
  expect(await until("dead")).toEqual({ t: "dead", id: "c0" });
  play(channel(1, { url, alt: channel().url }));
  expect(await until("ok")).toEqual({ t: "ok", id: "c1" });
  expect(kinds().filter((t) => t === "dead")).toHaveLength(1);
});

test("with connections to spare, the next channel is already there", async () => {
  user = user.replace("-one", "");
  const list = [channel(), channel(samples.archive)];
  const asked = async () =>
    (await control.asked(user)).filter((a) => JSON.stringify(a).includes(`/${samples.archive}.ts`)).length;
  play(list[0]!, { list, zapPre: true });
  await vi.waitUntil(asked, { timeout: 15_000, interval: 100 });
  await vi.waitUntil(() => [...document.querySelectorAll("video")].every((v) => v.readyState > 2), {
    timeout: 15_000,
  });
  tv.key("up", 0);
  await vi.waitUntil(() => told.some((e) => e.t === "ok" && e.id === list[1]!.id), { timeout: 1000 });
  expect(await asked()).toBe(1);
});
