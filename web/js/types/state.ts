import type { CatalogItem, FavList, ItemId, RemovedSource, Source } from "./catalog";
import type { CutJournals, IncidentReport } from "./diagnosis";
import type { HistoryEntry, ResumePoint, TrackChoice } from "./playback";
import type { FinishedRecording, RecordingRule, RecordingSchedule } from "./recording";
import type { SeriesMarks } from "./series";
import type { RelayedReport } from "./sync";

/** Times of gestures (ms) by item id, portable key or name; the most recent gesture wins. */
export type DatedMarks = Record<string, number>;

/** Personal lists by id: the name and its date, and the date of deletion, 0 for never. */
export type ListNames = Record<string, { n: string; at: number; del: number }>;

/**
 * What is in personal lists, and what was taken out: by list id, U+0001 and the item's key. `away` is never written
 * to the account: this device had no such item when its lists were last made.
 */
export type ListItems = Record<string, [on: number, at: number, away?: 1]>;

/** Names given by the user, with their dates. An empty one is the provider's again. `away` as in `ListItems`. */
export type RenameMarks = Record<string, [name: string, at: number, away?: 1]>;

export interface Profile {
  id: string;
  name: string;
  color: string;
  kids?: boolean;
  /** When `kids` last changed. */
  kidsAt?: number;
  lock?: boolean;
  av?: string;
  /** When it was removed, on whatever device, and when a backup brought it back. */
  del?: number;
  back?: number;
}

/** Seconds watched, by item id or "g:type|category", and by local date. */
export interface UsageStats {
  ch: Record<string, number>;
  day: Record<string, number>;
}

/** The records that follow one profile; those of the active profile stand at the top level of the state. */
export interface ProfileRecords {
  fav: ItemId[];
  lists: FavList[];
  pos: Record<string, ResumePoint | number>;
  hist: HistoryEntry[];
  /** Hidden categories, "type|name". */
  hg: string[];
  favAt?: DatedMarks;
  favDel?: DatedMarks;
  /** When the user last moved one of his favourites. */
  favOrd?: number;
  posDel?: DatedMarks;
  histDel?: DatedMarks;
  hidAt?: DatedMarks;
  shwAt?: DatedMarks;
  lm?: ListNames;
  li?: ListItems;
  /** Items hidden one by one, by portable key. */
  hidK: string[];
}

/** The last three stand among the options while the profile is in use. */
export type ParkedProfile = Partial<ProfileRecords> & {
  lastId?: ItemId | null;
  lastAt?: number;
  qhist?: readonly string[];
};

export interface Reminder {
  id: string;
  cid: ItemId;
  /** Start, guide time on the PC and shown time on the television. */
  s: number;
  t: string;
  name: string;
  /** The shown start under which the PC face has announced it; 1 in what older versions stored. It stays on the device. */
  f?: number;
}

/** Seconds watched in one month, in all, by title and by type; `d` marks the days with viewing. */
export interface RecapMonth {
  s: number;
  it: Record<ItemId, number>;
  ty: Record<string, number>;
  d: Record<string, 1>;
}

/** Seconds watched in one year: by month, weekday (Sunday first), hour, title, "type|category" and type. */
export interface RecapYear {
  s: number;
  m: number[];
  wd: number[];
  hr: number[];
  it: Record<ItemId, number>;
  g: Record<string, number>;
  ty: Record<string, number>;
  /** The present month and the one before it, by month index. */
  mm: Record<string, RecapMonth>;
}

/** By profile, then by year. */
export type Recap = Record<string, Record<string, RecapYear>>;

/** The Google account that is signed in on a PC. */
export interface CloudAccount {
  email: string;
  /** The refresh token, wrapped. */
  rt: string;
  name?: string;
  photo?: string;
  /** The user didn't allow the folder in which the account's document lies. */
  noDrive: boolean;
  /** What the sign-in asked for: 2 since it asks for name and photo. */
  sv?: number;
}

/** Fields that features add when they first need them; a feature declares its own by merging into this. */
export interface FeatureState {
  /** Names of items, by portable key. */
  renAt?: RenameMarks;
  /** Names of categories, by the provider's name. */
  grenK?: RenameMarks;
  /** Keys of the items that favourites, lists, names and history cite: they outlive the catalogue's items. */
  ks?: Record<ItemId, string>;
  /** The profiles' entries as the account holds them, and the shared folder: what differs was changed here since. */
  profK?: Record<string, string>;
  profF?: Record<string, string>;
  /** Profiles that were removed: the account's other devices are to hear of it. */
  profGone?: Profile[];
  th?: string;
  flt?: Record<string, unknown> | null;
  /** Channels out of service, with the time until which they count so. */
  dead?: Record<ItemId, number>;
  fl?: CutJournals;
  lastSeen?: { id: ItemId; at: number; n: string };
  bad?: Record<ItemId, 1>;
  /** Guide channel chosen by hand. */
  epgMap?: Record<ItemId, string>;
  /** Guide addresses that failed at the last run, without their password, and why. */
  epgBad?: Record<string, string> | null;
  srcGone?: RemovedSource[];
  /** Ids of all sources that were ever removed here. */
  srcIds?: string[];
  /** Its recent channels, the newest first. */
  tvh?: ItemId[];
  tvHid?: Partial<Record<"live" | "film" | "serie", string[]>>;
  tvHidK?: string[];
  /** Where series were left on a television. */
  sp?: SeriesMarks;
  tvPd?: Record<string, unknown>;
  recap?: Recap;
  queue?: ItemId[];
  cloud?: CloudAccount | null;
  /** Incidents of this device, the newest first, and those that the account's other devices sent. */
  reports?: IncidentReport[];
  repIn?: RelayedReport[];
  /** Caches of title information, emptied when the storage is full. */
  cph?: Record<string, unknown>;
  rcm?: Record<string, unknown>;
  trc?: Record<string, unknown>;
  pph?: Record<string, unknown>;
  tid?: Record<string, unknown>;
  otit?: Record<string, unknown>;
  tart?: Record<string, unknown>;
  tlogo?: Record<string, unknown>;
  pop?: Record<string, unknown>;
}

/** Everything that a device keeps between starts. `O` is the type of the options. */
export interface StateOf<O> extends ProfileRecords, FeatureState {
  /** The catalogue; it rests in the list database, never in the state entry. */
  ch: CatalogItem[];
  ren: Record<ItemId, string>;
  ord: string[];
  acc: string;
  bg: string;
  tx: string;
  z: number;
  w1: number;
  w2: number;
  /** Guide addresses typed by the user, one text. */
  eu: string;
  /** Hours between guide loads. */
  ei: number;
  elast: number;
  sch: RecordingSchedule[];
  done: FinishedRecording[];
  pad: number;
  rdir: string;
  sort: "o" | "n" | "a" | "z";
  gsort: "o" | "a";
  o: O;
  srcs: Source[];
  profiles: Profile[];
  prof: string;
  pd: Record<string, ParkedProfile>;
  pin: string;
  lock: string[];
  lockAuto: boolean;
  rem: Reminder[];
  rules: RecordingRule[];
  stats: UsageStats;
  trk: Record<string, TrackChoice>;
  tmdb: string;
  afx: Record<ItemId, 1>;
  syn: Record<string, unknown>;
}
