import { hear } from "../../js/changes";
import { decimal } from "../../js/lib/locale";
import { normName } from "../../js/lib/names";
import { summary } from "../../js/lib/perf";
import { serverName, srcLabel } from "../../js/lib/sources";
import { createTelem, type TelemetryClient, type TelemetryHooks } from "../../js/lib/telem";
import { HOUR } from "../../js/lib/units";
import { request } from "../../js/net";
import { opt, S } from "../../js/store";
import type { DeviceEnv } from "../../js/types/host";
import type { DeviceTold, SubSummary } from "../../js/types/telemetry";
import { connect } from "./telemetryqueue";

/*
 * The maker's panel, as every face of the program reaches it. What is told there, and what a command does, is each
 * face's own.
 */

/** Where the panel is. An address in the storage goes before the option: for trials. */
function panel(): { url: string; key: string } {
  const typed = (localStorage.getItem("vynPanelUrl") || opt("panelUrl")).trim().replace(/\/+$/, "");
  return { url: !typed || /^https?:/i.test(typed) ? typed : `https://${typed}`, key: opt("panelKey").trim() };
}

/** What differs between the faces. `harmless`: failed promises that are no errors of ours. */
type Hooks = Omit<TelemetryHooks, "panel" | "enabled" | "ask" | "subs" | "perf"> & { harmless: RegExp };

/** Starts telling, for those who agreed. It runs once; what happened before follows with the first heartbeat. */
export function startTelem({ harmless, ...hooks }: Hooks): TelemetryClient {
  const made = createTelem({
    ...hooks,
    panel,
    enabled: () => opt("telemetry"),
    ask: request,
    subs,
    async perf() {
      const img = await globalThis.appx?.imgPerf?.().catch(() => undefined);
      return { ...summary(), ...(img && { img }) };
    },
  });
  connect(made);

  addEventListener("error", ({ message, error, filename, lineno }) => {
    if (message && !/ResizeObserver|Script error/.test(message))
      made.jsError(message, error?.stack || `${filename}:${lineno}`);
  });
  addEventListener("unhandledrejection", ({ reason }) => {
    if (reason?.message && !harmless.test(reason.message))
      made.jsError(`promesse : ${reason.message}`, reason.stack);
  });
  made.start(25_000);
  // Without an address, or while it is off, no heartbeat is due.
  hear("option", (k) => /^(?:panelUrl|panelKey|telemetry)$/.test(k) && void made.flush());
  made.ev("boot", { ms: Math.round(performance.now()) });
  return made;
}

/** What an Android device says of itself. */
export function deviceOf(env: DeviceEnv, google: string, lists: number): DeviceTold {
  const { w, h, density = 1, ram, lowMem } = env;
  const mem = [ram && `${decimal(ram / 1024)} Go`, lowMem && (ram ? "(faible)" : "faible")];
  return {
    brand: env.brand ?? "",
    model: env.model ?? "",
    os: `Android ${env.release || env.sdk || "?"}`,
    google,
    info: {
      mem: mem.filter(Boolean).join(" "),
      vdec: env.vdec ?? 0,
      screen: w && h ? `${Math.round(w * density)}×${Math.round(h * density)}` : "",
      webview: env.webview,
      lists,
      freeMB: env.freeMB ?? 0,
      totalMB: env.totalMB ?? 0,
    },
  };
}

/** A text by which the panel tells subscriptions apart without knowing them. */
function keyOf(text: string): string {
  let h = 5381;
  for (let i = 0; i < text.length; i++) h = (Math.imul(h, 33) + text.charCodeAt(i)) >>> 0;
  return h.toString(36);
}

function subs(): SubSummary[] {
  return S.srcs
    .filter((s) => s.on !== false && s.kind !== "m3u")
    .map((s) => {
      const xt = s.kind === "xt";
      const server = (xt ? s.h : s.url) ?? "";
      return {
        k: keyOf([s.id, server, xt ? s.u : ""].join("|")),
        label: srcLabel(s),
        host: serverName(server),
        base: xt && server ? `${server.replace(/\/+$/, "")}/` : "",
        exp: s.info?.exp ?? 0,
        maxc: s.info?.maxc ?? 0,
        active: s.info?.act ?? 0,
      };
    });
}

// Commands

const AGAIN = 30_000;
const LONGEST = 4 * HOUR;

/** While something plays, leaves an act to the end of that, or to four hours later. False when nothing plays: act now. */
export function putOff(playing: () => boolean, act: () => unknown): boolean {
  if (!playing()) return false;
  const since = Date.now();
  const timer = setInterval(() => {
    if (playing() && Date.now() - since < LONGEST) return;
    clearInterval(timer);
    act();
  }, AGAIN);
  return true;
}

/** What somebody means by a name: the item that is called so, else one whose name begins with it, or holds it. */
export function called<T>(items: readonly T[], nameOf: (item: T) => string, query: string): T | undefined {
  const wanted = normName(query.trim());
  if (!wanted) return;
  const names = items.map((item) => normName(nameOf(item)));
  const fits = [
    (name: string) => name === wanted,
    (name: string) => name.startsWith(wanted),
    (name: string) => name.includes(wanted),
  ];
  const at = fits.map((fit) => names.findIndex(fit)).find((i) => i >= 0);
  return at === undefined ? undefined : items[at];
}

/** What the panel has the user read. */
export const messageOf = (arg: unknown): string => String(arg ?? "").slice(0, 300);

/** Carries out a command of the face's own list, and no other. */
export const runCommand = async (
  list: Readonly<Record<string, (arg: unknown) => string | Promise<string>>>,
  cmd: string,
  arg: unknown,
): Promise<string> => (Object.hasOwn(list, cmd) ? list[cmd]!(arg) : "action inconnue");

/** Loads the page again a little later, so that the panel hears of it first. */
export function restartSoon(stop: () => unknown): string {
  setTimeout(() => {
    try {
      stop();
    } catch {}
    setTimeout(() => location.reload(), 800);
  }, 5000);
  return "redémarrage dans 5 s";
}
