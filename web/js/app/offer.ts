/*
 * Connects the shell to the rest of the application, as a side effect of being imported: it
 * exports nothing. It fills the shared objects for the catalogue, playback, connections, tabs,
 * sync and cloud, then hands one large object to `provide`. Values that get replaced while the
 * page runs are behind getters or small functions, so readers meet the present state; functions
 * and lasting objects are passed directly. `questions` goes both to the catalogue and to
 * `provide`, which keeps their answers the same.
 */
import { tel } from "../../common/care/telemetryqueue";
import { canUpdate } from "../../common/care/updates";
import { fillCatalogue } from "../../common/catalogue";
import { clearEPG } from "../../common/guide/keep";
import * as Programmes from "../../common/guide/programmes";
import { weatherNow } from "../../common/looks/weather";
import { recConns } from "../../common/recorder/running";
import { srcCheck, stkReq, xid, xtOf } from "../../common/sources";
import { parseInWorker } from "../../common/sources/m3u.client";
import * as Account from "../account";
import { autoBackup } from "../backups";
import type { OwnCatalogue } from "../catalogue";
import { tell, timesTold } from "../changes";
import * as Cloud from "../cloud";
import { cloud, sync } from "../devices";
import * as Diagnosis from "../diagnosis";
import * as Guide from "../epgui";
import { handoffMenu } from "../extras/handoff";
import { traktConnect, traktImport, traktOff, traktOn } from "../extras/trakt";
import * as Grid from "../grid";
import * as Home from "../home";
import { onCut } from "../lib/conncheck";
import { fill } from "../lib/objects";
import { srcLabel } from "../lib/sources";
import { xtBase, xtInfo } from "../lib/xtream";
import { enter, kidsGate } from "../locks";
import * as Multiview from "../multiview";
import { afterEnd } from "../nextup";
import * as Palette from "../palette";
import { pictures } from "../pictures";
import { log } from "../player";
import { connections, playing } from "../playing";
import { setupPin } from "../profiles";
import * as Recordings from "../recui";
import { qr } from "../remote";
import { noteCut, report } from "../report";
import { BOOT } from "../safemode";
import { openSettings } from "../settings";
import * as Shortcuts from "../shortcuts";
import * as Sources from "../srcui";
import {
  boot,
  curProfile,
  exportData,
  getPos,
  getTrk,
  opt,
  S,
  save,
  saveNow,
  setPos,
  setTrk,
  srcById,
  srcOf,
  switchProfile,
} from "../store";
import { Sync } from "../sync";
import { tabs } from "../tabs";
import type { Questions } from "../types/ctx";
import { dialogs } from "../ui";
import { VERSION } from "../version";
import * as Wizard from "../wizard";
import { apiGet } from "./accounts";
import * as Catalog from "./catalog";
import { catLabel, migrateHg, typesOfGroup } from "./categories";
import { catSheet } from "./categorysheet";
import * as Connections from "./connections";
import { hud, tools, updCtl } from "./controls";
import { type Ctx, provide } from "./ctx";
import * as DeadChannels from "./deadchannels";
import { popOut } from "./detach";
import { download } from "./download";
import * as Epg from "./epg";
import * as Favs from "./favs";
import { epgVerify } from "./guide/check";
import { guideComing, loadEPG, refreshEPG } from "./guide/run";
import { epgStatus } from "./guide/window";
import { importList, loadSrc } from "./loaders";
import { kids, leaveKidsMode, lockActive, mayWatch, relock, unlock } from "./lock";
import { itemMenu } from "./menus/item";
import { openGroup, setTab } from "./nav";
import { flashOsd, showBanner } from "./osd";
import * as Outside from "./outside";
import { scrollBack } from "./place";
import * as Play from "./play";
import { refreshSource, srcToggled } from "./refresh";
import { applyGren } from "./renames";
import { shownPart } from "./rows";
import { sharedHooks } from "./shared";
import { setSleep, sleepMenu, sleepsAtEnd } from "./sleep";
import { fail, removeSource, srcCounts } from "./sources";
import { chChanged, commit, isLive, name, st, touch } from "./state";
import { tabOn, tabsOffered } from "./tabs";
import type { OfTitles } from "./titles";
import * as Trash from "./trash";
import * as Video from "./video";
import * as Zap from "./zap";

