import { order } from "./tv/orders";
import { back, key } from "./tv/press";
import { say } from "./tv/screen";
import { preview, stop as stopPicture } from "./tv/stage";
import { fromPhone } from "./tv/subs";
import { close, play, title } from "./tv/title";

/*
 * The video player of a television that a PC plays, made of the pages' own engine. It is built with the pages,
 * since both must see the same state.
 */
globalThis.__vynTvPlayer = {
  play,
  stop: close,
  say,
  preview: preview.start,
  previewHold: preview.hold,
  previewStop: preview.stop,
  open: () => !!title,
  key,
  back,
  order,
  subtitles: fromPhone,
};

addEventListener("pagehide", stopPicture);
