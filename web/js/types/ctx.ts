import type { CatalogIndex, CatalogItem, ItemId, ItemMap, ItemType, Source } from "./catalog";
import type { GuideOffset, Programme } from "./guide";
import type { HostResponse } from "./host";
import type { PlayItem, ResumePoint, TrackChoice } from "./playback";
import type { Profile, StateOf } from "./state";
import type { SyncEngine } from "./sync";
import type { Telemetry } from "./telemetry";

/*
 * What the PC and phone shell hands to its features. Each slice is implemented by the modules that its comment names,
 * and `app/offer` and `app/titles` put them together before anything is drawn. Only what a device may lack is optional.
 */

export type ToastKind = "ok" | "err" | "warn" | "info" | "bell";

export interface ToastOptions {
  ms?: number;
  action?: { label: string; fn: () => void };
}

export interface AskOptions<M = unknown> {
  title?: string;
  msg?: string;
  /** Markup shown in place of `msg`. */
  html?: M;
  /** A text to edit; null or absent for a confirmation. */
  value?: string | null;
  ok?: string;
  cancel?: string;
  danger?: boolean;
  /** What is lost comes back from the trash. */
  kept?: boolean;
  /** Masked: a code of figures, or a word. */
  secret?: true | "word";
  ph?: string;
  info?: boolean;
}

export type MenuItem =
  | { sep: true }
  | { hdr: string }
  | { label: string; icon?: string; on?: boolean; cls?: string; fn?: () => void };

export type MenuPlace = { anchor: Element } | { x: number; y: number };

/** `ui` */
export interface DialogSlice {
  toast(text: string, kind?: ToastKind, options?: ToastOptions): void;
  ask(options: AskOptions & { value: string }): Promise<string | null>;
  ask(options: AskOptions): Promise<true | null>;
  /** Settles once the menu is closed; a chosen entry was called before. */
  pop(items: MenuItem[], place?: MenuPlace): Promise<void>;
  closePop(): void;
  openDlg(target: string | HTMLDialogElement): HTMLDialogElement;
}

/** `store` */
export interface StoreSlice<O, Kept> {
  S: StateOf<Kept>;
  boot: { partial: boolean };
  opt<K extends keyof O>(k: K): O[K];
  save(): void;
  saveNow(): boolean;
  getPos(url: string): ResumePoint | null;
  setPos(url: string, t: number, d: number, m?: ResumePoint["m"]): void;
  getTrk(key: string): TrackChoice | null;
  setTrk(key: string, v: TrackChoice): void;
  curProfile(): Profile;
  switchProfile(id: string): boolean;
  exportData(clearPasswords?: boolean): string;
  srcById(id: string): Source | undefined;
  srcOf(item: CatalogItem): Source | undefined;
}

/** The episode being watched, among those of its series. */
export interface EpisodeContext {
  series: CatalogItem;
  list: (CatalogItem & { url: string })[];
  i: number;
}

/** `app/state` and the rest of the shell */
export interface ShellSlice {
  touch(): void;
  chChanged(): void;
  commit(): void;
  render(): void;
  applyAll(): void;
  applyAspect(): void;
  migrateHg(): void;
  setTab(tab: TabId, silent?: boolean): void;
  /** Opens or closes the phone's category sheet; without an argument, the other way round. */
  catSheet(on?: boolean): void;
  /** Puts the list back where it was for this tab, category and search. */
  scrollBack(): void;
  openGroup(tab: TabId, group: string): void;
  /** `first` comes from the place where the item is shown. */
  itemMenu(c: CatalogItem, place: MenuPlace, first?: MenuItem[]): void;
}

/** The record of the tab gives it. */
export type TabId = string;

/** `app/catalog`, `app/categories`, `app/renames`, `app/favs`, `app/trash` */
export interface CatalogSlice {
  setHiddenItems(items: CatalogItem[], hide: boolean): void;
  /** Applies the category renames, to another list than the catalogue when one is given. Tells how many items changed. */
  applyGren(items?: CatalogItem[]): number;
  restoreGroups(keys: string[]): void;
  delChs(ids: ItemId[], quiet?: boolean): Promise<void>;
  restoreIds(ids: ItemId[]): number;
  clearTrash(): Promise<void>;
  toggleFav(id: ItemId, anchor?: Element | null): void;
}

