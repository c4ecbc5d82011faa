import { BOOT_OK_AFTER, bootOk, bootStart } from "../lib/bootguard";
import { weekly } from "../lib/cachegc";
import { fitBar } from "../lib/fitbar";
import { initRows } from "../lib/hrows";
import { watchLogos } from "../lib/logotone";
import * as perf from "../lib/perf";
import { phoneBar } from "../page/phonebar";
import { warm } from "../player";
import { inSlices } from "../slices";
import { boot, idbGet, opt, S, save, setOpt, setOpts, takeHostOptions } from "../store";
import type { CatalogItem, ItemId } from "../types/catalog";
import type { TabId } from "../types/ctx";
import { ask, toast } from "../ui";
import { $, sleep } from "../util";
import { addMic, tipsOnce } from "./bar";
import { ctx, provide } from "./ctx";
import { lowDevice } from "./look";
import { isLive, setCatalogue, st } from "./state";

declare const __VERSION__: string;

const MINUTE = 60_000;
const BOOT = bootStart(localStorage);

provide({ version: __VERSION__, safe: BOOT.safe });

/** The application is there. A later call finds nothing to remove. */
function hideBoot(): void {
  for (const host of [globalThis.appx, globalThis.VynAndroid]) {
    try {
      host?.booted?.();
    } catch {}
  }
  const screen = $("#boot");
  screen?.classList.add("off");
  setTimeout(() => screen?.remove(), 600);
}

// The lists

type List = CatalogItem[] | undefined;
type Stored = [catalogue: List, trash: List];

async function readFull(): Promise<Stored> {
  return Promise.all([idbGet("ch") as Promise<List>, idbGet("trash") as Promise<List>]);
}

/** False when the stored catalogue is lost or was never there: only the sources can bring it. */
let complete = false;

/** Puts the stored lists in place, indexed in slices so that the page stays quick. */
async function install([items, trash]: Stored): Promise<void> {
  try {
    if (Array.isArray(trash)) st.tr = trash;
    if (Array.isArray(items) && items.length) {
      const byId = new Map<ItemId, CatalogItem>();
      await inSlices(items, (c) => byId.set(c.id, c));
      await ctx.indexAhead(items);
      setCatalogue(items, byId);
      complete = true;
    }
  } catch (e) {
    ctx.log(`Listes enregistrées illisibles : ${e}`);
  }
  boot.partial = false;
  ctx.migrateHg();
}

const isQuick = (): boolean =>
  opt("homeTab") &&
  (opt("startTab") === "home" || (!opt("startTab") && ["", "home"].includes(opt("lastTab"))));

/**
 * Puts the first list in place: the quick one when it is read first. What comes back then goes on to the whole
 * catalogue.
 */
async function firstList(): Promise<(() => Promise<void>) | undefined> {
  // What a source brings meanwhile waits: the stored lists would undo it.
  boot.partial = true;
  // The database answers in order: the short list comes before the long one.
  const quick = isQuick() ? (idbGet("chq") as Promise<List>) : undefined;
  const full = readFull();
  const first = quick && (await Promise.race([quick, full.then(() => undefined)]));
  if (!Array.isArray(first) || !first.length) return void (await install(await full));
  ctx.applyGren(first);
  setCatalogue(first);
  return async () => {
    await install(await full);
    ctx.render();
    ctx.showInfo();
  };
}

// First choices

async function hostOptions(): Promise<void> {
  const answer = globalThis.appx?.cfgGet?.().catch(() => undefined);
  // A host that is silent doesn't keep the user from the lists.
  const config = answer && (await Promise.race([answer, sleep(3000)]));
  if (config) takeHostOptions(config);
}

/** A television or a phone starts with the layout that suits it, and with the text size of its system. */
function firstOnAndroid(): void {
  const { android } = globalThis;
  if (!android) return;
  const { w = 999, fontScale = 1 } = android.env();
  if (!opt("andInit")) {
    if (android.tv) setOpts({ tvMode: true, focusRing: true });
    else if (w < 700) S.w1 = 0;
    void setOpt("andInit", 1);
  }
  if (!android.tv && !opt("v500fs")) {
    if (fontScale > 1.05 && S.z === 1) S.z = Math.min(1.3, Math.round(fontScale * 20) / 20);
    void setOpt("v500fs", 1);
  }
}

function firstTab(): TabId {
  const offered = ctx.tabsList();
  const wish = [opt("startTab"), opt("lastTab"), S.ch.length ? "home" : ""] as TabId[];
  return wish.find((tab) => offered.includes(tab)) ?? "live";
}

/** Intervals that older versions chose. Each changes once: the user may choose the same again. */
function oldIntervals(): void {
  const once = (mark: "m551" | "m531" | "m644", change: () => void) => {
    if (opt(mark)) return;
    void setOpt(mark, 1);
    change();
  };
  once("m551", () => S.ei === 12 && (S.ei = 6));
  once("m531", () => !opt("srcRefreshH") && setOpt("srcRefreshH", 12));
  once("m644", () => opt("srcRefreshH") === 12 && setOpt("srcRefreshH", 6));
}

// What the user is told

function news(): void {
  if (opt("seenVer") === __VERSION__) return;
  const first = !opt("seenVer") && !S.srcs.length;
  void setOpt("seenVer", __VERSION__);
  if (!first) setTimeout(toast, 1500, `Vyn TV ${__VERSION__} installée`, "ok", { ms: 9000 });
}

