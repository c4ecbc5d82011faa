import { crashNotice } from "../../common/care/incidents";
import { telemEv } from "../../common/care/telemetryqueue";
import { canUpdate } from "../../common/care/updates";
import { hear } from "../../js/changes";
import { addLoader, ready, init as speakOwn } from "../../js/i18n";
import { BOOT_OK_AFTER, bootOk, bootStart } from "../../js/lib/bootguard";
import { watchLogos } from "../../js/lib/logotone";
import { add, imgObserve, note, setWhere, watchFrames } from "../../js/lib/perf";
import { NOTE_KEY, RESUMES, type ResumeNote } from "../../js/lib/snapshot";
import { HOUR, MINUTE } from "../../js/lib/units";
import { missed } from "../../js/lib/updates";
import { afterBoot } from "../../js/lib/updwatch";
import { sagaPrep } from "../../js/lib/vod";
import { nextPicture, nextTurn } from "../../js/pacing";
import { restoreHost, unasked } from "../../js/store";
import { sleep } from "../../js/util";
import { VERSION } from "../../js/version";
import { calm, inCalm } from "../calm";
import { C } from "../ctx";
import { D, init, newKeys, opt, S, save, setOpt, warmSearch, zapFrom } from "../data";
import { expiryWarn, reportText } from "../maint";
import { curId, profiles } from "../profiles";
import { screens } from "../screens";
import { connect, entryOf } from "../settings";
import { applyTheme } from "../theme";
import { tip } from "../tips";
import { $, depth, toast, top, whenIdle, working } from "../ui";
import { allowed } from "./events";
import { firstGuide } from "./guide";
import { begun, current, getPage, go, HOME, PAGES, screenOf } from "./shell";
import { dropSnap, installSnap } from "./snap";
import { guarded, playing } from "./state";
import { autoSrc, refreshing, warmSoon } from "./upkeep";

declare module "../ctx" {
  interface TvCtx {
    /** Asks who watches, when several profiles exist and the user wants it. */
    askProfile(): Promise<unknown>;
    /** The first steps with a new subscription. */
    wizard(): void;
  }
}

addLoader(() => import("../i18n.tv"));

/** Something for later. It holds up nobody, and a failure is only journalled. */
const later = (ms: number, name: string, f: () => unknown): void =>
  void setTimeout(() => void guarded(name, f), ms);

/** The same each time the titles are listed anew, once that rests. */
function withEachList(ms: number, name: string, f: () => unknown): void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const start = () => {
    clearTimeout(timer);
    timer = setTimeout(() => void guarded(name, f), ms);
  };
  hear("index", start);
  start();
}

/** Makes the names ready by which a sheet finds the rest of a saga. */
async function warmSagas(): Promise<void> {
  const { all } = D;
  for (let at = 0; at < all.length && D.all === all; await sleep(30)) {
    await calm(1500);
    note("noms des sagas");
    at = sagaPrep(all, at, 1200, 12);
  }
}

/** Where the user was, when that is under half an hour ago. */
function resumeNote(): ResumeNote | undefined {
  try {
    const text = localStorage.getItem(NOTE_KEY);
    localStorage.removeItem(NOTE_KEY);
    const found: ResumeNote | null = JSON.parse(text ?? "null");
    const fresh = !!found && Date.now() - found.at < RESUMES;
    const screen = fresh && screenOf(found.p ?? "");
    return screen && !screen.pin ? found : undefined;
  } catch {
    return undefined;
  }
}

/** Shows the first screen, with what belongs on it. */
export async function firstScreen(): Promise<void> {
  const back = resumeNote();
  if (!S.srcs.length) return go(HOME);
  const last = opt("tvStart") === "last" ? allowed(opt("tvLast")) : undefined;
  const first = back?.p ?? (last || opt("tvStart") === "live" ? "live" : HOME);
  await guarded("premier écran", () => getPage(first));
  go(first);
  if (back) {
    const title = back.d;
    if (title)
      setTimeout(async () => {
        // Most titles are in the whole list only.
        if (!allowed(title)) await D.fullP;
        const c = allowed(title);
        // The user may have gone elsewhere meanwhile.
        if (c && current()?.id === back.p && depth() === 1 && !playing()) C.details(c);
      }, 200);
  } else if (last) {
    C.selectLive?.(last);
    setTimeout(
      unasked(() => playing() || C.playLive(last, zapFrom(last, [last]))),
      400,
    );
  }
}

