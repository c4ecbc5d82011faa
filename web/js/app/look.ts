import { hear } from "../changes";
import { type SaverWeather, saverHtml, saverPaint } from "../lib/saverview";
import { THEMES } from "../lib/themes";
import { opt, S } from "../store";
import { $, lum } from "../util";
import { ctx, provide } from "./ctx";

declare module "./ctx" {
  interface Core {
    /** Weather now, for the screensaver. */
    weatherNow?(): Promise<SaverWeather | null>;
  }
}

declare global {
  /** Applies the choice of the night mode at once. */
  var __nightTick: (() => void) | undefined;
}

let low: boolean | undefined;

/** A modest device: effects are lighter and pictures smaller. */
export function lowDevice(): boolean {
  const memory = (navigator as { deviceMemory?: number }).deviceMemory;
  low ??= (memory !== undefined && memory <= 2) || !!globalThis.android?.env().lowMem;
  return low;
}

/** The address through which a picture is shown: the host's cache, at the width that the screen needs. */
export function imgSrc(src: string | undefined, w?: number): string {
  const host = globalThis.appx;
  if (!src || !host || !opt("imgCache") || !/^https?:/i.test(src)) return src ?? "";
  const base = host.imgScheme && !globalThis.android ? "vynimg://i/" : "/img";
  const scale = (devicePixelRatio > 1.4 ? 2 : 1) * (document.body.classList.contains("lite") ? 0.7 : 1);
  return `${base}?u=${encodeURIComponent(src)}${w ? `&w=${Math.round(w * scale)}` : ""}`;
}

// Colours, sizes and effects

const systemLight = matchMedia("(prefers-color-scheme: light)");

/** True while the light theme of the day replaces the user's colours. */
export function dayTheme(): boolean {
  const hour = new Date().getHours();
  const choice = opt("themeAuto");
  return choice === "system" ? systemLight.matches : choice === "hours" && hour >= 7 && hour < 19;
}

const day = { bg: "#f4f1ec", tx: "#1d2433" };

/** Body classes, each with the test that sets it. `lite` comes with two of them. */
const CLASSES: Record<string, (s: { light: boolean; lite: boolean; safe: boolean }) => boolean> = {
  light: ({ light }) => light,
  compact: () => opt("density") === "compact",
  noanim: ({ lite, safe }) => lite || safe || !opt("anim") || opt("motion") === "reduce",
  noblur: ({ lite, safe }) => lite || safe || !opt("blur"),
  noglow: ({ safe }) => safe || !opt("glow"),
  nologos: () => !opt("logos"),
  nonow: () => !opt("nowOn"),
  noprog: () => !opt("progOn"),
  "f-sora": () => opt("font") === "sora",
  "f-system": () => opt("font") === "system",
  hc: () => opt("contrast"),
  tv: () => opt("tvMode"),
  nocnt: () => !opt("catCount"),
  nonum: () => !opt("showNum"),
  "motion-full": () => opt("motion") === "full",
  ctitle: () => opt("ctitle"),
  lite: ({ lite }) => lite,
  nogrp: () => S.w1 < 20,
  andnat: () => !!globalThis.android && opt("andEngine") !== "web",
};

/** Text on a colour: dark or white, whichever stands out more. */
const onColor = (color: string): string =>
  (lum(color) + 0.05) ** 2 > 1.05 * (lum(INK) + 0.05) ? INK : "#ffffff";
const INK = "#1a0f08";

/** Effects that are gone; a backup or another device may still bring their options. */
const RETIRED = ["ambi", "halo"];

let shownSizes = "";

