import {
  dateNow,
  dateSoon,
  forgetPlaces,
  isTelling,
  syncWith,
  whenFree,
} from "../../common/account/exchange";
import { lostSince, noteExchange } from "../../common/account/synclost";
import { askTime, isTimeKnown } from "../../common/account/truetime";
import { hear, tell } from "../changes";
import { MINUTE } from "../lib/units";
import { opt, SHARED_OPTS } from "../store";
import type { SyncEngine, SyncTransport } from "../types/sync";
import { toast } from "../ui";
import { shelf } from "./shelf";
import { touch } from "./way";

/* When this device talks to the others: by the clock, after a gesture, and as the user comes and goes. */

/** The shared folder as the user chose it, for one run: another one has another document. */
function folder(): SyncTransport | undefined {
  const dir = opt("syncDir").trim();
  const { appx } = globalThis;
  if (!dir || dir === "gdrive" || !appx?.syncRead || !appx.syncWrite) return;
  return {
    id: "folder",
    async read() {
      // Google knows it better.
      if (!isTimeKnown()) await askTime(appx.syncTime && (() => appx.syncTime!(dir)));
      return appx.syncRead!(dir);
    },
    write: (text) => appx.syncWrite!(dir, text),
    isThere: () => opt("syncDir").trim() === dir,
  };
}

/** The last exchange that worked, and what kept the last one from it. */
let synced = 0;
let error = "";

export const lastSync = (): number => synced || lostSince("folder");
export const lastError = (): string => error;

function end(why: string, at = synced): void {
  const said = error;
  [synced, error] = [at, why];
  noteExchange("folder", !!why);
  if (why !== said) tell("home");
}

export const run: SyncEngine["run"] = async (manual = false) => {
  const place = folder();
  if (!place) return;
  const dir = opt("syncDir");
  const isThere = () => opt("syncDir") === dir;
  try {
    const { ok, changed } = await syncWith(place, manual);
    if (ok && isThere()) end("", Date.now());
    // What came from the folder is news to the account.
    if (changed) tellOthers();
    if (manual && ok) toast("Synchronisation terminée", "ok");
  } catch (e) {
    if (isThere()) end((e as Error).message);
    if (manual) toast(`Synchronisation impossible : ${(e as Error).message}`, "err");
  }
};

export async function restart(): Promise<void> {
  // It may be with the folder that was chosen before.
  await whenFree("folder");
  forgetPlaces();
  await run(true);
}

const listeners = new Set<() => unknown>();
export const onLocalChange: SyncEngine["onLocalChange"] = (f) => void listeners.add(f);

function tellOthers(): void {
  for (const f of listeners)
    try {
      void Promise.resolve(f()).catch(() => {});
    } catch {}
}

let pending: ReturnType<typeof setTimeout> | undefined;

export function soon(ms = 4000): void {
  dateSoon();
  clearTimeout(pending);
  pending = setTimeout(() => {
    void run();
    tellOthers();
  }, ms);
}

/** For who leaves: at the next start, what he did would have another date. There is no time to make an index. */
const leave = (): unknown => shelf.isReady() && dateNow();

export function start(): void {
  const timers = [setInterval(run, MINUTE), setTimeout(run, 6000)];
  for (const e of ["keydown", "pointerdown", "wheel", "touchmove"])
    addEventListener(e, touch, { capture: true, passive: true });
  hear("catalogue", () => isTelling() || dateSoon());
  hear("fav", () => isTelling() || soon(2500));
  // Those who change what belongs to the whole account don't know of it.
  hear(["sources", "profile"], () => isTelling() || soon());
  hear("option", (k) => {
    if (SHARED_OPTS.some((shared) => shared === k)) soon();
    // What it didn't want before may be there already.
    if (k === "syncNo") soon(1000);
    // What is known is of the folder before.
    if (k === "syncDir") end("", 0);
  });
  addEventListener("pagehide", leave);
  document.addEventListener("visibilitychange", () => {
    if (!document.hidden) return void setTimeout(run, 1500);
    leave();
    void run();
  });
  hear("retired", () => {
    for (const timer of [...timers, pending]) clearTimeout(timer);
    listeners.clear();
  });
}
