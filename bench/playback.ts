import type { Page } from "playwright-core";
import { startDevice } from "../test/program";
import { type Provider, startProvider } from "../test/provider";
import type { MvItem } from "../web/js/types/playback";
import { withSources } from "./browser";
import type { Bench, Row } from "./table";

/** Memory of a page in MB, without what can be thrown away. */
async function memory(page: Page): Promise<number> {
  const cdp = await page.context().newCDPSession(page);
  await cdp.send("HeapProfiler.collectGarbage");
  const { usedSize } = await cdp.send("Runtime.getHeapUsage");
  await cdp.detach();
  return usedSize / 2 ** 20;
}

/** A hundred channels, one after the other: what is left of them. */
async function zapping(provider: Provider, add: (row: Row) => void): Promise<void> {
  const { h, u, p } = provider.account;
  const urls = Array.from({ length: 100 }, (_, i) => `${h}/live/${u}/${p}/${provider.samples.live}.ts?${i}`);
  await withSources(async (page) => {
    const zap = (list: string[]) =>
      page.evaluate(async (list) => {
        const from = "/bench/zapping.ts";
        await (await import(/* @vite-ignore */ from)).zap(list);
      }, list);
    await zap(urls.slice(0, 20));
    const before = await memory(page);
    await zap(urls);
    add({
      what: "100 chaînes zappées : mémoire en plus",
      value: (await memory(page)) - before,
      unit: "MB",
      limit: 1,
    });
    add({ what: "… connexions restées ouvertes", value: await provider.open(), unit: "", limit: 0 });
  });
}

/** The addresses of four channels. */
const four = ({ account: { h, u, p }, samples }: Provider): string[] =>
  Array.from({ length: 4 }, (_, i) => `${h}/live/${u}/${p}/${samples.live}.ts?${i}`);

/** The frames that several pictures had in 15 seconds, and those that nobody saw. */
interface Frames {
  total: number;
  dropped: number;
}

const lost = (what: string, { total, dropped }: Frames): Row => ({
  what,
  value: (dropped / total) * 100,
  unit: "",
  limit: 1,
  note: `${dropped} sur ${total} en 15 s`,
});

/** Four channels at once, as in the multiview. */
async function sideBySide(provider: Provider, add: (row: Row) => void): Promise<void> {
  const urls = four(provider);
  const frames = await withSources((page) =>
    page.evaluate(async (urls) => {
      const from = "/bench/cells.ts";
      return (await import(/* @vite-ignore */ from)).sideBySide(urls, 15) as Promise<Frames>;
    }, urls),
  );
  add(lost("4 chaînes côte à côte : images perdues sur 100", frames));
}

/** The frames that the pictures of the television's mosaic had and lost, once each of them moves, in so many ms. */
async function mosaicFrames(ms: number): Promise<Frames> {
  const videos = [...document.querySelectorAll<HTMLVideoElement>(".mosaic video")];
  const rest = (t: number) => new Promise((done) => setTimeout(done, t));
  while (videos.some((v) => v.currentTime < 1)) await rest(100);
  const sum = (of: "totalVideoFrames" | "droppedVideoFrames") =>
    videos.reduce((n, v) => n + v.getVideoPlaybackQuality()[of], 0);
  const [total, dropped] = [sum("totalVideoFrames"), sum("droppedVideoFrames")];
  await rest(ms);
  return { total: sum("totalVideoFrames") - total, dropped: sum("droppedVideoFrames") - dropped };
}

/** The same in the running television face, whose screens go on behind. */
async function onTelevision(provider: Provider, add: (row: Row) => void): Promise<void> {
  const device = await startDevice("tv", provider.account);
  try {
    const { page, running } = device;
    await page.goto(running.host.origin);
    await page.waitForSelector("#view .page.vis .f");
    const items = four(provider).map(
      (url, i): MvItem => ({ id: `${i}`, name: `Chaîne ${i}`, url, alt: "", live: true, logo: "" }),
    );
    await page.evaluate((items) => globalThis.appx!.mvOpen!(items), items);
    add(lost("… sur la télévision", await page.evaluate(mosaicFrames, 15_000)));
  } finally {
    await device.close();
  }
}

/** From the call of `play` to the first picture, beside the stream players alone, in turns. */
const bench: Bench = async (add) => {
  const provider = await startProvider({ cors: true, connections: 4 });
  const { h, u, p } = provider.account;
  try {
    for (const [what, ext, limit] of [
      ["MPEG-TS", "ts", 400],
      ["HLS", "m3u8", 600],
    ] as const) {
      const url = `${h}/live/${u}/${p}/${provider.samples.live}.${ext}`;
      const t = await withSources((page) =>
        page.evaluate(async (url) => {
          const from = "/bench/start.ts";
          return (await import(/* @vite-ignore */ from)).startTimes(url) as Promise<{
            alone: number;
            play: number;
          }>;
        }, url),
      );
      add({ what: `Chaîne ${what} : première image`, value: t.play, unit: "ms", limit });
      add({ what: "… lecteur de flux seul", value: t.alone, unit: "ms" });
      add({ what: "… ce que « play » ajoute", value: Math.max(0, t.play - t.alone), unit: "ms", limit: 50 });
    }
    await sideBySide(provider, add);
    await onTelevision(provider, add);
    await zapping(provider, add);
  } finally {
    await provider.close();
  }
};

export default bench;
