import type { CatalogItem } from "./catalog";
import type { CrashRecord, DeviceCaps } from "./diagnosis";
import type { ChannelCard, NextCard } from "./launcher";
import type { MvItem, PopoutItem, ProbeInfo } from "./playback";
import type {
  LibraryFile,
  RecordingPlan,
  RecordingSchedule,
  RecordingStart,
  RunningRecording,
} from "./recording";
import type { PreviousRelease, UpdateCheck, UpdateProgress } from "./updates";

/** Answer of a request that the host makes in the page's place. `status` 0: the server was not reached. */
export interface HostResponse<B = string> {
  ok: boolean;
  status: number;
  body: B;
  error?: string;
  /** The address that answered, after redirects, where the host tells it. */
  url?: string;
}

export interface HostResult {
  ok: boolean;
  error?: string;
}

export interface AppInfo {
  version: string;
  platform: string;
  /** Versions of the page's web engine and of the host's own. */
  chrome?: string;
  node?: string;
  portable?: boolean;
  ffmpeg?: boolean;
  ffver?: string;
  /** The page is drawn by the graphics card. */
  hw?: boolean;
  /** Passwords rest wrapped. */
  safe?: boolean;
  /** The data folder. */
  data?: string;
}

export interface WebRequest {
  method?: string;
  url: string;
  headers?: Record<string, string>;
  body?: string;
}

/** What came from a stream in a few seconds. Rates in kbit/s; `min` is that of the weakest second. */
export interface NetTestResult {
  ok: boolean;
  bytes: number;
  status?: number;
  error?: string;
  kbps?: number;
  min?: number;
  /** ms to the first byte. */
  ttfb?: number;
}

/** How the device is connected, with what its system knows of the radio: dBm, GHz, Mbit/s. */
export interface NetInfo {
  type: "eth" | "wifi" | "cell" | "other";
  rssi?: number;
  ghz?: number;
  link?: number;
}

/** A search for a title's trailers. Each query is looked up on its own; `tt` and `yr` say what is sought. */
export interface VideoSearch {
  tt: string;
  yr: string;
  qs: { q: string; lang: "fr" | "en" }[];
}

export interface VideoHit {
  id: string;
  title: string;
}

/** Captions of a video: their language code, and whether a machine wrote them down. */
export interface CaptionTrack {
  lc: string;
  asr: boolean;
}

/** How a television stands with its Google account. */
export interface AccountStatus {
  signedIn: boolean;
  email?: string;
  /** What the account calls its owner. */
  name?: string;
  /** Signing in can work here. */
  configured?: boolean;
  /** When the host last read or wrote the account's document. */
  last?: number;
}

/** A copy that lies in the account's Drive. */
export interface AccountCopy {
  id: string;
  createdTime: string;
}

/** Options that the host owns and applies; only keys that were set are answered. */
export type HostConfig = Record<string, unknown>;

/** What a phone or another page sends to add a source. */
export type PhoneSource =
  | { kind: "xt"; h: string; u: string; p: string; name: string }
  | { kind: "m3u"; url: string; name: string }
  | { kind: "gclient"; id: string; secret: string }
  | { kind: "text"; text: string };

/**
 * Every operation of the host: its name, what is sent, what comes back. The bridge of the devices, the page
 * script of a PC and the handlers of the host are all typed from this table. Pages call an operation as the member
 * that one of the tables below gives it: `PC_MEMBERS` when only a PC carries it out, `HOST_MEMBERS` otherwise.
 */
export interface HostOps {
  "app:info": () => AppInfo;
  "app:quit": () => void;
  "app:relaunch": () => void;
  "caps:get": () => DeviceCaps;
  /** Why the application last ended by accident; told once. */
  "crash:take": () => CrashRecord | null;
  "win:full": (on: boolean) => void;
  "win:mini": (on: boolean) => void;
  "power:set": (on: boolean) => void;
  "ui:trailer": (on: boolean) => void;
  "bg:state": (json: string) => void;
  "loc:get": (
    fresh?: boolean,
    precise?: boolean,
  ) => { ok: boolean; lat?: number; lon?: number; city?: string };
  "open:url": (url: string) => void;
  "share:text": (title: string, text: string) => void;
  "file:save": (name: string, text: string, mime?: string) => string;
  "shot:take": (rect: { x: number; y: number; width: number; height: number }) => string | null;
  /** A picture that the page took itself: PNG in base64. The answer is the file's path. */
  "shot:save": (png: string) => string;