function safeMode(): void {
  if (!BOOT.safe) return;
  ctx.log(`Mode sans échec : ${BOOT.fails} démarrages interrompus juste avant`);
  const { report } = ctx;
  const about = `Vyn TV s'est arrêtée plusieurs fois juste après le démarrage.
Pour ce lancement : animations, bandes-annonces de fond et préchargements sont coupés.`;
  setTimeout(async () => {
    if (!report) return void ask({ title: "Mode sans échec", msg: about, info: true });
    const msg = `${about}\n\nEnvoyer un rapport pour corriger le problème ?`;
    const go = await ask({ title: "Mode sans échec", msg, ok: "Envoyer un rapport", cancel: "Plus tard" });
    if (go) report();
  }, 2500);
}

// The sources

async function sources(): Promise<void> {
  const demo = globalThis.__vynDemo;
  if (S.srcs.length) {
    if (!complete) await ctx.refreshSource();
    if (!opt("wizardDone") && S.ch.length) ctx.runWizard?.();
  } else if (demo?.kind === "xt") {
    const { p, ...account } = demo;
    st.loading = true;
    ctx.renderChs();
    await ctx.sharedHooks.addSrc(account, p);
    st.loading = false;
    if (!S.ch.length) ctx.renderChs();
  } else ctx.openSrc();
}

const idle = (f: () => void): void => {
  if ("requestIdleCallback" in globalThis) requestIdleCallback(f, { timeout: 8000 });
  else f();
};

// As long as the page lives

/** Where the user is, for a report of slow frames. */
function where(): string {
  const det = $("#det");
  const parts = [
    st.tab,
    st.grp !== "*" && " › catégorie",
    det && (det.classList.contains("on") || (det.dataset["id"] && !det.hidden)) && " › fiche",
    ctx.player.item && " (lecture)",
  ];
  return parts.filter(Boolean).join("");
}

/** A device whose menus really stutter gets lighter effects. */
function autoLite(): void {
  if (opt("autoLite") || opt("motion") === "full" || lowDevice()) return;
  const frame = perf.stats()["frame"];
  if (!frame || frame.n < 20 || frame.med <= 70) return;
  void setOpt("autoLite", 1);
  toast("Effets allégés automatiquement pour plus de fluidité (Réglages › Apparence)", "info");
}

function onQuota(): void {
  ctx.log("Stockage plein : enregistrement impossible");
  toast(
    "Stockage plein : vos reprises ne peuvent plus être enregistrées. Réglages › Sources et données › Vider la corbeille / Tout effacer les caches.",
    "err",
    { ms: 12_000 },
  );
}

/** On a window as narrow as a phone, a PC has the phone's layout too. */
function phoneWindow(): void {
  // Phones give a wider window while the page is still too wide for them.
  const layout = phoneBar(() => document.documentElement.clientWidth);
  const narrow = () => document.body.classList.contains("narrow");
  layout();
  addEventListener("resize", () => {
    const before = narrow();
    layout();
    if (before === narrow()) return;
    if (before) ctx.catSheet(false);
    ctx.render();
  });
}

/** What watches over the page from its first moment, whatever the start is waiting for. */
export function installWatch(): void {
  setTimeout(hideBoot, 8000);
  setTimeout(bootOk, BOOT_OK_AFTER, localStorage);
  addEventListener("pagehide", () => bootOk(localStorage));
  document.addEventListener("scroll", () => (globalThis.__scrollAt = performance.now()), {
    capture: true,
    passive: true,
  });
  ctx.V.addEventListener("playing", () => {
    perf.done("zap");
    perf.done("vod");
  });
  perf.watchFrames();
  perf.setWhere(where);
  perf.imgObserve();
  watchLogos(document);
  setInterval(autoLite, 30_000);
  setTimeout(weekly, 60_000, S, save);
  addEventListener("vyn:quota", onQuota);
  // Another tab has taken over: it has the connection to the provider now.
  addEventListener("vyn:retired", () => ctx.stopAll());
  if (!globalThis.android) phoneWindow();
}

/** The whole start, from an empty page to a screen at work. It runs once, and nobody waits for its end. */
export async function startApp(): Promise<void> {
  const [goOn] = await Promise.all([firstList(), hostOptions()]);
  firstOnAndroid();

  st.tab = firstTab();
  ctx.applyAll();
  ctx.render();
  ctx.showInfo();
  ctx.epgStatus();
  ctx.updCtl();
  const narrow = () => document.body.classList.contains("narrow");
  fitBar($("#top"), 5, narrow);
  initRows(document.body);
  addMic();
  hideBoot();
  perf.add("start", Math.round(performance.now()));
  setTimeout(tipsOnce, 5000);

  await goOn?.();
  void ctx.takeGuide();
  ctx.warmSoon(MINUTE);
  news();
  safeMode();
  await sources();

  if (opt("fullscreenStart")) globalThis.appx?.full?.(true)?.catch(() => {});
  const last = opt("resumeLast") && st.byId.get(opt("lastId") ?? "");
  if (last && isLive(last)) void ctx.play(last);
  oldIntervals();
  setTimeout(() => {
    void ctx.checkAccounts();
    void ctx.checkDupSources();
    ctx.autoBackup?.();
    ctx.applyRules?.();
  }, 4000);
  idle(() => void warm());

  if (opt("refreshOnStart") && S.srcs.length) await ctx.refreshSource();
  else setTimeout(ctx.autoRefresh, 8000);
  if (!ctx.epgCovers()) void ctx.refreshEPG("auto");
  else setTimeout(() => idle(() => void ctx.refreshEPG("auto")), 12_000);
}
