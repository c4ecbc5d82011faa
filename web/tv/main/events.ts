import { followNetwork } from "../../common/care/network";
import { hear } from "../../js/changes";
import { clock } from "../../js/clock";
import { NOTE_KEY, type ResumeNote } from "../../js/lib/snapshot";
import { FULL, LISTS_FULL, mine } from "../../js/store";
import type { CatalogItem, ItemId } from "../../js/types/catalog";
import { C } from "../ctx";
import { D, mayShow, S, zapFrom } from "../data";
import { fromPhone } from "../settings";
import { askAgain, toast } from "../ui";
import { startOf } from "./play";
import { previewLost } from "./preview";
import { closeLayers, current, PAGES } from "./shell";
import { guarded, logErr } from "./state";
import { autoSrc } from "./upkeep";

declare module "../ctx" {
  interface TvCtx {
    /** Absent on a host without an account. */
    syncNow?(): unknown;
    /** The title whose sheet is open; nothing while none is. */
    curDet?: CatalogItem | null;
  }
}

/** A slow start can deliver the same request twice. */
const TWICE = 8000;
function once(): (what: string) => boolean {
  let before = "";
  let at = Number.NEGATIVE_INFINITY;
  return (what) => {
    if (what === before && performance.now() - at < TWICE) return false;
    before = what;
    at = performance.now();
    return true;
  };
}

/** An item that the lock, the children's mode and the sources let through; any other counts as unknown. */
export function allowed(id?: ItemId | null): CatalogItem | undefined {
  const c = id ? D.byId.get(id) : undefined;
  return c && mayShow(c) ? c : undefined;
}

/** Plays an item as its card would, from where it was left. */
function open(c: CatalogItem): void {
  if (c.type === "serie") void C.resumeSeries(c);
  else if (c.type === "film") C.playVod(c, startOf(c.url));
  else C.playLive(c, zapFrom(c, [c]));
}

function writeNote(): void {
  try {
    const note: ResumeNote = { p: current()?.id, d: C.curDet?.id, at: Date.now() };
    localStorage.setItem(NOTE_KEY, JSON.stringify(note));
  } catch {
    // The next start begins on the first screen.
  }
}

/** What the shell does with events of the host. True: nobody else gets them. */
const CHANNELS: Partial<Record<string, (data: unknown) => unknown>> = {
  "remote:src": (data) => {
    if (mine()) void fromPhone(data as Parameters<typeof fromPhone>[0]);
    return true;
  },
  preview: (data) => {
    if (data === "error") previewLost();
    C.pvState?.(String(data));
    return true;
  },
  "power:event": (data) => {
    if (data !== "resume") return;
    clock.slept();
    void guarded("synchro", () => C.syncNow?.());
  },
  "app:pause": () => {
    C.previewStop();
    C.pvState?.("");
    void guarded("synchro", () => C.syncNow?.());
    writeNote();
  },
};

function launcher(): void {
  const { appx } = globalThis;
  const item = once();
  const info = once();
  const query = once();
  const request = (fresh: (what: string) => boolean, f: (c: CatalogItem) => void) => async (id: string) => {
    if (C.entering) await C.entering;
    if (!allowed(id) && D.quick) await D.loadFull?.();
    const c = allowed(id);
    if (!c || !fresh(id)) return;
    closeLayers();
    f(c);
  };
  appx?.onOpenItem?.(request(item, open));
  appx?.onOpenInfo?.(request(info, (c) => C.details(c)));
  appx?.onOpenSearch?.(async (q) => {
    if (!query(q)) return;
    if (C.entering) await C.entering;
    closeLayers();
    C.search(q.trim());
  });
  appx?.onGo?.(async (page) => {
    if (C.entering) await C.entering;
    closeLayers();
    C.go(page === "fav" || page === "search" ? page : "home");
  });
  appx?.onMemLow?.(() => {
    for (const page of Object.values(PAGES)) if (page !== current()) page.release();
    logErr("mémoire faible : images des écrans cachés libérées");
  });
}

function networkBack(away: number): void {
  void guarded("synchro", () => C.syncSoon?.(500));
  if (away > 60_000) void guarded("guide", () => C.loadGuide());
  if (!S.ch.length && S.srcs.length) void guarded("sources", () => autoSrc(0));
  // The host doesn't ask for a picture that failed for a minute.
  setTimeout(askAgain, 60_000);
}

export function installEvents(): void {
  const next = globalThis.__andEmit;
  globalThis.__andEmit = (channel, data) => {
    // A phone's search, source or backup asks for somebody's eyes. Its keys wake the page themselves.
    if (mine() && /^remote:(?!cmd)/.test(channel)) C.wake();
    if (CHANNELS[channel]?.(data) !== true) next?.(channel, data);
  };
  launcher();
  followNetwork(toast, networkBack);
  const broken = "Vos changements ne peuvent plus être enregistrés. Redémarrez l'application.";
  const full: Record<string, string> = {
    [FULL]:
      "Stockage plein : vos changements ne peuvent plus être enregistrés. Libérez de la place sur la TV.",
    [LISTS_FULL]:
      "Stockage plein : le guide ou des listes n'ont pas pu être enregistrés. Libérez de la place sur la TV.",
  };
  hear("quota", (why) => toast(full[why] ?? broken, "err", 12_000));
}