/** What the lists of this face know. Features ask it of `catalogue`. */
export interface Questions {
  visible(c: CatalogItem): boolean;
  hiddenByLock(c: CatalogItem): boolean;
  isNew(c: CatalogItem): boolean;
  numOf(c: CatalogItem): number;
  itemKey(c: CatalogItem): string;
  catLabel(group: string, country?: boolean): string;
  favAll(): Set<ItemId>;
  trash(): CatalogItem[];
  counts(): Record<ItemType, number>;
  /** The channel's programmes, shown times. */
  epgOf(c: CatalogItem): Programme[];
  epgCount(): number;
}

/**
 * What else `ctx` answers to a host, which has it as `__vyn.ctx`. Features ask `catalogue`, `playing`, `connections` or
 * `tabs`, which say more of it, or the module that knows.
 */
export interface AnswerSlice {
  trashCount(): number;
  readonly cur: CatalogItem | null;
  readonly prevCh: CatalogItem | null;
  readonly tab: TabId;
  readonly epCtx: EpisodeContext | null;
  readonly safe: boolean;
  readonly V: HTMLVideoElement;
  readonly stage: HTMLElement;
  readonly DURS: Map<string, number>;
  imgSrc(src: string | undefined, w?: number): string;
  tabOn(tab: TabId): boolean;
  tabsList(): TabId[];
  curList(): readonly CatalogItem[];
  guideComing(): Promise<unknown> | undefined;
  itemFor(c: CatalogItem): PlayItem;
  trkKey(c: CatalogItem): string;
  isPlaying(): boolean;
  connFree(): boolean;
  spareConn(c: CatalogItem): boolean;
  secondConn(): boolean;
  maxConn(): number;
  limitOf(c?: CatalogItem | null): number;
  reads(): boolean;
  activeConns(c?: CatalogItem): number;
  curUrl(): string | undefined;
  sleepsAtEnd(): boolean;
  isDeadCh(c: CatalogItem): boolean;
  typingNumber(): boolean;
  readonly byId: ItemMap;
  isLive(c: CatalogItem): boolean;
  /** Display name: the user's own, else the provider's, cleaned. */
  name(c: CatalogItem): string;
  byIdAll(): CatalogItem[];
  typesOfGroup(group: string): ItemType[];
  readonly version: string;
  /** The index of the catalogue as it is now. */
  ensureIdx(): CatalogIndex;
  isRadio(c: CatalogItem): boolean;
  xtInfo(s: Source, answer: AccountAnswer): void;
  /** The account's API address, credentials included. */
  xtBase(s: Source): string;
  xtOf(c: CatalogItem): Source | undefined;
  xid(c: CatalogItem): string;
  parseInWorker(text: string | Blob): Promise<CatalogItem[]>;
  srcLabel(s: Source): string;
  readonly E: Record<string, Programme[]>;
  /** What lies between guide time and shown time. */
  eo(): GuideOffset;
  epgKey(c: CatalogItem): string;
  nowOf(c: CatalogItem): Programme | null;
  nextOf(c: CatalogItem): Programme | null;
  clearEPG(): Promise<void>;
  log(text: string): void;
}

export interface AccountAnswer {
  user_info?: Record<string, unknown>;
  server_info?: Record<string, unknown>;
}

/** `app/sources`, `app/loaders`, `app/refresh`, `srcui`, `account` */
export interface SourceSlice {
  /** A provider request with a time-out; the messages of its errors are for the user. */
  apiGet(url: string, kind: "j", ms?: number): Promise<unknown>;
  apiGet(url: string, kind?: "t", ms?: number): Promise<string>;
  stkReq(url: string, headers: Record<string, string>): Promise<HostResponse>;
  loadXtream(s: Source): Promise<void>;
  loadStalker(s: Source): Promise<void>;
  loadM3U(s: Source): Promise<void>;
  importList(s: Source, list: CatalogItem[]): Promise<void>;
  /** Loads one source, or every enabled one in turn. True when all of them answered. */
  refreshSource(manual?: boolean, only?: Source): Promise<boolean>;
  removeSource(s: Source): Promise<void>;
  srcToggled(s: Source): Promise<void>;
  srcCheck(s: Source): Promise<[boolean, string]>;
  fail(el: Element, error: unknown): void;
  /** Opens the Sources dialog, with a source in its form when one is to be changed: at its address or its login. */
  openSrc(source?: Source, at?: "address" | "password"): void;
  renderSrcs(): void;
  importFile(file: File): Promise<void>;
  /** Opens "Mon abonnement". */
  account(): void;
  sharedHooks: SharedHooks;
}

