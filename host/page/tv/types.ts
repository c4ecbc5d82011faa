import type { PlayerRequest, PlayerStateMsg, PreviewRequest } from "../../../web/js/types/playback";

/** The video side of the television that a PC plays. It is a module of the page, fetched when it is first needed. */
export interface TvPlayer {
  play(request: PlayerRequest): void;
  stop(): void;
  say(message: PlayerStateMsg): void;
  preview(request: PreviewRequest): void;
  previewHold(): void;
  previewStop(): void;
  /** True while a title covers the page: every key is the player's then. */
  open(): boolean;
  key(name: string, repeat: number): void;
  /** `long`: the button is held. */
  back(long: boolean): void;
}

declare global {
  var __vynTvPlayer: TvPlayer | undefined;
}
