/*
 * Runs before a page's modules on Android devices, and on a PC that plays one. It turns the native object
 * `VynAndroid` into the host objects that pages know, and does in the page what only this host needs: it
 * quiets media in the background, scales the page, lays out the header of phones and answers the Back key.
 */
import { phoneBar } from "./js/page/phonebar";
import {
  type Android,
  type Appx,
  type DeviceEnv,
  EVENT_MEMBERS,
  type Gsync,
  HOST_MEMBERS,
  type NativeHost,
  type Rec,
  SYNC_MEMBERS,
} from "./js/types/host";

type Listener = (data: unknown) => void;
type Settle = [resolve: (v: unknown) => void, reject: (e: Error) => void];
type Table = Readonly<Record<string, string>>;

if (globalThis.VynAndroid) {
  phoneLayout(hostObjects(globalThis.VynAndroid));
  backgroundPause();
  backKey();
}

interface Device {
  env(): DeviceEnv;
  /** Called each time the host describes the device anew. */
  onEnv(f: Listener): void;
}

/** The host objects, and the two functions through which the host answers and speaks. */
function hostObjects(native: NativeHost): Device {
  const pending = new Map<string, Settle>();
  const listeners = new Map<string, Listener[]>();
  let calls = 0;
  let zoom = 1;
  let env: DeviceEnv = {};
  try {
    env = JSON.parse(native.env()) || {};
  } catch {
    // A host that can't describe the device: everything counts as unknown.
  }

  // The host reads lists of a fixed length, an absent argument being null.
  const list = (args: unknown[], length: number) =>
    JSON.stringify(Array.from({ length }, (_, i) => args[i] ?? null));
  const THREE = ["file:save", "upd:download"];

  const asked =
    (op: string) =>
    (...args: unknown[]) =>
      new Promise((...settle: Settle) => {
        const id = String(++calls);
        pending.set(id, settle);
        native.call(id, op, list(args, THREE.includes(op) ? 3 : 2));
      });

  const atOnce = (op: string) => (arg: unknown) => {
    try {
      return JSON.parse(native.sync(op, list([arg], 1)));
    } catch {
      return null;
    }
  };

  const heard = (channel: string) => (f: Listener) => {
    listeners.set(channel, [...(listeners.get(channel) ?? []), f]);
  };

  const members = (table: Table, member: (op: string) => unknown) =>
    Object.fromEntries(Object.entries(table).map(([name, op]) => [name, member(op)]));

  const android: Android = {
    tv: !!env.tv,
    env: () => env,
    play: (request) => native.player(JSON.stringify(request)),
    stop: () => native.playerStop(),
    exit: () => native.exitApp(),
  };

  /** A television shows the layout of a 1080p screen, whatever its density. */
  function applyViewport(): void {
    let meta = document.querySelector<HTMLMetaElement>("meta[name=viewport]");
    if (!meta) {
      meta = Object.assign(document.createElement("meta"), { name: "viewport" });
      document.head.append(meta);
    }
    const own = !env.tv && Math.abs(zoom - 1) < 0.01;
    const width = Math.round((env.tv ? 1920 : env.w || 400) / zoom);
    meta.content = own
      ? "width=device-width, initial-scale=1, maximum-scale=1, user-scalable=no"
      : `width=${width}, user-scalable=no`;
  }

  Object.assign(globalThis, members(HOST_MEMBERS.page, asked), {
    android,
    appx: {
      ...members(HOST_MEMBERS.appx, asked),
      ...members(SYNC_MEMBERS.appx, atOnce),
      ...members(EVENT_MEMBERS.appx, heard),
      remote: {
        ...members(HOST_MEMBERS.remote, asked),
        ...members(SYNC_MEMBERS.remote, atOnce),
        ...members(EVENT_MEMBERS.remote, heard),
      },
      cast: members(HOST_MEMBERS.cast, asked),
      zoom(f) {
        zoom = Math.min(2.5, Math.max(0.5, Number(f) || 1));
        applyViewport();
      },
    } satisfies Appx,
    rec: {
      ...members(HOST_MEMBERS.rec, asked),
      ...members(EVENT_MEMBERS.rec, heard),
      relay: true,
    } satisfies Rec,
    gsync: {
      ...members(HOST_MEMBERS.gsync, asked),
      ...members(EVENT_MEMBERS.gsync, heard),
    } satisfies Gsync,
  });

  globalThis.__andRes = (id, ok, result) => {
    const settle = pending.get(id);
    pending.delete(id);
    if (ok) settle?.[0](result);
    else settle?.[1](new Error(String(result)));
  };

  globalThis.__andEmit = (channel, data) => {
    if (channel === "env") {
      env = (data as DeviceEnv | undefined) || env;
      android.tv = !!env.tv;
      applyViewport();
    }
    for (const f of listeners.get(channel) ?? []) {
      try {
        f(data);
      } catch (e) {
        console.error(e);
      }
    }
  };

  applyViewport();
  return { env: android.env, onEnv: heard("env") };
}

