import { ofGenre } from "../web/js/lib/vodgenre";
import { C, type TvCtx } from "../web/tv/ctx";

/** What is never missing in the program. */
type Always = { [K in keyof TvCtx as undefined extends TvCtx[K] ? never : K]: TvCtx[K] };

const nothing = () => {};

/**
 * The television's shell for tests of its parts: nothing plays, nobody is held back, and what is asked for isn't done.
 * What a test installs takes its place. That the program fills each of these is tested beside its `main`.
 */
export const shell: Always = {
  addFlow: nothing,
  askProfile: async () => {},
  barred: () => false,
  catMenu: nothing,
  changed: nothing,
  changedSoon: nothing,
  clock: nothing,
  curId: () => "",
  details: nothing,
  explainCut: async () => null,
  gate: (play) => play(),
  genreTitles: async (genre, items) => ofGenre(genre, items),
  go: nothing,
  guide: nothing,
  hideItem: nothing,
  home: () => "home",
  inQueue: () => false,
  isPlaying: () => false,
  liveMenu: async () => {},
  loadGuide: async () => {},
  monthShow: async () => {},
  nextOfEvening: () => false,
  openGrid: nothing,
  openSettings: async () => true,
  playEpisode: nothing,
  playFile: nothing,
  playingLive: () => null,
  playLive: nothing,
  playOther: nothing,
  playReplay: nothing,
  playVod: nothing,
  preview: nothing,
  previewHold: nothing,
  previewStop: nothing,
  programmeMenu: nothing,
  queueToggle: nothing,
  quickSearch: nothing,
  reads: () => [],
  recapShow: async () => {},
  resumeSeries: nothing,
  search: nothing,
  settingsLocked: () => false,
  sportTick: nothing,
  suits: async () => true,
  syncGuide: async () => null,
  vodMenu: async () => {},
  voiceGo: async () => {},
  voiceKey: async () => {},
  wake: () => false,
  watchEnded: nothing,
  wizard: nothing,
};
Object.assign(C, shell);
