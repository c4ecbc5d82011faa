import { test as base, inject, vi } from "vitest";
import { remote } from "../../../test/provider/remote";
import type { PlayItem } from "../types/playback";
import { Player } from "./engine";
import type { PlayerSignals } from "./types";

export const provider = inject("provider");
export const control = remote(provider);
export const { samples } = provider;

export const item = (url: string, more: Partial<PlayItem> = {}): PlayItem => {
  const vod = /\/(movie|timeshift)\//.test(url);
  return { id: url, name: "Essai", url, type: vod ? "film" : "live", live: !vod, ...more };
};

// Long enough for any machine. What is waited for comes sooner.
vi.setConfig({ testTimeout: 60_000, maxConcurrency: 12 });
export const until = (f: () => unknown) => vi.waitUntil(f, { timeout: 50_000, interval: 20 });

function makeStage() {
  const user = `demo-one-${crypto.randomUUID().slice(0, 8)}`;
  const v = document.createElement("video");
  document.body.append(v);
  const p = new Player(v);
  const said: [keyof PlayerSignals, unknown][] = [];
  for (const name of ["recover", "fail", "warn", "dead", "afx", "freeze"] as const)
    p.on(name, (data) => said.push([name, data]));
  p.on("mode", () => said.push(["mode", p.mode]));

  // A name of its own for the server: browsers open only six connections to each.
  const url = provider.url.replace("127.0.0.1", `${user}.localhost`);
  const pass = provider.account.p;
  return {
    p,
    /** An account that allows one connection. */
    user,
    url,
    live: (id = samples.live, ext = ".ts") => `${url}/live/${user}/${pass}/${id}${ext}`,
    film: (id = samples.mp4, ext = "mp4") => `${url}/movie/${user}/${pass}/${id}.${ext}`,
    /** An hour of a channel, from two hours ago. */
    replay: () => {
      const start = new Date(Date.now() - 7_200_000).toISOString().slice(0, 16).replace("T", ":");
      return `${url}/timeshift/${user}/${pass}/60/${start.replace(/:(\d\d)$/, "-$1")}/${samples.archive}.m3u8`;
    },
    /** A channel as playlists name it. */
    bare: () => `${url}/${user}/${pass}/${samples.live}`,
    /** One that looks like a stream, and has a playlist. */
    hidden: () => `${url}/voir/${user}/${samples.live}.ts`,
    /** The next picture on the screen. */
    picture: () => new Promise((done) => v.requestVideoFrameCallback(done)),
    /** What the player told by this event, in order. */
    told: (name: keyof PlayerSignals) => said.filter(([k]) => k === name).map(([, data]) => data),
  };
}
export type Stage = ReturnType<typeof makeStage>;

/** Gives each test a player and an account of its own, so that tests can run side by side. */
export const test = base.extend<{ on: Stage }>({
  // biome-ignore lint/correctness/noEmptyPattern: Vitest reads the names from here
  on: async ({}, use) => {
    const stage = makeStage();
    await use(stage);
    stage.p.dispose();
    stage.p.v.remove();
    await control.heal(stage.user);
  },
});
