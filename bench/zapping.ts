import { Player, warm } from "../web/js/player";
import { sleep } from "../web/js/util";

/** Plays each channel until its first picture, then the next. Ends with a player that plays nothing. */
export async function zap(urls: string[]): Promise<void> {
  await warm();
  const v = document.createElement("video");
  document.body.append(v);
  const p = new Player(v);
  for (const url of urls) {
    const picture = new Promise((done) => v.requestVideoFrameCallback(done));
    p.load({ id: url, name: "", url, type: "live", live: true });
    await picture;
  }
  p.dispose();
  v.remove();
  await sleep(500);
}