  "cfg:get": () => HostConfig;
  "cfg:set": (map: HostConfig) => void;
  "log:add": (lines: (string | { t: number; m: string })[]) => void;
  /** What the host masks in what it notes, for as long as it runs. It stores none of it. */
  "log:hush": (secrets: readonly string[]) => void;
  "log:open": () => void;
  "log:read": () => string;
  "report:set": (text: string) => void;
  "net:test": (url: string, s: number) => NetTestResult;
  /** Ends the tests that run, and lets go of their providers. */
  "net:stop": () => void;
  "net:info": () => NetInfo | null;
  "sys:info": () => {
    brand: string;
    model: string;
    host: string;
    os: string;
    ram: number;
    cpu: string;
    gpu?: string;
  };

  "sec:enc": (text: string) => string | null;
  "sec:dec": (text: string) => string | null;

  "web:get": (url: string) => HostResponse;
  "web:req": (req: WebRequest) => HostResponse;
  "stk:req": (url: string, headers: Record<string, string>) => HostResponse;
  "stk:done": (id: string, url: string) => void;
  "epg:get": (url: string) => HostResponse<ArrayBuffer | Uint8Array | Blob>;
  "lan:post": (url: string, body: string) => HostResult;

  "img:warm": (list: string[]) => number;
  "img:perf": () => { wq: number } & Record<string, unknown>;
  "img:stats": () => { n: number; bytes: number };
  "img:clear": () => void;
  "img:pace": (n: number) => void;

  "bk:write": (text: string, version?: string) => HostResult;
  "bk:list": () => { name: string; size: number }[];
  "bk:read": (name: string) => string | null;
  "bk:open": () => void;
  "sync:read": (dir: string) => string | null;
  "sync:write": (dir: string, text: string) => boolean;
  /** The time that a file gets which is written there now: on a shared drive, that of its server. */
  "sync:time": (dir: string) => number;

  /**
   * It runs when it is accepted; a download also answers how the provider did. `waits`: it has begun, and comes when a
   * connection is free. `reason` "disk": too little `free`.
   */
  "rec:start": (o: RecordingStart) => {
    ok: boolean;
    waits?: boolean;
    file?: string;
    reason?: string;
    free?: number;
    error?: string;
  };
  /** Settles when the file is complete. A download that is stopped leaves none. */
  "rec:stop": (id: string) => void;
  /** A download leaves its connection to whoever watches now, and goes on after him. */
  "rec:rest": (id: string) => void;
  /** What runs on this channel is also wanted by the next recording there, from this time on. */
  "rec:share": (id: string, from: number) => void;
  "rec:list": () => RunningRecording[];
  "rec:space": () => { free: number; dir: string };
  "rec:dir": () => string | null;
  /** Has recordings go to a folder, and makes it. False, and nothing changes, where it can't be used here. */
  "rec:use": (dir: string) => boolean;
  /** Plays a file of the library in the host's player, from `pos` seconds on. */
  "rec:open": (name: string, pos?: number) => void;
  /** Opens the folder of a file. */
  "rec:show": (file: string) => void;
  /** The newest first; null before the first recording made the folder. It rejects when the folder can't be read. */
  "rec:library": () => LibraryFile[] | null;
  /** True when the file is in the bin; null where there is none, and only `forever` removes it. */
  "rec:delete": (name: string, forever?: boolean) => boolean | null;
  "rec:convert": (name: string) => HostResult;
  "rec:sched": () => RecordingSchedule[];
  "rec:schedAdd": (o: RecordingPlan) => HostResult & { id?: string };
  "rec:schedDel": (id: string) => HostResult;

