import { reroute } from "../../web/js/lib/reroute";
import type { EventName, HostEvents, HostOps, OpName } from "../../web/js/types/host";
import type { PageStart } from "../room";

/*
 * The page's side of the host, for every face: operations are carried out here when only a page can, and sent to
 * the host otherwise.
 */

declare global {
  var __vynStart: PageStart;
}

/** Where the page keeps its state. Installed devices have theirs under this name. */
const STATE = "brontv";

export const start = globalThis.__vynStart;
globalThis.__vynRelay = "/relay?u=";
globalThis.__vynDemo = start.demo;
globalThis.__vynOutside = start.outside;
if (start.past && !localStorage.getItem(STATE)) localStorage.setItem(STATE, JSON.stringify(start.past));

type Args<N extends OpName> = Parameters<HostOps[N]>;
type Answer<N extends OpName> = ReturnType<HostOps[N]>;
type Local = { [N in OpName]?: (...args: Args<N>) => Answer<N> | Promise<Answer<N>> };

const GONE = "Vyn TV ne répond plus : relancez-le.";
const headers = { "x-vyn": start.token, "content-type": "application/json" };
const hosted = new Set<string>(start.ops);

/** Asks the host. It rejects with the host's own words. */
export async function ask<N extends OpName>(name: N, ...args: Args<N>): Promise<Answer<N>> {
  const answer = await fetch(`/op/${name}`, { method: "POST", headers, body: JSON.stringify(args) }).catch(
    () => {
      throw new Error(GONE);
    },
  );
  if (!answer.ok) throw new Error((await answer.text()) || GONE);
  if (answer.status === 204) return undefined as Answer<N>;
  const about = answer.headers.get("x-answer");
  if (about === null) return answer.json();
  const rest = JSON.parse(decodeURIComponent(about));
  const body = await answer.blob().catch(() => undefined);
  return (body ? { ...rest, body } : { ok: false, status: 0, body, error: "connexion coupée" }) as Answer<N>;
}

/** Sends without waiting; what was said while the page closes still arrives. */
function send(name: OpName, args: unknown[]): void {
  const body = JSON.stringify(args);
  fetch(`/op/${name}`, { method: "POST", headers, body, keepalive: body.length < 30_000 }).catch(() => {});
}

const told = new Map<string, string | null>();

/** Wraps or unwraps a secret at once. Each is asked for once, since every save of the state asks again. */
function secret(name: "sec:enc" | "sec:dec", text: string): string | null {
  const key = name + text;
  const known = told.get(key);
  if (known !== undefined) return known;
  try {
    const request = new XMLHttpRequest();
    request.open("POST", `/op/${name}`, false);
    for (const [k, v] of Object.entries(headers)) request.setRequestHeader(k, v);
    request.send(JSON.stringify([text]));
    if (request.status !== 200) return null;
    const value: string | null = JSON.parse(request.responseText);
    told.set(key, value);
    if (name === "sec:enc" && value) told.set(`sec:dec${value}`, text);
    return value;
  } catch {
    return null;
  }
}

const listeners: ((channel: EventName, data: unknown) => void)[] = [];

/** Every event, of the host and of the page itself. */
export const onEvent = (f: (channel: EventName, data: unknown) => void): unknown => listeners.push(f);

// Only pages speak with portals.
onEvent((channel, data) => {
  if (channel !== "stk:ask") return;
  const { id, ref } = data as HostEvents["stk:ask"];
  globalThis.__stkAsk?.(id, ref);
});

export function emit<N extends EventName>(channel: N, data: HostEvents[N]): void {
  for (const f of listeners) f(channel, data);
}

/** The video that the user looks at: the largest one on the screen with a picture. */
function shown(): HTMLVideoElement | undefined {
  const size = (v: HTMLVideoElement) => v.clientWidth * v.clientHeight;
  return [...document.querySelectorAll("video")]
    .filter((v) => v.videoWidth && size(v))
    .sort((a, b) => size(b) - size(a))[0];
}

async function picture(): Promise<string | null> {
  const video = shown();
  if (!video) return null;
  const canvas = document.createElement("canvas");
  canvas.width = video.videoWidth;
  canvas.height = video.videoHeight;
  canvas.getContext("2d")?.drawImage(video, 0, 0);
  // It throws for a stream that was played without the relay: that picture isn't ours to read.
  const png = canvas.toDataURL("image/png").split(",")[1];
  return png ? ask("shot:save", png) : null;
}

let awake: WakeLockSentinel | undefined;
let wanted = false;
async function keepAwake(on: boolean): Promise<void> {
  wanted = on;
  if (!on) {
    await awake?.release();
    awake = undefined;
  } else if (document.visibilityState === "visible" && (!awake || awake.released)) {
    awake = await navigator.wakeLock?.request("screen");
    if (!wanted) await awake?.release();
  }
}
// Browsers take the lock back from a hidden page.
document.addEventListener("visibilitychange", () => {
  if (wanted) keepAwake(true).catch(() => {});
});

async function fullScreen(on: boolean): Promise<void> {
  if (!on) return document.fullscreenElement ? document.exitFullscreen() : undefined;
  const enter = () => document.documentElement.requestFullscreen();
  // Browsers want a gesture first: the next one counts.
  await enter().catch(() => {
    const once = () => {
      removeEventListener("pointerup", once, true);
      removeEventListener("keydown", once, true);
      enter().catch(() => {});
    };
    addEventListener("pointerup", once, true);
    addEventListener("keydown", once, true);
  });
}

