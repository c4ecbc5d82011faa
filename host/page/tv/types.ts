import type { MvItem, PlayerRequest, PlayerStateMsg, PreviewRequest } from "../../../web/js/types/playback";

/** The video side of the television that a PC plays. It is a module of the page, fetched when it is first needed. */
export interface TvPlayer {
  play(request: PlayerRequest): void;
  stop(): void;
  say(message: PlayerStateMsg): void;
  /** Plays several channels side by side, and answers how many of them. */
  many(items: readonly MvItem[]): number;
  preview(request: PreviewRequest): void;
  previewHold(): void;
  previewStop(): void;
  /** True while a title or several cover the page: every key is the player's then. */
  open(): boolean;
  key(name: string, repeat: number): void;
  /** `long`: the button is held. */
  back(long: boolean): void;
  /** What a phone asks for, besides keys. */
  order(name: string): void;
  /** Subtitles that a phone sends, by the name of their file. */
  subtitles(name: string, text: string): void;
}

declare global {
  var __vynTvPlayer: TvPlayer | undefined;
}