  "g:status": () => AccountStatus;
  "g:start": () => HostResult & { email?: string };
  "g:signout": () => void;
  "g:cancel": () => void;
  "g:name": () => string;
  "g:photo": () => string;
  "g:get": () => string | null;
  "g:put": (text: string) => boolean;
  /** The present time as Google's last answer told it; 0 before there was one. */
  "g:time": () => number;
  "g:bkput": (text: string) => boolean;
  "g:bklist": () => AccountCopy[];
  "g:bkget": (id: string) => string | null;
  "g:boxput": (text: string) => boolean;
  /** The newest first. */
  "g:boxlist": () => (AccountCopy & { size: number })[];
  "gd:connect": () => HostResult & { email?: string };
  "gd:off": () => void;
  /** `configured` false: nobody can sign in on this device. `need`: Google wants a new authorization. */
  "gd:status": () => {
    signedIn: boolean;
    email?: string;
    name?: string;
    photo?: string;
    configured?: boolean;
    need?: boolean;
  };
  "gd:name": () => string;
  "gd:photo": () => string;

  "remote:info": () => { on: boolean; urls: string[]; token: string };
  "remote:newtoken": () => void;
  "remote:state": (json: string) => void;
  "remote:list": (json: string) => void;
  "phone:start": () => HostResult & { urls?: string[] };
  "phone:stop": () => void;

  "cast:scan": () => HostResult & { devices?: { name: string; host: string }[] };
  "cast:play": (o: { host: string; url: string; title: string; live: boolean }) => HostResult;
  "cast:stop": () => void;
  ext: (url: string) => boolean;
  /** Videos of the trailers' site, the best first. It rejects when nothing could be asked. */
  yt: (search: VideoSearch) => VideoHit[];
  /** Opens a video outside the application. */
  ytwatch: (id: string) => void;
  /** It rejects when the captions can't be known: an empty list says that there are none. */
  ytcc: (id: string) => CaptionTrack[];

  /** How many of the channels it shows. */
  "mv:open": (items: MvItem[]) => number;
  "mv:close": () => void;
  /** False when no window opened. */
  "pop:out": (item: PopoutItem) => boolean;
  "pop:back": (id: string) => void;
  thumbar: (s: { on: boolean; playing: boolean; live: boolean }) => void;
  "tx:probe": (url: string) => ProbeInfo;
  "tx:prefetch": (url: string) => void;
  /** Where in its title the film begins that "/tx" serves for this query, seconds; null when it is where it was asked to. */
  "tx:begin": (query: string) => number | null;
  "tx:log": () => string[];

  notify: (o: { title: string; body: string; tag: string }) => void;
  "rem:set": (list: { id: string; at: number; title: string; body: string; tag: string }[]) => void;
  "rem:done": (id: string) => void;
  "voice:listen": () => { ok: boolean; text?: string; error?: string };
  "voice:stop": () => void;
  "key:menuVoice": (on: boolean) => void;
  "wn:update": (list: NextCard[]) => void;
  "fr:update": (list: ChannelCard[]) => void;
  "search:set": (json: string) => void;
  "widget:set": (title: string, sub: string) => void;
  "saver:set": (json: string) => void;
  "saver:settings": () => void;
  "bio:ok": () => boolean;
  "bio:ask": (msg: string) => boolean;

  /** `repo`: where releases are published; empty for the host's own place. */
  "upd:check": (repo: string) => UpdateCheck;
  "upd:download": (url: string, name: string, size: number) => HostResult & { v?: string };
  /**
   * Installs what was downloaded, once it is known to be what was published: a package that differs is refused.
   * `perm`: the system wants the user's permission first.
   */
  "upd:install": () => HostResult & { perm?: boolean };
  /** Has the download installed when the application is closed. True when it will be. */
  "upd:onquit": (on: boolean) => boolean;
  "upd:previous": () => PreviousRelease;
}

