import { embedUrl, YtFrame } from "../../common/titles/ytframe";
import { hear } from "../../js/changes";
import { note } from "../../js/lib/perf";
import type { CatalogItem } from "../../js/types/catalog";
import { C } from "../ctx";
import { opt } from "../data";
import { lite } from "../theme";
import { ownTrailersOf } from "../trailers";

/** The selection rests for this long before, ms. Studio logos are over by then, s. */
const REST = 4000;
const FIRST_PICTURE = 3;
/** The picture moves when the video has come this much further, s. */
const MOVED = 0.2;

/**
 * Plays the trailer of a title silently in `box`, over and over. The box has the class `on` while there is a moving
 * picture: what can't be played is never seen. Answers the way to end it.
 */
export function silentTrailer(box: HTMLElement, c: CatalogItem): () => void {
  let over = false;
  let frame: YtFrame | undefined;

  async function start(): Promise<void> {
    const [trailer] = (await ownTrailersOf(c)) ?? [];
    if (over || !trailer) return;
    note("bande-annonce (accueil)");
    const play = (at: number) => {
      frame?.send("seekTo", at, true);
      frame?.send("playVideo");
    };
    let from = -1;
    frame = new YtFrame(box, embedUrl(trailer.id), "vynhome", {
      ready() {
        frame?.captions();
        frame?.sound(0);
        play(FIRST_PICTURE);
      },
      state: (state) => state === "ended" && play(FIRST_PICTURE),
      time(at) {
        if (from < 0) from = at;
        else if (at - from > MOVED) box.classList.add("on");
      },
      failed: () => box.classList.remove("on"),
    });
  }

  const allowed = opt("tvHomeTrailer") && globalThis.yt && !lite();
  const resting = allowed ? setTimeout(start, REST) : undefined;
  const end = () => {
    over = true;
    deaf();
    clearTimeout(resting);
    frame?.stop();
    box.classList.remove("on");
  };
  const deaf = hear("minute", () => C.barred() && end());
  return end;
}