/* What the shell offers to its features, put together in this one place. */

const questions: Questions = {
  catLabel,
  counts: Catalog.counts,
  epgCount: Epg.epgCount,
  epgOf: Epg.epgOf,
  favAll: Favs.favAll,
  hiddenByLock: Catalog.hiddenByLock,
  isNew: Catalog.isNew,
  itemKey: Catalog.itemKey,
  numOf: Catalog.numOf,
  // A function, since `st.tr` may be replaced: a plain reference would keep the list of the moment
  // this module ran.
  trash: () => st.tr,
  visible: Catalog.visible,
};

const own: OwnCatalogue = {
  ...questions,
  // A key to compare for equality, nothing more. It joins five parts, such as "12,3,1,false,true",
  // so a change of the index, a told "profile" or "hide", the child state or the lock each gives
  // another string. Whatever else comes to affect what is visible has to join the list, or a
  // result kept under this key would go stale.
  get rev() {
    const { rev } = Catalog.ensureIdx();
    return [rev, timesTold("profile"), timesTold("hide"), kids(), lockActive()].join();
  },
  // Looks in `st.byId` at each call, so a rebuilt index is followed; an unknown id gives
  // undefined.
  get: (id) => st.byId.get(id),
  shown: Catalog.shownAs,
  marked: Catalog.markedAs,
  locked: ({ group }) => Catalog.lockedGroup(group),
  lock: {
    closed: lockActive,
    child: kids,
    // An item known by id is judged by `hiddenByLock`. One that the catalogue doesn't hold is
    // hidden only while the lock is active and the predicate from `childSees()` refuses it; with
    // the lock off the answer is false.
    hides: (c) => (st.byId.has(c.id) ? Catalog.hiddenByLock(c) : lockActive() && !Catalog.childSees()(c)),
  },
  name,
  // Reads from the same index whose `rev` is part of the key above, so list and key belong
  // together.
  list: (type) => Catalog.ensureIdx()[type],
  programmes: Programmes.rawEpg,
  visibles: Catalog.visibles,
  listed: Catalog.listed,
  versions: Catalog.versions,
  forGuide: Epg.forGuide,
  guideComing,
  srcCounts,
  isDead: DeadChannels.isDeadCh,
};
// Passed as it stands: spreading `own` here would read `rev` once and freeze it as a plain string.
fillCatalogue(own);

// `lengths` is the very object in `st.durs`, also offered below as `DURS`. It has to be changed in
// place: assigning a new one to `st.durs` would leave both readers with the old.
fill(playing, {
  player: Video.player,
  // `st.cur` is assigned anew as playback moves on, hence a getter; a plain property would stay at
  // what it was on import.
  get cur() {
    return st.cur;
  },
  get epCtx() {
    return st.epCtx;
  },
  now: Video.isPlaying,
  url: Video.curUrl,
  reads: Connections.reads,
  itemFor: Play.itemFor,
  lengths: st.durs,
  endsWithTitle: sleepsAtEnd,
  awaitsNumber: Zap.typingNumber,
});

// The same functions are offered again through `provide`, so both ways give one count of
// connections.
fill(connections, {
  held: Connections.activeConns,
  most: Connections.maxConn,
  limitOf: Connections.limitOf,
  free: Connections.connFree,
  spare: Connections.spareConn,
  second: Connections.secondConn,
});

fill(tabs, {
  get current() {
    return st.tab;
  },
  has: tabOn,
  // Called, not read, unlike `current`: callers write `tabs.items()` and get the list of that
  // moment.
  items: () => st.curList,
});

fill(sync, Sync);
// The spread makes an ordinary object of the module's namespace, whose own properties can't be
// redefined. It also reads each export at once, so the cloud module must have run by now.
fill(cloud, { ...Cloud });

