import { startProvider } from "../test/provider";
import { withSources } from "./browser";
import type { Bench } from "./table";

/** From the call of `play` to the first picture, beside the stream players alone, in turns. */
const bench: Bench = async (add) => {
  const provider = await startProvider({ cors: true });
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
  } finally {
    await provider.close();
  }
};

export default bench;
