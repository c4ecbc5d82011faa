/*
 * Connects the shared engine to this device by handing it the state, two clocks, source operations
 * and callbacks that read options at the moment they are asked. The page has one engine, built on
 * first request and then used by each run to stamp and apply shared data. When a run reports that
 * sources must be reloaded, listeners hear of it first, then the list is drawn and the guide
 * refreshed.
 */
import { trueNow } from "../../common/account/truetime";
import { tell } from "../changes";
import { forgetGone } from "../lib/profile";
import { makeShared, type SharedEngine } from "../lib/sharedengine";
import {
  gestureAt,
  isLocked,
  type Options,
  opt,
  ROWS,
  S,
  SHARED_OPTS,
  save,
  setOpt,
  setOpts,
} from "../store";
import type { GuideSlice, LaterSlice, ShellSlice, SourceSlice } from "../types/ctx";
import { toast } from "../ui";
import { wear } from "../wear";
import { ownOf, shownAs } from "./shelf";

/* What the account's other devices change among the sources, settings and reminders of this one. */

export type Shell = Pick<
  ShellSlice & GuideSlice & SourceSlice,
  "eo" | "refreshEPG" | "renderSrcs" | "sharedHooks"
> &
  LaterSlice;

const COLOURS = ["acc", "bg", "tx"] as const;

/** The appearance that PCs and phones have in common. */
const look = {
  key: "lookApp" as const,
  on: () => opt("syncLook"),
  get: () => ({ acc: S.acc, bg: S.bg, tx: S.tx, font: opt("font"), radius: opt("radius") }),
  set(value: unknown) {
    // Null or undefined becomes an empty object, so the reads below can't throw.
    const v = Object(value) as Record<string, unknown>;
    // Empty and non-string colours are dropped: { acc: "#f00", bg: "" } hands on acc alone.
    const colours = COLOURS.flatMap((k) => (v[k] && typeof v[k] === "string" ? [[k, v[k]]] : []));
    if (v["font"]) void setOpt("font", v["font"] as Options["font"]);
    // Testing the type lets a radius of 0 through.
    if (typeof v["radius"] === "number") void setOpt("radius", v["radius"]);
    wear(Object.fromEntries(colours));
  },
};

let engine: SharedEngine | undefined;

export function account(shell: Shell): SharedEngine {
  const { addSrc, removeSrc, updateSrc, trying } = shell.sharedHooks;
  // Later calls get this same engine, whose callbacks keep the first shell.
  engine ??= makeShared({
    S,
    now: () => gestureAt(),
    trueNow,
    setOpts: (values) => void setOpts(values as Partial<Options>, true),
    email: () => shell.Cloud.email() ?? "",
    srcsOn: () => opt("syncSrcs"),
    setsOn: () => opt("syncSet"),
    options: Object.fromEntries(SHARED_OPTS.map((k) => [k, ROWS[k].def])),
    look,
    addSrc,
    removeSrc,
    updateSrc,
    trying,
    locked: isLocked,
    shift: shell.eo,
    names: {
      own: (shown) => [...new Set(shown.flatMap(ownOf))],
      // Two own ids shown as one count once.
      shown: (own) => [...new Set(own.map(shownAs))],
    },
    toast: (text) => toast(text, "ok", { ms: 7000 }),
    log: (line) => globalThis.appx?.log?.([line]),
    onAccount() {
      forgetGone(S);
      save();
    },
    onPar() {
      // What is locked by now counts at once, also while new sources still load.
      tell("catalogue");
      tell("profile");
    },
  });
  return engine;
}

/** Sources came, went or changed. */
export function reloaded(shell: Shell): void {
  tell("sources");
  shell.renderSrcs();
  // Not awaited, so the caller goes on meanwhile.
  void shell.refreshEPG("auto");
}