/** What the account's other devices change on this one. */
export interface SharedHooks {
  /** Settles once the source was loaded, or failed to be: it stays either way. */
  addSrc(fields: Partial<Source> & Pick<Source, "kind">, secret?: string): Promise<void>;
  removeSrc(s: Source): Promise<void>;
  updateSrc(s: Source, fields: Partial<Source>, secret?: string): Promise<void>;
  /** Whether the form is loading the source: what it holds of it is no choice yet. */
  trying(s: Source): boolean;
}

/** `app/epg`, `app/guide`, `epgui` */
export interface GuideSlice {
  /** Installs one guide file in place of the guide; answers how many programmes it holds for the user. */
  loadEPG(buf: ArrayBuffer | Blob): Promise<number>;
  refreshEPG(mode?: boolean | "auto" | "manual" | "force" | "sync"): Promise<void>;
  epgVerify(force?: boolean): Promise<unknown>;
  epgStatus(): void;
  /** Opens the guide of one channel: on the day and the programme of `at`, else on what is on now. */
  openGuide(c: CatalogItem, at?: number): void;
  showInfo(): void;
}

/** `app/video`, `app/play`, `app/zap`, `app/osd`, `app/controls`, `app/sleep`, `app/outside` */
export interface PlaySlice {
  /** `stay`: what plays goes on from another address, and nothing around it moves. */
  play(c: CatalogItem, options?: { pos?: number; stay?: boolean }): Promise<void>;
  playEp(pos?: number): void;
  setEpCtx(v: EpisodeContext | null): void;
  nextEpisode(): void;
  runCmd(cmd: string): void;
  zap(step: 1 | -1): void;
  togglePlay(): void;
  toggleFs(): void;
  setSpeed(rate: number): void;
  restartPlayer(): void;
  showBanner(c: CatalogItem): void;
  updCtl(): void;
  setSleep(min: number): void;
  sleepMenu(anchor?: Element): void;
  hud(): void;
  flashOsd(): void;
  stopAll(): void;
  stopPlayer(): void;
  tools(): void;
  screenshot(): void;
  setMini(on: boolean): void;
  castMenu(): void;
  /** Opens an address in another player. */
  extOpen(url: string): void;
  /** The provider connections that casting takes. */
  nCastSet(n: number): void;
}

/** The weather now, as far as the screensaver shows it. */
export interface Weather {
  icon?: string;
  /** °C. */
  t?: number | null;
  label?: string;
  city?: string;
}

