import { Player, warm } from "../web/js/player";
import { Hls, Mpegts, relayed, way } from "../web/js/player/streams";
import { sleep } from "../web/js/util";

export interface StartTimes {
  /** The stream player alone, and ours around it. */
  alone: number;
  play: number;
}

const middle = (list: number[]) => list.sort((a, b) => a - b)[list.length >> 1] ?? Number.NaN;

/** Starts a stream with its library and nothing else. Gives what stops it. */
function alone(v: HTMLVideoElement, url: string): () => void {
  if (/\.ts$/.test(url)) {
    const player = Mpegts!.createPlayer(
      { type: "mpegts", isLive: true, url: way(url) },
      { enableWorker: true },
    );
    player.attachMediaElement(v);
    player.load();
    void Promise.resolve(player.play()).catch(() => {});
    return () => player.destroy();
  }
  const player = new Hls!(globalThis.__vynRelay ? { loader: relayed(Hls!.DefaultConfig.loader) } : {});
  player.attachMedia(v);
  player.loadSource(url);
  v.play().catch(() => {});
  return () => player.destroy();
}

/** Milliseconds from the start of a channel to its first picture, median of `times`, in turns. Runs in a page. */
export async function startTimes(url: string, times = 20): Promise<StartTimes> {
  await warm();
  const v = document.createElement("video");
  document.body.append(v);
  const p = new Player(v);
  const one = async (start: () => () => void) => {
    const t0 = performance.now();
    const picture = new Promise((done) => v.requestVideoFrameCallback(done));
    const stop = start();
    await picture;
    const ms = performance.now() - t0;
    stop();
    await sleep(200);
    return ms;
  };
  const list = { alone: [] as number[], play: [] as number[] };
  for (let i = 0; i < times; i++) {
    list.alone.push(await one(() => alone(v, url)));
    list.play.push(
      await one(() => {
        p.load({ id: url, name: "", url, type: "live", live: true });
        return () => p.stop();
      }),
    );
  }
  p.dispose();
  v.remove();
  return { alone: middle(list.alone), play: middle(list.play) };
}
