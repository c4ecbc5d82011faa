/*
 * Checks the recorder against a simulated provider, with real files whose pictures are read back
 * with ffprobe. Most tests share one host: they start a recording or a download, disturb provider,
 * disk or clock, wait until the file grows or an event comes, and then look at the file and at
 * what the pages were told. Tests about restarts start hosts of their own, the later one on the
 * data folder of the earlier. The tests that move the clock or change the whole process run one by
 * one, and the independent ones follow side by side.
 */
import { execFile } from "node:child_process";
import { createCipheriv } from "node:crypto";
import { once } from "node:events";
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { promisify } from "node:util";
import { afterAll, beforeAll, describe, expect, test, vi } from "vitest";
import { which } from "../../scripts/find.mjs";
import { advance } from "../../test/clock";
import { startHost, type TestHost } from "../../test/host";
import { type Provider, startProvider } from "../../test/provider";
import type { HostEvents, HostOps } from "../../web/js/types/host";
import type { RunningRecording } from "../../web/js/types/recording";
import { askFolder } from "../keeper";
import { room as config } from "./config";
import { room as recorder } from "./recorder";
import { openMemory } from "./recorder/memory";
import { room as relay } from "./relay";
import { room as tx } from "./tx";

const run = promisify(execFile);
vi.setConfig({ maxConcurrency: 12, testTimeout: 240_000 });
// Each look is a question to the host, which has enough to do.
const PATIENT = { timeout: 60_000, interval: 200 };

let host: TestHost;
let provider: Provider;

/** Everything that a host tells its pages from now on. */
async function hear({ origin, token, cookie }: TestHost): Promise<[name: string, data: unknown][]> {
  const events: [string, unknown][] = [];
  const { body } = await fetch(`${origin}/events?t=${token}`, { headers: { cookie } });
  const text = body!.pipeThrough(new TextDecoderStream()) as unknown as AsyncIterable<string>;
  // This reads on in the background and isn't awaited, since the stream of events stays open. The
  // returned array goes on filling while the tests run.
  void (async () => {
    for await (const part of text)
      for (const [, event] of part.matchAll(/^data: (.*)$/gm)) events.push(JSON.parse(event!));
  })().catch(() => {});
  return events;
}
/**
 * Shared by the tests on the common host and never emptied, so each has to find its messages by an
 * id or name of its own.
 */
let told: [string, unknown][] = [];

beforeAll(async () => {
  // Its channels hurry, and have enough past to go on without a gap on a busy machine too.
  provider = await startProvider({ connections: 1, speed: 4, past: 80 });
  host = await startHost({ rooms: { config, recorder, relay, tx } });
  told = await hear(host);
});
afterAll(async () => {
  host.end();
  await provider.close();
});

type Begun = { file: string };
const start = (o: object) => host.call("rec:start", o) as Promise<ReturnType<HostOps["rec:start"]>>;
/**
 * Undefined once the recording is no longer in the list, for example because it has ended.
 */
const running = async (id: string) =>
  ((await host.call("rec:list")) as RunningRecording[]).find((r) => r.id === id);
/**
 * Waits for strictly more than `bytes`. A recording that isn't listed counts as 0, so one that has
 * ended already lets this run into its timeout.
 */
const grown = (id: string, bytes: number) =>
  vi.waitUntil(async () => ((await running(id))?.bytes ?? 0) > bytes, PATIENT);
/**
 * Finds the first end told for this id. A recording that goes on under the same id in another file
 * tells its first end here, not its last.
 */
const ended = (id: string) =>
  vi.waitUntil(
    () => told.find(([name, e]) => name === "rec:end" && (e as { id: string }).id === id)?.[1],
    PATIENT,
  ) as Promise<HostEvents["rec:end"]>;
const channel = (user: string, ext = "ts") =>
  `${provider.url}/live/${user}/demo/${provider.samples.live}.${ext}`;
/** The recording has written all that came before, and asks again. */
const refusedOnce = (user: string) =>
  vi.waitUntil(async () => (await provider.asked(user)).length > 1, PATIENT);
const film = (user: string, id = provider.samples.mkv) => `${provider.url}/movie/${user}/demo/${id}.mkv`;
/**
 * Fetches the film straight from the provider for comparison. Callers give another user name than
 * the one under test, so this request doesn't turn up among those they look at.
 */
const original = async (user: string, id?: number) =>
  Buffer.from(await (await fetch(film(user, id))).arrayBuffer());

const planned = (id: string, user: string, more: object = {}) => {
  // The beginning lies a second back and the end ten minutes ahead, so the recording is due at
  // once and doesn't end by itself during a test. `more` can override both.
  const [s, e] = [Date.now() - 1000, Date.now() + 600_000];
  return host.call("rec:schedAdd", { cid: id, url: channel(user), name: id, title: "", s, e, ...more });
};

/** Watches a channel, through this host or on another device, until he is cut off. */
async function look(user: string, id = provider.samples.live, here = true, signal?: AbortSignal) {
  const url = `${provider.url}/live/${user}/demo/${id}.ts`;
  // Through the relay the host knows of the viewer. Straight from the provider he is another
  // device, of which the host can only see the effects.
  const at = here ? `${host.origin}/relay?for=ts&u=${encodeURIComponent(url)}` : url;
  const { body } = await fetch(at, { headers: here ? { cookie: host.cookie } : {}, signal });
  // The pictures are thrown away. Being cut off is the usual end here, so the error is swallowed.
  await body!.pipeTo(new WritableStream()).catch(() => {});
}

/** The same, and he comes back each time, as players do. `leave` answers how often he came. */
function watch(user: string, id?: number, here?: boolean) {
  const gone = new AbortController();
  const { signal } = gone;
  let times = 0;
  const watching = (async () => {
    while (!signal.aborted) {
      times++;
      // He may be cut off before anything came.
      await look(user, id, here, signal).catch(() => {});
      // The pause takes the signal too, so leaving doesn't have to wait for it. It then rejects,
      // which ends the loop and is caught below.
      await sleep(500, undefined, { signal });
    }
  })().catch(() => {});
  return {
    times: () => times,
    leave: async () => {
      // First the abort, then the wait for the loop: only after that is the count final.
      gone.abort();
      await watching;
      return times;
    },
  };
}

/** Seconds at which a file's pictures are shown. Players and ffprobe agree on what is in it. */
async function pictures(file: string, growing = false): Promise<number[]> {
  // Asks for the time of each video packet, one per line, without decoding anything.
  const show = ["-select_streams", "v", "-show_entries", "packet=pts_time", "-of", "csv=p=0"];
  const { stdout, stderr } = await run(which("ffprobe")!, ["-v", "error", ...show, file], {
    maxBuffer: 1 << 28,
  });
  // Pictures before the first whole one can't be shown: a viewer, too, comes in the middle.
  if (!growing) expect(stderr).not.toMatch(/invalid data|corrupt|resync/i);
  // Packets lie in the order of decoding, which can differ from the order of showing, hence the
  // sorting.
  return stdout
    .split(/[\s,]+/)
    .filter(Boolean)
    .map(Number)
    .sort((a, b) => a - b);
}
/** The recording of this channel has a second more than the file `before` it. Answers its own file. */
async function goesBeyond(id: string, before: string): Promise<string> {
  const { file } = (await running(id))!;
  const end = (await pictures(before)).at(-1)!;
  // The file is still being written, so its last packet may be incomplete. `growing` keeps the
  // complaint about that from failing the test.
  const last = async () => (await pictures(file, true)).at(-1) ?? 0;
  // Each look starts an ffprobe over the whole file, so it comes less often than the other polls.
  await vi.waitUntil(async () => (await last()) > end + 1, { ...PATIENT, interval: 500 });
  return file;
}
/** Each picture comes 80 ms after the one before: none is missing, and none is there twice. */
async function seamless(file: string): Promise<number> {
  // The first and last ones may want some that lie outside.
  const times = (await pictures(file)).slice(4, -4);
  // Differences between neighbours in whole milliseconds, so that rounding in the file's time base
  // doesn't count as a gap.
  const steps = times.slice(1).map((t, i) => Math.round((t - times[i]!) * 1000));
  // A missing picture would add a step of 160, a repeated one a step of 0.
  expect(new Set(steps)).toEqual(new Set([80]));
  // One picture each 80 ms makes 12.5 a second, so this answers seconds: 100 pictures are 8. The
  // eight that were cut off at the ends aren't counted.
  return times.length / 12.5;
}

