/*
 * Plays titles against a sample provider that is told to fail, and checks that the player recovers
 * by itself or stops where it should. A case sets a fault with `control.fail`, loads an item,
 * waits on the player's fields or on the events that `told` returns, and then expects a picture,
 * an error or a number of requests. Each fault names its `user`, which keeps cases that run
 * together apart. A fault for the first connection has to be set before the load, while
 * `control.cut` comes once a stream runs.
 */
import { describe, expect, vi } from "vitest";
import { sleep } from "../util";
import { control, item, provider, samples, test, until } from "./fixture";

/* What providers do, in real time. Each case mostly waits, so they run side by side. */
describe.concurrent("the picture comes back by itself", () => {
  test("after an outage of 5 s, at the first retry", async ({ on: { p, user, live, picture, told } }) => {
    p.load(item(live()));
    await picture();
    await control.fail({ how: "hangup", user });
    await control.cut(user);
    await Promise.all([sleep(5000), until(() => p.fails >= 2)]);
    await control.heal(user);
    await picture();
    // Requests that were hung up have no status and are filtered out. The two left are the first
    // start and the one that worked after the outage.
    const answers = (await control.asked(user)).map((a) => a.status);
    expect(answers.filter(Boolean)).toEqual([200, 200]);
    expect(told("freeze").length).toBeGreaterThan(0);
    await until(() => p.state === "playing");
  });

  test.for(["film", "replay"] as const)(
    "where a %s was asked to start, when its server was away",
    async (what, { on }) => {
      const { p, user } = on;
      await control.fail({ how: "hangup", user });
      p.load(item(on[what]()), { pos: 40 });
      await until(() => p.fails >= 2);
      // Nothing has played yet, so the place can only come from the player: each reload reads
      // `time()` before the teardown and puts it in `_at`. The seek to 90 has to survive the next
      // failure in the same way.
      expect(p.time()).toBe(40);
      p.seek(90);
      await until(() => p.fails >= 3);
      await control.heal(user);
      await until(() => p.v.currentTime > 90);
    },
  );

  test("a replay whose provider gives no .m3u8 plays from its other address", async ({ on }) => {
    const { p, user, replay, picture, told } = on;
    const url = replay().replaceAll(user, `${user}-unlisted`);
    p.load(item(url, { alt: url.replace(/m3u8$/, "ts") }));
    await picture();
    // One failure must be enough. For a title that isn't live, a 4xx with a backup left leads to
    // `over` at once, and that handler changes the address instead of asking the same one again.
    expect(told("recover")).toEqual(["network"]);
  });

  test("a channel that a playlist has among its films plays where it is now, and has no place to keep", async ({
    on,
  }) => {
    const { p, live, picture } = on;
    // The item claims to be a film and asks for second 300, but its address is a live playlist.
    // The stream decides: the place is dropped and the item is marked `endless`.
    p.load(item(live(samples.live, ".m3u8"), { type: "film", live: false }), { pos: 300 });
    await picture();
    expect([p.time() < 300, p.item?.endless]).toEqual([true, true]);
  });

  test("no failure is told to who steps through a film that the host begins anew each time", async ({
    on,
  }) => {
    const { p, user, film, told } = on;
    const info = { ok: true, dur: 600, audio: [], subs: [], hdr: false };
    await control.fail({ how: "silence", user });
    // Stands in for the host's start of a stream. The time in the query gives each step a new
    // address, and replacing the source rejects the pending `play()`, hence the empty catch.
    p._txSrc = () => {
      p.v.src = `${film()}?${p.tx!.t}`;
      void p.v.play().catch(() => {});
    };
    Object.assign(p, {
      item: item(film()),
      mode: "tx",
      tx: { url: film(), info, t: 0, off: 0, ai: 0, vt: 0 },
    });
    // `load` was passed over by setting item, mode and `tx` by hand, so the watch for stalls has
    // to be started by hand too.
    p._watch();
    // The next step comes before the picture, for longer than a stall may last.
    for (let n = 0; n < 18; n++) {
      p.step(10);
      await sleep(500);
    }
    // The 18 steps last about 9 s and reach second 180 of 600. Each must give the stall watch a
    // fresh start, or a `recover` would show up here.
    expect(told("recover")).toEqual([]);
  });

  test("a film that isn't there is asked for twice at most, whatever channels do", async ({ on }) => {
    const { p, user, film } = on;
    await control.fail({ how: "refuse", status: 410, user });
    p.load(item(film()));
    await until(() => p.state === "error");
    // Without playlist levels a 4xx allows one more try: failure 1 leads to `retries`, failure 2
    // to `over`. That state plans no restart, whereas `waits` would.
    expect([p.fails, p.recovery, p.jobs.has("restart")]).toEqual([2, "over", false]);
    expect(p.msg).toBe("Flux indisponible : chaîne ou contenu introuvable chez le fournisseur");
  });

  test.for([458, 509])(
    "a film for which no connection is left (%i) waits for one",
    async (status, { on }) => {
      const { p, user, film, picture } = on;
      p.elsewhere = async () => true;
      await control.fail({ how: "refuse", status, user });
      p.load(item(film()), { pos: 40 });
      // The error comes with the fourth refusal. The pauses before it are 1.5, 5 and 10 s, and the
      // account is asked from the second refusal on, so `taken` is 1 after that one and 2 after
      // the third. Only above 1 does `next` answer `elsewhere`, which still plans a restart.
      await until(() => p.state === "error");
      expect(p.msg).toBe("Flux indisponible : l'abonnement est utilisé sur un autre appareil");
      await control.heal(user);
      await picture();
      expect(p.time()).toBeGreaterThanOrEqual(40);
    },
  );

  test("a film whose server is away says so soon, and goes on trying", async ({ on }) => {
    const { p, user, film, picture, told } = on;
    await control.fail({ how: "hangup", user });
    p.load(item(film()));
    // Failures that come at once fall at about 0, 0.5, 1, 2, 4 and 8 s. The sixth is the first
    // past the 5000 ms of patience, so it leads to `waits` even if retries are left.
    await until(() => p.state === "error");
    // Pauses grow: one more would take it to a quarter of a minute.
    expect(told("recover").length).toBeLessThan(7);
    await control.heal(user);
    await picture();
  });

  test.for([
    ["goes on", 1],
    ["stays there", undefined],
  ] as const)("a film that ends in its middle is not over: it %s", async ([then, times], { on }) => {
    const { p, user, film, picture } = on;
    const over = vi.fn();
    p.on("ended", over);
    await control.fail({ how: "short", user, times });
    p.load(item(film()));
    await picture();
    // For a length of 600 s, `tail` is 36 s, so an end near 320 counts as premature and is
    // recovered as `eof`. A second end within 5 s of the first gives up, and neither may emit
    // `ended`.
    p.seek(320);
    await until(() => p.recovery !== "calm");
    if (then === "goes on") await until(() => p.time() > 321);
    else await until(() => p.state === "error");
    expect([p.time() >= 320, over.mock.calls]).toEqual([true, []]);
  });

  test.for([
    ["channel", 0, 500],
    ["film", 17, 0],
  ] as const)("when a %s stands still under its sound", async ([what, pos, ms], { on }) => {
    const { p, user, live, film, picture, told } = on;
    await control.fail({ how: "freeze", ms, user });
    p.load(item(what === "film" ? film() : live()), { pos });
    await until(() => told("recover").length);
    await control.heal(user);
    await picture();
  });

  test.for([".ts", ".m3u8"])("when the provider answered nothing (%s)", async (ext, { on }) => {
    const { p, user, live, picture, told } = on;
    await control.fail({ how: "silence", user, times: 1 });
    p.load(item(live(samples.live, ext)));
    await picture();
    // Only the first reason is checked, as a slow restart may add others.
    expect(told("recover")[0]).toBe("stall");
  });

  test("but what is paused waits for the user", async ({ on: { p, user, live, picture, told } }) => {
    p.load(item(live()));
    await picture();
    await until(() => p.state === "playing");
    p.v.pause();
    await control.cut(user);
    await until(() => p.recovery === "rests");
    // Longer than the 500 ms before a first retry, so a restart planned in spite of the pause
    // would have shown by now.
    await sleep(1500);
    expect([p.v.paused, p.state, told("recover")]).toEqual([true, "playing", []]);
    await p.v.play().catch(() => {});
    await picture();
    expect((await control.asked(user)).filter((a) => a.status)).toHaveLength(2);
  });

  test("when the token in an address ran out", async ({ on: { p, user, live, picture, told } }) => {
    await control.fail({ how: "redirect", user });
    await control.fail({ how: "expire", ms: 3000, user });
    p.load(item(live(samples.live, ".m3u8")));
    await until(() => told("fail").length);
    // `fail` is told for the first failure of a series, so one entry is expected. A live channel's
    // network failure isn't mended within the running stream but restarted, which asks the item's
    // own address again.
    expect(told("fail")).toMatchObject([{ reason: "network", code: 403 }]);
    await picture();
    await until(() => p.state === "playing");
  });

  test.runIf(samples.ac3 && provider.ffmpeg).for(["channel", "film"])(
    "without sound, when browsers can't decode the one of a %s",
    async (what, { on: { p, live, film, picture, told } }) => {
      p.load(item(what === "film" ? film(samples.multi, "mkv") : live(samples.ac3)));
      await picture();
      await until(() => told("warn").length && p.state === "playing");
      expect(told("warn")).toEqual(["Son indisponible : codec audio non pris en charge."]);
    },
  );
});
