import "../../web/js/polyfills";
import { player } from "./tv/native";
import "../../web/android-bridge";
import { hash } from "../../web/js/lib/hash";
import { KEYBOARD } from "../../web/js/lib/remotekeys";
import { recordingAt } from "../../web/js/lib/streams";
import { enlarge } from "../../web/js/page/enlarge";
import {
  type Appx,
  type EVENT_MEMBERS,
  type EventName,
  HOST_MEMBERS,
  type HostEvents,
  type OpName,
  SYNC_MEMBERS,
} from "../../web/js/types/host";
import type { PlayerRequest } from "../../web/js/types/playback";
import { typing } from "../../web/tv/ui/field";
import { emit, offers, onEvent, openTab } from "./common";
import { remoteControl } from "./tv/keys";
import { voice } from "./tv/voice";

/*
 * A television's native side, played by a PC: the television page reaches this host through the same bridge as on
 * a real device. It runs before the page's modules.
 */

/** The keys that a phone has. What there is to know of an item stands in its menu. */
const KEYS = new Map([
  ...["up", "down", "left", "right", "ok", "menu"].map((key) => [`key:${key}`, key] as const),
  ["key:info", "long"],
]);

/** Plays a file of the recorder. It belongs to no list, and the page has no say in how. */
async function openRecording(name: string, pos = 0): Promise<void> {
  const url = recordingAt(location.origin, name);
  const title = name.replace(/\.\w+$/, "");
  const request: PlayerRequest = {
    item: { id: `r${hash(name)}`, name: title, url, live: false, type: "film" },
    ...{ pos, list: [], skip: 10, audioLang: "fr", stability: "stable", tshift: false, normalize: "off" },
    ...{ avOffset: 0, subSize: 100, introSkip: 0, autoNext: false, osKey: "", osLang: "" },
  };
  player((p) => p.play(request));
}

/** The multiview. It asks for the player's module, which may still be on its way. */
const mvOpen: Appx["mvOpen"] = (items) =>
  new Promise((answer, refuse) =>
    player(
      (p) => answer(p.many(items)),
      () => refuse(new Error("lecteur absent")),
    ),
  );

/** The bridge offers every member that some device has; what this host can't do must be absent, as in any page. */
function withdraw(): void {
  const page = globalThis as unknown as Record<string, Record<string, unknown> | undefined>;
  const { appx } = page;
  // Looked up one by one: copying the page would read its layout too, and wait for the style sheet.
  const inside: Record<string, unknown> = { remote: appx?.["remote"], cast: appx?.["cast"], page };
  for (const table of [HOST_MEMBERS, SYNC_MEMBERS] as Record<string, Record<string, OpName>>[])
    for (const [object, members] of Object.entries(table)) {
      const place = (inside[object] ?? page[object]) as Record<string, unknown> | undefined;
      for (const [member, name] of Object.entries(members)) if (!offers(name)) delete place?.[member];
    }

  const served = (object: keyof typeof HOST_MEMBERS) => Object.values(HOST_MEMBERS[object]).some(offers);
  for (const object of ["remote", "cast"] as const) if (!served(object)) delete appx?.[object];
  for (const object of ["rec", "gsync"] as const) if (!served(object)) delete page[object];
  delete appx?.["onMemLow" satisfies keyof typeof EVENT_MEMBERS.appx];
  // It would press Escape, which is the Back key here. The page brings its own.
  delete page["__andBack"];
}

/** Keeps the page as wide as it declares to be. */
function scalePage(): void {
  const meta = document.querySelector<HTMLMetaElement>("meta[name=viewport]")!;
  const scale = () => enlarge(Number(/width=(\d+)/.exec(meta.content)?.[1]) || 1920);
  new MutationObserver(scale).observe(meta, { attributes: true });
  addEventListener("resize", scale);
  scale();
}

onEvent((channel: EventName, data) => globalThis.__andEmit?.(channel, data as never));

function press(key: string, repeat: number): void {
  const on = globalThis.__vynTvPlayer;
  if (on?.open()) on.key(key, repeat);
  else globalThis.__tvKey?.(key, repeat);
}

function back(long: boolean): void {
  const on = globalThis.__vynTvPlayer;
  if (on?.open()) on.back(long);
  else if (!long) globalThis.__andBack?.();
}

/** An open field has the keys, whoever presses them. */
function toField(name: string): void {
  const key = name === "back" ? "Escape" : [...KEYBOARD].find(([, k]) => k === name)?.[0];
  const init = { key, bubbles: true, cancelable: true };
  if (key) document.activeElement?.dispatchEvent(new KeyboardEvent("keydown", init));
}

// A phone has the keys of the remote control, and orders for the player. What the page itself does, it hears too.
onEvent((channel, data) => {
  const on = globalThis.__vynTvPlayer;
  if (channel === "remote:sub" && on?.open()) {
    const { name, text } = data as HostEvents["remote:sub"];
    on.subtitles(name, text);
  }
  if (channel !== "remote:cmd") return;
  const asked = String(data);
  if (typing() && asked.startsWith("key:")) return toField(asked.slice(4));
  const key = KEYS.get(asked);
  if (asked === "key:back") back(false);
  else if (key && !(on?.open() && asked === "key:info")) press(key, 0);
  else on?.order(asked);
});

/** Loads the page again, once nobody watches a film. */
function startAnew(): void {
  if (globalThis.__vynTvPlayer?.open()) setTimeout(startAnew, 5000);
  else location.reload();
}

onEvent((channel, data) => {
  if (channel === "g:visit") openTab(data as HostEvents["g:visit"]);
  // What the host offers is known from the first moment of a page.
  if (channel === "g:client") startAnew();
});

remoteControl(
  press,
  back,
  // A long press leaves the player, a short one may change the channel.
  () => !!globalThis.__vynTvPlayer?.open(),
);

document.addEventListener("visibilitychange", () => {
  if (document.visibilityState === "visible") return globalThis.__vynShow?.();
  emit("app:pause", undefined);
  globalThis.__vynHide?.();
});

withdraw();
Object.assign(globalThis.appx!, voice, { mvOpen });
if (globalThis.rec) Object.assign(globalThis.rec, { open: openRecording });
scalePage();
