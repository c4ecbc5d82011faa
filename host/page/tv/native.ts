import type { NativeHost, OpName } from "../../../web/js/types/host";
import { askText } from "../../../web/tv/ui/field";
import { offers, run, runNow, start } from "../common";
import type { TvPlayer } from "./types";

/* The object that a device gives to its page: the bridge makes of it what pages know. */

const list = (json: string): unknown[] => JSON.parse(json).map((a: unknown) => a ?? undefined);

const environment = () => ({
  tv: true,
  w: innerWidth,
  h: innerHeight,
  lowMem: ((navigator as { deviceMemory?: number }).deviceMemory ?? 8) <= 2,
  // A browser doesn't tell whether a screen reader listens, and speaking to none costs nothing.
  a11y: true,
  model: "PC",
  version: start.version,
  webview: Number(/Chrome\/(\d+)/.exec(navigator.userAgent)?.[1] ?? 100),
  actAt: Math.round(performance.timeOrigin),
  procAt: Math.round(performance.timeOrigin),
});

const MODULE = "/tvplayer.js";
let loading: Promise<unknown> | undefined;
let waits = false;

/** The page goes on between the module's own work and that of its first order: a slow device stands still for each. */
async function load(): Promise<void> {
  waits = true;
  try {
    await import(/* @vite-ignore */ MODULE);
    await new Promise((done) => setTimeout(done));
  } finally {
    waits = false;
  }
}

/** Gives the player an order: at once when its module is there, else in turn when it has come. */
export function player(order: (player: TvPlayer) => void, failed?: () => void): void {
  const ready = globalThis.__vynTvPlayer;
  if (ready && !waits) order(ready);
  else {
    loading ??= load();
    loading
      .then(() => order(globalThis.__vynTvPlayer!))
      .catch((e) => {
        loading = undefined;
        console.error(e);
        failed?.();
      });
  }
}

const native: NativeHost = {
  env: () => JSON.stringify(environment()),
  call(id, method, args) {
    run(method as OpName, list(args)).then(
      (result) => globalThis.__andRes(id, true, result),
      (e: Error) => globalThis.__andRes(id, false, e.message),
    );
  },
  sync: (method, args) => JSON.stringify(runNow(method as OpName, list(args)) ?? null),
  player: (request) =>
    player(
      (p) => p.play(JSON.parse(request)),
      () => globalThis.__andPl?.({ t: "closed" }),
    ),
  playerStop: () => player((p) => p.stop()),
  exitApp: () => void run("app:quit", []),
  // The first screen is drawn: a good moment to fetch the player before it is needed.
  booted: () => void setTimeout(player, 1500, () => {}),
  playerState: (json) => player((p) => p.say(JSON.parse(json))),
  preview: (json) => player((p) => p.preview(JSON.parse(json))),
  previewHold: () => player((p) => p.previewHold()),
  previewStop: () => player((p) => p.previewStop()),
  prompt(id, json) {
    const request = JSON.parse(json);
    const live = request.live ? (text: string) => globalThis.__andPromptLive(id, text) : undefined;
    void askText(request, live).then((text) => globalThis.__andPrompt(id, text));
  },
};

globalThis.VynAndroid = native;
if (offers("tx:probe"))
  globalThis.tx = {
    probe: (url) => run("tx:probe", [url]) as never,
    prefetch: (url) => run("tx:prefetch", [url]) as never,
    begin: (query) => run("tx:begin", [query]) as never,
  };
