import { preview, stop as stopPicture } from "./tv/stage";
import * as title from "./tv/title";

/*
 * The video player of a television that a PC plays, made of the pages' own engine. It is built with the pages,
 * since both must see the same state.
 */
globalThis.__vynTvPlayer = {
  play: title.play,
  stop: title.close,
  say: title.say,
  preview: preview.start,
  previewHold: preview.hold,
  previewStop: preview.stop,
  open: title.isOpen,
  key: title.key,
  back: title.back,
};

addEventListener("pagehide", stopPicture);