test("a full disk spoils nothing, and the recording goes on when there is room", async ({ skip }) => {
  const disk = mkdtempSync(join(tmpdir(), "vyn-disk-"));
  const mount = (how: string) => run("mount", ["-t", "tmpfs", "-o", how, "tmpfs", disk]);
  // Mounting needs rights that not every machine gives. A refusal skips the test instead of
  // failing it.
  const may = await mount("size=2g").then(
    () => true,
    () => false,
  );
  if (!may) {
    rmSync(disk, { recursive: true });
    return skip("no disk may be mounted here");
  }
  try {
    const wish = { id: "disk", url: channel("disk"), name: "Disque", dir: disk, ms: 10 * 60_000 };
    const { file } = await start(wish);
    await grown("disk", 1_000_000);
    // That the provider was away before doesn't keep this from being told.
    await provider.fail({ how: "refuse", status: 503, user: "disk" });
    await provider.cut("disk");
    await refusedOnce("disk");
    // The real function is taken before it is replaced, as the mock would otherwise call itself.
    const now = performance.now.bind(performance);
    // A provider that stays away is reported only after a while. Moving the clock 40 s ahead
    // spares the test that wait.
    const clock = vi.spyOn(performance, "now").mockImplementation(() => now() + 40_000);
    const again = /^« Disque » : .* reprend dès que possible/;
    await vi.waitUntil(() => told.some(([, e]) => again.test((e as { msg?: string })?.msg ?? "")), PATIENT);
    clock.mockRestore();
    const before = (await running("disk"))!.bytes;
    await provider.heal("disk");
    await grown("disk", before);
    // The disk shrinks to 16 MiB while the recording writes to it. Together with what is recorded
    // already, the 16 MiB of the next file can't fit and leave no room at all.
    await mount("remount,size=16m");
    const filling = join(disk, "filling");
    expect(() => writeFileSync(filling, Buffer.alloc(16 << 20))).toThrow("ENOSPC");
    const full = { msg: "Disque plein : « Disque » attend que vous libériez de la place." };
    await vi.waitUntil(() => told.some(([, e]) => (e as typeof full)?.msg === full.msg), PATIENT);
    // Another recording isn't even begun while the disk is full, and the reason is given in a form
    // that a page can act on.
    expect(await start({ id: "more", url: channel("more"), name: "x" })).toMatchObject({ reason: "disk" });
    const { bytes } = (await running("disk"))!;
    // What was written before the disk filled up has to be readable while it is still full.
    expect(await pictures(file!)).not.toEqual([]);
    await mount("remount,size=2g");
    // Counted from the size at which the recording stood still: half a megabyte more proves that
    // it writes again.
    await grown("disk", bytes + 500_000);
    await host.call("rec:stop", "disk");
    // Read without `growing`, so a packet torn by the full disk would show up as an error. A
    // hundred pictures are 8 s.
    expect((await pictures(file!)).length).toBeGreaterThan(100);
  } finally {
    // Host and options are shared with the tests that follow, so the folder must not stay the one
    // that is removed here.
    await host.call("cfg:set", { recDir: "" });
    // The lazy form works even if something still holds a file on the disk open.
    await run("umount", ["-l", disk]);
    rmSync(disk, { recursive: true });
  }
});

test("a recording goes on in a second file where the disk takes no larger one", async ({ skip }) => {
  // As on a stick, where the limit is 4 GB.
  const most = (bytes: string) => run("prlimit", ["--pid", `${process.pid}`, `--fsize=${bytes}:`]);
  const may = await most("2500000").then(
    () => true,
    () => false,
  );
  if (!may) return skip("no limit may be set here");
  try {
    // The second file has what both share, and gets nothing more until it may be larger.
    await provider.fail({ how: "refuse", status: 503, user: "stick" });
    await provider.fail({ how: "slow", ms: 0, user: "stick", times: 1 });
    await start({ id: "stick", url: channel("stick"), name: "Clé", ms: 60_000 });
    // The first file is reported as ended when it reaches the limit, although the recording goes
    // on under the same id.
    const first = await ended("stick");
    // The limit goes before the provider comes back, otherwise the second file would run into it
    // as well.
    await most("unlimited");
    await provider.heal("stick");
    const file = await goesBeyond("stick", first.file);
    await host.call("rec:stop", "stick");
    const [one, two] = [await pictures(first.file), await pictures(file)];
    // The second file begins before the first one ends, so both can be watched without losing a
    // picture at the seam.
    expect(two[0]).toBeLessThan(one.at(-1)!);
    await seamless(file);
  } finally {
    // Left in place, the limit would break the larger files of all later tests.
    await most("unlimited");
  }
});

/** From now on this folder answers nothing. */
function silence(folder: string): void {
  // Only the timeouts are faked, and only for this moment. The question never gets an answer, and
  // 30 s pass at once, so the folder counts as silent without a real wait.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  askFolder(folder, () => new Promise(() => {})).catch(() => {});
  vi.advanceTimersByTime(30_000);
  vi.useRealTimers();
}

test("what a silent disk keeps from being recorded is told in whole sentences", async () => {
  // A host of its own, since the silent folder is the one it records to by default.
  const own = await startHost({ rooms: { config, recorder } });
  const heard = await hear(own);
  const folder = join(own.data, "enregistrements");
  silence(folder);
  const [s, e] = [Date.now() - 1000, Date.now() + 60_000];
  await own.call("rec:schedAdd", { cid: "a", url: channel("a"), name: "Une", title: "Film", s, e });
  const warning = () => heard.find(([name]) => name === "rec:warn")?.[1];
  // The message names the programme, "Film", and not the channel "Une".
  const msg = `« Film » n'a pas pu être enregistré : Le dossier ${folder} ne répond pas.`;
  expect(await vi.waitUntil(warning, PATIENT)).toEqual({ msg, failed: true });
  own.end();
});

