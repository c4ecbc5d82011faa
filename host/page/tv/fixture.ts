import { afterEach, beforeEach, inject, vi } from "vitest";
import { remote } from "../../../test/provider/remote";
import type { PlayerEvent, PlayerRequest, PlayItem } from "../../../web/js/types/playback";
import "../tvplayer";

/* The television's player with the sample provider, for tests that press its keys and hear what it tells. */

export const provider = inject("provider");
export const control = remote(provider);
export const tv = globalThis.__vynTvPlayer!;
export const { samples, account } = provider;

/** What the present test has: an account that allows one connection, and what the player told since it began. */
export const on = { user: "", told: [] as PlayerEvent[], previews: [] as unknown[] };
let n = 0;

beforeEach(() => {
  Object.assign(on, { user: `demo-one-tv${Date.now()}${++n}`, told: [], previews: [] });
  globalThis.__andPl = (e) => void on.told.push(e);
  globalThis.__andEmit = (_, state) => void on.previews.push(state);
});
afterEach(async () => {
  tv.stop();
  tv.previewStop();
  await control.heal(on.user);
});

export const channel = (id = samples.live, more: Partial<PlayItem> = {}): PlayItem => ({
  id: `c${id}`,
  name: `Chaîne ${id}`,
  url: `${provider.url}/live/${on.user}/${account.p}/${id}.ts`,
  live: true,
  type: "live",
  ...more,
});
export const film = (more: Partial<PlayItem> = {}): PlayItem => ({
  id: "f",
  name: "Film",
  url: `${provider.url}/movie/${on.user}/${account.p}/${samples.mp4}.mp4`,
  live: false,
  type: "film",
  ...more,
});

export const play = (item: PlayItem, more: Partial<PlayerRequest> = {}): void =>
  tv.play({ item, pos: 0, list: [], skip: 10, ...more } as PlayerRequest);
export function preview({ id, name, url }: PlayItem, once = false): void {
  const box = { x: 20, y: 10, w: 160, h: 90, r: 8, bg: "#000", vw: innerWidth, vol: 0, dec: "auto", alt: "" };
  tv.preview({ ...box, id, name, url, once });
}

/** The kinds of what was told, without what is told all the time. */
export const kinds = (): string[] =>
  on.told.map((e) => e.t).filter((t) => !["stat", "q", "perf"].includes(t));
/** What comes, comes on any machine. */
export const soon = <T>(f: () => T) => vi.waitUntil(f, { timeout: 50_000, interval: 20 });
export const until = (t: PlayerEvent["t"]) => soon(() => on.told.find((e) => e.t === t));
export const video = (): HTMLVideoElement => document.querySelector(".tvp video:not(.spare)")!;
