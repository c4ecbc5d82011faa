import { dateNow, dateSoon, isTelling, REFUSED, syncWith, takeAll } from "../../common/account/exchange";
import { noteExchange } from "../../common/account/synclost";
import { askTime, isTimeKnown } from "../../common/account/truetime";
import { hear, tell } from "../../js/changes";
import { note } from "../../js/lib/perf";
import { MINUTE } from "../../js/lib/units";
import { mine, setOpts } from "../../js/store";
import type { SyncTransport } from "../../js/types/sync";
import { C } from "../ctx";
import { D, opt, S, saveNow, setOpt } from "../data";
import { forgetRemoved } from "../profiles/who";
import { toast, whenIdle } from "../ui";
import { SY, signedIn, syncOk, syncStatus } from "./status";
import { noteLeft, resetSent } from "./way";

/* When the television talks to its account, and what the viewer hears of it. */

/** What else is kept in the account has its turn whenever that answers. */
let answered = (): void => {};
export const onAnswer = (f: () => void): void => void (answered = f);

/** Where the account's document lies. */
export const google: SyncTransport = {
  id: "gdrive",
  async read() {
    const { get, time } = globalThis.gsync!;
    const text = await get!();
    if (!isTimeKnown()) await askTime(time);
    answered();
    return text;
  },
  async write(text) {
    const { put } = globalThis.gsync!;
    // The file may have been removed meanwhile: the second try makes it anew.
    return (await put!(text)) || put!(text);
  },
};

/** Notes that nobody is signed in any more: what was to come from his account isn't to come from the next one. */
function noteEnd(): void {
  if (SY.status && !signedIn() && opt("syncPull")) void setOpt("syncPull", 0);
}

/**
 * One run. False when it failed, and at once while another one is in progress: there is always a next one. `manual`:
 * the viewer asked, and is told how it went.
 */
export async function syncNow(manual = false): Promise<boolean> {
  note("synchronisation");
  if (!syncOk() || !mine() || (SY.busy && !manual)) return false;
  await (manual && D.quick ? D.loadFull?.() : D.fullP);
  if (!(SY.status ?? (await syncStatus()))?.signedIn) {
    noteEnd();
    if (manual) toast("Connectez d'abord votre compte Google", "warn");
    return false;
  }
  try {
    const { ok, changed } = await syncWith(google, manual);
    const isNews = manual || changed || !!SY.err;
    if (ok) {
      Object.assign(SY, { last: Date.now(), err: "" });
      noteExchange("gdrive", false);
    }
    if (manual && changed)
      toast("Synchronisé : reprises et favoris mis à jour depuis vos autres appareils", "ok");
    else if (manual && ok) toast("Synchronisé avec votre compte Google", "ok");
    if (isNews) tell("account");
    return ok;
  } catch (e) {
    const why = (e as Error | undefined)?.message || String(e);
    const wasIn = signedIn();
    // The next run tries it again.
    if (why !== REFUSED) SY.err = why;
    if (/reconnect|expir|non connecté/i.test(why)) await syncStatus();
    noteEnd();
    const ended = wasIn && !!SY.status && !signedIn();
    // The notice goes by unseen where nobody is: the next start tells it again.
    if (ended) noteExchange("gdrive", true);
    if (manual) toast(`Synchronisation impossible : ${why}`, "err", 6000);
    else if (ended)
      toast(
        "Session Google expirée : reconnectez-vous depuis « Compte » dans le menu de gauche",
        "warn",
        12_000,
      );
    tell("account");
    return false;
  }
}

let timer: ReturnType<typeof setTimeout> | undefined;

function runIn(ms: number): void {
  clearTimeout(timer);
  timer = setTimeout(async () => {
    await whenIdle(1500);
    await runNext();
  }, ms);
}

/** A run now, or after the one in progress: that may be past what is to be told. */
const runNext = (): unknown => (SY.busy ? runIn(3000) : syncNow());

/** A run in `ms`, unless another one is asked for before, once the remote rests. */
export function syncSoon(ms = 8000): void {
  if (!syncOk() || !signedIn()) return;
  dateSoon();
  runIn(ms);
}

/** The next run takes everything from the account, and gives nothing of this television's as new. */
export function forgetLocalMarks(): void {
  void setOpts({ gHidAt: {}, gShwAt: {}, gLm: {}, gLi: {}, gRenK: {}, gDated: false });
  forgetRemoved();
  resetSent();
  takeAll();
  saveNow();
}

/** Starts runs by the clock and after gestures, and fills the members of the shell that ask for them. */
export function installSync(): void {
  const old = S.o as { gDel?: Record<string, number> };
  if (old.gDel && !S.o.gPosDel) void setOpt("gPosDel", old.gDel);
  delete old.gDel;
  if (!syncOk()) return;

  Object.assign(C, {
    syncNow: runNext,
    syncSoon,
    dateGestures() {
      dateNow();
      noteLeft();
    },
  });
  resetSent();

  hear("hide", () => isTelling() || syncSoon(3000));
  hear(["fav", "lists", "catalogue"], () => isTelling() || syncSoon(5000));
  hear(["fav", "lists", "hide", "catalogue"], () => isTelling() || dateSoon());
  globalThis.gsync!.onAuth?.(async ({ ok }) => {
    if (!ok) return;
    resetSent();
    await syncStatus();
    await syncNow();
  });
  const clock = setInterval(async () => {
    await whenIdle(1500);
    if (signedIn() || (!SY.status && (await syncStatus())?.signedIn)) await syncNow();
  }, 2 * MINUTE);
  hear("retired", () => {
    clearInterval(clock);
    clearTimeout(timer);
  });
}
