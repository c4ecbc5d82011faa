import { hear, tell } from "../changes";
import { blend } from "../lib/color";
import { LIGHT, themeOf } from "../lib/themes";
import { BOOT } from "../safemode";
import { opt, S } from "../store";
import { lum, onColor } from "../util";
import { curUrl, V } from "./video";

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

// Colours, sizes and effects

const systemLight = matchMedia("(prefers-color-scheme: light)");

/** True while the light theme of the day replaces the user's colours. */
function dayTheme(): boolean {
  const hour = new Date().getHours();
  const choice = opt("themeAuto");
  return choice === "system" ? systemLight.matches : choice === "hours" && hour >= 7 && hour < 19;
}

const [day] = LIGHT;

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

/** Effects that are gone; a backup or another device may still bring their options. */
const RETIRED = ["ambi", "halo"];

/** Brings the page in line with every setting of its look. Cheap: it writes style variables and classes only. */
export function applyLook(): void {
  for (const option of RETIRED) Reflect.deleteProperty(S.o, option);
  const root = document.documentElement;
  const isDay = dayTheme();
  const { bg, tx } = isDay ? day : S;
  const theme = isDay ? undefined : themeOf(S.th);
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
    // As light as its lightest ground needs: a panel's marked row.
    "--mu": panels && blend(panels.tx, panels.mu, 0.25),
    "--on-a": onColor(S.acc),
    "--r": px(opt("radius")),
    "--poster": px(opt("poster")),
    "--w1": px(S.w1),
    "--w2": px(S.w2),
    "--stage-h": String(opt("stageVh")),
  };
  const zoom = (S.z || 1) * (opt("tvMode") ? 1.3 : 1);
  const own = zoom === 1 || globalThis.appx?.zoom ? "" : String(zoom);
  // The units of the window know nothing of it.
  for (const unit of ["vw", "vh", "vmin"]) variables[`--${unit}`] = own && `calc(1${unit} / ${own})`;
  for (const [name, value] of Object.entries(variables)) {
    if (!value) root.style.removeProperty(name);
    else root.style.setProperty(name, value);
  }

  const now = {
    light: lum(bg) > 0.35,
    lite: (lowDevice() || !!opt("autoLite")) && opt("motion") !== "full",
    safe: BOOT.safe,
  };
  for (const [name, test] of Object.entries(CLASSES)) document.body.classList.toggle(name, !!test(now));

  globalThis.appx?.zoom?.(zoom);
  if (root.style.zoom === own) return;
  root.style.zoom = own;
  // There is another room for everything.
  dispatchEvent(new Event("resize"));
}

function nightTick(): void {
  const hour = new Date().getHours();
  document.body.classList.toggle("night", opt("nightMode") === "auto" && (hour >= 22 || hour < 7));
}

/** Everything of the look that follows the clock and the system. */
export function init(): void {
  systemLight.addEventListener("change", () => opt("themeAuto") === "system" && tell("look"));
  let wasDay: boolean | undefined;
  hear("minute", () => {
    nightTick();
    if (opt("themeAuto") !== "hours" || dayTheme() === wasDay) return;
    wasDay = dayTheme();
    tell("look");
  });
  globalThis.__nightTick = nightTick;
  nightTick();

  // Phones make room for the picture while there is one.
  for (const change of ["loadstart", "emptied"])
    V.addEventListener(change, () => document.body.classList.toggle("playing", !!curUrl()));
}