/** Everything that the host pushes to the page, by channel. */
export interface HostEvents {
  env: Record<string, unknown> | undefined;
  /** `failed`: nothing was recorded of what it is about. */
  "rec:warn": { msg: string; failed?: boolean };
  /**
   * A recording finds no connection left. Whatever else is watched from its subscription gives it its own. `of`: what
   * `accountOf` says of its address. `byHand`: nobody planned it.
   */
  "rec:crowded": { id: string; name: string; of: string; byHand?: boolean };
  /**
   * `bytes` 0: nothing came, and there is no file. `done`: the download is complete; `rests`: it goes on when it is
   * asked for again. `told`: the user knows why there is nothing.
   */
  "rec:end": {
    id: string;
    file: string;
    bytes: number;
    vod?: boolean;
    done?: boolean;
    rests?: boolean;
    told?: boolean;
  };
  "rec:sched": undefined;
  /** Two titles that are watched from one account cut each other off. `of`: what `accountOf` says of their addresses. */
  "watch:rivals": { of: string };
  /** The host needs the address behind a portal's reference. `__stkAsk` answers with "stk:done". */
  "stk:ask": { id: string; ref: string };
  "g:auth": { ok: boolean };
  "g:connected": { ok: boolean; email?: string };
  "remote:cmd": string;
  "remote:sub": { name: string; text: string };
  "remote:open": Partial<CatalogItem> & {
    url: string;
    name: string;
    live?: boolean;
    pos?: number;
    dur?: number;
    from?: string;
  };
  "remote:search": { q: string };
  "remote:import": unknown;
  "remote:src": PhoneSource;
  "phone:src": PhoneSource;
  "pop:back": string;
  /** `full`: for one of its channels, `id`, which the viewer wants alone. */
  "mv:closed": { full: boolean; id?: string };
  "notify:click": string;
  /** The page is to open an address of Google: the host can't. */
  "g:visit": string;
  /** There is another Google client: what the host offers has changed. */
  "g:client": undefined;
  "voice:state": { s: string; t?: string };
  "open:item": string;
  "open:info": string;
  "open:search": string;
  "open:go": string;
  "power:event": string;
  "tray:cmd": string;
  "mem:low": undefined;
  "upd:progress": UpdateProgress;
  preview: "playing" | "error" | string;
  "app:pause": undefined;
}

export type OpName = keyof HostOps;
export type EventName = keyof HostEvents;

/** The members of the host objects, by object and member: the operation behind each. */
export const HOST_MEMBERS = {
  appx: {
    info: "app:info",
    caps: "caps:get",
    crashTake: "crash:take",
    quit: "app:quit",
    relaunch: "app:relaunch",
    full: "win:full",
    mini: "win:mini",
    power: "power:set",
    trailerMode: "ui:trailer",
    loc: "loc:get",
    openUrl: "open:url",
    share: "share:text",
    saveText: "file:save",
    shot: "shot:take",
    cfgGet: "cfg:get",
    cfgSet: "cfg:set",
    hush: "log:hush",
    logOpen: "log:open",
    logRead: "log:read",
    netTest: "net:test",
    netStop: "net:stop",
    netInfo: "net:info",
    webGet: "web:get",
    webReq: "web:req",
    stkReq: "stk:req",
    stkDone: "stk:done",
    lanPost: "lan:post",
    imgWarm: "img:warm",
    imgPerf: "img:perf",
    imgStats: "img:stats",
    imgClear: "img:clear",
    imgPace: "img:pace",
    backupWrite: "bk:write",
    backupList: "bk:list",
    backupRead: "bk:read",
    backupOpen: "bk:open",
    syncRead: "sync:read",
    syncWrite: "sync:write",
    syncTime: "sync:time",
    gdConnect: "gd:connect",
    gdOff: "gd:off",
    gdStatus: "gd:status",
    gdName: "gd:name",
    gdPhoto: "gd:photo",
    mvOpen: "mv:open",
    mvClose: "mv:close",
    notify: "notify",
    remSet: "rem:set",
    remDone: "rem:done",
    voice: "voice:listen",
    voiceStop: "voice:stop",
    menuVoice: "key:menuVoice",
    watchNext: "wn:update",
    favRow: "fr:update",
    searchSet: "search:set",
    widget: "widget:set",
    saverSet: "saver:set",
    saverSettings: "saver:settings",
    bioOk: "bio:ok",
    bioAsk: "bio:ask",
    updCheck: "upd:check",
    updDownload: "upd:download",
    updInstall: "upd:install",
  },
  remote: { info: "remote:info", newToken: "remote:newtoken" },
  cast: { scan: "cast:scan", play: "cast:play", stop: "cast:stop" },
  rec: {
    start: "rec:start",
    stop: "rec:stop",
    rest: "rec:rest",
    share: "rec:share",
    list: "rec:list",
    space: "rec:space",
    dir: "rec:dir",
    use: "rec:use",
    open: "rec:open",
    show: "rec:show",
    library: "rec:library",
    remove: "rec:delete",
    convert: "rec:convert",
    sched: "rec:sched",
    schedAdd: "rec:schedAdd",
    schedDel: "rec:schedDel",
  },
  gsync: {
    status: "g:status",
    start: "g:start",
    signOut: "g:signout",
    cancel: "g:cancel",
    name: "g:name",
    photo: "g:photo",
    get: "g:get",
    put: "g:put",
    time: "g:time",
    bkPut: "g:bkput",
    bkList: "g:bklist",
    bkGet: "g:bkget",
    boxPut: "g:boxput",
    boxList: "g:boxlist",
  },
  /** Functions of the page's own. */
  page: { ext: "ext", yt: "yt", ytWatch: "ytwatch", ytcc: "ytcc" },
} as const satisfies Record<string, Record<string, OpName>>;

