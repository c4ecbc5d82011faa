/*
 * Drives the player in a browser page against a sample provider and checks the modes, positions,
 * warnings and requests that come of it. Each test gets a stage with addresses to play and, in
 * most cases, a player of its own. Options in S.o and stubs such as the host's `tx` are set before
 * the title is loaded, because they steer how it starts. What follows is awaited through signals
 * or by polling, since loading returns before anything plays. Stubs and options are shared by the
 * whole page, so they are put back after every test.
 */
import { afterEach, expect, vi } from "vitest";
import { Player } from "./player";
import { control, item, provider, type Stage, samples, test, until } from "./player/fixture";
import { chainFrom } from "./player/modes";
import { DEF_OPT, S } from "./store";
import type { ProbeInfo } from "./types/playback";
import { sleep } from "./util";

afterEach(() => {
  vi.unstubAllGlobals();
  // S.o stays the same object, so whoever holds it sees the defaults again. Only keys that DEF_OPT
  // has are put back: an option missing there would leak into the next test.
  Object.assign(S.o, DEF_OPT);
});

/**
 * Name, address and the mode expected. The address is a function because it needs the stage, which
 * exists only once a test runs.
 */
const titles: [string, (on: Stage) => string, string][] = [
  ["an MPEG-TS channel", (on) => on.live(), "ts"],
  ["an HLS channel", (on) => on.live(samples.live, ".m3u8"), "hls"],
  ["a channel without an extension", (on) => on.bare(), "ts"],
  ["an HLS channel with a misleading address", (on) => on.hidden(), "hls"],
  ["a film", (on) => on.film(), "native"],
];
test.for(titles)(
  "%s plays with sound, and stopping lets go of the provider",
  async ([, url, mode], { on }) => {
    const { p, user, picture, told } = on;
    const it = item(url(on));
    p.load(it, { pos: it.live ? 0 : 40 });
    await picture();
    // A count of 0 decoded bytes keeps waiting. Where the browser has no such counter, stats()
    // gives a dash, which is truthy, and the state alone decides.
    await until(() => p.stats().audioBytes && p.state === "playing");
    expect(p.mode).toBe(mode);
    if (!it.live) expect(p.time()).toBeGreaterThanOrEqual(40);
    expect(told("fail")).toEqual([]);
    p.stop();
    expect(p.state).toBe("idle");
    // The state is idle as soon as stop() returns, but the provider notices the closed connection
    // later, hence the wait.
    await until(async () => !(await control.open(user)));
  },
);

test("zapping never asks for a second connection", async ({ on: { p, user, live, film, picture } }) => {
  // The page's own server answers when the end of the last connection has gone out: here, after a while.
  const { fetch } = globalThis;
  // free[i] is the moment from which title i may connect. The leading 0 is for the first title,
  // which has no predecessor to wait for. Were a HEAD left out between two titles, free[i] would
  // be undefined and the comparison below would fail.
  const free = [0];
  vi.stubGlobal("fetch", async (...[to, how]: Parameters<typeof fetch>) => {
    // This calls the real fetch, taken before the stub was set; through the global name it would
    // call itself without end.
    if (how?.method !== "HEAD") return fetch(to, how);
    await sleep(100);
    free.push(Date.now());
    return new Response();
  });
  const titles = [
    live(),
    live(samples.archive, ".m3u8"),
    film(),
    live(samples.archive),
    film(samples.mkv, "mkv"),
  ];
  for (const [i, url] of titles.entries()) {
    p.load(item(url));
    const path = new URL(url).pathname;
    // The first request for a path counts, so the titles need different paths: the archive is
    // there twice, but once as .m3u8.
    const asked = async () => (await control.asked(user)).find((a) => a.path === path)?.at;
    await until(asked);
    expect(await asked(), path).toBeGreaterThanOrEqual(free[i]!);
  }
  // However fast it goes, the last title finds the connection free.
  for (const ms of [30, 120])
    for (const url of titles) {
      p.load(item(url));
      // The stubbed HEAD takes 100 ms. After 30 ms the next title comes while the answer is still
      // due, after 120 ms when it has just arrived.
      await sleep(ms);
    }
  await picture();
});