/** While the application is in the background nothing of the page plays; what it silenced plays on afterwards. */
function backgroundPause(): void {
  const paused = new Set<HTMLMediaElement | HTMLIFrameElement>();
  let timer: ReturnType<typeof setInterval> | undefined;

  const trailers = () =>
    [...document.querySelectorAll("iframe")].filter((f) =>
      /^https?:\/\/([\w-]+\.)*(youtube|youtube-nocookie|ytimg)\.com\//i.test(f.src),
    );
  const tell = (frame: HTMLIFrameElement, func: "pauseVideo" | "playVideo") =>
    frame.contentWindow?.postMessage(JSON.stringify({ event: "command", func, args: [] }), "*");

  function silence(media: HTMLMediaElement): void {
    media.pause();
    paused.add(media);
  }
  function pass(): void {
    for (const m of document.querySelectorAll<HTMLMediaElement>("video, audio")) if (!m.paused) silence(m);
    for (const f of trailers()) tell(f, "pauseVideo");
  }

  addEventListener(
    "play",
    (e) => {
      if (globalThis.__vynHidden && e.target instanceof HTMLMediaElement) silence(e.target);
    },
    true,
  );

  globalThis.__vynHide = () => {
    if (globalThis.__vynHidden) return;
    globalThis.__vynHidden = true;
    paused.clear();
    pass();
    for (const f of trailers()) paused.add(f);
    timer = setInterval(pass, 1000);
    dispatchEvent(new Event("vyn:hidden"));
  };

  globalThis.__vynShow = () => {
    globalThis.__vynHidden = false;
    clearInterval(timer);
    for (const el of paused) {
      if (!el.isConnected) continue;
      if (el instanceof HTMLMediaElement) el.play().catch(() => {});
      else tell(el, "playVideo");
    }
    paused.clear();
    dispatchEvent(new Event("vyn:shown"));
  };
}

/** The body's classes, the two rows of the header on a narrow screen, and the on-screen keyboard. */
function phoneLayout({ env, onEnv }: Device): void {
  const layout = phoneBar(() =>
    env().tv
      ? [Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY]
      : [innerWidth || env().w || 999, innerHeight || 999],
  );

  function mark(): boolean {
    document.body?.classList.add("android", env().tv ? "atv" : "atouch");
    return !!document.body;
  }
  if (!mark())
    new MutationObserver((_, seen) => mark() && seen.disconnect()).observe(document.documentElement, {
      childList: true,
    });

  let resized: ReturnType<typeof setTimeout> | undefined;
  let full = innerHeight;
  addEventListener("resize", () => {
    clearTimeout(resized);
    resized = setTimeout(layout, 120);
    const low = innerHeight < full * 0.75;
    const open = low && !!document.activeElement?.matches("input, textarea");
    document.body?.classList.toggle("kb", open);
    if (!open) full = Math.max(full * 0.75, innerHeight);
  });
  onEnv(() => setTimeout(layout, 50));
  if (document.readyState === "loading") addEventListener("DOMContentLoaded", layout);
  else layout();
}

/** What the Back key closes, before the application itself. */
function backKey(): void {
  const openDialogs = () => [...document.querySelectorAll<HTMLDialogElement>("dialog[open]")];
  const menus = () => document.querySelectorAll(".pop").length;

  /** Changes whenever an Escape was of use. */
  const look = () =>
    [
      openDialogs().length,
      menus(),
      document.body.className,
      document.getElementById("tr")?.className,
      document.getElementById("det")?.className,
      !!document.fullscreenElement,
      document.querySelectorAll(".ov, .ovl").length,
    ].join("\n");

  globalThis.__andBack = () => {
    if (document.fullscreenElement) {
      document.exitFullscreen().catch(() => {});
      return true;
    }
    const focused = document.activeElement as HTMLElement | null;
    const typing = focused?.matches(
      "textarea, input:not([type=checkbox], [type=radio], [type=range], [type=button])",
    );
    if (typing && document.body.classList.contains("kb")) {
      focused!.blur();
      return true;
    }
    const dialog = openDialogs().pop();
    if (dialog && !menus()) {
      if (dialog.hasAttribute("data-modal")) return true;
      const go = dialog.dispatchEvent(new Event("cancel", { cancelable: true }));
      if (go && dialog.open) dialog.close();
      return true;
    }
    const before = look();
    (focused ?? document.body).dispatchEvent(
      new KeyboardEvent("keydown", {
        key: "Escape",
        code: "Escape",
        keyCode: 27,
        bubbles: true,
        cancelable: true,
      }),
    );
    if (look() !== before) return true;
    if (focused?.matches("input, textarea") && document.activeElement !== focused) return true;
    return !!globalThis.__andBackApp?.();
  };
}