// Two ways to lose the disk. A plain file in place of its folder makes it impossible to create
// anything below it, while a silent folder gives no answer at all.
test.each([
  ["missing", (disk: string) => writeFileSync(disk, "")],
  ["silent", (disk: string) => silence(join(disk, "films"))],
])("with its disk %s, what is planned is recorded elsewhere and a download is kept", async (_, lose) => {
  // This host has no recorder. It only lends its data folder, into which the memory of an
  // interrupted run is written by hand.
  const before = await startHost({ rooms: { config } });
  const memory = openMemory(before.host);
  const common = { start: Date.now(), until: Date.now() + 60_000, version: { total: 0 } };
  const on = (file: string) => join(before.data, "stick/films", file);
  memory.begun = [
    { ...common, id: "plan", url: channel("plan"), name: "Prévu", file: on("a.ts"), planned: true },
    { ...common, id: "half", url: film("half"), name: "Moitié", file: on("b.mkv"), vod: true },
  ];
  memory.save();
  // The memory has to be on the disk before the host closes, as the next one reads it from there.
  await memory.stored();
  before.close();
  await before.closed;
  // Nor does it stumble over what it can't remove.
  lose(join(before.data, "stick"));
  const left = join(before.data, "enregistrements/.vyn-mp4-a.part");
  mkdirSync(left, { recursive: true });
  // The time 0 makes the leftover very old, and as a folder it can't be deleted the way a file is.
  utimesSync(left, 0, 0);

  // The second host gets the data folder of the first and so finds what had been begun there.
  const home = { data: before.data, cache: join(before.data, "cache"), apart: true };
  const after = await startHost({ home, rooms: { config, recorder } });
  // Only the planned recording runs again. The download isn't started elsewhere, since half of it
  // lies on the lost disk.
  expect(await after.call("rec:list")).toMatchObject([{ id: "plan" }]);
  await after.call("rec:stop", "plan");
  // The PC's page starts its plans itself.
  const wish = { id: "pc", url: channel("plan"), name: "PC", ms: 60_000, dir: on("") };
  // Without `from` the user has chosen this folder himself just now, so its loss is an error he
  // gets to see. With `from`, as below, it is a plan, and that falls back to the default folder.
  expect(await after.call("rec:start", wish)).toMatchObject({ ok: false });
  const planned = await after.call("rec:start", { ...wish, from: Date.now() });
  expect(planned).toMatchObject({ ok: true, file: expect.stringContaining("/enregistrements/PC ") });
  await after.call("rec:stop", "pc");
  after.close();
  await after.closed;
  // What the memory holds in the end: the plan is done and gone, the download is still there and
  // marked as resting.
  expect(openMemory(after.host).begun).toMatchObject([{ id: "half", rests: true }]);
  after.end();
  before.end();
});

test("who leaves the application ends no recording, and hears of it when he comes back", async () => {
  const before = await startHost({ rooms: { config, recorder } });
  const wish = { id: "left", url: channel("left"), name: "Le match", ms: 60_000 };
  expect(await before.call("rec:start", wish)).toMatchObject({ ok: true });
  // Quitting doesn't end the host while something is being recorded, as the list a second later
  // shows.
  before.host.quit();
  await sleep(1000);
  expect(await before.call("rec:list")).toMatchObject([{ id: "left" }]);
  await vi.waitUntil(async () => ((await before.call("rec:list")) as RunningRecording[])[0]?.bytes, PATIENT);
  await before.call("rec:stop", "left");
  // Once its last recording has ended the host closes by itself. Nothing else in this test closes
  // it.
  await before.closed;

  const home = { data: before.data, cache: join(before.data, "cache"), apart: true };
  const after = await startHost({ home, rooms: { config, recorder } });
  // The events are listened to before the list is asked for, so nothing that is told in return can
  // be missed.
  const heard = await hear(after);
  await after.call("rec:list");
  await vi.waitUntil(() => heard.length, PATIENT);
  expect(heard[0]).toMatchObject(["rec:end", { id: "left" }]);
  after.end();
  before.end();
});

// The recording of 60 minutes lacks the 5 that were slept. The one of 3 minutes lacks 3, since no
// more than its own length can be missing.
test.each([
  ["goes on", 60, 5],
  ["is over", 3, 3],
])("after the machine has slept a recording %s, and says what is missing", async (how, length, missing) => {
  await start({ id: how, url: channel("nap"), name: how, ms: length * 60_000 });
  await grown(how, 1_000_000);
  advance(5 * 60_000);
  // The connection didn't outlive the sleep, so it has to be cut here by hand.
  await provider.cut("nap");
  // Only the long one is still running and must be stopped. The short one is past its end and
  // finishes by itself.
  if (length > 5) {
    await grown(how, 2_500_000);
    await host.call("rec:stop", how);
  }
  await ended(how);
  // The clock goes back to normal before the next test starts.
  vi.restoreAllMocks();
  const msg = `« ${how} » : il manque environ ${missing} min d'image et de son.`;
  expect(told).toContainEqual(["rec:warn", { msg }]);
});

test("a clock that is put right ends no recording, and only what the machine slept is missing", async () => {
  await start({ id: "set", url: channel("set"), name: "Réglée", ms: 10 * 60_000 });
  await grown("set", 1_000_000);
  // The host looks every second. The second time it trusts the clock again.
  for (const minutes of [0, 2]) {
    // The first argument moves the date, the second says how much of that the machine slept: first
    // 50 minutes without sleep, then 52 with 2.
    advance((50 + minutes) * 60_000, minutes * 60_000);
    // Longer than the one second between two looks, so the host sees each jump on its own.
    await sleep(1500);
  }
  // The date is now far beyond the ten minutes of this recording, which still runs, because its
  // length isn't measured by the date.
  expect(await running("set")).toBeDefined();
  await host.call("rec:stop", "set");
  await ended("set");
  vi.restoreAllMocks();
  const said = told.flatMap(([, e]) => (e as { msg?: string }).msg ?? []).filter((m) => m.includes("Réglée"));
  // Just one message, with the 2 minutes of sleep. The correction of the date must not appear as a
  // gap.
  expect(said).toEqual(["« Réglée » : il manque environ 2 min d'image et de son."]);
});

test("what is missing at the end counts too", async () => {
  await start({ id: "early", url: channel("early"), name: "Tôt finie", ms: 10 * 60_000 });
  await grown("early", 500_000);
  // The refusal is set up before the cut, or the recorder could connect again in between and
  // nothing would be missing.
  await provider.fail({ how: "refuse", status: 503, user: "early" });
  await provider.cut("early");
  await refusedOnce("early");
  const now = performance.now.bind(performance);
  // Three minutes pass without a picture, and then the user stops. No later picture can show this
  // gap, so it has to be counted at the stop.
  vi.spyOn(performance, "now").mockImplementation(() => now() + 3 * 60_000);
  await host.call("rec:stop", "early");
  await ended("early");
  vi.restoreAllMocks();
  const msg = "« Tôt finie » : il manque environ 3 min d'image et de son.";
  expect(told).toContainEqual(["rec:warn", { msg }]);
});

test.each([
  ["at once", { how: "thin", rate: 10_000 }],
  ["when the other one is back", { how: "late", ms: 1500 }],
] as const)(
  "a download that comes %s and cuts another device off leaves it be, each time for longer",
  async (id, trouble) => {
    const user = `away-older-${id}`;
    await provider.fail({ ...trouble, user, path: "/movie/" });
    // The viewer is on another device, so the host isn't told of him and can only conclude from
    // its broken connection that somebody else is there.
    const viewer = watch(user, provider.samples.live, false);
    await vi.waitUntil(() => provider.open(user), PATIENT);
    expect(await start({ id, url: film(user), name: "Film", vod: true })).toMatchObject({ ok: true });
    const asked = async () => (await provider.asked(user)).filter((a) => a.path.startsWith("/movie/")).length;
    const rests = async () => (await running(id))?.waits;
    await vi.waitUntil(rests, PATIENT);
    // Two tries, then a rest. After that the download is expected to keep still until its pause is
    // over.
    expect(await asked()).toBe(2);
    const now = performance.now.bind(performance);
    // 25 s are enough for the first pause. The download asks a third time, is in the way again and
    // rests once more.
    const clock = vi.spyOn(performance, "now").mockImplementation(() => now() + 25_000);
    await vi.waitUntil(async () => (await asked()) > 2 && rests(), PATIENT);
    // Another 25 s have passed since then, as many as sufficed before. The second pause is longer,
    // so the count below must still be 3.
    clock.mockImplementation(() => now() + 50_000);
    // It looks every second.
    await sleep(1500);
    clock.mockRestore();
    expect(await asked()).toBe(3);
    await viewer.leave();
    await host.call("rec:stop", id);
  },
);

