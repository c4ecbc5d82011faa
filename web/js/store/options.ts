import { CODES } from "../lib/locale";
import type { TraktToken } from "../lib/trakt";
import { WEEK } from "../lib/units";
import type { UpcomingCache } from "../lib/upcoming";
import type { WeatherRecord } from "../lib/weather";
import type { ItemId } from "../types/catalog";
import type { GuideCheck, WholeRun } from "../types/guide";
import type { RecorderWarning, RecordingRule } from "../types/recording";
import type { DatedMarks, ListItems, ListNames, Profile, StateOf } from "../types/state";
import type { DeviceRecord, RelayedReport, SeenEntry, SharedData } from "../types/sync";
import { choice, flag, list, map, mark, number, type Row, record, tally, text } from "./kinds";

/* Every option, each in one row. Whoever adds one adds it here, and its row in the settings of each face. Some have none: only backups and the account still bring them. */

const look = { tells: ["look"] } as const;
const lists = { tells: ["catalogue"] } as const;
const stream = { tells: ["stream"] } as const;
const shared = { shared: true } as const;
const secret = { secret: true } as const;
const host = { host: "both" } as const;
const home = { tells: ["home"] } as const;
/** A day in minutes. */
const MINUTES = 24 * 60;

/** The options whose value always stands in the stored state. Their number is fixed: a new one goes into `MORE`. */
const SETTINGS = {
  // Général
  lang: choice("fr", CODES, { host: "to", shared: true }),
  startTab: choice("home", ["last", "home", "live", "radio", "film", "serie", "fav"]),
  resumeLast: flag(false),
  /** For older versions, as `focusRing` and `updAuto` are: this one reads none of them. */
  autoplay: flag(true),
  histOn: flag(true),
  histMax: number(40, 10, 100),
  confirmDel: flag(true),
  refreshOnStart: flag(false),
  fullscreenStart: flag(false),
  lastTab: text("live"),
  lastId: { def: null, read: (v) => (typeof v === "string" ? v : undefined) } as Row<ItemId | null>,
  askProfile: flag(false),
  wizardDone: flag(false),
  tray: flag(false, host),
  closeToTray: flag(false, host),
  startHidden: flag(false, host),
  autostart: flag(false, host),
  hw: flag(true, host),
  backupAuto: flag(true),
  statsOn: flag(true, home),

  // Apparence
  radius: number(14, 0, 26, look),
  density: choice("comfort", ["comfort", "compact"], look),
  poster: number(150, 110, 240, look),
  anim: flag(true, look),
  blur: flag(true, look),
  glow: flag(true, look),
  logos: flag(true, look),
  nowOn: flag(true, look),
  progOn: flag(true, look),
  font: choice("manrope", ["manrope", "sora", "system"], look),
  motion: choice("auto", ["auto", "full", "reduce"], look),
  contrast: flag(false, look),
  tvMode: flag(false, look),
  gamepad: choice("auto", ["auto", "on", "off"]),
  radioTab: flag(false, lists),
  homeTab: flag(true, lists),
  newBadge: flag(true, lists),
  newDays: number(7, 1, 30, lists),
  focusRing: flag(true),

  // Lecture
  audioLang: choice("fr", ["fr", "en", "es", "de", "it", "pt", "nl", "ar", "orig"], { ...lists, ...shared }),
  vodEngine: choice("always", ["always", "auto", "never"], stream),
  nativeMkv: flag(true),
  audioFix: flag(true),
  autoNext: flag(true, shared),
  rememberPos: flag(true),
  skip: number(10, 1, 600, shared),
  speed: number(1, 0.25, 4),
  vol: number(1, 0, 1, look),
  muted: flag(false, look),
  quality: choice("auto", ["auto", "1080", "720", "480", "max", "min"]),
  hud: flag(false),
  keepAwake: flag(true, look),
  osdSec: number(4, 2, 10),
  banner: flag(true),
  bannerSec: number(5, 2, 12),
  rememberTracks: flag(true),
  surround: choice("stereo", ["stereo", "5.1"], stream),
  normalize: choice("off", ["off", "on", "night", "voice"], shared),
  /** Older televisions kept it as a number. */
  avOffset: { ...text("0"), read: (v) => text().read(typeof v === "number" ? String(v) : v) } as Row<string>,
  hdr: choice("off", ["off", "convert"], stream),
  deint: flag(false),
  aspect: choice("fit", ["fit", "fill", "stretch", "zoom"], look),
  liveSeek: flag(false),
  thumbs: flag(false),
  subAuto: choice("off", ["off", "fr", "en", "nl", "forced"], shared),
  subSize: number(100, 60, 200, { ...look, ...shared }),
  subColor: text("#ffffff", { ...look, ...shared }),
  subBg: choice("dark", ["dark", "solid", "none"], { ...look, ...shared }),
  subPos: choice("bottom", ["bottom", "top"], { ...look, ...shared }),

  // Flux & stabilité
  stability: choice("stable", ["balanced", "stable", "low", "latency"], { ...stream, ...shared }),
  liveAudio: choice("auto", ["auto", "always"], stream),
  stageVh: number(68, 45, 90, look),
  backBuf: number(300, 30, 7200, stream),
  stall: number(6, 4, 30),
  maxRetry: number(6, 1, 12),
  infiniteRetry: flag(true),
  xtFmt: choice("ts", ["m3u8", "ts"], { ...stream, ...shared }),
  useAlt: flag(false),
  qBadges: flag(true, lists),
  skel: flag(true),
  adaptBuf: flag(true),
  posterTint: flag(true),
  syncDir: text("", host),
  recKeepDays: number(0, 0, 3650, host),
  ctitle: flag(false, { ...host, ...look }),
  maxConn: number(0, 0, 100),
  prefetch: flag(true),
  zapFast: choice("off", ["off", "auto", "on"], shared),
  tshift: flag(true, shared),
  ua: choice("chrome", ["chrome", "vlc", "kodi", "smarters", "okhttp", "custom"], { ...host, ...stream }),
  uaCustom: text("", host),
  proxyMode: choice("system", ["system", "direct", "custom"], { ...host, ...stream }),
  /** It may hold the proxy's user and password. */
  proxyHost: text("", { ...host, ...secret }),
  merge: choice("hide", ["show", "hide", "off"], { ...lists, ...shared }),
  catCount: flag(false, look),
  dataSaver: flag(true),
  showNum: flag(false, look),
  sdHide: flag(true, lists),
  catPrefix: flag(false, lists),
  imgCache: flag(true, host),
  imgMaxMB: number(300, 1, 1_000_000, host),
  encrypt: flag(true),
  srcRefreshH: number(6, 0, 8760),
  telemetry: flag(true),

  // Chaînes & guide
  cleanNames: flag(true, lists),
  epgOffset: number(0, -12, 12, { ...shared, tells: ["guide"] }),
  epgMatch: flag(true, lists),
  epgShort: flag(true),
  remindLead: number(5, 0, 1440, shared),
  remindOn: flag(true),

  // Contenu
  homeGreet: flag(true, home),
  wxCity: text("", { ...home, ...shared }),
  tmdbMode: choice("missing", ["off", "missing", "always"]),
  autoSyn: flag(true),
  autoTrailer: flag(true),
  cleanPoster: flag(true),
  bgSyn: flag(true),
  mergeVod: flag(false, { ...lists, ...shared }),
  weekStat: flag(true, home),
  themeAuto: choice("off", ["off", "system", "hours"], look),
  nightMode: choice("off", ["off", "auto"]),
  saver: choice("auto", ["auto", "off"]),
  hoverPrev: flag(true),
  castPhotos: flag(true),
  prefQuality: choice("best", ["best", "fhd", "hd"], { ...lists, ...shared }),
  nextCountdown: flag(true, shared),
  posterMeta: flag(true, lists),
  introSkip: number(90, 0, 600, shared),
  epAlerts: flag(true),
  discreet: flag(false, home),
  lockStart: flag(false),
  curfew: flag(false),
  curfewFrom: text("21:00"),
  curfewTo: text("07:00"),
  recMp4: flag(false),
  recMaxGB: number(0, 0, 1_000_000, host),
  keymap: map<string>(),
  unlockMin: number(30, 1, MINUTES),

  // Enregistrements
  recMax: number(6, 1, 24),

  // Extras
  sleepAction: choice("stop", ["stop", "quit"]),
  updRepo: text("", { host: "from" }),
  updAuto: flag(false),
  updMode: choice("notify", ["auto", "notify", "manual"]),
  updSkip: text(),
  remote: flag(false, host),
  remotePort: number(47832, 1, 65_535, host),

  // Android
  andEngine: choice("native", ["native", "web"], look),
} satisfies Record<string, Row<unknown>>;

