/** What a catalogue entry is. An item without a type is a live channel. */
export type ItemType = "live" | "film" | "serie";

/**
 * Identity of an item on this device: "x", "v" or "s" and the provider's number (Xtream), "c" and a hash
 * (playlist), "k" and the channel id (portal), after the source id and a colon for every source but "a".
 */
export type ItemId = string;

/** Finds the items of a catalogue by their ids, or by another text. */
export type ItemMap = Pick<ReadonlyMap<string, CatalogItem>, "get" | "has" | "size">;

/** How a playlist channel offers its past: see `cuInfo`. */
export interface CatchupInfo {
  /** "default", "append", "shift", "fs" (Flussonic) or "xc" (the path of Xtream panels). */
  t: string;
  /** Address template, empty when the type needs none. */
  src: string;
  /** Days kept; 7 when the playlist doesn't say. */
  days: number;
}

/**
 * One live channel, film or series, whatever its source. Names beginning with "_" are worked out here. `_og`, `_was` and the
 * `_k` of an entry that was cut, or taken for a film, can't be made again.
 */
export interface CatalogItem {
  id: ItemId;
  type?: ItemType;
  name: string;
  logo: string;
  group: string;
  /** Guide channel id. */
  tvg: string;
  /** The provider's channel number, 0 when none. */
  num?: number;
  /** Playback address; series have none, their episodes do. */
  url?: string;
  alt?: string;
  /** When the item appeared, ms; 0 for "since the first load". */
  added?: number;
  /** Source id; absent for source "a". */
  s?: string;
  /** Xtream stream, film and series numbers. */
  x?: number | string;
  vid?: number | string;
  sid?: number | string;
  /** Replay offered by the provider, and for how many days. */
  arch?: number;
  ad?: number;
  cu?: CatchupInfo;
  /** Position in its playlist, from 1. */
  seq?: number;
  rating?: number;
  plot?: string;
  year?: string;
  adult?: 1;
  /** A catch-up programme played as an item. */
  replay?: boolean;

  /** What versions of one title or channel have in common, and the name that it was made of. */
  _dk?: string;
  _dkn?: string;
  /** Separator lines, and radios. */
  _sp?: 0 | 1;
  _r?: boolean;
  /** See `itemKey`. */
  _k?: string;
  /** The provider's category, while the user has given it another name. */
  _og?: string;
  _le?: 1;
  /** Of an entry whose names were cut: see `wholeMarks`. */
  _was?: number[];
  /** The number of a channel on a television. */
  _n?: number;
  /** Versions that stand behind this channel, or this title. */
  _dups?: CatalogItem[];
  _alts?: CatalogItem[];
  _nn?: string;
}

/** State of a subscription as its provider tells it. */
export interface AccountInfo {
  status: string;
  /** End of the subscription, ms; 0 for none. */
  exp: number;
  /** Connections allowed and in use. */
  maxc: number;
  act: number;
  trial?: boolean;
  /** When this was read. */
  at: number;
}

export type SourceKind = "xt" | "m3u" | "stk";

/** One provider subscription. `p` is clear in memory and wrapped wherever it rests. */
export interface Source {
  id: string;
  kind: SourceKind;
  name: string;
  h?: string;
  u?: string;
  p?: string;
  url?: string;
  on?: boolean;
  at: number;
  ms?: number;
  /** The last load that failed; `why` names the cause where it is known. */
  err?: { at: number; msg: string; why?: string } | null;
  /** Lists that didn't come. `kept` is false while one of them has never come; `at` is then the first time. */
  warn?: { at: number; msg: string; kept?: boolean } | null;
  /** Since when the list of a type comes empty that had items before. */
  emptyAt?: Partial<Record<ItemType, number>>;
  info?: AccountInfo;
  tz?: string;
  /** Guide addresses of the source's own. */
  epg?: string[];
  /** The addresses in this playlist are others with each load: between devices its entries go by their names. */
  byName?: boolean;
  /** Names of the accounts under which it was the same subscription: what was watched is noted with their addresses. */
  was?: string[];
}

/** Memory of a removed source, so that the same account takes its id back. */
export interface RemovedSource {
  id: string;
  kind: SourceKind;
  h: string;
  u: string;
  url: string;
  at: number;
  /** Of a playlist from a file. */
  name?: string;
}

/** A personal list of favourites. */
export interface FavList {
  /** Its order was changed here, and has no date yet. */
  moved?: 1;
  id: string;
  name: string;
  ids: ItemId[];
}

/** What is known of the catalogue as a whole, worked out once each time it changes. */
export interface CatalogIndex {
  /** The catalogue revision that this is true for. */
  rev: number;
  /** Sources that are switched off. Their items are in nothing below but `lockSet` and `types`. */
  off: ReadonlySet<string>;
  /** Items by type, in catalogue order, and among the channels those of radio categories. */
  live: CatalogItem[];
  radio: CatalogItem[];
  film: CatalogItem[];
  serie: CatalogItem[];
  radioN: number;
  /** Channels by duplicate key. */
  dup: Map<string, CatalogItem[]>;
  /** The versions of a channel, or of a film or series, for those that have several: the proposed one first. */
  dupOf: Map<CatalogItem, CatalogItem[]>;
  vdupOf: Map<CatalogItem, CatalogItem[]>;
  /** SD channels that exist in HD or better. */
  sd: Set<CatalogItem>;
  /** Channel numbers, both ways. */
  numMap: Map<ItemId, number>;
  byNum: Map<number, CatalogItem>;
  /** Locked categories. */
  lockSet: Set<string>;
  /** The categories of the catalogue, with the types of their items. */
  types: Map<string, Set<ItemType>>;
}