test("a channel in several qualities and languages", async ({ on: { p, url, user, picture, told } }) => {
  p.load(item(`${url}/flux/${user}/${samples.live}/master.m3u8`));
  await picture();
  await until(() => p.audioTracks().length);
  expect(p.audioTracks().map((t) => [t.label, t.on])).toEqual([
    ["Français", true],
    ["Anglais · English", false],
  ]);
  p.setAudio(1);
  // setAudio() only hands the choice to hls.js; the entry reads as on once hls.js reports that
  // track as its current one.
  await until(() => p.audioTracks()[1]?.on);

  for (const [choice, label] of [
    ["min", "180p"],
    ["max", "360p"],
  ] as const) {
    p.setQuality(choice);
    await until(() => p.qualityLabel() === label);
  }
  p.setQuality("300");
  // Of the heights 180 and 360 only 180 fits under 300, so its index becomes the cap. The level
  // itself stays automatic, which is why the cap is checked and not the label.
  expect(p.levels[p.hls!.autoLevelCapping]?.height).toBe(180);
  // Its clock began late: that is no silence.
  expect(told("warn")).toEqual([]);
});

test("a portal's reference is resolved at each start, and a failure is tried again", async ({ on }) => {
  const { p, live, picture } = on;
  const resolve = vi.fn().mockRejectedValueOnce(new Error("portail injoignable")).mockResolvedValue(live());
  vi.stubGlobal("__stkResolve", resolve);
  p.load(item("stalker:x|00:1A:79:00:00:01|1"));
  await until(() => p.fails);
  expect(p.lastErr).toBe("portail injoignable");
  await picture();
  expect(resolve).toHaveBeenCalledTimes(2);
});

test("a title says that it loads, also when the last one never came", ({ on: { p } }) => {
  // This promise never settles, so the first title is still loading when the second comes.
  // setState() ignores a state it already has; the second "loading" is told only because load()
  // first sets the state back to idle without a signal.
  vi.stubGlobal("__stkResolve", () => new Promise(() => {}));
  const said: string[] = [];
  p.on("state", ({ s }) => said.push(`${s} ${p.item?.id}`));
  for (const id of ["stalker:1", "stalker:2"]) p.load(item(id));
  expect(said).toEqual(["loading stalker:1", "loading stalker:2"]);
});

test("a browser that waits for a click shows the picture, and no endless wait", async ({ on }) => {
  const { p, live } = on;
  // With play() refused, no "playing" event comes. The state must follow from "canplay" on a
  // paused element, and the refusal must not count as a failure.
  vi.spyOn(p.v, "play").mockRejectedValue(new DOMException("", "NotAllowedError"));
  p.load(item(live()));
  await until(() => p.state === "playing");
  expect([p.v.paused, p.fails]).toEqual([true, 0]);
});

test("levelled sound doesn't silence what only the media element can read", async ({ on }) => {
  const { p, film, picture } = on;
  Object.assign(S.o, { normalize: "on" });
  p.load(item(film()));
  await picture();
  // What comes from another server is silent in the audio chain.
  expect([p.mode, p._wa]).toEqual(["native", undefined]);
});

test("levelled sound has two channels, and goes back to all of them with « Normal »", async ({
  on: { p },
}) => {
  const heard: number[] = [];
  // The second run sets "night" first, so that "off" has to undo the narrowing to two channels and
  // not merely leave six alone.
  for (const choices of [["night"], ["night", "off"]]) {
    // 9600 frames at 48,000 Hz are 0.2 s, enough for the tone to rise above the threshold of 0.01
    // in each channel that carries it.
    const context = new OfflineAudioContext(6, 9600, 48_000);
    const source = new ChannelMergerNode(context, { numberOfInputs: 6 });
    const tone = new OscillatorNode(context);
    for (let i = 0; i < 6; i++) tone.connect(source, 0, i);
    tone.start();
    p._wa = chainFrom(source);
    for (const normalize of choices) {
      Object.assign(S.o, { normalize });
      p.applyVolFx();
    }
    const sound = await context.startRendering();
    heard.push(
      [0, 1, 2, 3, 4, 5].filter((i) => sound.getChannelData(i).some((v) => Math.abs(v) > 0.01)).length,
    );
  }
  // dispose() closes the context of the chain, and an OfflineAudioContext has no close().
  p._wa = undefined;
  expect(heard).toEqual([2, 6]);
});

/** The address that the media element gets first. */
const started = (p: Player) => new Promise<string>((done) => p.on("tracks", () => done(p.v.src)));