test("whoever waits for a film whose server hangs up on each try hears of it once, after a minute", async () => {
  let tries = 0;
  const server = createServer(({ socket }) => {
    // Counts connections that were answered with nothing: each is held for 400 ms and then dropped
    // without a status.
    tries++;
    setTimeout(() => socket.destroy(), 400);
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/film.mkv`;
  const said = () =>
    told.flatMap(([, e]) => (e as { msg?: string })?.msg ?? []).filter((m) => /Raccroché/.test(m));
  const now = performance.now.bind(performance);
  let passed = 0;
  const clock = vi.spyOn(performance, "now").mockImplementation(() => now() + passed);
  // The start succeeds although nothing came, because a server that hangs up may be busy. A
  // refusal with a status would be a different matter.
  expect(await start({ id: "hangs", url, name: "Raccroché", vod: true })).toMatchObject({ ok: true });
  const heard: number[] = [];
  // It rests for longer each time.
  for (const seconds of [20, 40, 80, 160]) {
    const before = tries;
    await vi.waitUntil(async () => (await running("hangs"))?.waits, PATIENT);
    heard.push(said().length);
    // Moves the clock just past the present pause, and each pause is longer than the last, so the
    // steps double.
    passed += seconds * 1000;
    await vi.waitUntil(() => tries > before, PATIENT);
  }
  await host.call("rec:stop", "hangs");
  clock.mockRestore();
  server.close();
  // At the four checks 0, 20, 60 and 140 s have passed. The message is there from the third on,
  // once a minute is reached, and the fourth adds no second one.
  expect([heard, said()]).toEqual([
    [0, 0, 1, 1],
    ["« Raccroché » : connexion coupée. Le téléchargement reprend dès que possible."],
  ]);
});

test("a planned recording asks for room also where a viewer comes back only every 16 s", async () => {
  const user = "patient-older";
  await planned(user, user);
  await grown(user, 1);
  const now = performance.now.bind(performance);
  const first = now();
  // Returns when the viewer is cut off, which happens as soon as the recording takes the
  // connection back.
  await look(user);
  await grown(user, 2_000_000);
  const since = now() - first;
  // Takes off the time that really went by, so the second visit falls 16 s after the first however
  // slow the machine is.
  const clock = vi.spyOn(performance, "now").mockImplementation(() => now() + 16_000 - since);
  const asked = () => told.some(([name, e]) => name === "rec:crowded" && (e as { id: string }).id === user);
  // One visit alone isn't enough to ask for room. It takes the second one below.
  expect(asked()).toBe(false);
  await look(user);
  clock.mockRestore();
  await vi.waitUntil(asked, PATIENT);
  await host.call("rec:stop", user);
});

test("what a list skipped while the machine slept is missing once", async () => {
  let from = 0;
  const server = createServer(({ url }, res) => {
    if (url !== "/list.m3u8") return res.end(Buffer.alloc(200_000, "a radio"));
    // The list holds three segments of one second each, and `from` moves this window along.
    const list = [0, 1, 2].map((i) => `#EXTINF:1,\n${from + i}`).join("\n");
    res.end(`#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXT-X-MEDIA-SEQUENCE:${from}\n${list}`);
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/list.m3u8`;
  await start({ id: "skip", url, name: "skip", ms: 60 * 60_000 });
  // All three of the list are there.
  await grown("skip", 599_999);
  advance(5 * 60_000);
  // 300 segments of a second are the 5 minutes that were slept. The gap shows twice, in the clock
  // and in the numbers of the list, but must not add up to 10 minutes.
  from = 300;
  // 600,000 bytes were there before. Passing 1,100,000 takes all three segments of the new window.
  await grown("skip", 1_100_000);
  await host.call("rec:stop", "skip");
  await ended("skip");
  vi.restoreAllMocks();
  server.close();
  const msg = "« skip » : il manque environ 5 min d'image et de son.";
  expect(told).toContainEqual(["rec:warn", { msg }]);
});

test("the second of two programmes in a row has its beginning too", async () => {
  const now = Date.now();
  const common = { cid: "row", url: channel("row"), name: "La Une", e: now + 100_000 };
  await host.call("rec:schedAdd", { ...common, title: "Un", s: now - 1000 });
  await grown("row", 1_300_000);
  // It starts while the first is still running on the same channel, so for a while both want the
  // same pictures.
  await host.call("rec:schedAdd", { ...common, title: "Deux", s: Date.now(), ps: now + 90_000 });
  await grown("row", 2_100_000);
  // Stops only the programme that is running. The next one then takes over the same id, for which
  // the wait below looks.
  await host.call("rec:stop", "row");
  const first = await ended("row");
  await vi.waitUntil(() => running("row"), PATIENT);
  const second = await goesBeyond("row", first.file);
  await host.call("rec:stop", "row");
  expect([first.file, second]).toEqual([
    expect.stringContaining("La Une - Un"),
    expect.stringContaining("La Une - Deux"),
  ]);
  const [one, two] = [await pictures(first.file), await pictures(second)];
  // The second file reaches back more than a second before the end of the first: it has what came
  // since its programme began, not since its recording did.
  expect(two[0]).toBeLessThan(one.at(-1)! - 1);
  await seamless(second);
  // Names with a leading dot are working files, and none may be left once both recordings are
  // done.
  expect(readdirSync(dirname(first.file)).filter((name) => name.startsWith("."))).toEqual([]);
});

// These run at the same time on one host and one provider, so each uses ids and users of its own,
// and none of them moves the clock that all share.
describe.concurrent("recordings that have nothing to do with each other", () => {
  test("a channel goes on over cuts of the provider without a lost or repeated picture", async () => {
    // However long a busy machine takes to be back.
    const user = "cut-past20-speed2";
    const { ok, file } = await start({ id: "cut", url: channel(user), name: "La Une : HD/1", ms: 60_000 });
    expect(ok).toBe(true);
    // The colon and the slash in the name can't stay in a file name. Only single spaces remain in
    // their place, followed by date and time.
    expect(file).toMatch(/\/La Une HD 1 \d{4}-\d\d-\d\d \d\dh\d\d\.ts$/);
    // An id that is already recording can't be started a second time.
    expect(await start({ id: "cut", url: channel(user), name: "x" })).toMatchObject({ ok: false });
    // Two cuts at different points, each after the recording has proven by its size that it had
    // come back from the one before.
    for (const size of [1_500_000, 2_500_000]) {
      await grown("cut", size);
      await provider.cut(user);
    }
    await grown("cut", 4_000_000);
    await host.call("rec:stop", "cut");
    expect(await ended("cut")).toMatchObject({ file, vod: false });
    expect(await seamless(file!)).toBeGreaterThan(5);
  });

  test("a recording lacks a connection while it is refused one, and no longer", async () => {
    await provider.fail({ how: "refuse", status: 458, user: "lacks", times: 1 });
    await start({ id: "lacks", url: channel("lacks"), name: "La Une", ms: 600_000 });
    const lacks = async () => !!(await running("lacks"))!.lacks;
    await vi.waitUntil(lacks, PATIENT);
    // The mark has to go away by itself as soon as the one refusal is over, without a stop or a
    // new start.
    await vi.waitUntil(async () => !(await lacks()), PATIENT);
    await host.call("rec:stop", "lacks");
  });

  test("where there are connections to spare, nobody gives way to a channel that keeps breaking off", async () => {
    const user = "breaks-untold-allows9";
    const { live, archive } = provider.samples;
    const ids = [1, 2].map((n) => `${user}-${n}`);
    // He watches another channel than the recorded one, so he holds a connection of his own.
    const viewer = watch(user, archive);
    await vi.waitUntil(() => provider.open(user), PATIENT);
    // Another one reads a list, and asks all the time.
    const list = encodeURIComponent(`${provider.url}/live/${user}/demo/${archive}.m3u8`);
    const reading = setInterval(() => void host.load(`/relay?u=${list}&of=${list}`), 700);
    // And one zaps.
    let at = live;
    // Each second another channel, for 900 ms. Counting up keeps the numbers apart from the
    // recorded one, so the tries counted below are those of the recordings alone.
    const zapping = setInterval(() => look(user, ++at, true, AbortSignal.timeout(900)).catch(() => {}), 1000);
    await provider.fail({ how: "thin", rate: 10_000, user, path: "/movie/" });
    // The recorded channel breaks off after 5 s each time, which looks much like being pushed out
    // by somebody else.
    await provider.fail({ how: "cut", ms: 5000, user, path: `/${live}.ts` });
    await start({ id: `dl-${user}`, url: film(user), name: user, vod: true });
    for (const id of ids) await planned(id, user);
    const tries = async () => (await provider.asked(user)).filter((a) => a.stream === `${live}`).length;
    // More than six tries by two recordings, so at least one of them has come back several times
    // and had occasion to blame the viewers.
    await vi.waitUntil(async () => (await tries()) > 6, PATIENT);
    clearInterval(reading);
    clearInterval(zapping);
    const all = (await host.call("rec:list")) as RunningRecording[];
    for (const id of [...ids, `dl-${user}`]) {
      const { waits, lacks } = all.find((r) => r.id === id)!;
      // `toEqual` passes over undefined fields, so this demands that neither mark is set.
      expect({ id, waits, lacks }).toEqual({ id });
    }
    expect(told.filter(([, e]) => JSON.stringify(e)?.includes(user))).toEqual([]);
    // A count of 1 means that he was never cut off and never had to come back.
    expect(await viewer.leave()).toBe(1);
    for (const id of [...ids, `dl-${user}`]) await host.call("rec:stop", id);
  });

  test("who zaps right before a channel breaks off goes on where the provider tells of connections to spare", async () => {
    const user = "zaps-allows5";
    const { live } = provider.samples;
    await provider.fail({ how: "cut", ms: 2000, user, path: `/${live}.ts` });
    await planned(user, user);
    const tries = async () => (await provider.asked(user)).filter((a) => a.stream === `${live}`).length;
    // The channel breaks off 2 s after each start. Another one is opened 1 s after the start and
    // held for 1.5 s, so four times a viewer has just arrived when the break comes and seems to be
    // its cause.
    for (let n = 1; n < 5; n++) {
      await vi.waitUntil(async () => (await tries()) >= n, PATIENT);
      await sleep(1000);
      look(user, live + n, true, AbortSignal.timeout(1500)).catch(() => {});
    }
    await vi.waitUntil(async () => (await tries()) > 4, PATIENT);
    expect(told.filter(([, e]) => JSON.stringify(e)?.includes(user))).toEqual([]);
    await host.call("rec:stop", user);
  });

  test("nobody gives way to a channel that never comes", async () => {
    let tries = 0;
    const server = createServer(async ({ url, socket }, res) => {
      if (!url?.endsWith("/1.ts")) return res.end("a channel");
      tries++;
      // Each try of the recording coincides with a new viewer of another channel. He isn't to
      // blame, since the recorded channel hangs up in any case.
      void host.load(`/relay?for=ts&u=${encodeURIComponent(`${at}/2.ts`)}`);
      await sleep(500);
      socket.destroy();
    }).listen(0, "127.0.0.1");
    await once(server, "listening");
    // Declared after the server that uses it, which works because the handler runs only once a
    // request comes.
    const at = `http://127.0.0.1:${(server.address() as AddressInfo).port}/live/dead/demo`;
    await planned("dead", "", { url: `${at}/1.ts` });
    await vi.waitUntil(() => tries > 3, PATIENT);
    expect(told.filter(([, e]) => (e as { id?: string })?.id === "dead")).toEqual([]);
    await host.call("rec:stop", "dead");
    server.close();
  });

  test("a provider that refuses at first is asked again", async () => {
    await Promise.all(
      ["ts", "m3u8"].map(async (ext) => {
        const id = `late-${ext}`;
        // Refused twice and then let in. The stream and the list are tried side by side with a
        // user each, so neither takes the other's refusals.
        await provider.fail({ how: "refuse", status: 458, user: id, times: 2 });
        const { file } = await start({ id, url: channel(id, ext), name: id, ms: 60_000 });
        await grown(id, 100_000);
        await host.call("rec:stop", id);
        expect(await seamless(file!)).toBeGreaterThan(3);
        // After the stop the provider has to see the connection closed, or the account would stay
        // occupied.
        await vi.waitUntil(async () => !(await provider.open(id)), PATIENT);
      }),
    );
  });

  test("a recording and a download go on when the program is back", async () => {
    const wanted = await original("back-2");
    await provider.fail({ how: "silence", user: "back-dl" });
    await provider.fail({ how: "half", user: "back-dl", times: 1 });
    const first = await startHost({ rooms: { config, recorder } });
    const { file } = (await first.call("rec:start", {
      id: "b",
      url: channel("back"),
      name: "b",
      ms: 60_000,
    })) as Begun;
    const dl = (await first.call("rec:start", {
      id: "dl",
      url: film("back-dl"),
      name: "dl",
      vod: true,
    })) as Begun;
    // Both files need some content before the program ends, otherwise nothing would be there to be
    // continued.
    await vi.waitUntil(() => statSync(file).size > 1_500_000 && statSync(dl.file).size, PATIENT);
    // It begins more than a quarter of an hour from now, so it stays a plan during the test and
    // shows that plans outlast a restart.
    const later = {
      cid: "c",
      url: channel("c"),
      name: "c",
      title: "",
      s: Date.now() + 1e6,
      e: Date.now() + 2e6,
    };
    await first.call("rec:schedAdd", later);
    first.close();
    await first.closed;
    await provider.heal("back-dl");

    const home = { data: first.data, cache: join(first.data, "cache"), apart: true };
    const again = await startHost({ home, rooms: { config, recorder } });
    expect(await again.call("rec:sched")).toMatchObject([later]);
    const size = statSync(file).size;
    await vi.waitUntil(() => statSync(file).size > size + 1_000_000, PATIENT);
    // The download has finished and left the list, and only the recording is still in it.
    await vi.waitUntil(async () => ((await again.call("rec:list")) as unknown[]).length === 1, PATIENT);
    // Equal byte for byte: a part fetched twice or left out at the seam of the two runs would show
    // here.
    expect(readFileSync(dl.file).equals(wanted)).toBe(true);
    await again.call("rec:stop", "b");
    expect(await seamless(file)).toBeGreaterThan(4);

    // A page that is opened later still hears how they ended.
    const late = await hear(again);
    await again.call("rec:list");
    // Both ended before this page was there, so it depends on the host having kept the news for
    // it.
    await vi.waitUntil(() => late.length === 2, PATIENT);
    const end = (id: string) => late.find(([, what]) => (what as { id: string }).id === id);
    expect([end("dl"), end("b")]).toMatchObject([
      ["rec:end", { id: "dl", done: true }],
      ["rec:end", { id: "b", file }],
    ]);
    again.end();
    first.end();
  });

  test("after a restart a list is taken up where the file ends", async () => {
    const first = await startHost({ rooms: { config, recorder } });
    // The recorder counts what it missed by its own clock.
    const wish = { id: "list", url: channel("list-speed1", "m3u8"), name: "Liste", ms: 60_000 };
    const { file } = (await first.call("rec:start", wish)) as Begun;
    // Some of the list has to be in the file before the close, as the second run finds its place
    // by what the file ends with.
    await vi.waitUntil(() => statSync(file).size > 100_000, PATIENT);
    first.close();
    await first.closed;
    await sleep(9000);
    const home = { data: first.data, cache: join(first.data, "cache"), apart: true };
    // The page doesn't wait for a drive that has to wake up, only the list of what runs does.
    let wake = () => {};
    // The folder is being asked and answers only when `wake` is called, like a drive that starts
    // to turn.
    void askFolder(dirname(file), () => new Promise<void>((done) => (wake = done)));
    const again = await startHost({ home, rooms: { config, recorder } });
    const list = again.call("rec:list");
    // The sleep resolves with undefined, so this says that after 200 ms the list hasn't answered
    // yet.
    expect(await Promise.race([list, sleep(200)])).toBeUndefined();
    wake();
    expect(await list).toMatchObject([{ id: "list" }]);
    const size = statSync(file).size;
    await vi.waitUntil(() => statSync(file).size > size + 150_000, PATIENT);
    await again.call("rec:stop", "list");
    // The nine seconds between the two runs have to be made up from the list, which still offers
    // them.
    expect(await seamless(file)).toBeGreaterThan(5);
    again.end();
    first.end();
  });

  test.each([
    ["before", 0],
    ["far behind", 900_000],
  ])("a list that got stuck is left for another server, which counts from %s", async (id, from) => {
    const part = Buffer.alloc(100_000, "a radio");
    const begun = Date.now();
    let asked = 0;
    const server = createServer(({ url = "" }, res) => {
      // Each request for /live leads to the next number: 1 is the server that gets stuck, 2 the
      // one that is to replace it.
      if (url === "/live") return res.writeHead(302, { location: `/${++asked}.m3u8` }).end();
      if (!url.endsWith("m3u8")) return res.end(part);
      // The first server's list never changes.
      const n = url === "/1.m3u8" ? 500 : from + Math.floor((Date.now() - begun) / 1000);
      const list = [0, 1, 2].map((i) => `#EXTINF:1,\n${n + i}`).join("\n");
      res.end(`#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXT-X-MEDIA-SEQUENCE:${n}\n${list}`);
    }).listen(0, "127.0.0.1");
    await once(server, "listening");
    const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/live`;
    await start({ id, url, name: id, ms: 60_000 });
    // The stuck list yields three segments of 100,000 bytes at most. All beyond 300,000 comes from
    // the second server.
    await grown(id, 900_000);
    // One change of server was enough. A higher number would mean that the working list had been
    // left as well.
    expect(asked).toBe(2);
    await host.call("rec:stop", id);
    server.close();
    // Comparing the two countings would suggest a gap of many segments. No message about this
    // recording may come of it.
    expect(told.filter(([, e]) => (e as { msg?: string })?.msg?.includes(`« ${id} »`))).toEqual([]);
  });

  test("nothing but an error page leaves no file, and says so", async () => {
    await provider.fail({ how: "page", user: "page" });
    const { file } = await start({ id: "page", url: channel("page"), name: "Page", ms: 1500 });
    // `told` marks that the user has been given the reason already.
    expect(await ended("page")).toMatchObject({ bytes: 0, told: true });
    expect(existsSync(file!)).toBe(false);
    const msg = "Rien n'a pu être enregistré de « Page ».";
    expect(told).toContainEqual(["rec:warn", { msg, failed: true }]);
  });

  test("a channel is watched through its recording, on the one connection of the account", async () => {
    // The slash and the accent in the id have to be escaped in the address and read back
    // correctly.
    await start({ id: "m/é", url: channel("relay"), name: "Relais", ms: 60_000 });
    const gone = new AbortController();
    const watch = () =>
      fetch(`${host.origin}/recrelay/${encodeURIComponent("m/é")}.ts`, {
        headers: { cookie: host.cookie },
        signal: gone.signal,
      });
    // It waits for the first picture of a recording that has only just begun.
    const [first, second] = await Promise.all([watch(), watch()]);
    const parts: Buffer[] = [];
    for await (const part of first.body as unknown as AsyncIterable<Uint8Array>)
      if (parts.push(Buffer.from(part)) > 20) break;
    const seen = Buffer.concat(parts);
    // Each packet of 188 bytes begins with its sync byte, so the viewer is served from the start
    // of a packet and gets whole ones.
    for (let at = 0; at < Math.min(seen.length, 100_000); at += 188) expect(seen[at]).toBe(0x47);
    // A single request with no others open: the two viewers needed no connection to the provider.
    expect((await provider.asked("relay")).map((a) => a.others)).toEqual([0]);
    // Sound that browsers can't decode is converted from the recording too.
    const probed = await host.call("tx:probe", `${host.origin}/recrelay/${encodeURIComponent("m/é")}.ts`);
    expect(probed).toMatchObject({ ok: true, video: { codec: "h264" } });
    await host.call("rec:stop", "m/é");
    gone.abort();
    await second.body?.cancel().catch(() => {});
    // An id that isn't being recorded gets a 503 and no empty stream.
    expect((await host.load("/recrelay/other.ts")).status).toBe(503);
  });

  test("segments come whole and once from a list that moves on: encrypted, as parts of a file, and broken off", async () => {
    const text = await (await fetch(channel("parts", "m3u8"))).text();
    const get = async (at: string) => Buffer.from(await (await fetch(provider.url + at)).arrayBuffer());
    const parts = await Promise.all([...text.matchAll(/^\/.+$/gm)].slice(0, 8).map(([at]) => get(at)));
    const key = Buffer.from("0123456789abcdef");
    // An initialisation vector has 16 bytes. The number is filled up with zeros on the left to 32
    // hex digits: "ff" becomes 30 zeros and ff.
    const lock = (part: Buffer, iv: string) => {
      const cipher = createCipheriv("aes-128-cbc", key, Buffer.from(iv.padStart(32, "0"), "hex"));
      return Buffer.concat([cipher.update(part), cipher.final()]);
    };
    // The first segment is locked with 7, its number in the list, which HLS prescribes where the
    // key names no vector. The second uses the one given in the list. Two further parts share one
    // file and are told apart by their byte ranges.
    const files: Record<string, Buffer> = {
      "/key": key,
      "/two": Buffer.concat([parts[2]!, parts[3]!]),
      "/0": lock(parts[0]!, "7"),
      "/1": lock(parts[1]!, "ff"),
      ...Object.fromEntries([4, 5, 6, 7].map((n) => [`/${n}`, parts[n]!])),
    };
    // Numbered from 7 on.
    const entries = [
      '#EXT-X-KEY:METHOD=AES-128,URI="key"\n#EXTINF:1,\n0',
      '#EXT-X-KEY:METHOD=AES-128,URI="key",IV=0xFF\n#EXTINF:1,\n1',
      `#EXT-X-KEY:METHOD=NONE\n#EXTINF:1,\n#EXT-X-BYTERANGE:${parts[2]!.length}@0\ntwo`,
      `#EXT-X-KEY:METHOD=NONE\n#EXTINF:1,\n#EXT-X-BYTERANGE:${parts[3]!.length}@${parts[2]!.length}\ntwo`,
      ...[4, 5, 6, 7].map((n) => `#EXT-X-DISCONTINUITY\n#EXTINF:1,\n${n}`),
    ];
    let readings = 0;
    let broken = false;
    const server = createServer((req, res) => {
      const { url = "", headers } = req;
      if (url === "/list.m3u8") {
        // The window moves by two on each reading: entries 0 to 3, then 2 to 5, then 4 to 7. Two
        // entries come again each time and must not be written twice. The last window closes the
        // list.
        const from = Math.min(readings++ * 2, 4);
        const list = entries.slice(from, from + 4).join("\n");
        const end = from === 4 ? "\n#EXT-X-ENDLIST" : "";
        return res.end(`#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXT-X-MEDIA-SEQUENCE:${7 + from}\n${list}${end}`);
      }
      const [, a, b] = /(\d+)-(\d+)/.exec(headers.range ?? "") ?? [];
      // The end of an HTTP range is included, that of `subarray` is not, hence the 1.
      const body = files[url]!.subarray(Number(a ?? 0), b ? Number(b) + 1 : undefined);
      // Segment 5 promises its full length and breaks off after 10,000 bytes, once. The piece must
      // not stay in the file when the segment is fetched again.
      if (url !== "/5" || broken) return res.writeHead(b ? 206 : 200).end(body);
      broken = true;
      res
        .writeHead(200, { "content-length": body.length })
        .write(body.subarray(0, 10_000), () => res.destroy());
    }).listen(0, "127.0.0.1");
    await once(server, "listening");
    const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/list.m3u8`;
    await start({ id: "dl-parts", url, name: "Parties", vod: true });
    const { file, done } = await ended("dl-parts");
    server.close();
    expect(done).toBe(true);
    expect(file).toMatch(/\/Parties\.ts$/);
    // Equality with the unlocked parts in order proves the decryption, the ranges, the order and
    // the single copy of each at once.
    expect(readFileSync(file).equals(Buffer.concat(parts))).toBe(true);
  });

  test("sound that comes apart from the picture is recorded with it", async () => {
    const url = `${provider.url}/flux/apart/${provider.samples.live}/master.m3u8`;
    const { file } = await start({ id: "apart", url, name: "À part", ms: 60_000 });
    await grown("apart", 100_000);
    await host.call("rec:stop", "apart");
    const show = ["-v", "error", "-show_entries", "stream=index,codec_type", "-of", "csv=p=0"];
    const { stdout } = await run(which("ffprobe")!, [...show, file!]);
    // One picture and two sound tracks. The set makes the order of the lines irrelevant, and a
    // stream listed twice counts once.
    expect(new Set(stdout.trim().split(/\s+/))).toEqual(new Set(["0,video", "1,audio", "2,audio"]));
  });

  test("a film is downloaded whole over cuts, with and without ranges, and begins anew when it has changed", async () => {
    // Each case names its user, what happens to the provider before the download, and the film
    // that the file has to equal in the end if that isn't the usual one.
    const cases: [string, () => Promise<unknown>, number | undefined][] = [
      ["ranges", async () => {}, undefined],
      ["whole", () => provider.fail({ how: "whole", user: "whole" }), undefined],
      ["changed", () => provider.fail({ how: "mute", ms: 0, user: "changed" }), provider.samples.multi],
    ];
    await Promise.all(
      cases.map(async ([user, then, becomes]) => {
        const wanted = await original(`${user}-2`, becomes);
        await then();
        // The first answer breaks off halfway in all three cases, so each of them has to ask a
        // second time.
        await provider.fail({ how: "half", user, times: 1 });
        const answer = await start({ id: `dl-${user}`, url: film(user), name: user, vod: true });
        expect(answer, user).toMatchObject({ ok: true });
        const { file, done, vod, bytes } = await ended(`dl-${user}`);
        expect({ done, vod, bytes }, user).toEqual({ done: true, vod: true, bytes: wanted.length });
        expect(readFileSync(file).equals(wanted), user).toBe(true);
        const [, again] = await provider.asked(user);
        // The second request asks for the rest from a certain byte on, also where the provider
        // then sends the whole film or a different one.
        expect(again?.range, user).toMatch(/^bytes=\d+-$/);
      }),
    );
  });

  test("a download says at once when the provider refuses, and leaves nothing when the user stops it", async () => {
    await provider.fail({ how: "refuse", status: 403, user: "no" });
    const refused = await start({ id: "dl-no", url: film("no"), name: "Non", vod: true });
    expect(refused).toMatchObject({ ok: false, error: expect.stringContaining("accès refusé") });

    await provider.fail({ how: "silence", user: "early" });
    // Not awaited, because the start is answered only when the provider is, and this one stays
    // silent. The stop below has to resolve it.
    const begun = start({ id: "dl-early", url: film("early"), name: "Tôt", vod: true });
    await vi.waitUntil(() => running("dl-early"), PATIENT);
    await host.call("rec:stop", "dl-early");
    expect(await begun).toMatchObject({ ok: false });

    await provider.fail({ how: "half", user: "stop" });
    const { file } = await start({ id: "dl-stop", url: film("stop"), name: "Stop", vod: true });
    await grown("dl-stop", 0);
    expect(await running("dl-stop")).toMatchObject({ dl: true, total: expect.any(Number) });
    await host.call("rec:stop", "dl-stop");
    // What a stopped download had fetched is thrown away, so it reports 0 bytes although some had
    // arrived.
    expect(await ended("dl-stop")).toMatchObject({ done: false, bytes: 0 });
    expect(existsSync(file!)).toBe(false);
  });

  test.each([
    ["refuses the newer stream", false],
    ["drops the older stream", true],
  ])("where the provider %s, a download rests while a channel is recorded", async (id, drops) => {
    const content = Buffer.alloc(300_000, "a film");
    // The one stream that this server allows at a time.
    let open: ServerResponse | undefined;
    let slow = true;
    const server = createServer(({ url, headers }, res) => {
      // The two kinds of provider: one turns the newcomer away with 458, the other hangs up on
      // whoever was there.
      if (open && !drops) return res.writeHead(458).end();
      open?.destroy();
      open = res;
      // When an older stream closes late, `open` may already be the newer one, which must then
      // stay noted.
      res.once("close", () => open === res && (open = undefined));
      // The first number of the range is where the download wants to go on. Without a range it is
      // 0, and the film starts at its beginning.
      const from = Number(/\d+/.exec(headers.range ?? "")?.[0] ?? 0);
      if (from)
        res.writeHead(206, { "content-range": `bytes ${from}-${content.length - 1}/${content.length}` });
      else if (url === "/film.mp4") res.writeHead(200, { "content-length": content.length });
      // At first it would take an hour.
      if (url === "/film.mp4" && slow)
        return from ? res.flushHeaders() : res.write(content.subarray(0, 100_000));
      if (from) return res.end(content.subarray(from));
      const radio = setInterval(() => res.write(Buffer.alloc(50_000, "a radio")), 50);
      res.once("close", () => clearInterval(radio));
    }).listen(0, "127.0.0.1");
    await once(server, "listening");
    const at = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
    await start({ id: `dl-${id}`, url: `${at}/film.mp4`, name: "Film", vod: true });
    await grown(`dl-${id}`, 90_000);
    await start({ id, url: `${at}/live`, name: id, ms: 60_000 });
    const msg = `« Film » : le téléchargement reprendra après l'enregistrement de « ${id} ».`;
    await vi.waitUntil(() => told.some(([, e]) => (e as { msg?: string })?.msg === msg), PATIENT);
    await grown(id, 500_000);
    // The channel is recorded while the download rests in the list instead of being given up.
    expect(await running(`dl-${id}`)).toMatchObject({ waits: true });
    // Changed before the stop, so that the resumed download gets the rest at once.
    slow = false;
    await host.call("rec:stop", id);
    const { file, done } = await ended(`dl-${id}`);
    server.close();
    expect(done).toBe(true);
    expect(readFileSync(file).equals(content)).toBe(true);
  });

  test("downloads wait for whoever watches, and then come one after the other", async () => {
    const user = "season";
    const relayed = `/relay?for=ts&u=${encodeURIComponent(channel(user))}`;
    const gone = new AbortController();
    const { cookie, origin } = host;
    // A viewer who comes through the relay holds the account's only connection.
    const { status, body } = await fetch(origin + relayed, { headers: { cookie }, signal: gone.signal });
    expect(status).toBe(200);
    void body!.pipeTo(new WritableStream()).catch(() => {});
    await provider.fail({ how: "refuse", status: 403, user, path: `/${provider.samples.hevcFilm}.mkv` });
    const get = (id: number) => start({ id: `dl-${id}`, url: film(user, id), name: `${id}`, vod: true });
    const { mkv, multi, hevcFilm } = provider.samples;
    // All three are accepted at once although none can load yet.
    for (const id of [mkv, multi, hevcFilm]) expect(await get(id)).toMatchObject({ ok: true, waits: true });
    gone.abort();
    expect(await ended(`dl-${mkv}`)).toMatchObject({ done: true });
    expect(await ended(`dl-${multi}`)).toMatchObject({ done: true });
    expect(await ended(`dl-${hevcFilm}`)).toMatchObject({ done: false, told: true });
    const said = told.flatMap(([, e]) => (e as { msg?: string })?.msg ?? []);
    expect(said.filter((msg) => msg.includes(`« ${hevcFilm} »`))).toEqual([
      expect.stringContaining("accès refusé"),
    ]);
    const films = (await provider.asked(user)).filter((a) => a.path.startsWith("/movie/"));
    // The first film ran into the viewer and got a 458. The other two never asked while he was
    // there. Afterwards one request per film is enough, in the order in which they were started,
    // and the refused one isn't repeated.
    expect(films.map((a) => [a.status, a.stream])).toEqual([
      [458, `${mkv}`],
      [200, `${mkv}`],
      [200, `${multi}`],
      [403, ""],
    ]);
  });

  const KINDS = ["refuses", "older"];

  test.each([...KINDS, "older-slow", "older-slow-allows2", "refuses-full509", "refuses-full503"])(
    "a planned recording asks viewers for the connection that it lacks (%s)",
    async (kind) => {
      const user = `viewer-${kind}`;
      if (kind.includes("slow")) await provider.fail({ how: "slow", ms: 2000, user, path: "/live/" });
      const asked = () =>
        told.some(([name, e]) => name === "rec:crowded" && (e as { of: string }).of.endsWith(` ${user}`));
      const { live, archive } = provider.samples;
      // Where two connections are allowed it takes two viewers on different channels to leave none
      // for the recording.
      const viewers = (kind.endsWith("allows2") ? [live, archive] : [live]).map((id) => watch(user, id));
      await vi.waitUntil(async () => (await provider.open(user)) === viewers.length, PATIENT);
      await planned(user, user);
      await vi.waitUntil(asked, PATIENT);
      // The number of requests that the viewers made. They stop coming only now, after having been
      // asked.
      const times = (await Promise.all(viewers.map((viewer) => viewer.leave()))).reduce((a, b) => a + b);
      await grown(user, 1_000_000);
      // It pauses longer after each try.
      const streams = (await provider.asked(user)).filter(({ stream }) => stream);
      // Taking off the visits of the viewers leaves the tries of the recording itself, which must
      // not besiege the provider.
      expect(streams.length - times).toBeLessThan(8);
      await host.call("rec:stop", user);
    },
  );

  test("two windows hear that they cut each other off, also where streams take their time", async () => {
    const user = "windows-older";
    const { live, archive } = provider.samples;
    await provider.fail({ how: "slow", ms: 2000, user, path: "/live/" });
    // Two different channels on one account that keep coming back, so each start ends the other
    // stream.
    const windows = [live, archive].map((id) => watch(user, id));
    const heard = () =>
      told.some(([name, e]) => name === "watch:rivals" && (e as { of: string }).of.endsWith(` ${user}`));
    await vi.waitUntil(heard, PATIENT);
    for (const { leave } of windows) await leave();
  });

  test.each(KINDS)(
    "of two recordings on one connection the later one waits, but not for margins (%s)",
    async (kind) => {
      const user = `two-${kind}`;
      // It has to be running well before the second is planned, so that it is clear which of the
      // two came later.
      await planned(`${user}-1`, user);
      await grown(`${user}-1`, 1_000_000);
      await planned(`${user}-2`, user);
      const msg = `« ${user}-2 » attend la fin de l'enregistrement de « ${user}-1 » : un seul flux à la fois.`;
      const said = () => told.filter(([, e]) => (e as { msg?: string })?.msg === msg).length;
      await vi.waitUntil(said, PATIENT);
      const { bytes } = (await running(`${user}-1`))!;
      // Measured after the message, so the first recording goes on undisturbed while the second
      // waits.
      await grown(`${user}-1`, bytes + 1_000_000);
      expect(await running(`${user}-2`)).toMatchObject({ waits: true });
      await host.call("rec:stop", `${user}-1`);
      await grown(`${user}-2`, 1_000_000);
      // The second has waited for the whole time and then started, and still the reason was told
      // only once.
      expect(said()).toBe(1);
      await host.call("rec:stop", `${user}-2`);

      // With 595 of its 600 seconds as margin, the programme itself is soon over. Number 4 then
      // needs the connection more, so number 3 ends instead of making it wait.
      await planned(`${user}-3`, user, { after: 595_000 });
      await grown(`${user}-3`, 1_000_000);
      await planned(`${user}-4`, user);
      expect((await ended(`${user}-3`)).bytes).toBeGreaterThan(1_000_000);
      await grown(`${user}-4`, 1_000_000);
      await host.call("rec:stop", `${user}-4`);
    },
  );

  test("a finished recording plays as a film, with jumps", async () => {
    const { file } = await start({ id: "play", url: channel("play"), name: "À lire", ms: 60_000 });
    await grown("play", 1_500_000);
    await host.call("rec:stop", "play");
    const at = `/rec?f=${encodeURIComponent(file!.split("/").at(-1)!)}`;
    // Both ends of the range are included: 188 to 375 are 188 bytes, exactly the second packet of
    // the file.
    const part = await host.load(at, { range: "bytes=188-375" });
    expect(part).toMatchObject({ status: 206, body: readFileSync(file!).subarray(188, 376) });
    // A start beyond the end of the file is answered with 416, so that a player that jumps too far
    // notices it.
    expect((await host.load(at, { range: "bytes=999999999-" })).status).toBe(416);
    const info = (await host.call("tx:probe", host.origin + at)) as { dur: number };
    expect(info.dur).toBeGreaterThan(2);
    expect(await host.call("rec:convert", file!.split("/").at(-1))).toEqual({ ok: true });
    // The converted file has as many pictures as the recording: none was lost on the way into the
    // other container.
    expect((await pictures(file!.replace(/ts$/, "mp4"))).length).toBe((await pictures(file!)).length);
  });
});