/** The others, and every new one: absent from the stored state until they are set. */
const MORE = {
  bgAudio: choice("", ["", "radio", "live", "all"], host),
  audioDesc: flag(false),
  plOrient: choice("auto", ["auto", "land", "user"]),
  showVer: flag(false, lists),
  /** Titles stand as their films write them. */
  titleLogo: flag(true),
  /** Trailers behind the sheets begin without sound. */
  trailerMute: flag(false),
  /** Minutes without a gesture before the screensaver, over the choice in `saver`. */
  saverMin: number(0, 0, MINUTES),
  /** Messages about what the account's other devices changed. */
  syncMsgs: flag(false),
  osKey: text("", { ...secret, ...shared }),
  osLang: text(),
  gClient: text(),
  gSecret: text("", secret),
  traktId: text("", secret),
  traktSecret: text("", secret),
  /** The sign-in at Trakt, its two texts wrapped, and the profile that it is of. It never leaves this device. */
  trakt: record<TraktToken & { by?: string }>(),
  /** When each address was added to the history there, and when its list was last read. */
  traktSent: map<number>(),
  traktImp: tally(),
  /** Titles of that list that were found here, by profile. */
  traktGot: map<readonly string[]>(),

  // Télévision
  tvStart: choice("home", ["home", "live", "last"]),
  /** The launcher shows the favourite channels. */
  tvFavRow: flag(true),
  tvSize: text("m"),
  tvTheme: text("nuit", look),
  tvAccent: text("#ff8a3d", look),
  tvFocus: choice("white", ["white", "accent"], look),
  tvAnim: choice("auto", ["auto", "lite"], look),
  /** After five minutes without a key. */
  tvSaver: choice("auto", ["auto", "off"]),
  tvContrast: flag(false, look),
  tvTitlesFocus: flag(true, look),
  tvFicheFull: flag(true, look),
  tvSeason: flag(true, look),
  /** The top of a screen takes the colour of what is selected. */
  tvAmbiance: flag(true, lists),
  tvClock: flag(true),
  tvProgImg: flag(true, lists),
  tvLiveGrid: flag(false, lists),
  tvNewGenres: flag(false, lists),
  liveSort: choice("o", ["o", "num", "a", "z", "w"]),
  tvPreview: flag(true, lists),
  tvPreviewSound: flag(true),
  tvPreview4k: flag(false),
  /** Notices wait while a film plays. */
  tvCinema: flag(true),
  tvDecoder: text("auto"),
  tvAfr: { def: "auto", read: afr } as Row<"auto" | "50" | "60" | "off">,
  /** Back returns to the channel before, and a long Back leaves. */
  backPrev: flag(false),
  vostFr: flag(true),
  tvMenuVoice: flag(true),
  /** The search key listens, where the device can. */
  tvVoiceKey: flag(true),
  /** Adult categories are shown although no PIN protects them. */
  tvAdult: flag(false, lists),
  /** Only what is made for children is shown. */
  kidsMode: flag(false, lists),
  /** On a child's profile: minutes a day, and the oldest age rating that needs no PIN; 0 for no limit. */
  kidsMin: number(0, 0, MINUTES, shared),
  kidsAge: number(0, 0, 18, shared),
  /** Android: the owner's finger or face stands for the PIN. */
  bioPin: flag(false),
  tipsOff: flag(false),
  /** The settings show their technical rows too. */
  setAdv: flag(false),
  /** What the account must not change on this device: "fav", "pos", "hist" or "ren". */
  syncNo: map<true>(),
  /** Subscriptions and settings follow on the account's devices; so does the look on those of one kind. */
  syncSrcs: flag(true),
  syncSet: flag(true),
  syncLook: flag(false),
  /** The user's own accent, while a light theme lends him another. */
  accOwn: text(),
  /** When the last document that was read was written. */
  syncAt: tally(),
  /** Since when exchanges fail, by their place. */
  syncLost: map<number>(),
  /** The next run takes everything from the account. */
  syncPull: mark(),
  /** What this device last told and heard of what belongs to the account as a whole. */
  shared: record<Partial<SharedData>>(),

  // Profils de la télévision
  /** The account's profiles, the one that is followed here, and those changed here since the account had them. */
  gProfiles: list<Profile>(home),
  gProf: text(),
  gProfEd: list<string>(),
  /** The user was asked whom to follow. */
  gProfAsked: flag(false),
  /** The photo of the Google account. */
  gPhoto: text("", home),
  /** What the Google account calls its owner. */
  gName: text("", home),
  gEmail: text(),
  /** The account that this device dealt with last, as a hash. */
  gLast: text(),
  /** Nobody is to be invited to sign in; until when he isn't asked to sign in again. */
  gNever: flag(false),
  gReAt: tally(),
  /** The parental code before the present one, or before it was given up. */
  pinWas: text(),
  /** The curfew holds for adults too. One of them put it aside at `cfSkip`. */
  curfewAll: flag(false, shared),
  cfSkip: tally(),

  // Accueil
  /** Rows that the user hid, and those that he added. */
  homeHide: list<string>({ ...home, ...shared }),
  homeShow: list<string>({ ...home, ...shared }),
  /** Those of the last time: the next home has room for what comes late. */
  homeLast: list<string>(),
  /** What one watches in the evening leads then. */
  homeEve: flag(true, { ...home, ...shared }),
  /** What the first profile wants to be called. */
  greetName: text("", home),
  /** Liked (1) and disliked (-1) titles. */
  likes: map<1 | -1>({ ...home, ...shared }),
  /** Teams whose matches are announced. */
  sportTeams: list<string>(shared),
  tvCorner: flag(true, home),
  tvFeatured: flag(true, home),
  /** A trailer behind the selected film; muted channels in their cards. */
  tvHomeTrailer: flag(false),
  tvHomePv: flag(true),
  /** What another device played last, offered until it was taken. */
  lastFrom: record<{ id: ItemId; at: number; done?: boolean }>(home),

  // What features note for themselves
  /** Minutes watched and granted on children's profiles, and the ages that titles are made for. */
  st: map<Record<string, number>>(),
  stBonus: map<number>(),
  ageC: map<number | null>(),
  lastAt: tally(),
  tvLast: text(),
  seenVer: text(),
  /** The television's last backup. */
  bkAt: tally(),
  /** When the first tips were read or skipped. */
  tipsDone: tally(),
  tipsSeen: map<number>(),
  /** Titles of followed programmes, the newest first. */
  progFav: list<string>(shared),
  famIds: list<ItemId>(shared),
  /** Accounts that were added more than once and that the user keeps so. */
  dupOk: list<string>(),
  /** Effects made lighter after slow frames. */
  autoLite: { ...mark(), ...look },
  gcAt: tally(),
  imgGcAt: tally(),
  /** When the user emptied the pictures. It stands in their addresses: browsers keep each for a day. */
  imgAt: number(0, 0, Number.MAX_SAFE_INTEGER, lists),
  /** The month and profile whose recap was shown last. */
  monthTip: text(),
  /** When this television was first seen without sources. */
  inst: tally(),
  /** When the account was last given a copy of its document, and a backup of this television. */
  gbkAt: tally(),
  gboxAt: tally(),
  /** Another television's backup was offered. */
  boxAsked: mark(),
  /** The web view that the user was told to update. */
  wvWarn: tally(),
  gGrenK: map<[name: string, at: number]>(),
  gRenK: map<[name: string, at: number, away?: 1]>(),
  gFavAt: map<number>() as Row<Readonly<DatedMarks>>,
  gFavDel: map<number>() as Row<Readonly<DatedMarks>>,
  /** When the order of the favourites was last changed. */
  gFavOrd: tally(),
  gPosDel: map<number>() as Row<Readonly<DatedMarks>>,
  gHistDel: map<number>() as Row<Readonly<DatedMarks>>,
  gHidAt: map<number>() as Row<Readonly<DatedMarks>>,
  gShwAt: map<number>() as Row<Readonly<DatedMarks>>,
  gLm: map<ListNames[string]>(),
  gLi: map<ListItems[string]>(),
  /** Whether what is done in the profile has its dates. */
  gDated: flag(false),
  /** When each recent channel was watched, and when the list last changed. */
  tvhT: map<number>() as Row<Readonly<DatedMarks>>,
  tvhAt: tally(),
  dead: map<{ n: number; at: number }>(),
  /** The weather as it was told last. */
  wx: record<WeatherRecord>(),
  /** Until when a problem that the user put aside stays out of sight. */
  hHide: map<number>(home),
  /** The next episode of each followed series. */
  upc: map<UpcomingCache[string]>(home),
  /** The television's evening queue. */
  queue: list<ItemId>(home),
  /** The channels of its multiview, in the order added. */
  mvList: list<ItemId>(),
  /** Series with new episodes, and since when; how many each had, and when that was looked up. */
  newEp: map<number>(home),
  eps: map<number>(),
  epAt: tally(),

  /** What the profile searched for, the newest first: on the television, and in the palette of the PC. */
  tvRecentQ: list<string>(),
  qhist: list<string>(),

  // Enregistrements
  /** Minutes recorded before and after a programme. */
  recPad: number(2, 0, 60),
  recRules: list<RecordingRule>(),
  /** By source: whether one channel can be watched while another is recorded. */
  dualOk: map<boolean>(),
  /** Who began what is being recorded, by its file: he may end it after a restart too. */
  recBy: map<string>(),
  /** What the recorder said that went wrong, the newest first. */
  recWarn: list<RecorderWarning>(),

  // Guide
  /** Guide offset found by the check against the provider, minutes; and the one that the kept past goes by, ms. */
  epgAuto: number(0, -MINUTES, MINUTES),
  /** The zone whose clock the guide goes by, where the check found one: the offset then changes with the season. */
  epgZone: text(),
  epgSync: record<GuideCheck>(),
  epgWantN: tally(),
  epgWhole: record<WholeRun>(),
  epgKept: number(0, -WEEK, WEEK),
  /** Channels whose own programmes hold over the guide's, and since when. */
  epgShortIds: map<number>(),
  epgFail: map<{ n: number; at: number; since: number }>(),
  epgAsked: map<number>(),
  epgCov: map<{ n: number; of: number; at: number }>(),

  // Aide et mises à jour
  /** The maker's panel, for who wants help from afar: nothing is told to anybody without its address. */
  panelUrl: text(),
  panelKey: text("", secret),
  /** Pictures come through the host. */
  imgRelay: choice("on", ["on", "off"]),
  /** What the account's other devices know this one by, and how it is called there. */
  devId: text(),
  devName: text(),
  /** This device as it was published last, those that can be reached, and those that took part lately. */
  devMe: record<DeviceRecord>(),
  devs: map<DeviceRecord>(),
  seen: map<SeenEntry>(),
  /** Reports on their way to the account's other devices, and those of others that were removed here. */
  repOut: list<RelayedReport>(),
  repHide: list<string>(),
  /** When updates were last looked for, and whether trial versions count. */
  updAt: tally(),
  updBeta: flag(false, host),

  // Done once
  padHint: mark(),
  andInit: mark(),
  v500fs: mark(),
  m551: mark(),
  m531: mark(),
  m644: mark(),
  hidAll: mark(),
  tmdbFix601: mark(),
  afrTip: mark(),
  tip526: mark(),
  remoteAuto: mark(),
} satisfies Record<string, Row<unknown>>;