const h264: ProbeInfo = {
  ok: true,
  dur: 600,
  video: { codec: "h264", w: 1920 },
  audio: [{ lang: "fre", codec: "aac", title: "", ch: "stereo" }],
  subs: [],
  hdr: false,
};
const ac3 = { ...h264, audio: [{ lang: "fre", codec: "ac3", title: "", ch: "5.1(side)" }] };

test.for<[string, object, ProbeInfo, object, string[]]>([
  ["a film that browsers play", {}, h264, {}, ["tx", "native"]],
  ["the same with its sound levelled", { normalize: "on" }, h264, {}, ["tx"]],
  ["the same with its sound shifted", {}, h264, { ad: 200 }, ["tx"]],
  ["a film with other sound", {}, ac3, {}, ["tx"]],
  ["a film when the host isn't wanted", { vodEngine: "auto" }, ac3, {}, ["native"]],
])("%s, with a host that converts", async ([, options, info, more, expected], { on }) => {
  const { p, film, told } = on;
  Object.assign(S.o, options);
  vi.stubGlobal("tx", { probe: async () => info });
  // Listens before load(), since on() replays nothing: a signal told earlier would be lost and the
  // wait would never end.
  const address = started(p);
  p.load(item(film(), more));
  await address;
  expect(told("mode")).toEqual(expected);
});

test.for([
  [true, "hls"],
  [false, "ts"],
] as const)("a recording is played by its list, where its host makes one: %s", async ([ok, mode], { on }) => {
  const { p } = on;
  const asked = vi.fn(async (_url: string) => ({ ok }));
  vi.stubGlobal("fetch", asked);
  p.load(item(`${location.origin}/rec?f=a%20b.ts`, { type: "film", live: false }));
  await until(() => p.mode);
  // The list's address differs only in the path. The query keeps its escape: a%20b.ts must not
  // turn into a plain space or a plus.
  expect([p.mode, asked.mock.calls[0]![0]]).toEqual([mode, `${location.origin}/rec.m3u8?f=a%20b.ts`]);
});

test.for([
  ["auto", ["native", "tx"], []],
  ["never", ["native"], ["Son indisponible : codec audio non pris en charge."]],
] as const)("a silent film, with conversion set to %s", async ([vodEngine, modes, said], { on }) => {
  const { p, film, told, picture } = on;
  Object.assign(S.o, { vodEngine });
  vi.stubGlobal("tx", { probe: async () => ac3 });
  p.load(item(film()));
  await picture();
  // Called by hand, as this sample does have sound. The result is read at once, so the new mode or
  // the warning must be told before the call returns.
  p._audioFallback("essai");
  expect([told("mode"), told("warn")]).toEqual([modes, said]);
});

// Without ffmpeg every channel of the sample provider has a sound that browsers play.
test.skipIf(!provider.ffmpeg)(
  "a picture beside others: the host converts its sound once somebody listens",
  async ({ on: { live } }) => {
    vi.stubGlobal("tx", {});
    const p = new Player(document.createElement("video"), { quiet: true });
    const modes: string[] = [];
    p.on("mode", () => modes.push(p.mode));
    p.listen(false);
    p.load(item(live(samples.ac3)));
    // listen(true) turns to the host only when the cell has already been marked as unheard, so it
    // plays for a while first.
    await until(() => p.v.currentTime > 1);
    p.listen(true);
    await until(() => modes.length > 1);
    expect(modes).toEqual(["ts", "txts"]);
    // This player was made here and not taken from the stage, so the test lets go of it itself.
    p.dispose();
  },
);

test("steps lead as far as they say, where the host's picture begins at a key frame every 10 s", async ({
  on: { p, film },
}) => {
  const session = { url: film(), info: ac3, t: 295, off: 290, ai: 0, vt: 0 } as const;
  Object.assign(p, { item: item(film()), mode: "tx", tx: { ...session } });
  // Each time it has just begun.
  Object.defineProperty(p.v, "currentTime", { value: 0.5 });
  p._txSrc = () => {
    // Stands in for the host: a target of 311 begins at 310, and one right on a key frame, such as
    // 310, at the one before, 300.
    p.tx!.off = Math.floor((Math.floor(p.tx!.t) - 0.1) / 10) * 10;
  };
  const way: number[] = [];
  const by = async (...steps: number[]) => {
    for (const step of steps) p.step(step);
    await until(() => !p.jobs.has("seek"));
    way.push(p.time());
  };
  // Forwards counts from the place asked for: 295 + 10 = 305 begins at 300 and shows 300.5.
  // Backwards rounds up first: 320.5 becomes 321, less 10 is 311, which begins at 310. Unrounded,
  // 310.5 would be cut to 310 and land at 300.
  for (const step of [10, 10, 10, -10, -10, -10, -10]) await by(step);
  // Held, and one too many.
  await by(10, 10, 10, 10, -10);
  // The last value is the held row: 281 goes to 291, 301, 311, 321 and back to 311, with one start
  // of the engine at 310.
  expect(way).toEqual([300.5, 310.5, 320.5, 310.5, 300.5, 290.5, 280.5, 310.5]);
});