let dropped = false;
function dropBoot(): void {
  if (dropped) return;
  dropped = true;
  setTimeout(() => {
    const boot = $("#boot");
    boot?.classList.add("gone");
    try {
      globalThis.VynAndroid?.booted?.();
    } catch {
      // The host shows the page in any case.
    }
    setTimeout(() => boot?.remove(), 1200);
  }, 150);
}

/** What this start has to tell, each once. */
function notices(safe: boolean): void {
  const env = globalThis.android?.env() ?? {};
  later(45_000, "astuce", () => current()?.id === "home" && tip("guide", () => !!playing()));
  const view = Number(env.webview) || 0;
  if (view && view < 100 && view !== opt("wvWarn")) {
    void setOpt("wvWarn", view);
    setTimeout(
      toast,
      6000,
      `Moteur d'affichage ancien (Android System WebView ${view}) : mettez-le à jour dans le Play Store de la TV pour une appli plus rapide`,
      "warn",
      12_000,
    );
  }
  const seen = opt("seenVer");
  if (seen !== VERSION) {
    void setOpt("seenVer", VERSION);
    if (seen || S.srcs.length)
      setTimeout(
        toast,
        4000,
        `Vyn TV ${VERSION} installée · nouveautés dans Réglages › Application`,
        "ok",
        8000,
      );
  }
  const update = afterBoot(VERSION);
  if (update) telemEv("update", update);
  if (update?.res === "fail") setTimeout(toast, 5000, missed(update.ver, true), "warn", 14_000);
  later(3000, "rapport", async () => {
    await whenIdle(2000);
    await crashNotice(VERSION, reportText);
  });
  if (opt("tvAfr") === "60" && !opt("afrTip")) {
    void setOpt("afrTip", 1);
    setTimeout(
      toast,
      15_000,
      "Conseil : Réglages › Lecture › Fréquence de l'écran › Automatique : les chaînes européennes (25/50 i/s) ne saccaderont plus",
      "info",
      12_000,
    );
  }
  if (safe)
    setTimeout(
      toast,
      1500,
      "Vyn TV s'est arrêtée plusieurs fois au démarrage : mode sans échec pour cette fois (animations et bandes-annonces de fond coupées)",
      "warn",
      9000,
    );
}

/** Says that the catalogue is on its way, when it takes longer than a moment. */
const loading = (work: () => Promise<unknown>) => working("Chargement de vos listes…", work);

/** The first screen stood on a short list: the whole one is read when the user rests, or as soon as it is asked. */
async function wholeCatalogue(): Promise<void> {
  const from = performance.now();
  // A screen that needs it all has asked already. The home screen can wait.
  if (current()?.id === "home") {
    await sleep(300);
    await Promise.race([calm(2500), D.fullP]);
  }
  await loading(() => D.loadFull?.() ?? D.fullP);
  D.quick = false;
  if (current()?.id === "home") await whenIdle(600);
  await nextTurn();
  // The index stands already: only the screens are behind.
  C.changed();
  add("full", performance.now() - from);
  // To draw them takes a turn of its own.
  await nextTurn();
}

/** Builds the screens before they are asked for, one in each quiet moment. */
async function prepareScreens(): Promise<void> {
  for (const { id, ahead } of screens()) {
    if (!ahead || PAGES[id]) continue;
    await calm(3000);
    if (depth() > 1 || PAGES[id]) continue;
    await guarded(`écran ${id}`, async () => {
      const page = await getPage(id);
      page.el.classList.add("prep");
      // The empty screen is laid out, and its lists learn their sizes.
      await nextPicture();
      page.renew();
      await sleep(400);
      page.el.classList.remove("prep");
    });
  }
}