/** Older versions kept "off" as false. */
function afr(v: unknown): "auto" | "50" | "60" | "off" | undefined {
  return v === false ? "off" : (["auto", "50", "60", "off"] as const).find((x) => x === v);
}

export type { Row };
export const ROWS = { ...SETTINGS, ...MORE };

type Values<R> = { readonly [K in keyof R]: R[K] extends Row<infer T> ? T : never };
export type Options = Values<typeof ROWS>;
export type OptionKey = keyof Options;
/** The options as the state holds them. Read them with `opt`, which answers for what is absent. */
export type Kept = Values<typeof SETTINGS> & Partial<Values<typeof MORE>>;
export type State = StateOf<Kept>;

const pairs = <K extends string>(rows: Record<K, Row<unknown>>): [K, Row<unknown>][] =>
  Object.entries(rows) as [K, Row<unknown>][];

/** The defaults that every state is filled with. */
export const DEF_OPT = Object.fromEntries(
  pairs(SETTINGS).map(([k, { def }]) => [k, typeof def === "object" && def ? { ...def } : def]),
) as Values<typeof SETTINGS>;

const keysOf = (test: (row: Row<unknown>) => unknown): OptionKey[] =>
  pairs(ROWS).flatMap(([k, row]) => (test(row) ? [k] : []));

/** Options whose values the host owns: they are read from it at each start. */
export const MAIN_KEYS = keysOf((r) => r.host === "from" || r.host === "both");
/** Options that the host is told. */
export const HOST_KEYS = keysOf((r) => r.host === "to" || r.host === "both");
/** Options that are secrets: clear in memory and wrapped at rest, as passwords are. */
export const SECRET_OPTS = keysOf((r) => r.secret);
/** Options that are the same on every device of the account. */
export const SHARED_OPTS = keysOf((r) => r.shared);
