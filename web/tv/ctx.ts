import type { CatalogItem, ItemId } from "../js/types/catalog";
import type { Programme } from "../js/types/guide";
import type { SeriesInfo } from "../js/types/series";

/**
 * What the television shell offers to every screen. Whoever needs more declares it where he asks for it, by merging
 * into this, and a feature fills it.
 */
export interface TvCtx {
  /**
   * Everything may be old: the screen in front is drawn at once, the others when they are next shown. Whoever changes
   * something tells that instead, and the screens that it concerns follow.
   */
  changed(full?: boolean): void;
  /** The same after the next paint: what the key itself changed is seen first. */
  changedSoon(): void;
  /** Shows a screen. `enter`: the selection moves into it, else it stays on the rail. */
  go(page: string, enter?: boolean): void;
  /** The screen that Back ends on. */
  home(): string;
  /** Title sheet of a film or series. */
  details(c: CatalogItem): void;
  clock(): void;

  /* Playback. `list` is what the user zaps through, `from` channels side by side to which Back returns; positions are
   * in seconds. */
  playLive(
    c: CatalogItem | null | undefined,
    list?: readonly CatalogItem[],
    from?: readonly CatalogItem[],
  ): void;
  playReplay(c: CatalogItem, p: Programme, pos?: number): void;
  playVod(c: CatalogItem, pos?: number): void;
  playEpisode(series: CatalogItem, info: SeriesInfo, si: number, ei: number, pos?: number): void;
  /** The episode in progress, or the one after it. */
  resumeSeries(c: CatalogItem, info?: SeriesInfo | null): void;
  isPlaying(): boolean;
  /** Empty when nothing plays. */
  curId(): ItemId;
  playingLive(): CatalogItem | null;
  /** What the player has from providers: a series for its episode, a channel for its replay, or several channels. */
  reads(): readonly CatalogItem[];

  /** A live video over an element, once the selection rests on the channel. */
  preview(c: CatalogItem | null | undefined, box: Element | null | undefined, o?: { mute?: boolean }): void;
  /** Hides and mutes it at once, while the user moves on; `menu`: for as long as he is in one. */
  previewHold(menu?: boolean): void;
  /** `away`: nothing starts by itself until the next key. */
  previewStop(away?: boolean): void;

  addFlow(kind: string): void;
}

/**
 * The shell as its screens see it: filled while the shell loads, before anything is shown. Members are looked up
 * when they are called. Only those that can be missing are optional, and say when: any other one that is missing was
 * forgotten, and fails.
 */
export const C = {} as TvCtx;