// Spread parts are read once, here, which suits `dialogs` and `questions` as long as they hold
// functions rather than changing values. Where a key occurs twice the later one wins.
// `checkUpdate` exists only if `canUpdate()` holds at this moment, so callers must expect it to be
// missing. The `satisfies` at the end has the type checker demand every required key of `Ctx`
// except those of `OfTitles`.
provide({
  ...dialogs,

  // The store
  S,
  boot,
  opt,
  save,
  saveNow,
  getPos,
  setPos,
  getTrk,
  setTrk,
  curProfile,
  switchProfile,
  exportData,
  srcById,
  srcOf,
  // Like the other wrappers with `void`, this gives the caller no promise: nobody can wait for the
  // end or learn the result through it.
  autoBackup: () => void autoBackup(),
  Sync,

  // Who watches, and what he may see
  enter,
  kids,
  lockActive,
  unlock,
  relock,
  leaveKidsMode,
  setupPin,
  mayWatch,
  kidsGate,

  // When something goes wrong
  report,
  noteCut: (c) => void noteCut(c),
  onCut,
  // Asked anew at each read, with undefined turned into null; callers use `later.tel?.ev(…)` and
  // simply skip the event without it.
  get tel() {
    return tel() ?? null;
  },
  ...(canUpdate() && { checkUpdate: () => void Diagnosis.checkUpdate() }),

  Trakt: { traktOn, traktConnect, traktOff, traktImport },
  handoffMenu,

  selfTest: Diagnosis.selfTest,
  checkFavs: Diagnosis.checkFavs,
  Cloud,
  panels: {
    cloud: Cloud.settings,
    verdict: Diagnosis.verdict,
    reports: Diagnosis.reports,
    health: Diagnosis.health,
    diag: Diagnosis.information,
    upd: Diagnosis.updatePane,
    qr,
  },

  // What the user looks at
  version: VERSION,
  get safe() {
    return BOOT.safe;
  },
  get cur() {
    return st.cur;
  },
  get prevCh() {
    return st.prevCh;
  },
  get tab() {
    return st.tab;
  },
  get byId() {
    return st.byId;
  },
  get epCtx() {
    return st.epCtx;
  },
  // Looks like a field but calls `shownPart()` at each read; keep the result in a variable where
  // several reads must agree.
  get vw() {
    return shownPart();
  },
  curList: () => st.curList,
  // Only announces the change. Code that needs the page redrawn before it goes on calls `drawNow`
  // after `tell`, as `toggleEdit` does.
  render: () => tell("view"),
  applyAll: () => tell("look"),
  applyAspect: Video.applyAspect,
  imgSrc: pictures.src,
  logoImg: pictures.logo,
  isLive,
  name,
  touch,
  chChanged,
  commit,
  setTab,
  catSheet,
  scrollBack,
  tabOn,
  tabsList: () => tabsOffered().map((tab) => tab.id),
  openGroup,
  itemMenu,
  openSettings: (section) => void openSettings(section),
  openPalette: Palette.open,
  pickChannel: Palette.pickChannel,
  openHelp: Shortcuts.openHelp,

  // The catalogue
  ...questions,
  ensureIdx: Catalog.ensureIdx,
  isRadio: Catalog.isRadio,
  // Returns the array `S.ch` itself, not a map by id and not a copy: sorting or cutting it would
  // change the store.
  byIdAll: () => S.ch,
  typesOfGroup,
  migrateHg,
  applyGren,
  setHiddenItems: Trash.setHiddenItems,
  // Turns the keys into the test that `Trash.restore` takes; an empty list matches no group.
  restoreGroups: (keys) => Trash.restore((key) => keys.includes(key)),
  restoreIds: Trash.restoreIds,
  delChs: Trash.delChs,
  clearTrash: Trash.clearTrash,
  trashCount: () => st.tr.length,
  toggleFav: Favs.toggleFav,

  // The home
  resumeList: Home.resumeList,
  isQueued: Home.isQueued,
  toggleQueue: Home.toggleQueue,
  // The order decides: the home's `afterEnd` runs only if the first one returns something falsy,
  // so at most one of them claims the end of a title.
  afterEnd: () => afterEnd() || Home.afterEnd(),
  recapOpen: Home.openRecap,
  weatherNow,

  // Sources
  xtOf,
  xid,
  apiGet,
  stkReq,
  xtBase,
  xtInfo,
  parseInWorker,
  loadXtream: loadSrc,
  loadM3U: loadSrc,
  loadStalker: loadSrc,
  importList,
  srcCheck,
  refreshSource,
  removeSource,
  srcToggled,
  srcLabel,
  fail,
  openSrc: Sources.openSrc,
  renderSrcs: Sources.renderSrcs,
  importFile: Sources.importFile,
  account: () => void Account.open(),
  runWizard: Wizard.run,
  sharedHooks,

  // The guide
  get E() {
    // Read through `guide` each time, so a guide loaded or emptied later is seen without providing
    // anything again.
    return Programmes.guide.E;
  },
  eo: Programmes.eo,
  epgKey: Programmes.epgKey,
  nowOf: Programmes.nowOf,
  nextOf: Programmes.nextOf,
  guideComing,
  loadEPG,
  clearEPG,
  refreshEPG,
  epgVerify,
  epgStatus,
  openGuide: Guide.openGuide,
  showInfo: Guide.showInfo,
  openGrid: () => void Grid.open(),
  toggleReminder: Guide.toggleReminder,
  hasRem: Guide.hasRem,

  // Recordings
  toggleRec: (c) => void Recordings.toggleRec(c),
  isRec: Recordings.isRec,
  recCount: recConns,
  openPlan: (c, s, e, title) => void Recordings.openPlan(c, s, e, title),
  addRule: Recordings.addRule,
  applyRules: Recordings.applyRules,
  download: (id, url, name) => void download(id, url, name),
  canDl: Recordings.canDl,

  // Playback
  V: Video.V,
  stage: Video.stage,
  player: Video.player,
  DURS: st.durs,
  log,
  play: Play.play,
  playEp: Play.playEp,
  setEpCtx: Play.setEpCtx,
  nextEpisode: Play.nextEpisode,
  itemFor: Play.itemFor,
  trkKey: Play.trkKey,
  stopPlayer: Play.stopPlayer,
  stopAll: Play.stopAll,
  runCmd: Zap.runCmd,
  zap: Zap.zap,
  typingNumber: Zap.typingNumber,
  isPlaying: Video.isPlaying,
  curUrl: Video.curUrl,
  // The arrow keeps `player` as the receiver; the bare method would lose its `this`.
  restartPlayer: () => Video.player.reconnect(),
  togglePlay: Video.togglePlay,
  toggleFs: Video.toggleFs,
  setSpeed: Video.setSpeed,
  isDeadCh: DeadChannels.isDeadCh,
  connFree: Connections.connFree,
  spareConn: Connections.spareConn,
  secondConn: Connections.secondConn,
  maxConn: Connections.maxConn,
  limitOf: Connections.limitOf,
  reads: Connections.reads,
  activeConns: Connections.activeConns,
  showBanner,
  // Drops whatever the caller passes, such as an event, which would otherwise become the duration.
  // The default then holds: an `osdSec` of 4 gives 4000 ms.
  flashOsd: () => flashOsd(),
  updCtl,
  hud,
  tools,
  setSleep,
  sleepMenu,
  sleepsAtEnd,
  screenshot: () => void Outside.screenshot(),
  setMini: (on) => void Outside.setMini(on),
  extOpen: (url) => void Outside.extOpen(url),
  // Passes no anchor, so `castMenu` opens its list of devices without one.
  castMenu: () => void Outside.castMenu(),
  popOut: () => void popOut(),
  addToMultiview: (c) => void Multiview.addChannel(c),
  closeMulti: Multiview.close,
  cellCount: Multiview.count,
  cellReads: Multiview.reads,
  // The way for others to write `st.nCast`, as `st` itself isn't handed out; `castMenu` sets the
  // same field to 1 before sending and back to 0 on failure or stop.
  nCastSet(n) {
    st.nCast = n;
  },
} satisfies Omit<Ctx, OfTitles>);