test("a title that the host couldn't read is looked at again at the next start", async ({
  on: { p, film },
}) => {
  const probe = vi
    .fn()
    .mockResolvedValueOnce({ ...ac3, ok: false, audio: [] })
    .mockResolvedValue(ac3);
  vi.stubGlobal("tx", { probe });
  p.load(item(film()));
  await until(() => p.probeInfo()?.ok);
  expect(p.fails).toBeGreaterThan(0);
});

test("a picture that turns out to be unreadable is converted, wherever the title starts", async ({ on }) => {
  const { p, film } = on;
  vi.stubGlobal("tx", { probe: async () => ac3 });
  const asked: (string | null)[] = [];
  p.on("tracks", () => asked.push(new URL(p.v.src).searchParams.get("vt")));
  p.load(item(film()), { pos: 300 });
  await until(() => asked.length > 1);
  // Only the first two starts matter; further attempts may follow before the test ends.
  expect(asked.slice(0, 2)).toEqual(["0", "1"]);
});

// A positive avOffset is taken off the title's own shift: 200 − 100 leaves ad=100. A negative one
// stays out of the request, so ad remains 200.
test.for<[string, object, ProbeInfo, number, object]>([
  ["late sound comes earlier", { avOffset: "100" }, h264, 200, { ad: "100", c: "2" }],
  ["early sound is held back here", { avOffset: "-100" }, h264, 200, { ad: "200" }],
  ["stereo stays so", { surround: "5.1" }, h264, 50, { c: "2", vt: "0" }],
  ["surround", { surround: "5.1" }, ac3, 0, { c: "6", a: "0", t: "40", h: "0", fast: "1" }],
  ["an old picture is converted", {}, { ...ac3, video: { codec: "mpeg4", w: 640 } }, 0, { h: "0", vt: "1" }],
  ["HDR is converted", { hdr: "convert" }, { ...ac3, hdr: true }, 0, { hdr: "1", vt: "1" }],
])("what the host is asked for: %s", async ([, options, info, ad, expected], { on }) => {
  const { p, film } = on;
  Object.assign(S.o, options);
  vi.stubGlobal("tx", { probe: async () => info });
  const address = started(p);
  p.load(item(film(), { ad }), { pos: 40.7 });
  const asked = new URL(await address);
  expect(asked.origin).toBe(location.origin);
  // Compares only the parameters that a row names, all as strings. The start at 40.7 s is asked
  // for as the whole second 40.
  expect(Object.fromEntries(asked.searchParams)).toMatchObject({ u: film(), ...expected });
});

test("Firefox is given a film with Opus", async ({ on: { p, film } }) => {
  p.v.mozHasAudio = false;
  vi.stubGlobal("tx", { probe: async () => ac3 });
  const address = started(p);
  p.load(item(film()));
  expect(new URL(await address).searchParams.get("opus")).toBe("1");
});

test("Safari, which reads no Matroska, plays a film as it is, and else its format is to blame", async ({
  on,
}) => {
  const { p, url, film, picture, told } = on;
  // The browser's own property has a getter only, so a plain assignment would throw; defining it
  // on the element hides it.
  Object.defineProperty(p.v, "webkitAudioDecodedByteCount", { value: undefined });
  p.v.canPlayType = () => "";
  vi.stubGlobal("tx", { probe: async () => ac3 });
  p.load(item(film()));
  await picture();
  p.load(item(`${url}/player_api.php`, { type: "film", live: false }));
  await until(() => p.state === "error");
  expect(p.msg).toBe("Flux indisponible : format non pris en charge");
  // A set, because the mode may be told once per title and attempt. What counts is that "tx" never
  // appears, although a host is there.
  expect(new Set(told("mode"))).toEqual(new Set(["native"]));
});
