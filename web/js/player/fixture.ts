import { afterEach, beforeEach, inject, vi } from "vitest";
import { remote } from "../../../test/provider/remote";
import { DEF_OPT, S } from "../store";
import type { PlayItem } from "../types/playback";
import { Player } from "./engine";
import type { PlayerSignals } from "./types";

export const provider = inject("provider");
export const control = remote(provider);
export const { samples } = provider;

/** The player of the running test and its account, which allows one connection. */
export let p: Player;
export let user: string;
let said: [keyof PlayerSignals, unknown][];
let n = 0;

beforeEach(() => {
  user = `demo-one-${crypto.randomUUID().slice(0, 8)}${++n}`;
  const video = document.createElement("video");
  document.body.append(video);
  p = new Player(video);
  said = [];
  for (const name of ["recover", "fail", "warn", "dead", "afx", "freeze"] as const)
    p.on(name, (data) => said.push([name, data]));
  p.on("mode", () => said.push(["mode", p.mode]));
});
afterEach(async () => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  p.dispose();
  p.v.remove();
  Object.assign(S.o, DEF_OPT);
  await control.heal(user);
});

const pass = provider.account.p;
export const live = (id = samples.live, ext = ".ts") => `${provider.url}/live/${user}/${pass}/${id}${ext}`;
export const film = (id = samples.mp4, ext = "mp4") => `${provider.url}/movie/${user}/${pass}/${id}.${ext}`;
/** The same channel as playlists name it. */
export const bare = () => `${provider.url}/${user}/${pass}/${samples.live}`;

export const item = (url: string, more: Partial<PlayItem> = {}): PlayItem => {
  const vod = url.includes("/movie/");
  return { id: url, name: "Essai", url, type: vod ? "film" : "live", live: !vod, ...more };
};

/** The next picture on the screen. */
export const picture = () => new Promise((done) => p.v.requestVideoFrameCallback(done));
/** What the player told by this event, in order. */
export const told = (name: keyof PlayerSignals) => said.filter(([k]) => k === name).map(([, data]) => data);
export const until = (f: () => unknown, timeout = 15_000) => vi.waitUntil(f, { timeout, interval: 20 });
