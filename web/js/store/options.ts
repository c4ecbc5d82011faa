import type { GuideCheck } from "../types/guide";
import type { StateOf } from "../types/state";

/** Defaults of the user's options. Choices are texts; the settings screens list what each allows. */
export const DEF_OPT = {
  // Général
  lang: "fr",
  startTab: "home",
  resumeLast: false,
  autoplay: true,
  histOn: true,
  histMax: 40,
  confirmDel: true,
  refreshOnStart: false,
  fullscreenStart: false,
  lastTab: "live",
  lastId: null as string | null,
  askProfile: false,
  wizardDone: false,
  tray: false,
  closeToTray: false,
  startHidden: false,
  autostart: false,
  hw: true,
  backupAuto: true,
  statsOn: true,

  // Apparence
  radius: 14,
  density: "comfort",
  poster: 150,
  anim: true,
  blur: true,
  glow: true,
  logos: true,
  nowOn: true,
  progOn: true,
  font: "manrope",
  motion: "auto",
  contrast: false,
  tvMode: false,
  gamepad: "auto",
  radioTab: false,
  homeTab: true,
  newBadge: true,
  newDays: 7,
  focusRing: true,

  // Lecture
  audioLang: "fr",
  vodEngine: "always",
  nativeMkv: true,
  audioFix: true,
  autoNext: true,
  rememberPos: true,
  skip: 10,
  speed: 1,
  vol: 1,
  muted: false,
  quality: "auto",
  hud: false,
  keepAwake: true,
  osdSec: 4,
  banner: true,
  bannerSec: 5,
  rememberTracks: true,
  surround: "stereo",
  normalize: "off",
  avOffset: "0",
  hdr: "off",
  deint: false,
  aspect: "fit",
  liveSeek: false,
  thumbs: false,
  subAuto: "off",
  subSize: 100,
  subColor: "#ffffff",
  subBg: "dark",
  subPos: "bottom",

  // Flux & stabilité
  stability: "stable",
  liveAudio: "auto",
  stageVh: 68,
  backBuf: 300,
  stall: 6,
  maxRetry: 6,
  infiniteRetry: true,
  xtFmt: "ts",
  useAlt: false,
  qBadges: true,
  skel: true,
  adaptBuf: true,
  posterTint: true,
  syncDir: "",
  recKeepDays: 0,
  ctitle: false,
  maxConn: 0,
  prefetch: true,
  zapFast: "off",
  tshift: true,
  ua: "chrome",
  uaCustom: "",
  proxyMode: "system",
  proxyHost: "",
  merge: "hide",
  catCount: false,
  dataSaver: true,
  showNum: false,
  sdHide: true,
  catPrefix: false,
  imgCache: true,
  imgMaxMB: 300,
  encrypt: true,
  srcRefreshH: 6,
  telemetry: true,

  // Chaînes & guide
  cleanNames: true,
  epgOffset: 0,
  epgMatch: true,
  epgShort: true,
  remindLead: 5,
  remindOn: true,

  // Contenu
  homeGreet: true,
  wxCity: "",
  tmdbMode: "missing",
  autoSyn: true,
  autoTrailer: true,
  cleanPoster: true,
  bgSyn: true,
  mergeVod: false,
  weekStat: true,
  themeAuto: "off",
  nightMode: "off",
  saver: "auto",
  hoverPrev: true,
  castPhotos: true,
  prefQuality: "best",
  nextCountdown: true,
  posterMeta: true,
  introSkip: 90,
  epAlerts: true,
  discreet: false,
  lockStart: false,
  curfew: false,
  curfewFrom: "21:00",
  curfewTo: "07:00",
  recMp4: false,
  recMaxGB: 0,
  keymap: {} as Record<string, string>,
  unlockMin: 30,

  // Enregistrements
  recMax: 6,

  // Extras
  sleepAction: "stop",
  updRepo: "",
  updAuto: false,
  updMode: "notify",
  updSkip: "",
  remote: false,
  remotePort: 47832,

  // Android
  andEngine: "native",
};

/**
 * Options that features keep beside the defaults: absent until first written. A feature declares its own by
 * merging into this interface, in its own file.
 */
export interface ExtraOptions {
  lastAt?: number;
  /** Guide offset found by the check against the provider, minutes. */
  epgAuto?: number;
  epgSync?: GuideCheck;
  epgWantN?: number;
  epgKept?: number;
  /** Effects made lighter after slow frames. */
  autoLite?: 1;
  bgAudio?: boolean;
  /** Key of the online subtitle search, wrapped where the host can. */
  osKey?: string;
  seenVer?: string;
  gcAt?: number;
}

export type Options = typeof DEF_OPT & ExtraOptions;
export type State = StateOf<Options>;
