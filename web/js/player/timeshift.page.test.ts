/*
 * Pauses live channels with `pauseLive` and checks that they go on from the same picture, out of
 * what was kept meanwhile. The first two tests play streams through the fixture, one for MPEG-TS
 * and one for HLS. The last needs no playback: it calls the loaders that `pauseLive` puts into the
 * HLS player's config and reads the playlist they write.
 */
import { expect, vi } from "vitest";
import { S } from "../store";
import { sleep } from "../util";
import { control, type Stage, test, until } from "./fixture";
import { pauseLive } from "./timeshift";

type Load = (context: object, how: object, to: { onSuccess(answer: { data: unknown }): void }) => void;

async function pause({ p, live, picture }: Stage, ext: string): Promise<number> {
  p.load({ id: "c", name: "Essai", url: live(undefined, ext), live: true, type: "live" });
  await picture();
  // A channel needn't begin at 0, so progress is measured from here.
  const begun = p.v.currentTime;
  await until(() => p.state === "playing" && p.v.currentTime > begun + 0.2);
  pauseLive(p);
  return p.v.currentTime;
}

test.concurrent("a paused channel shows all that came meanwhile, even when it is cut", async ({ on }) => {
  const { p, told, user } = on;
  const at = await pause(on, ".ts");
  const there = p.latency();
  // As if the browser had no room left.
  const full = vi.spyOn(p, "latency").mockReturnValue(99);
  // With 99 s reported ahead, new pieces go to the drawers, and none are fed back before the real
  // latency returns.
  await sleep(5000);
  const heard = vi.spyOn(p.kept!, "outlives");
  await control.cut(user);
  await until(() => heard.mock.calls.length);
  full.mockRestore();
  expect(p.v.currentTime).toBe(at);
  await p.v.play();
  p.v.playbackRate = 4;
  let end = 0;
  // Keeps the position of the first recovery only.
  p.on("recover", () => (end ||= p.v.currentTime));
  await until(() => told("recover").length);
  expect(told("recover")).toEqual(["eof"]);
  // `there` was already buffered at the pause; 2 s beyond it can only come from what was kept.
  expect(end).toBeGreaterThan(at + there + 2);
});

test.concurrent("it outlives the provider's list of segments", async ({ on }) => {
  Object.assign(S.o, { stability: "low" });
  const { p, told } = on;
  const at = await pause(on, ".m3u8");
  await sleep(12_000);
  expect(p.v.currentTime).toBe(at);
  await p.v.play();
  await until(() => p.v.currentTime > at + 1);
  // Far from what is on by now.
  expect(p.v.currentTime).toBeLessThan(at + 8);
  expect(told("recover")).toEqual([]);
  p.v.pause();
  p.goLive();
  await until(() => p.v.currentTime > at + 8);
  expect(p.v.paused).toBe(false);
});

test("what a provider's list says once, its key and its header, outlives the part that it stood before", async () => {
  const url = "http://tv.test/a/list.m3u8";
  const parts = Array.from({ length: 20 }, (_, i) => `#EXTINF:2,\n${i}.m4s`);
  const head = '#EXT-X-MAP:URI="clear"\n#EXT-X-KEY:METHOD=AES-128,URI="k"';
  const m3u8 = ["#EXTM3U", head, ...parts].join("\n");
  class Provider {
    load: Load = (_context, _how, to) => to.onSuccess({ data: m3u8, url } as never);
  }
  const config: Record<string, new (config: object) => { load: Load }> = { loader: Provider };
  // Without fragments no part counts as still to be loaded, so nothing is fetched ahead and
  // `fLoader` falls back to `Provider`.
  const levels = [{ details: { live: true, m3u8, url, fragments: [] } }];
  const v = { pause() {}, currentTime: 0 };
  pauseLive({
    v,
    live: true,
    latency: () => 0,
    hls: { config, levels, loadLevel: 0, audioTracks: [] },
  } as never);
  const read = (by: string, context: object) =>
    new Promise<unknown>((done) =>
      new config[by]!(config).load(context, {}, { onSuccess: ({ data }) => done(data) }),
    );

  // Taking part 15 keeps the ten before it: 0 to 4 are dropped, and 5 inherits the header and key
  // that stood before 0.
  await read("fLoader", { url: "http://tv.test/a/15.m4s" });
  // Skips `#EXTM3U`, the two sequence numbers and, before the address, `#EXTINF`.
  const [, , , map, key, , first] = String(await read("pLoader", { type: "level" })).split("\n");
  expect([map, key, first]).toEqual([
    '#EXT-X-MAP:URI="http://tv.test/a/clear"',
    '#EXT-X-KEY:METHOD=AES-128,URI="http://tv.test/a/k"',
    "http://tv.test/a/5.m4s",
  ]);
});
