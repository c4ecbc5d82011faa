import type { CatalogItem } from "../../js/types/catalog";
import { C } from "../ctx";
import { byNumber, D, zapFrom } from "../data";
import { $, back, depth, keyed, onAnyKey, toast } from "../ui";
import { closeLayers, current, stay, wholeList } from "./shell";

declare module "../ctx" {
  interface TvCtx {
    openGrid(c?: CatalogItem): void;

    /** Closes the screensaver. False when none was shown. */
    wake(): boolean;
  }
}

/** The channel selected on the screen in front, when that lists channels. */
function selected(): { c?: CatalogItem; inList: boolean } {
  const page = current();
  const zone = page?.z["chans"];
  return { c: zone?.n ? (zone.item(zone.i) as CatalogItem) : undefined, inList: page?.cur === "chans" };
}

/** A number is looked up when no digit has followed for this long. */
const TYPING = 1500;
let digits = "";
let typing: ReturnType<typeof setTimeout> | undefined;

function digit(d: string): boolean {
  if (depth() > 1 || !D.live.length) return false;
  digits = (digits + d).slice(-4);
  const el = $("#numov")!;
  el.textContent = digits;
  el.classList.add("show");
  clearTimeout(typing);
  typing = setTimeout(dial, TYPING);
  return true;
}

function hangUp(): void {
  clearTimeout(typing);
  digits = "";
  $("#numov")!.classList.remove("show");
}

/** A number is being typed. What has opened over the screen since ends that. */
function dialling(): boolean {
  if (digits && depth() > 1) hangUp();
  return !!digits;
}

async function dial(): Promise<void> {
  if (!dialling()) return;
  const shown = digits;
  hangUp();
  // The short list of a start has few channels, with other numbers.
  if (D.quick && !(await wholeList())) return;
  const c = byNumber(Number(shown));
  if (c) C.playLive(c, zapFrom(c));
  else toast(`Aucune chaîne n° ${shown}`, "warn");
}

/** Whatever is open makes room for it. */
const instead = (f: () => unknown): boolean => {
  closeLayers();
  f();
  return true;
};

function guide(): boolean {
  return instead(() => C.openGrid(selected().c));
}

function record(): boolean {
  const { c, inList } = selected();
  if (!C.recToggle || !c || !inList || depth() > 1) return false;
  void C.recToggle(c, false);
  return true;
}

const KEYS = new Map<string, () => boolean>([
  ["search", () => instead(C.quickSearch)],
  [
    "voice",
    () => {
      void C.voiceKey();
      return true;
    },
  ],
  ["guide", guide],
  ["green", guide],
  ["rec", record],
  ["red", record],
  ["blue", () => instead(() => C.go("settings"))],
  [
    "menu",
    () => {
      if (depth() > 1 || current()?.cur !== "rail") return false;
      C.go("settings");
      return true;
    },
  ],
]);

/** The Back key of the remote. False when nothing is left to close: the host may offer to leave. */
function backKey(): boolean {
  keyed();
  if (C.wake() || stay()) return true;
  if (!dialling()) return back();
  hangUp();
  return true;
}

/** These act once, however long they are held. */
function key(k: string, rep: number): boolean {
  const typed = /^d(\d)$/.exec(k)?.[1];
  const act = KEYS.get(k);
  if (k === "ok" && dialling()) void dial();
  else if (!typed && !act) return false;
  // Whose screens they lead to isn't said yet.
  else if (act && C.entering) return true;
  else if (!rep) return typed ? digit(typed) : act!();
  return true;
}

export function installKeys(): void {
  onAnyKey(key);
  globalThis.__andBack = backKey;
}
