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
  /** When one of `fav` was last moved among the others. */
  favOrd?: number;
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

// The engine of the PC and phone face, `ctx.Sync`

/** A place where the document lies. */
export interface SyncTransport {
  /** Only "gdrive" carries what belongs to the account as a whole, and tells of its devices. */
  readonly id: "folder" | "gdrive";
  /** The document's text, empty or null when there is none yet. Rejects on any other trouble. */
  read(): Promise<string | null>;
  /** False, or a rejection, when the text was not stored. */
  write(text: string): Promise<boolean>;
  /** False once the user has chosen another place: what a run still has to say isn't for this one any more. */
  isThere?(): boolean;
  /** Is given every sound document, as it was read. Nobody waits for it. */
  weekly?(text: string): unknown;
}

export interface SyncOutcome {
  /** False when nothing was compared: there is no catalogue yet, or this window was replaced by another. */
  ok: boolean;
  /** Something here is different. */
  changed: boolean;
}

export interface SyncEngine {
  /**
   * One run. Rejects with a reason for the user. Whoever runs by the clock passes nothing for `manual`: the run then
   * waits until the keys have rested, and while one is in progress at the same place, the outcome of that one is
   * answered. Who asks for it has one of his own after that.
   */
  syncWith(place: SyncTransport, manual?: boolean): Promise<SyncOutcome>;
  /**
   * For a device without any source, in place of `syncWith`: brings the account's sources, settings and PIN. It lasts
   * until the sources are loaded, which takes minutes. Without a catalogue it writes nothing; else the rest follows.
   */
  firstRun(place: SyncTransport): Promise<SyncOutcome>;
  /** Settles when no run is in progress at the place, or after half a minute. */
  whenFree(id: SyncTransport["id"]): Promise<void>;
  /** One run with the shared folder, if there is one. */
  run(manual?: boolean): Promise<void>;
  /** What kept the last of these from working; empty when it worked. And when one last did. */
  lastError(): string;
  lastSync(): number;
  /** The same at the user's wish, whatever was written last. */
  restart(): Promise<void>;
  /** Something was done here that other devices should know soon: starts runs after `ms`, unless it is called again. */
  soon(ms?: number): void;
  /** `f` is called each time that `soon` starts runs: the account starts its own. */
  onLocalChange(f: () => unknown): void;
  /** The next run with the account takes everything from it, and gives nothing of this device's as new. */
  forgetLocalMarks(): void;
  /** Withdraws that, for who signs out. */
  keepLocalMarks(): void;
  /** What the account's other devices know this one by. */
  devId(): string;
  /** This device alone, as the account would hold it. */
  snapshot(): Profiles;
  /** A document with its items under their ids here. */
  localizeDoc<D extends Partial<SyncDoc>>(doc: D): D;
  /** Brings this device to what a document, in the ids used here, and its own records say together. */
  applyMerged(file: Profiles): void;
  compactDoc<D extends Partial<SyncDoc>>(doc: D, now?: number): D;
}
