import type { FavList, ItemId } from "./catalog";
import type { HistoryEntry, ResumePoint } from "./playback";
import type { DatedMarks } from "./state";

/** An item's identity on every device of an account; see `portableKey`. */
export type PortableKey = string;

/** What one profile shares through the account. Ids are those of the device that holds the record. */
export interface ProfileData {
  fav?: ItemId[];
  favAt?: DatedMarks;
  favDel?: DatedMarks;
  /** The last live channel watched. */
  last?: (HistoryEntry & { n?: string }) | null;
  hidAt?: DatedMarks;
  shwAt?: DatedMarks;
  hg?: string[];
  lists?: FavList[];
  lm?: Record<string, unknown>;
  li?: Record<string, unknown>;
  pos?: Record<string, ResumePoint>;
  posDel?: DatedMarks;
  hist?: (HistoryEntry & { n?: string })[];
  histDel?: DatedMarks;
  renK?: Record<string, unknown>;
  grenK?: Record<string, unknown>;
  /** Keys of the ids that the record cites. */
  ks?: Record<ItemId, PortableKey>;
}
