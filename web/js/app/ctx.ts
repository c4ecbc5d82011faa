import type { Player } from "../player";
import type { Kept, Options } from "../store";
import type { CatalogItem, Source } from "../types/catalog";
import type {
  CatalogSlice,
  DialogSlice,
  GuideSlice,
  LaterSlice,
  PlaySlice,
  ShellSlice,
  SourceSlice,
  StoreSlice,
} from "../types/ctx";
import type { Programme } from "../types/guide";

export type Ctx = DialogSlice &
  StoreSlice<Options, Kept> &
  ShellSlice &
  CatalogSlice &
  SourceSlice &
  GuideSlice &
  PlaySlice &
  LaterSlice & { readonly player: Player };

/** Members that only `loaders` and `hostplayer` look up here, and those that they add for the shell. */
export interface Core {
  /** Puts a source's new items in the place of the old ones. False when the source was removed meanwhile. */
  mergeSource(source: Source, list: CatalogItem[]): Promise<boolean>;
  /** The source answers again. */
  srcUp(source: Source): void;
  inList(id: string, list: string): boolean;
  setInList(id: string, list: string, on: boolean): void;
  afterFav(id: string, message?: string): void;
  /** The first programme that starts after now. */
  nextUp(c: CatalogItem): Programme | null;
  liveUrls(c: CatalogItem): [main: string, alternative: string | null];
  liteOf(c: CatalogItem): CatalogItem | null;
  zapList(): CatalogItem[];
  markDead(id: string, on?: boolean): void;
  liveCut(c: CatalogItem, ours: number, tell: (message: string) => void): void;
  subKey(): string;
  warmSoon(ms?: number): void;
}

/**
 * What the shell offers to features: `app/offer` puts it together, and each feature receives it once, through its
 * `init`. The files of the shell import each other instead.
 */
export const ctx = {} as Ctx & Core;

/** For a feature that adds members; accessors stay live. */
export function provide(slice: Partial<Ctx & Core>): void {
  Object.defineProperties(ctx, Object.getOwnPropertyDescriptors(slice));
}

/** What features add. Each may be missing. */
export const later: LaterSlice & Partial<Pick<Ctx & Core, "hostPlays" | "hostPlay">> = ctx;

/** What the loaders of sources add. */
export const provider: Pick<
  Ctx & Core,
  "apiGet" | "loadXtream" | "loadStalker" | "loadM3U" | "isLoading" | "checkAccounts" | "xtWarnings"
> = ctx;