async function sources(): Promise<void> {
  if (!S.srcs.length) return;
  if (D.all.length || D.quick) void calm(5000).then(() => autoSrc(3 * HOUR));
  else await loading(() => autoSrc(0));
  expiryWarn();
  await guarded("guide", firstGuide);
}

function where(): string {
  const page = current()?.id ?? "?";
  const layer = depth() > 1 ? top()?.el : undefined;
  return layer ? `${page} › ${layer.id || layer.classList[1] || "fenêtre"}` : page;
}

const RESTORED =
  "Les réglages gardés par le programme étaient illisibles : ceux de cette page ont pris leur place";

/** Opens the first screen, then prepares the rest while the user rests. */
export async function start(): Promise<void> {
  const boot = bootStart(localStorage);
  globalThis.__vynSafe = boot.safe;
  setTimeout(bootOk, BOOT_OK_AFTER, localStorage);
  addEventListener("pagehide", () => bootOk(localStorage));
  if (boot.safe) applyTheme();

  C.clock();
  const from = performance.now();
  add("bEngine", from);
  const { actAt = 0, procAt = 0 } = globalThis.android?.env() ?? {};
  const view = performance.timeOrigin - actAt;
  if (actAt && view > 0 && view < MINUTE) add("bWebView", view);
  if (actAt && procAt && actAt > procAt && actAt - procAt < 12_000) add("bApp", actAt - procAt);

  await init();
  const restored = restoreHost();
  add("bLists", performance.now() - from);
  speakOwn();
  // Without its dictionaries the television goes on in French.
  await ready().catch(() => {});
  if (!opt("inst") && !S.srcs.length && !opt("tvLast")) void setOpt("inst", Date.now());
  // Whoever has a subscription is past the first steps, and may get tips.
  if (S.srcs.length && !opt("wizardDone")) void setOpt("wizardDone", true);
  const asked = performance.now();
  if (opt("askProfile") && profiles().length > 1) {
    dropBoot();
    const last = curId();
    await guarded("profils", () => C.askProfile());
    // Where somebody else was is no place to go on.
    if (curId() !== last) localStorage.removeItem(NOTE_KEY);
    add("bProfile", performance.now() - asked);
  }
  const chosen = performance.now();
  document.body.classList.add("ready");

  watchLogos(document);
  // A link or a phone may have led somewhere already.
  if (!begun()) await firstScreen();
  dropBoot();
  void guarded("panel", async () => (await import("../telemetry")).initTelem(playing));
  if (canUpdate()) void guarded("mises à jour", async () => (await import("../update")).startUpdates());
  dropSnap();
  installSnap();
  notices(boot.safe);
  void restored.then((lost) => lost && toast(RESTORED, "warn", 9000));
  add("bHome", performance.now() - chosen);
  add("start", performance.now() - (chosen - asked));
  watchFrames();
  setWhere(where);
  imgObserve();
  if ("tvAutoLite" in S.o) {
    Reflect.deleteProperty(S.o, "tvAutoLite");
    save();
    applyTheme();
  }

  const { __vynDemo: demo } = globalThis;
  if (demo && !S.srcs.length) await connect(entryOf(demo)!);

  warmSoon(45_000);
  if (D.quick) await guarded("listes", wholeCatalogue);
  warmSoon(45_000, true);
  withEachList(20_000, "recherche", () => warmSearch(() => calm(1500)));
  withEachList(15_000, "sagas", warmSagas);
  later(MINUTE, "clés", () => calm(5000).then(() => newKeys(refreshing)));
  later(6000, "écrans", prepareScreens);
  for (const { id, start } of screens()) if (start) void guarded(`écran ${id}`, start);
  later(45_000, "guide", async () => {
    await D.epgReady;
    await calm(5000);
    await C.syncGuide(false);
  });
  const refresh = inCalm(5000, () => autoSrc(S.ch.length ? 6 * HOUR : 0));
  setInterval(() => !refreshing() && !!S.srcs.length && refresh(), 15 * MINUTE);
  await sources();
  note("démarrage terminé");
}
