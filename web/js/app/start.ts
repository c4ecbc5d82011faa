import { tell } from "../changes";
import { ready } from "../i18n";
import { fitBar } from "../lib/fitbar";
import { initRows } from "../lib/hrows";
import * as perf from "../lib/perf";
import { sourceId } from "../lib/sources";
import { MINUTE } from "../lib/units";
import { inSlices, nextPicture } from "../pacing";
import { log, warm } from "../player";
import { BOOT } from "../safemode";
import { openSrc } from "../srcui";
import { boot, idbGet, mine, opt, restoreHost, S, setOpt, setOpts, takeHostOptions, unasked } from "../store";
import type { CatalogItem } from "../types/catalog";
import type { TabId } from "../types/ctx";
import type { HostConfig } from "../types/host";
import { ask, toast } from "../ui";
import { $, sleep } from "../util";
import { VERSION } from "../version";
import { hideVersions, indexAhead } from "./catalog";
import { migrateHg } from "./categories";
import { later } from "./ctx";
import { epgCovers, takeGuide } from "./guide/keep";
import { refreshEPG } from "./guide/run";
import { begin, firstPicture } from "./install";
import { hideBoot } from "./pagelife";
import { play } from "./play";
import { autoRefresh, checkAccounts, refreshSource } from "./refresh";
import { applyGren } from "./renames";
import { sharedHooks } from "./shared";
import { checkDupSources, newKeys } from "./sources";
import { isLive, mapAhead, setCatalogue, st } from "./state";
import { tabsOffered } from "./tabs";
import { isPlaying } from "./video";
import { warmSoon } from "./warm";

/** The short list and a host that are silent for so long, ms, don't keep the user from the lists. */
const PATIENCE = 3000;

// The lists

type List = CatalogItem[] | undefined;
type Stored = [catalogue: List, trash: List];

/** What the first picture needs of the disk and of the host. */
export interface Ahead {
  /** The short list, where there is one. */
  quick: Promise<List>;
  config: Promise<HostConfig | undefined> | undefined;
}

/** Asks for it: the answers come while the page gets ready. */
export const askAhead = (): Ahead => ({
  quick: idbGet("chq") as Promise<List>,
  config: globalThis.appx?.cfgGet?.().catch(() => undefined),
});

async function readFull(): Promise<Stored> {
  return Promise.all([idbGet("ch") as Promise<List>, idbGet("trash") as Promise<List>]);
}

/** Tells what comes from a source that there is: what a removed one left may still rest. */
function owned(): (c: CatalogItem) => boolean {
  const ids = new Set(S.srcs.map((source) => source.id));
  return (c) => ids.has(sourceId(c));
}

/** False when the stored catalogue is lost or was never there: only the sources can bring it. */
let complete = false;

/** Puts the stored lists in place, indexed in slices so that the page stays quick. */
async function install([stored, trash]: Stored): Promise<void> {
  let put = () => tell("catalogue");
  try {
    if (Array.isArray(trash)) st.tr = trash;
    const items: CatalogItem[] = [];
    const isOwned = owned();
    if (Array.isArray(stored)) await inSlices(stored, (c) => isOwned(c) && items.push(c));
    if (items.length) {
      const byId = await mapAhead(items);
      await indexAhead(items);
      put = () => setCatalogue(items, byId);
      complete = true;
    }
  } catch (e) {
    log(`Listes enregistrées illisibles : ${e}`);
  }
  boot.partial = false;
  // Told once: what follows a change of the whole catalogue is worked out anew each time.
  put();
  migrateHg();
}

/** Whether the short list has all that the first picture shows: the home, or the top of the channels as they come. */
function isQuick(): boolean {
  const tab = firstTab();
  return tab === "home" || (tab === "live" && S.sort === "o");
}

/**
 * Puts the first list in place: the quick one where it has all that is shown. What comes back then goes on to the whole
 * catalogue, which costs the page more than the first picture: it is read after that.
 */
async function firstList(quick: Ahead["quick"]): Promise<(() => Promise<void>) | undefined> {
  // What a source brings meanwhile waits: the stored lists would undo it.
  boot.partial = true;
  const goOn = async () => install(await readFull());
  const first = isQuick() && (await Promise.race([quick, sleep(PATIENCE)]));
  if (!Array.isArray(first) || !first.length) return void (await goOn());
  const items = first.filter(owned());
  applyGren(items);
  setCatalogue(items);
  return goOn;
}

// First choices

