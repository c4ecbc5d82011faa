/*
 * Plays channels, films and previews through tv and compares what the player reports with what the
 * provider saw. Reports gather in on.told and on.previews, while control counts requests and open
 * connections, cuts streams or refuses them. Most steps wait for a report or for video data before
 * the next key or cut, since loading runs on its own time. Settings and timers that a test changes
 * are put back when it finishes.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { tell } from "../../../web/js/changes";
import { S } from "../../../web/js/store";
import { sleep } from "../../../web/js/util";
import {
  account,
  channel,
  control,
  film,
  kinds,
  on,
  play,
  preview,
  provider,
  samples,
  soon,
  tv,
  until,
  video,
} from "./fixture";
import { player } from "./stage";

test("a search through the channels loads and reports only the one it ends on", async () => {
  // All four share one stream and differ in id and number, so the ids in the reports show which
  // entry was loaded.
  const list = [1, 2, 3, 4].map((num) => channel(samples.live, { id: `c${num}`, num: String(num) }));
  play(list[0]!, { list, showNum: true });
  await until("ok");
  // The count rises as for a held key. Three steps from c1 end on c4, and the heading must say so
  // before anything has loaded.
  for (let i = 0; i < 3; i++) tv.key("up", i);
  expect(document.querySelector(".tvp h2")?.textContent).toContain("4");
  await soon(() => on.told.some((e) => e.t === "ok" && e.id === "c4"));
  expect(on.told.filter((e) => e.t === "zap").at(-1)).toEqual({ t: "zap", id: "c4" });
  expect(on.told.filter((e) => e.t === "zap" && ["c1", "c3"].includes(e.id))).toEqual([]);
  // Slower than a held key, and still a search: nobody watched the channel between.
  tv.key("down", 0);
  await sleep(150);
  tv.key("down", 0);
  await soon(() => on.told.some((e) => e.t === "zap" && e.id === "c2"));
  // Two steps down went from c4 over c3 to c2. Going back leads to c4, so a channel that was
  // merely passed doesn't count as the previous one.
  tv.order("prev");
  expect(document.querySelector(".tvp h2")?.textContent).toContain("4");

  // No channel in the list has the number 99, so the number itself is reported.
  for (const key of ["d9", "d9", "ok"]) tv.key(key, 0);
  expect(on.told.at(-1)).toEqual({ t: "num", n: 99 });
  // With a digit pending, back clears the digit and leaves the player open.
  tv.key("d1", 0);
  tv.back(false);
  expect([tv.open(), document.querySelector(".tvp .num")!.textContent]).toEqual([true, ""]);
});

test("one end is told for each title that is left, none for one that is replaced", async () => {
  play(channel());
  play(film(), { pos: 30 });
  await until("perf");
  tv.key("right", 0);
  await soon(() => document.querySelector("video")!.currentTime >= 40);
  tv.back(false);
  tv.stop();
  expect(kinds()).toEqual(["pos", "closed"]);
  // A precision of -1 allows a difference of less than 5, so a place between 35 and 45 passes. The
  // film began at 30, which would fail.
  expect(on.told.find((e) => e.t === "pos")).toMatchObject({ url: film().url, pos: expect.closeTo(40, -1) });
  expect(tv.open()).toBe(false);
});

test("a channel among the films of a playlist starts where it is now, and tells no place", async () => {
  // The item is still a film, but its address is now a channel's playlist. Leaving it must report
  // no place, although a starting place of 300 was given.
  play(film({ url: channel().url.replace(/ts$/, "m3u8") }), { pos: 300 });
  await until("perf");
  tv.back(false);
  expect(kinds()).toEqual(["endless", "closed"]);
});

test("a previewed channel goes on over the whole screen and back, on one connection", async () => {
  preview(channel());
  await soon(() => on.previews.includes("playing"));
  expect(document.querySelector(".tvp .pic")!.getBoundingClientRect()).toMatchObject({ x: 20, width: 160 });

  // Asked again, it is held for longer than a moment.
  for (let n = 0; n < 2; n++) {
    tv.previewHold();
    await new Promise((done) => setTimeout(done, 1500));
  }
  play(channel());
  await until("ok");
  tv.back(false);
  preview(channel());
  expect(on.previews).toEqual(["playing", "playing"]);
  // Preview, whole screen and preview again may add up to a single live request. A second one
  // would mean that the stream was opened anew on the way.
  const live = (await control.asked(on.user)).filter((a) => JSON.stringify(a).includes("/live/"));
  expect(live).toHaveLength(1);
});

test("cuts are reported, and a channel that cuts again gets the largest buffer", async () => {
  play(channel());
  await until("ok");
  const cuts = () => kinds().filter((t) => t === "cut").length;
  for (let n = 1; n <= 2; n++) {
    await soon(() => document.querySelector("video")!.readyState > 2);
    // Waits for a frame that is really presented, so that the cut hits a running picture and not
    // one that is still starting.
    await new Promise((r) => document.querySelector("video")!.requestVideoFrameCallback(r));
    await control.cut(on.user);
    await soon(() => cuts() === n);
    // The first cut must not bring the larger buffer yet; the second must.
    expect(kinds().includes("robust")).toBe(n === 2);
  }
});

test("another address is tried when one fails, and a channel without any is told to be gone", async () => {
  const { maxRetry } = S.o;
  // The settings object is shared between tests, so the old value is registered for return before
  // it is changed.
  onTestFinished(() => void Object.assign(S.o, { maxRetry }));
  Object.assign(S.o, { maxRetry: 1 });
  const url = `${provider.url}/live/${on.user}/${account.p}/999999.ts`;
  play(channel(0, { url }));
  expect(await until("dead")).toEqual({ t: "dead", id: "c0" });
  play(channel(1, { url, alt: channel().url }));
  expect(await until("ok")).toEqual({ t: "ok", id: "c1" });
  // The second channel has a working alternative, so the one report of a dead channel is still
  // that of c0.
  expect(kinds().filter((t) => t === "dead")).toHaveLength(1);
});

test("the provider has a film no more: OK asks for the source's list", async () => {
  play(film({ url: `${provider.url}/movie/${on.user}/${account.p}/999999.mp4` }));
  await soon(() => document.querySelector(".tvp .mid.error")?.textContent?.includes("actualiser la source"));
  tv.key("ok", 0);
  await until("renew");
});

test("with connections to spare, the next channel is already there", async () => {
  on.user = on.user.replace("-one", "");
  const list = [channel(), channel(samples.archive)];
  const asked = async () =>
    (await control.asked(on.user)).filter((a) => JSON.stringify(a).includes(`/${samples.archive}.ts`)).length;
  play(list[0]!, { list, zapPre: true });
  await soon(asked);
  await soon(() => [...document.querySelectorAll("video")].every((v) => v.readyState > 2));
  tv.key("up", 0);
  await soon(() => on.told.some((e) => e.t === "ok" && e.id === list[1]!.id));
  // The count was 1 before the key as well: zapping takes over the stream that was already running
  // instead of asking again.
  expect(await asked()).toBe(1);
});

test("the channel that is kept ready is let go when a recording begins, and when the viewer has settled", async () => {
  on.user = on.user.replace("-one", "");
  const list = [channel(), channel(samples.archive)];
  // Intervals alone are faked, so a minute can be skipped while timeouts and the streams
  // themselves go on in real time.
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  onTestFinished(() => void vi.useRealTimers());
  const settle = () => vi.advanceTimersByTime(60_000);
  // The picture is paused and the state set to reconnecting before the minute passes, so the spare
  // connection must also go when the channel being watched is in trouble.
  const breakOff = () => {
    video().pause();
    player.setState("reconnecting");
    settle();
  };
  for (const end of [() => tell("recording"), settle, breakOff]) {
    play(list[0]!, { list, zapPre: true });
    await soon(() => video().readyState > 2);
    await until("ok");
    vi.advanceTimersByTime(3000);
    // Two open connections prove that the spare exists before its end is provoked; otherwise the
    // later count of 1 would prove nothing.
    await vi.waitUntil(async () => (await control.open(on.user)) === 2, { timeout: 50_000 });
    end();
    await vi.waitUntil(async () => (await control.open(on.user)) === 1, { timeout: 50_000 });
    await soon(() => video().readyState > 2);
    tv.stop();
  }
});

// The columns are the title's ending, the flag for preview, the number of live requests expected,
// and what to do before each cut. Three requests are the first one and two returns.
test.each([
  ["is given up at once", true, 1],
  ["is given up under a menu too", true, 1, tv.previewHold],
  ["comes back twice, where others have theirs", false, 3],
])("a preview that breaks off %s", async (_, once, times, hold = () => {}) => {
  preview(channel(), once);
  const shows = () => video().readyState > 2;
  for (let n = 0; n < times; n++) {
    await soon(shows);
    hold();
    await control.cut(on.user);
    await soon(() => !shows());
  }
  // The player must have let go of its item before requests are counted, or a late retry could be
  // missed.
  await soon(() => !player.item);
  const asked = (await control.asked(on.user)).filter((a) => a.path.startsWith("/live/"));
  expect(asked).toHaveLength(times);
});

test("a radio shows what plays, and a preview that is refused is given up", async () => {
  const cover = () => document.querySelector(".tvp .radio")!.textContent;
  play(channel(samples.radio, { name: "Les Ondes" }));
  await soon(() => cover()!.includes("Les Ondes"));
  play(channel());
  // The cover has to empty itself once a channel with a picture follows the radio, and the video
  // must have a width.
  await soon(() => !cover() && video().videoWidth);
  tv.stop();

  await control.fail({ how: "refuse", status: 458, user: on.user });
  preview(channel(samples.archive));
  await soon(() => on.previews.length);
  // The whole list is compared, so neither a start nor a second error may have been reported.
  expect(on.previews).toEqual(["error"]);
});