async function notify({ title, body, tag }: { title: string; body: string; tag: string }): Promise<void> {
  if (Notification.permission === "default") await Notification.requestPermission();
  if (Notification.permission !== "granted") return;
  const icon = document.querySelector<HTMLLinkElement>("link[rel=icon]")?.href;
  new Notification(title, { body, tag, icon }).onclick = () => {
    window.focus();
    emit("notify:click", tag);
  };
}

function download(name: string, text: string, mime = "text/plain"): string {
  const link = document.createElement("a");
  link.href = URL.createObjectURL(new Blob([text], { type: mime }));
  link.download = name;
  link.click();
  setTimeout(() => URL.revokeObjectURL(link.href), 4000);
  return "dossier Téléchargements";
}

/** What draws the page; empty when the page can't tell. */
function graphics(): string {
  const gl = document.createElement("canvas").getContext("webgl");
  const name = gl?.getExtension("WEBGL_debug_renderer_info");
  return gl ? String((name && gl.getParameter(name.UNMASKED_RENDERER_WEBGL)) ?? "?") : "";
}

/** The graphics card does, and not the processor in its place. */
const accelerated = (): boolean => /^(?!.*(swiftshader|llvmpipe|software))./i.test(graphics());

const plays = (codec: string) => MediaSource.isTypeSupported(`video/mp4; codecs="${codec}"`);

/** The window of the detached player. One that is open already takes the next title. */
function popOut(item: unknown): boolean {
  const address = `/popout.html#${encodeURIComponent(JSON.stringify(item))}`;
  return !!window.open(address, "vyn-popout", "popup,width=960,height=540");
}

/** The page that detached a title may have been closed since: all hear of its return, and the one in use takes it. */
const returns = "BroadcastChannel" in window ? new BroadcastChannel("vyn-popback") : undefined;
returns?.addEventListener("message", ({ data }) => emit("pop:back", data));

/** Opens an address in another tab of this browser. */
export const openTab = (url: string): void =>
  void window.open(reroute(url, start.outside), "_blank", "noopener");

/** What only a page can do, or knows. */
const local: Local = {
  "app:info": async () => ({
    ...(await ask("app:info")),
    chrome: /Chrome\/([\d.]+)/.exec(navigator.userAgent)?.[1],
    hw: accelerated(),
    safe: hosted.has("sec:enc"),
  }),
  "sys:info": async () => ({ ...(await ask("sys:info")), gpu: graphics() }),
  "caps:get": async () => ({
    ...(await ask("caps:get")),
    dispW: Math.round(screen.width * devicePixelRatio),
    dispH: Math.round(screen.height * devicePixelRatio),
    hdr: matchMedia("(dynamic-range: high)").matches,
    avc: plays("avc1.640028"),
    hevc: plays("hvc1.1.6.L120.B0"),
    vp9: plays("vp09.00.40.08"),
    av1: plays("av01.0.08M.08"),
    ac3: plays("ac-3"),
    eac3: plays("ec-3"),
    pip: document.pictureInPictureEnabled,
    notif: "Notification" in window && Notification.permission === "granted",
    keystore: hosted.has("sec:enc"),
  }),
  "app:quit": async () => {
    await ask("app:quit");
    window.close();
    location.replace("about:blank");
  },
  "app:relaunch": () => location.reload(),
  "win:full": fullScreen,
  "win:mini": async (on) => {
    if (on) await shown()?.requestPictureInPicture();
    else if (document.pictureInPictureElement) await document.exitPictureInPicture();
  },
  "power:set": keepAwake,
  "pop:out": popOut,
  "pop:back": (id) => returns?.postMessage(id),
  "shot:take": picture,
  "file:save": download,
  ...("Notification" in window && { notify }),
  ...(!hosted.has("open:url") && {
    "open:url": openTab,
  }),
};

/** True when this host really does it. What it doesn't do must be absent in the page. */
export const offers = (name: OpName): boolean => hosted.has(name) || Object.hasOwn(local, name);

/** Carries out an operation, here or in the host. */
export async function run(name: OpName, args: unknown[]): Promise<unknown> {
  const here = local[name] as ((...args: unknown[]) => unknown) | undefined;
  return here ? here(...args) : ask(name, ...(args as never));
}

/** For members that answer at once: only secrets have an answer. */
export function runNow(name: OpName, args: unknown[]): string | null {
  if (name === "sec:enc" || name === "sec:dec") return secret(name, String(args[0]));
  send(name, args);
  return null;
}

/*
 * A browser opens six connections to an address, and each event stream holds one for ever. So one tab listens and
 * tells the others; when it closes, the next takes over.
 */
function listen(tell: (event: [EventName, unknown] | null) => void): void {
  const events = new EventSource(`/events?t=${start.token}`);
  events.onmessage = (e) => tell(JSON.parse(e.data));
  // A refusal for good: the host was started again, and this page's token is of its last run. A page that is being left
  // loses its stream as well, but is gone before it could have the others load anew.
  events.onerror = () => {
    if (events.readyState === EventSource.CLOSED)
      setTimeout(tell, Math.max(1000, 3000 - performance.now()), null);
  };
}

/** Another tab has taken over: phones drive that one. */
let retired = false;
addEventListener("vyn:retired", () => {
  retired = true;
});

const hear = (event: [EventName, unknown] | null) => {
  if (!event) location.reload();
  else if (!retired || !event[0].startsWith("remote:")) for (const f of listeners) f(...event);
};

if (navigator.locks && "BroadcastChannel" in window) {
  const tabs = new BroadcastChannel("vyn-events");
  tabs.onmessage = (e) => hear(e.data);
  void navigator.locks.request("vyn-events", () => {
    listen((event) => {
      tabs.postMessage(event);
      hear(event);
    });
    return new Promise(() => {});
  });
} else listen(hear);
