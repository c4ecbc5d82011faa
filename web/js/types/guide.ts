import type { CatalogItem } from "./catalog";

/** One programme, in guide time (ms) until a view shifts it. */
export interface Programme {
  s: number;
  e: number;
  t: string;
  /** Genre code. */
  g?: string;
  /** Picture, description, first category: only for programmes close to now. */
  i?: string;
  d?: string;
  c?: string;
}

/**
 * What lies between guide time and shown time: ms to add, or the zone whose clock the guide goes by as if it were UTC.
 */
export type GuideOffset = number | string;

/** The guide in memory: programmes by guide id, guide id by normalised name, logo by guide id. */
export interface GuideMaps {
  E: Record<string, Programme[]>;
  N: Record<string, string>;
  I: Record<string, string>;
}

/** A live channel with one of its programmes. */
export interface ChannelProgramme {
  c: CatalogItem;
  p: Programme;
}

export interface GuideParseRequest {
  /** The document. A blob is read piece by piece and never stands in memory as a whole. */
  buf: ArrayBuffer | Blob;
  now: number;
  /** Past kept, ms. */
  off: number;
  /** Guide ids and normalised names whose past stays for 5 days. */
  ar: string[];
  arnames?: string[];
  /** Guide ids and normalised names to keep; no ids, no filter. */
  want?: string[];
  wnames?: string[];
  /** Hold the result until asked for it. */
  lazy?: boolean;
  /** Send the programmes ahead in parts: a whole guide at once keeps a page busy for too long. */
  parts?: boolean;
}

export interface GuideParseResult extends GuideMaps {
  total: number;
  kept: number;
  skipped: number;
  /** The document stopped before its end. */
  cut?: boolean;
}

/** Some channels of a guide, on their way to or from a worker. */
export interface GuidePart {
  part: GuideMaps["E"];
}

/**
 * Besides reading a document, a worker keeps the guide on the device: `read` brings the stored one back in parts,
 * and `store` writes the parts sent before it.
 */
export type GuideWorkerMessage =
  GuideParseRequest | { give: true } | { read: true } | GuidePart | { store: Pick<GuideMaps, "N" | "I"> };
export type GuideWorkerAnswer =
  | GuideParseResult
  | GuideMaps
  | GuidePart
  | { ready: true; kept: number; total: number }
  | { stored: boolean }
  | { error: string };

/** The last run that brought all there is. */
export interface WholeRun {
  /** For which links and sources it asked. */
  by: string;
  at: number;
  /** Programmes that it brought. */
  kept: number;
}

/** Result of the last check of the guide against the provider. */
export interface GuideCheck {
  at: number;
  /** Offset found, minutes. */
  off: number;
  sure: boolean;
  bad: number;
  checked: number;
  matched: number;
  stale?: boolean;
}