/** What the features offer each other. */
export interface LaterSlice {
  /** Lets the user in at the start: the lock of the application, then who watches. */
  enter(): Promise<void>;
  unlock(): Promise<boolean>;
  relock(): void;
  /** Everything shows again, once the code was given. */
  leaveKidsMode(): Promise<void>;
  /** Whether the one who watches may see this, now. Asks for the code where that helps. */
  mayWatch(c: CatalogItem, isOver?: () => boolean): Promise<boolean>;
  /** Only the limits of a child's profile. */
  kidsGate(c: CatalogItem, isOver?: () => boolean): Promise<boolean>;
  /** Asks for a new PIN, twice. True when there is one now. */
  setupPin(): Promise<boolean>;
  openDet(c: CatalogItem): void;
  /** Stops the trailer behind a title sheet, and says whether one was to be seen. */
  haltTrailer(): boolean;
  /** Ends every trailer, before something else plays. */
  stopAuto(): void;
  laterToggle(c: CatalogItem): void;
  toggleQueue(c: CatalogItem): void;
  /** Opens the settings: at one of their sections, or where they were left. */
  openSettings(section?: string): void;
  /** What features draw into the settings, each time that their place there comes to be seen. */
  panels: Partial<
    Record<"cloud" | "diag" | "health" | "qr" | "reports" | "upd" | "verdict", (at: HTMLElement) => unknown>
  >;
  /** Checks the installation; looks for channels that no longer answer. */
  selfTest(): unknown;
  checkFavs(): unknown;
  /** Opens the help about the keys, where they can be changed. */
  openHelp(): void;
  /** Opens what the profile has watched in a year. */
  recapOpen(year?: number): void;
  openPalette(text: string): void;
  /** Has the user choose a channel, other than those `without`. Nothing when he leaves without one. */
  pickChannel(label: string, without?: ReadonlySet<ItemId>): Promise<CatalogItem | undefined>;
  openGrid(): void;
  toggleReminder(c: CatalogItem, s: number, t: string): void;
  openPlan(c?: CatalogItem, s?: number, e?: number, t?: string): void;
  toggleRec(c: CatalogItem): void;
  addRule(c: CatalogItem, t: string, s: number): void;
  /** Plans what the user's recording rules find. */
  applyRules(): unknown;
  /** `title`: the film, or the series of an episode. */
  download(title: ItemId, url: string, name: string): void;
  addToMultiview(c: CatalogItem): void;
  /** `back`: the user leaves it, and the player goes on with what it showed before. */
  closeMulti(back?: boolean): void;
  popOut(): void;
  handoffMenu(anchor: Element): void;
  /** Starts what follows a film or episode. False when nothing does. */
  afterEnd(): boolean;
  /** Artwork of a title from its public page. */
  tmdbWebArt(name: string, about: { year: string; serie: boolean }): Promise<{ po: string }>;
  report(): void;
  checkUpdate?(): void;
  autoBackup(): void;
  /** The first steps after the first source. */
  runWizard(): void;
  noteCut(c: CatalogItem): void;
  /** Asks the account whether someone else is watching. Gives what to tell the user. */
  onCut(about: {
    src: Source;
    label: string;
    getJson: (url: string) => Promise<unknown>;
    ours: number;
    dual?: boolean | undefined;
    chan: string;
  }): Promise<string>;
}

/** What features know. The shell asks it of `later`; features ask each other. */
export interface KnownSlice {
  kids(): boolean;
  lockActive(): boolean;
  isLater(c: CatalogItem): boolean;
  isQueued(c: CatalogItem): boolean;
  /** The titles to go on with on the home screen. */
  resumeList(): CatalogItem[];
  hasRem(c: CatalogItem, s: number): boolean;
  weatherNow(): Promise<Weather | null>;
  /** Simplified titles whose original title holds a text. */
  origHits(text: string): ReadonlySet<string>;
  /** Absent while telemetry is off. */
  readonly tel?: Telemetry | null;
  isRec(c: CatalogItem): boolean;
  /** Connections of recordings and downloads, to one subscription or to any, and cells of the multiview. */
  recCount(source?: string): number;
  cellCount(): number;
  /** How many of them have a connection of this subscription, or of any. */
  cellReads(source?: Source): number;
  canDl(): boolean;
  Sync: SyncEngine;
  Trakt: {
    traktOn(): boolean;
    traktConnect(): unknown;
    traktOff(): unknown;
    traktImport(byHand: boolean): unknown;
  };
  Cloud: CloudAccount;
}

/** The Google account, which carries what the user's devices share. */
export interface CloudAccount {
  /** False when nobody can sign in on this device. */
  configured(): boolean;
  user(): unknown;
  /** Signs in, and synchronises. False when that didn't happen: the user knows why. */
  login(): Promise<boolean>;
  /** One exchange with the account, or the end of the one in progress. True when both agree. */
  run(manual?: boolean): Promise<boolean>;
  /** The account's e-mail; empty when nobody is signed in. */
  email(): string;
  /** What the account calls its owner. */
  displayName(): string;
  /** What went wrong at the last exchange with the account, and when one last worked. */
  lastError(): string;
  lastSync(): number;
  /** Address of the account's photo; empty without one. `fetchPhoto` asks for it anew. */
  photo(): string;
  fetchPhoto(): Promise<string>;
  /** What the account adds to the menu of the profile, and to its button. */
  menuItems(): MenuItem[];
  refreshUI(): void;
  /** It must be connected anew: nothing is synchronised until then. */
  halted(): boolean;
  expired(): boolean;
}

/** What is done for features: each names the acts that it needs. */
export type Offered = ShellSlice & CatalogSlice & SourceSlice & GuideSlice & PlaySlice & LaterSlice;