async function hostOptions(answer: Ahead["config"]): Promise<void> {
  const config = answer && (await Promise.race([answer, sleep(PATIENCE)]));
  if (config) takeHostOptions(config);
  // One that has failed or was silent is asked once more.
  if (!(await Promise.race([restoreHost(config ? answer : undefined), sleep(PATIENCE)]))) return;
  const said =
    "Les réglages gardés par le programme étaient illisibles : ceux de cette page ont pris leur place";
  setTimeout(toast, 1500, said, "warn", { ms: 9000 });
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
  const offered = tabsOffered().map((tab) => tab.id);
  const wish = [opt("startTab"), opt("lastTab"), S.ch.length ? "home" : ""] as TabId[];
  return wish.find((tab) => offered.includes(tab)) ?? "live";
}

/** What older versions chose or kept otherwise. Each changes once: the user may choose the same again. */
function oldChoices(): void {
  const once = (mark: "m551" | "m531" | "m644" | "hidAll", change: () => void) => {
    if (opt(mark)) return;
    void setOpt(mark, 1);
    change();
  };
  once("m551", () => S.ei === 12 && (S.ei = 6));
  once("m531", () => !opt("srcRefreshH") && setOpt("srcRefreshH", 12));
  once("m644", () => opt("srcRefreshH") === 12 && setOpt("srcRefreshH", 6));
  once("hidAll", hideVersions);
  // A television's backup left it here: by that, one of this device would be taken for a television's.
  delete S.tvHid;
}

// What the user is told

async function showNotes(): Promise<void> {
  const { notesFor, notesHtml } = await import("../../common/care/notes");
  const html = notesHtml(await notesFor(opt("lang")));
  void ask({ title: `Nouveautés de la version ${VERSION}`, html, ok: "Compris", info: true });
}

/** The home has compared the version by now: see its `checkUpdate`. */
function news(): void {
  if (opt("seenVer") === VERSION) return;
  const first = !opt("seenVer") && !S.srcs.length;
  void setOpt("seenVer", VERSION);
  const action = { label: "Nouveautés", fn: () => void showNotes() };
  if (!first) setTimeout(toast, 1500, `Vyn TV ${VERSION} installée`, "ok", { ms: 9000, action });
}

function safeMode(): void {
  if (!BOOT.safe) return;
  log(`Mode sans échec : ${BOOT.fails} démarrages interrompus juste avant`);
  const { report } = later;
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
    if (!complete) await refreshSource();
  } else if (demo?.kind === "xt") {
    const { p, ...account } = demo;
    st.loading = true;
    tell("sources");
    await sharedHooks.addSrc(account, p);
    st.loading = false;
    tell("sources");
  } else return void openSrc();
  if (!opt("wizardDone") && S.ch.length) later.runWizard();
}

const idle = (f: () => void): void => {
  if ("requestIdleCallback" in globalThis) requestIdleCallback(f, { timeout: 8000 });
  else f();
};

/** The whole start, from an empty page to a screen at work. It runs once, and nobody waits for its end. */
export async function startApp({ quick, config }: Ahead): Promise<void> {
  const [goOn] = await Promise.all([firstList(quick), hostOptions(config)]);
  firstOnAndroid();
  const asked = performance.now();
  await later.enter();
  const waited = performance.now() - asked;

  const first = firstTab();
  st.tab = first;
  await firstPicture();
  // Without its dictionary the page goes on in French.
  await ready().catch(() => {});
  const narrow = () => document.body.classList.contains("narrow");
  fitBar($("#top"), 6, narrow);
  initRows(document.body);
  hideBoot();
  perf.add("start", Math.round(performance.now() - waited));
  await nextPicture();
  begin();

  await goOn?.();
  void takeGuide();
  warmSoon(MINUTE);
  news();
  safeMode();
  // Opened in the background, or long on its way: another page is in use. This one starts anew when the user comes back.
  if (!mine()) return;
  // Without a whole catalogue all sources are loaded now.
  const isFresh = !complete;
  await sources();
  if (!mine()) return;

  if (opt("fullscreenStart")) globalThis.appx?.full?.(true)?.catch(() => {});
  const last = opt("resumeLast") && st.byId.get(opt("lastId") ?? "");
  // The user may have chosen something by now.
  const rests = st.tab === first && !st.q && !document.body.classList.contains("det") && !$("dialog[open]");
  if (last && isLive(last) && !st.cur && !isPlaying() && rests) void play(last);
  oldChoices();
  setTimeout(
    unasked(() => {
      void checkAccounts();
      void checkDupSources();
      later.autoBackup();
      later.applyRules();
    }),
    4000,
  );
  idle(() => void warm());
  setTimeout(unasked(newKeys), MINUTE, () => st.loading || isPlaying());

  if (opt("refreshOnStart") && S.srcs.length && !isFresh) await refreshSource();
  else setTimeout(autoRefresh, 8000);
  if (!epgCovers()) void refreshEPG("auto");
  else setTimeout(() => idle(() => void refreshEPG("auto")), 12_000);
}
