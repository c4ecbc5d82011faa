import * as mosaic from "./tv/mosaic";
import { order } from "./tv/orders";
import { back, key } from "./tv/press";
import { say } from "./tv/screen";
import { preview, stop as stopPicture } from "./tv/stage";
import { fromPhone } from "./tv/subs";
import { play, title } from "./tv/title";

/*
 * The video player of a television that a PC plays, made of the pages' own engine. It is built with the pages,
 * since both must see the same state.
 */
globalThis.__vynTvPlayer = {
  play(request) {
    mosaic.end();
    play(request);
  },
  stop: mosaic.quit,
  say,
  many: mosaic.open,
  preview: preview.start,
  previewHold: preview.hold,
  previewStop: preview.stop,
  open: () => !!title || mosaic.isOpen(),
  key: (name, repeat) => (mosaic.isOpen() ? mosaic.key(name) : key(name, repeat)),
  back: (long) => (mosaic.isOpen() ? mosaic.quit() : back(long)),
  order,
  subtitles: fromPhone,
};

addEventListener("pagehide", stopPicture);