/** Members that only a PC host offers, some of them only one that is an application of its own: pages ask first. */
export const PC_MEMBERS = {
  appx: {
    sysInfo: "sys:info",
    epgGet: "epg:get",
    phoneStart: "phone:start",
    phoneStop: "phone:stop",
    popout: "pop:out",
    popBack: "pop:back",
    thumbar: "thumbar",
    updOnQuit: "upd:onquit",
    updPrevious: "upd:previous",
  },
  tx: { probe: "tx:probe", prefetch: "tx:prefetch", begin: "tx:begin", log: "tx:log" },
} as const satisfies Record<string, Record<string, OpName>>;

/** Members that answer at once. */
export const SYNC_MEMBERS = {
  appx: {
    log: "log:add",
    setReport: "report:set",
    bgState: "bg:state",
    secEnc: "sec:enc",
    secDec: "sec:dec",
  },
  remote: { state: "remote:state", list: "remote:list" },
} as const satisfies Record<string, Record<string, OpName>>;

/** Members that take a listener. */
export const EVENT_MEMBERS = {
  appx: {
    onGdConnected: "g:connected",
    onMvClosed: "mv:closed",
    onPopBack: "pop:back",
    onPhoneSrc: "phone:src",
    onNotify: "notify:click",
    onVoiceState: "voice:state",
    onOpenItem: "open:item",
    onOpenInfo: "open:info",
    onOpenSearch: "open:search",
    onGo: "open:go",
    onPower: "power:event",
    onTray: "tray:cmd",
    onMemLow: "mem:low",
    onUpdProgress: "upd:progress",
    onRivals: "watch:rivals",
  },
  remote: {
    onCmd: "remote:cmd",
    onSub: "remote:sub",
    onOpen: "remote:open",
    onSearch: "remote:search",
    onImport: "remote:import",
  },
  rec: { onWarn: "rec:warn", onCrowded: "rec:crowded", onEnd: "rec:end", onSched: "rec:sched" },
  gsync: { onAuth: "g:auth", onConnected: "g:connected" },
} as const satisfies Record<string, Record<string, EventName>>;

type Call<N extends OpName> = (...args: Parameters<HostOps[N]>) => Promise<ReturnType<HostOps[N]>>;
type Members<T> = { [K in keyof T]?: T[K] extends OpName ? Call<T[K]> : never };
type SyncMembers<T> = {
  [K in keyof T]?: T[K] extends OpName
    ? (...args: Parameters<HostOps[T[K]]>) => ReturnType<HostOps[T[K]]> | null
    : never;
};
type Listeners<T> = {
  [K in keyof T]?: T[K] extends EventName ? (f: (data: HostEvents[T[K]]) => void) => void : never;
};

type M = typeof HOST_MEMBERS;
type P = typeof PC_MEMBERS;
type Y = typeof SYNC_MEMBERS;
type L = typeof EVENT_MEMBERS;

/** The main host object. Every member is optional: callers test for it before they use it. */
export type Appx = Members<M["appx"]> &
  Members<P["appx"]> &
  SyncMembers<Y["appx"]> &
  Listeners<L["appx"]> & {
    /** Page scale: the host zooms its window, or the bridge the viewport. */
    zoom?: (f: number) => void;
    booted?: () => void;
    /** Pictures are read from the host's own scheme. */
    imgScheme?: boolean;
    remote?: Members<M["remote"]> & SyncMembers<Y["remote"]> & Listeners<L["remote"]>;
    cast?: Members<M["cast"]>;
  };

