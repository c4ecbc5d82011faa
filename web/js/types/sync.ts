import type { FavList, ItemId, SourceKind } from "./catalog";
import type { HistoryEntry, ResumePoint } from "./playback";
import type { DatedMarks, ListItems, ListNames, Profile, RenameMarks } from "./state";

/** An item's identity on every device of an account; see `portableKey`. */
export type PortableKey = string;

/** What one profile shares through the account. Ids are those of the device that holds the record. */
export interface ProfileData {
  fav?: ItemId[];
  favAt?: DatedMarks;
  favDel?: DatedMarks;
  /** The last live channel watched. */
  last?: HistoryEntry | null;
  hidAt?: DatedMarks;
  shwAt?: DatedMarks;
  hg?: string[];
  lists?: FavList[];
  lm?: ListNames;
  li?: ListItems;
  pos?: Record<string, ResumePoint>;
  posDel?: DatedMarks;
  hist?: HistoryEntry[];
  histDel?: DatedMarks;
  renK?: RenameMarks;
  grenK?: RenameMarks;
  /** Keys of the ids that the record cites. */
  ks?: Record<ItemId, PortableKey>;
}

/** The profiles of an account, or of one device, with what each shares. */
export interface Profiles {
  profiles: Profile[];
  data: Record<string, ProfileData>;
}

/** A value and the date of the gesture that set it; 0 when a device merely found it there. */
export type DatedValue<T = unknown> = [value: T, at: number];

/** What all devices know of a subscription. */
export interface SourceFields {
  kind: SourceKind;
  h?: string;
  u?: string;
  url?: string;
  name: string;
}

/** A subscription of the account; in force while `at` is later than `del`. The last three stay on the device. */
export interface SourceMark {
  d: SourceFields;
  at: number;
  del: number;
  /** The sealed password or MAC address, empty until there is one. */
  pe: string;
  /** Tag of the secret held here. */
  pt?: string;
  /** 1 while this device has the source: only then can it be removed here. */
  here?: 0 | 1;
  /** 1 when the secret waits for being sealed. */
  dirty?: 0 | 1;
}

/** A programme reminder of the account. `s` is the start as shown. */
export interface ReminderMark {
  ck: PortableKey;
  s: number;
  t: string;
  n: string;
  at: number;
  del: number;
  /** As in `SourceMark`. */
  here?: 0 | 1;
}

/** The parental block. */
export interface Parental {
  pin: string;
  lock: string[];
  lockAuto: boolean;
  curfew: boolean;
  curfewFrom: string;
  curfewTo: string;
  unlockMin: number;
  askProfile: boolean;
}

/** What belongs to the account as a whole. */
export interface SharedData {
  srcs: Record<string, SourceMark>;
  set: Record<string, DatedValue>;
  ord: DatedValue<string[] | null> | null;
  par: DatedValue<Parental> | null;
  tmdb: DatedValue<string> | null;
  lookTv: DatedValue | null;
  lookApp: DatedValue | null;
  rem: Record<string, ReminderMark>;
}

export type DeviceKind = "tv" | "pc" | "phone";

/** A device that can be reached on the local network. */
export interface DeviceRecord {
  id: string;
  name: string;
  kind: DeviceKind;
  /** Addresses of its phone page, with the access code. */
  urls: string[];
  /** The access code. */
  k: string;
  at: number;
}

/** A device that takes part in the account. */
export interface SeenEntry {
  name: string;
  kind: DeviceKind | "";
  at: number;
}

/** Trailers and original titles that one device found for all. */
export interface SharedCache {
  tr: Record<string, [at: number, trailers: [video: string, lang: string, title: string][]]>;
  ot: Record<string, [at: number, title: string]>;
}

/** A report that another device of the account shows. */
export interface RelayedReport {
  id: string;
  at: number;
  dev: string;
  devName: string;
  title: string;
  text: string;
}

/** The document through which the devices of an account, or of a shared folder, agree. */
export interface SyncDoc extends Profiles {
  v: 1;
  at: number;
  app: string;
  shared?: SharedData;
  devs?: Record<string, DeviceRecord>;
  seen?: Record<string, SeenEntry>;
  cache?: SharedCache;
  reps?: RelayedReport[];
}
