/*
 * Gathers what the modules under `./data` offer, so that screens import from one place, and hands
 * the catalogue to the code shared through `fillCatalogue`. The shared side gets functions that
 * look into `D` when called, because each new index replaces its lists and maps.
 */
import { fillCatalogue } from "../common/catalogue";
import { timesTold } from "../js/changes";
import { D, hiddenByLock, isLocked, lockHook } from "./data/catalog";
import { rawEpg } from "./data/epg";
import { nameOf } from "./data/names";

/*
 * The television's catalogue, sources, guide and personal data. Nothing here has a screen: long work tells how far
 * it is, and what fails says why in French.
 */
export { S, save, saveNow, setOpt, srcOf } from "../js/store";
export {
  byNumber,
  type Category,
  D,
  groupOf,
  hiddenByLock,
  hiddenGroups,
  hiddenItems,
  INDEXED,
  indexAhead,
  itemKey,
  listed,
  lockHook,
  mayShow,
  moveGroup,
  opt,
  reindex,
  setHidden,
  setHiddenItems,
  zapFrom,
} from "./data/catalog";
export * from "./data/epg";
export {
  badges,
  catLabel,
  groupAsIs,
  groupLabel,
  groupNamed,
  imgSrc,
  nameOf,
  titleOf,
  yearOf,
} from "./data/names";
export {
  addHist,
  begunAs,
  type ContinueEntry,
  continueList,
  episodeUrl,
  favs,
  getPos,
  init,
  isDead,
  isFav,
  lastWatched,
  noteHealth,
  progress,
  recent,
  recentLive,
  seriesInfo,
  setPos,
  shownItems,
  toggleFav,
  vodInfo,
  watched,
  watchedAt,
} from "./data/personal";
export { replayUrl } from "./data/replay";
export { type Found, search, warmSearch } from "./data/search";
export {
  accountCheck,
  addSource,
  bringSource,
  changeSource,
  connLimit,
  getJsonQuick,
  liveUrls,
  newKeys,
  newSourceId,
  normHost,
  parseXtreamLink,
  refreshAll,
  refreshSource,
  removeSource,
  type SourceEntry,
  srcLabel,
  stkReq,
  toggleSource,
  xtOf,
} from "./data/sources";

fillCatalogue({
  // A getter, so each reading gives the present count: it changes whenever a new index is told.
  get rev() {
    return String(timesTold("index"));
  },
  get: (id) => D.byId.get(id),
  // A version behind another answers with the one in front; what can't be seen gives nothing.
  shown: (id) => (D.vis.has(id) ? (D.front.get(id) ?? D.byId.get(id)) : undefined),
  // Gives the version itself, even one that stands behind another.
  marked: (id) => D.vis.get(id),
  locked: isLocked,
  lock: { closed: () => lockHook.active(), child: () => lockHook.child(), hides: hiddenByLock },
  name: nameOf,
  list: (type) => D[type],
  programmes: rawEpg,
});