/** Brings the page in line with every setting of its look. Cheap: it writes style variables and classes only. */
export function applyAll(): void {
  for (const option of RETIRED) Reflect.deleteProperty(S.o, option);
  const root = document.documentElement;
  const isDay = dayTheme();
  const { bg, tx } = isDay ? day : S;
  const theme =
    !isDay && S.th && Object.hasOwn(THEMES, S.th) ? THEMES[S.th as keyof typeof THEMES] : undefined;
  // Panels go with their theme's background: one changed by hand has none.
  const panels = theme?.bg === bg ? theme : undefined;
  const px = (n: number) => `${n}px`;
  const variables: Record<string, string | undefined> = {
    "--a": S.acc,
    "--bg": bg,
    "--tx": tx,
    "--p1": panels?.p1,
    "--p2": panels?.p2,
    "--p3": panels?.p3,
    "--mu": panels?.mu,
    "--on-a": onColor(S.acc),
    "--r": px(opt("radius")),
    "--poster": px(opt("poster")),
    "--w1": px(S.w1),
    "--w2": px(S.w2),
    "--stage-h": String(opt("stageVh")),
  };
  for (const [name, value] of Object.entries(variables)) {
    if (value === undefined) root.style.removeProperty(name);
    else root.style.setProperty(name, value);
  }

  const now = {
    light: lum(bg) > 0.35,
    lite: (lowDevice() || !!opt("autoLite")) && opt("motion") !== "full",
    safe: !!ctx.safe,
  };
  for (const [name, test] of Object.entries(CLASSES)) document.body.classList.toggle(name, !!test(now));

  const zoom = (S.z || 1) * (opt("tvMode") ? 1.3 : 1);
  if (globalThis.appx?.zoom) globalThis.appx.zoom(zoom);
  else root.style.setProperty("zoom", zoom === 1 ? "" : String(zoom));

  const video = ctx.V;
  if (video) {
    video.volume = Math.max(0, Math.min(1, opt("vol")));
    video.muted = opt("muted");
    ctx.updVol();
    applyAspect();
  }
  ctx.subStyle();
  ctx.syncPower();

  // A windowed list goes by the height that its items had.
  const sizes = [opt("poster"), opt("density"), opt("font"), zoom].join();
  if (ctx.vw && sizes !== shownSizes) ctx.renderChs(true);
  shownSizes = sizes;
}

/** How the picture fills the stage. */
export function applyAspect(): void {
  const fit: Record<string, string> = { fill: "cover", stretch: "fill" };
  const aspect = opt("aspect");
  ctx.V.style.objectFit = fit[aspect] ?? "contain";
  ctx.V.style.transform = aspect === "zoom" ? "scale(1.15)" : "";
}

function nightTick(): void {
  const hour = new Date().getHours();
  document.body.classList.toggle("night", opt("nightMode") === "auto" && (hour >= 22 || hour < 7));
}

// Screensaver

/** Time without a gesture until it shows, 0 for never. An Android device puts its screen to sleep by itself. */
function saverDelay(): number {
  if (globalThis.android) return 0;
  const minutes = opt("saverMin");
  return (minutes > 0 ? minutes : opt("saver") === "off" ? 0 : 5) * 60_000;
}

const busy = (): boolean =>
  document.hidden ||
  ctx.isPlaying() ||
  document.body.classList.contains("mvon") ||
  !!$("dialog[open], #alock, #curfew, #stime");

let saver: HTMLElement | undefined;
let idle: ReturnType<typeof setTimeout> | undefined;
let painting: ReturnType<typeof setInterval> | undefined;

function wait(): void {
  clearTimeout(idle);
  const ms = saverDelay();
  if (ms) idle = setTimeout(showSaver, ms);
}

function showSaver(): void {
  if (saver || busy() || !saverDelay()) return;
  const face = Object.assign(document.createElement("div"), { id: "saver", ariaHidden: "true" });
  face.append(saverHtml());
  saver = face;
  document.body.append(face);
  let weather: SaverWeather | null = null;
  let turn = 0;
  const paint = () => saverPaint(face, weather, turn++ % 3 === 0);
  paint();
  painting = setInterval(paint, 20_000);
  ctx
    .weatherNow?.()
    .then((w) => {
      weather = w;
      if (saver === face) saverPaint(face, w, false);
    })
    .catch(() => {});
}

function wake(): void {
  clearInterval(painting);
  saver?.remove();
  saver = undefined;
  wait();
}

/** Everything of the look that happens by itself. */
export function installLook(): void {
  hear("look", applyAll);
  systemLight.addEventListener("change", () => opt("themeAuto") === "system" && applyAll());
  let wasDay: boolean | undefined;
  setInterval(() => {
    nightTick();
    if (opt("themeAuto") !== "hours" || dayTheme() === wasDay) return;
    wasDay = dayTheme();
    applyAll();
  }, 60_000);
  globalThis.__nightTick = nightTick;
  nightTick();

  // Phones make room for the picture while there is one.
  for (const change of ["loadstart", "emptied"])
    ctx.V.addEventListener(change, () => document.body.classList.toggle("playing", !!ctx.curUrl()));

  for (const gesture of ["pointermove", "pointerdown", "keydown", "wheel", "touchstart"])
    addEventListener(gesture, wake, { capture: true, passive: true });
  setInterval(() => busy() && wake(), 30_000);
  wait();
}

provide({ applyAll, applyAspect, imgSrc });