export type Rec = Members<M["rec"]> & Listeners<L["rec"]> & { relay?: true };
export type Gsync = Members<M["gsync"]> & Listeners<L["gsync"]>;
type Tx = Members<P["tx"]>;

/** Environment of a device as its native side tells it. */
export interface DeviceEnv {
  tv?: boolean;
  w?: number;
  h?: number;
  /** The shorter side of the screen, whichever way it is held. */
  sw?: number;
  lowMem?: boolean;
  fontScale?: number;
  a11y?: boolean;
  model?: string;
  brand?: string;
  sdk?: number;
  release?: string;
  ram?: number;
  density?: number;
  webview?: number | string;
  version?: string;
  /** How many videos the hardware decodes at once. */
  vdec?: number;
  totalMB?: number;
  freeMB?: number;
  actAt?: number;
  procAt?: number;
}

export interface Android {
  tv: boolean;
  env(): DeviceEnv;
  play(request: unknown): void;
  stop(): void;
  exit(): void;
}

/** The native object of a television or phone, behind the bridge. Texts are JSON. */
export interface NativeHost {
  env(): string;
  call(id: string, method: string, args: string): void;
  sync(method: string, args: string): string;
  player(request: string): void;
  playerStop(): void;
  exitApp(): void;
  booted?(): void;
  playerState?(json: string): void;
  preview?(json: string): void;
  previewHold?(): void;
  previewStop?(): void;
  prompt?(id: string, json: string): void;
}

declare global {
  var appx: Appx | undefined;
  var rec: Rec | undefined;
  var gsync: Gsync | undefined;
  var tx: Tx | undefined;
  var android: Android | undefined;
  var VynAndroid: NativeHost | undefined;
  var ext: Call<"ext"> | undefined;
  var yt: Call<"yt"> | undefined;
  var ytWatch: Call<"ytwatch"> | undefined;
  var ytcc: Call<"ytcc"> | undefined;
  /** The sample provider's account, to be added when there is no source yet. */
  var __vynDemo: PhoneSource | undefined;
  /** Where provider requests go on a PC: an address that takes the provider's own in `u`. Absent on a device. */
  var __vynRelay: string | undefined;
  /** Host names that are played on this computer, and where: in the demonstration and in tests. */
  var __vynOutside: Readonly<Record<string, string>> | undefined;

  var __andRes: (id: string, ok: boolean, result?: unknown) => void;
  var __andEmit: <N extends EventName>(channel: N, data?: HostEvents[N]) => void;
  var __andBack: () => boolean;
  var __andBackApp: (() => boolean) | undefined;
  /** The "search" or "menu" key of a phone. */
  var __andKey: (key: string) => void;
  /** Every key of the remote, by name, with how often it has repeated. */
  var __tvKey: (key: string, repeat?: number) => void;
  /** The end of a native text entry: the text, or nothing when it was cancelled; and the text while it is typed. */
  var __andPrompt: (id: string, text?: string | null) => void;
  var __andPromptLive: (id: string, text: string) => void;
  var __vynHide: () => void;
  var __vynShow: () => void;
  var __vynHidden: boolean | undefined;
  /**
   * Who uses up the subscription of a channel: true for other devices, false for this one, nothing when nobody does.
   * `ours` are the player's own other connections to it, `beside` the channels that it shows at the same time.
   */
  var __andElsewhere:
    | ((id: string, ours: number, beside?: readonly string[]) => Promise<boolean | undefined>)
    | undefined;
  var __andPlaying: boolean | undefined;
  var __relayId: string | null | undefined;
  var __vynPlState: { kbps?: number; at?: number } | undefined;
  var __vynCinema: boolean | undefined;
  var __lowBat: boolean | undefined;
  var __scrollAt: number | undefined;
  var __vynSafe: boolean | undefined;
  var __stkAsk: ((id: string, ref: string) => void) | undefined;
  var __stkResolve: ((url: string) => Promise<string>) | undefined;
}
