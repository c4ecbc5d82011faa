/*
 * Checks which stream keeps a connection when a subscription has too few, and that nobody gives
 * way when it has enough. The user's name selects how the test provider behaves, and `start` opens
 * a program of its own for each test, as they run concurrently. `pc` and `tv` turn the two pages
 * into the same `Way`, so one test body can drive either. The outcome is read from both ends: the
 * streams the provider was asked for or holds open, and the recordings and messages in the page.
 */
import type { Page } from "playwright-core";
import { type TestContext, test } from "vitest";
import type { Ctx } from "../../web/js/app/ctx";
import { HOUR } from "../../web/js/lib/units";
import type { Player } from "../../web/js/player";
import { KEY } from "../../web/js/store";
import { forgetNotices, type Program, press, startProgram, told } from "../program";

/* Who has the connections of a subscription, on both faces and with both kinds of providers. */

declare const __vyn: { player: Player; ctx: Ctx };

/**
 * Two minutes in milliseconds: the time a recording may go on after its programme.
 */
const MARGIN = 120_000;

interface Way {
  /** Plans a recording of a channel that has begun; `over`: only its margin is left. */
  plan(over?: boolean, id?: number): Promise<unknown>;
  /** Begins one by hand, or ends it. */
  toggle(id: string): Promise<unknown>;
  /**
   * Separate from `toggle` because a television ends a recording with a call of its own; on the PC
   * both are the same call.
   */
  stop(id: string): Promise<unknown>;
  /** Something plays. */
  watched(): Promise<boolean>;
  /** What else may run from the subscription. */
  others: Record<string, () => Promise<unknown>>;
}

function pc({ page, provider }: Program): Way {
  // An item's id is a letter and the provider's number: `x` for channels, `v` for films. `one` is
  // the channel that gets recorded, `two` the rival that plays, or that is planned when only the
  // margin is left.
  const [one, two] = [`x${provider.samples.live}`, `x${provider.samples.archive}`];
  const act = (id: string, f: "play" | "addToMultiview") =>
    page.evaluate(([id, f]) => __vyn.ctx[f]!(__vyn.ctx.byId.get(id)!), [id, f] as const);
  // Callers wait for this so that the rival really holds its stream before the recording is
  // planned.
  const plays = () => page.waitForFunction(() => __vyn.player.state === "playing");
  const toggle = (id: string) => page.evaluate((id) => __vyn.ctx.toggleRec!(__vyn.ctx.byId.get(id)!), id);
  return {
    toggle,
    stop: toggle,
    watched: () => page.evaluate(() => __vyn.player.state === "playing"),
    // Goes through the form as a user would. The programme began an hour ago; with `over` it ended
    // 30 seconds ago (120,000 / 4), so nothing but the margin remains to be recorded.
    async plan(over, id) {
      const end = Date.now() + (over ? -MARGIN / 4 : HOUR);
      await page.evaluate(([id, s, e]) => __vyn.ctx.openPlan!(__vyn.ctx.byId.get(id), s, e, "Film"), [
        id ? `x${id}` : over ? two : one,
        Date.now() - HOUR,
        end,
      ] as const);
      await page.click("#rForm [type=submit]");
      await page.keyboard.press("Escape");
    },
    others: {
      "a channel": () => act(two, "play").then(plays),
      "a film": () => act(`v${provider.samples.mp4}`, "play").then(plays),
      "a download": () =>
        page.evaluate((id) => {
          const { ctx } = __vyn;
          const { url, name } = ctx.byId.get(id)!;
          ctx.download!(id, url!, name);
        }, `v${provider.samples.mp4}`),
      "several pictures": () => act(two, "addToMultiview"),
      async "a detached window"() {
        await act(two, "play").then(plays);
        // Listened for before `popOut` is called, or the event could be gone by the time anyone
        // waits.
        const opened = page.waitForEvent("popup");
        await page.evaluate(() => __vyn.ctx.popOut!());
        const popup = await opened;
        // Not awaited, because the button appears only later, when the recording has taken the
        // connection. The detached window shows its loss in itself, so the chain adds the notice
        // to the main page, where the test looks for it, and then closes the window.
        void popup
          .getByRole("button", { name: "Regarder" })
          .waitFor()
          .then(() => page.evaluate(() => void notices.push("la lecture a été arrêtée")))
          .then(() => popup.close());
      },
    },
  };
}

function tv({ page, provider, running }: Program, user: string): Way {
  const [one, two] = [provider.samples.live, provider.samples.archive];
  const play = async (id: string) => {
    // The host tells the page to open the item, which spares the way there by keys. A
    // `currentTime` above zero then proves that the picture moves.
    running.host.emit("open:item", id);
    await page.waitForFunction(
      () => document.querySelector<HTMLVideoElement>(".tvp.full video:not(.spare)")?.currentTime,
    );
  };
  return {
    toggle: (id) => page.evaluate((id) => globalThis.__andRecToggle!(id), id),
    watched: () =>
      page.evaluate(
        () => !!document.querySelector<HTMLVideoElement>(".tvp.full video:not(.spare)")?.currentTime,
      ),
    stop: (id) => page.evaluate((id) => globalThis.rec!.stop!(id), id),
    // With `over` the end lies 60 seconds ahead, which is less than the 120 seconds of `after`:
    // the programme itself is past. The id comes without its letter, since the stream's address
    // needs the bare number.
    plan: (over, id = over ? two : one) =>
      page.evaluate((plan) => globalThis.rec!.schedAdd!(plan), {
        cid: `x${id}`,
        url: `${provider.url}/live/${user}/demo/${id}.ts`,
        ...{ name: "Une", title: "Film", s: Date.now() - HOUR },
        ...{ e: Date.now() + (over ? MARGIN / 2 : HOUR), after: MARGIN },
      }),
    others: {
      "a channel": () => play(`x${two}`),
      "a film": () => play(`v${provider.samples.mp4}`),
      async "several pictures"() {
        await toChannels(page);
        await press(page, "F2");
        await page.locator(".layer.in .it.f").waitFor();
        const entries = await page.locator(".layer.in .it b").allInnerTexts();
        // The entry is found by its text and reached by that many presses: at index 2, ArrowDown
        // twice and then Enter. Without such an entry the index is -1, and `Array(-1)` throws, so
        // the test stops here.
        const at = entries.findIndex((entry) => entry.startsWith("Ouvrir le multi-écran"));
        await press(page, ...Array<string>(at).fill("ArrowDown"), "Enter");
        await page.locator(".mosaic video").first().waitFor();
      },
    },
  };
}

/** From a television's home to the row below it in the rail. */
async function toChannels(page: Page): Promise<void> {
  await press(page, "Escape");
  await page.locator("body.railon").waitFor();
  await press(page, "ArrowDown", "Enter");
  await page.locator(".page.vis .chans .row.f").waitFor();
}

interface Home extends Program {
  way: Way;
}

/**
 * Opens the program with its page at the host, and waits for the first channels or cards.
 * `options` reach only a television, as nothing is stored here for the PC.
 */
async function start(
  face: "pc" | "tv",
  user: string,
  { onTestFinished }: TestContext,
  options = {},
): Promise<Home> {
  const program = await startProgram(face, { user, size: 300, lively: true });
  // Registered at once, so the program is closed even if a later step of the start fails.
  onTestFinished(program.close);
  const { page, provider, running } = program;
  const { archive } = provider.samples;
  // A television has chosen two for its several pictures before, and watched one.
  const two = [`x${archive}`, `x${archive + 1}`] as const;
  // `options` come last and can override the defaults, as the preview test does with `tvPreview`.
  const o = { wizardDone: true, tvPreview: false, mvList: two, tvLast: two[1], ...options };
  if (face === "tv")
    await page.addInitScript(([key, state]) => localStorage.setItem(key, state), [
      KEY,
      JSON.stringify({ o }),
    ] as const);
  await page.goto(running.host.origin);
  await page.waitForSelector(face === "pc" ? "#chs .c[data-id]" : "#pg-home .card");
  return { ...program, way: face === "pc" ? pc(program) : tv(program, user) };
}

const recordings = (page: Page) => page.evaluate(async () => (await globalThis.rec!.list!()) ?? []);
/**
 * Joins the notices with the text of the open layers, as the faces may tell things in either. Each
 * run of white space becomes one plain space, no-break spaces included, so the patterns can be
 * written with ordinary ones.
 */
const said = (page: Page) =>
  page.evaluate(() =>
    `${notices.join()} ${document.querySelector("#layers")?.textContent}`.replace(/\s+/g, " "),
  );
/** Nobody goes on trying against the one that has the connection. */
async function isCalm({ provider }: Program, user: string): Promise<boolean> {
  // Calm means that the last stream asked for is more than four seconds old. At least one must
  // have been asked for, or `at(-1)!` has nothing to read.
  const streams = (await provider.asked(user)).filter((a) => a.stream);
  return Date.now() - streams.at(-1)!.at > 4000;
}

test.concurrent.for([
  ["pc", "refuses the newer stream", "demo-one-untold"],
  ["pc", "drops the older stream", "demo-one-untold-older"],
  ["tv", "refuses the newer stream", "demo-one-untold"],
  ["tv", "drops the older stream", "demo-one-untold-older"],
] as const)(
  "%s: a planned recording has its picture, whatever runs, where the provider %s",
  async ([face, , user], context) => {
    const { expect } = context;
    const program = await start(face, user, context);
    const { page, provider, way } = program;
    const id = `x${provider.samples.live}`;
    const bytes = async () => (await recordings(page)).find((r) => r.id === id)?.bytes ?? 0;
    // Entries keep their order, so the other recording comes last. Each round has to end with no
    // open stream, because the next one expects to count exactly one.
    const others = Object.entries({ ...way.others, "another recording": () => way.plan(true) });
    for (const [what, begin] of others) {
      await forgetNotices(page);
      // Films and downloads are slowed so that they are still running when the recording wants the
      // connection. It is set anew in each round, since `heal` ends it.
      await provider.fail({ how: "thin", rate: 80_000, user, path: "/movie/" });
      await begin();
      await expect.poll(() => provider.open(user), { message: what }).toBe(1);
      await way.plan();
      // It begins with what the one before has of the programme.
      let first = 0;
      // The first count above zero becomes the baseline, because `||=` passes over zeros. With 0,
      // 200,000 and 750,000 bytes read in turn, it returns 0, 0 and 550,000, and only the last is
      // enough.
      const grown = async () => {
        const now = await bytes();
        first ||= now;
        return now - first;
      };
      await expect.poll(grown, { message: what }).toBeGreaterThan(500_000);
      // A recording that gives way is not announced as a stopped picture, so no message is
      // expected. A download has its own words, as it resumes later.
      if (what !== "another recording") {
        const why = what === "a download" ? /le téléchargement reprendra après/ : /la lecture a été arrêtée/;
        await expect.poll(() => said(page), { message: what }).toMatch(why);
      }
      await expect.poll(() => isCalm(program, user), { message: what }).toBe(true);
      // The one that gave way may still be listed, but only as waiting.
      expect((await recordings(page)).filter((r) => !r.waits).map((r) => r.id)).toEqual([id]);
      // Comes before the stop, so that a download that resumes can finish at full speed.
      await provider.heal(user);
      await way.stop(id);
      if (what === "a download") await told(page, "Téléchargement terminé");
      if (face === "tv") await page.keyboard.press("Escape");
      await expect.poll(() => provider.open(user), { message: what }).toBe(0);
    }
  },
);

test.concurrent.for(["pc", "tv"] as const)(
  "%s: a recording by hand and a film don't go on cutting each other off",
  async (face, context) => {
    const { expect } = context;
    const user = "demo-one-untold-older";
    const program = await start(face, user, context);
    const { page, provider, way } = program;
    const id = `x${provider.samples.live}`;
    // Slow enough that the film would still be loading, and could ask again, after the recording
    // has begun.
    await provider.fail({ how: "thin", rate: 20_000, user, path: "/movie/" });
    await way.others["a film"]!();
    await way.toggle(id);
    const why = /Enregistrement de « .+ » en cours : la lecture a été arrêtée/;
    await expect.poll(() => said(page)).toMatch(why);
    // Here each new stream drops the older one, so two that both kept trying would never be quiet
    // for four seconds.
    await expect.poll(() => isCalm(program, user)).toBe(true);
    expect(await recordings(page)).toMatchObject([{ id }]);
    expect(await provider.open(user)).toBe(1);
  },
);

test.concurrent.for(["pc", "tv"] as const)(
  "%s: where there are connections to spare, nobody gives way to what breaks off",
  async (face, context) => {
    const { expect } = context;
    const user = "demo-untold-allows5";
    const { page, provider, way } = await start(face, user, context);
    const { live, ac3 } = provider.samples;
    // Counts the requests for the one channel that is made to break off.
    const tries = async () => (await provider.asked(user)).filter((a) => a.stream === `${live}`).length;
    await way.others["a channel"]!();
    // Only this channel is cut, after three seconds each time. The recording of it has to keep
    // asking, while the channel being watched and the second recording stay untouched.
    await provider.fail({ how: "cut", ms: 3000, user, path: `/${live}.` });
    await way.plan();
    await way.plan(false, ac3);
    await expect.poll(tries).toBeGreaterThan(5);
    await provider.heal(user);
    // The provider restarts, and once more.
    for (let n = 0; n < 2; n++) {
      // New requests must fail before the open streams are cut, or the first retry would succeed
      // at once and nothing would be tested.
      await provider.fail({ how: "hangup", user, path: "/live/" });
      await provider.cut(user);
      await page.waitForTimeout(1000);
      const before = await recordings(page);
      expect(before).toHaveLength(2);
      await provider.heal(user);
      // Compares by position, so both recordings must keep their place in the list. Each has to be
      // larger than before the restart, neither waiting nor lacking anything.
      const grown = async () =>
        (await recordings(page)).every((r, i) => !r.waits && !r.lacks && r.bytes > before[i]!.bytes);
      await expect.poll(grown).toBe(true);
    }
    expect(await said(page)).not.toMatch(/connexion|attend la fin/);
    await expect.poll(() => way.watched()).toBe(true);
  },
);

test.concurrent.for(["pc", "tv"] as const)(
  "%s: what nobody asked for cuts no other device off",
  async (face, context) => {
    const { expect } = context;
    const user = "demo-older";
    const { page, provider, running } = await start(face, user, context);
    const { archive, mp4, series } = provider.samples;
    let cut = false;
    const gone = new AbortController();
    // This request plays the other device. Its body is read and thrown away, and `cut` turns true
    // when the stream ends for whatever reason.
    const { body } = await fetch(`${provider.url}/live/${user}/demo/${archive}.ts`, { signal: gone.signal });
    const watched = body!.pipeTo(new WritableStream()).finally(() => (cut = true));
    if (face === "pc") {
      // A film's sheet is left open for a while first: whatever it might load unasked would show
      // as a cut. Only then is an episode played.
      await page.evaluate((id) => __vyn.ctx.openDet!(__vyn.ctx.byId.get(id)!), `v${mp4}`);
      await page.waitForTimeout(1500);
      await page.evaluate((id) => __vyn.ctx.openDet!(__vyn.ctx.byId.get(id)!), `s${series}`);
      await page.click('#det [data-do="next"]');
      await page.waitForFunction(() => __vyn.player.state === "playing");
    } else {
      running.host.emit("open:item", `v${mp4}`);
      await page.waitForFunction(
        () => document.querySelector<HTMLVideoElement>(".tvp.full video")?.currentTime,
      );
      await page.keyboard.press("Escape");
    }
    await page.waitForTimeout(5000);
    expect(cut).toBe(false);
    // Aborted after the check, because this too ends the stream and sets `cut`. The rejection it
    // causes is swallowed below.
    gone.abort();
    await watched.catch(() => {});
  },
);

test.concurrent.for([
  ["home", "demo-one-untold-older"],
  ["live", "demo-one-older"],
] as const)(
  "tv: a picture that nobody asked for takes the only connection from another device once (%s)",
  async ([where, user], context) => {
    const { expect } = context;
    const { page, provider } = await start("tv", user, context, { tvPreview: true });
    if (where === "live") await toChannels(page);
    const { archive } = provider.samples;
    await page.waitForFunction(
      () => document.querySelector<HTMLVideoElement>(".tvp.preview video")?.currentTime,
    );
    const gone = new AbortController();
    const { signal } = gone;
    // Also ends the loop below when an expectation fails; it would otherwise go on connecting.
    context.onTestFinished(() => gone.abort());
    let cuts = 0;
    const watch = async () => {
      // The other device comes back half a second after each loss, and only then is the loss
      // counted. The abort makes the next `fetch` throw, which leaves the loop.
      for (; ; cuts++) {
        const { body } = await fetch(`${provider.url}/live/${user}/demo/${archive}.ts`, { signal });
        await body!.pipeTo(new WritableStream()).catch(() => {});
        await page.waitForTimeout(500);
      }
    };
    void watch().catch(() => {});
    await page.waitForTimeout(5000);
    // The other device has taken the connection from the preview and keeps it: for five seconds
    // the preview must not fetch it back by itself.
    expect(cuts).toBe(0);
    for (let times = 0; times < 2; times++) {
      const before = cuts;
      // The next key brings the picture back. On a busy machine each of the two does.
      await press(page, "ArrowDown", "ArrowUp");
      // At least one cut per round, not exactly one, since either key may bring the picture back.
      // After three seconds to settle, the number has to stand still for five more.
      await expect.poll(() => cuts).toBeGreaterThan(before);
      await page.waitForTimeout(3000);
      const after = cuts;
      await page.waitForTimeout(5000);
      expect(cuts).toBe(after);
    }
  },
);

test.concurrent.for([
  ["one connection, channels", "demo-one-untold-older-live", false],
  ["one connection, films", "demo-one-untold-older-films", true],
  ["connections to spare, and a channel that keeps breaking off", "demo-untold-older", false],
] as const)("the main and the detached window, with %s", async ([, user, films], context) => {
  const { expect } = context;
  const { page, provider } = await start("pc", user, context);
  const { live, archive, mkv, mp4 } = provider.samples;
  const [first, second] = films ? [`v${mkv}`, `v${mp4}`] : [`x${live}`, `x${archive}`];
  // The user's name decides: with "one" in it there is a single connection, and the windows must
  // take turns.
  const spare = !user.includes("one");
  const play = (id: string) => page.evaluate((id) => __vyn.ctx.play(__vyn.ctx.byId.get(id)!), id);
  const plays = () => page.waitForFunction(() => __vyn.player.state === "playing" && __vyn.player.time() > 1);
  const streams = async () => (await provider.asked(user)).filter((a) => a.stream);
  const isCalm = async () => Date.now() - (await streams()).at(-1)!.at > 4000;
  await provider.fail({ how: "thin", rate: 80_000, user, path: "/movie/" });
  await play(first);
  await plays();
  const opened = page.waitForEvent("popup");
  await page.evaluate(() => __vyn.ctx.popOut!());
  const popup = await opened;
  const watched = () => popup.waitForFunction(() => document.querySelector("video")!.currentTime > 1);
  await popup.waitForSelector("video");
  await watched();
  // The channel that the main window plays next breaks off after 700 ms, again and again.
  if (spare) await provider.fail({ how: "cut", ms: 700, user, path: `/${archive}.` });
  await play(second);
  const again = popup.getByRole("button", { name: "Regarder ici" });
  if (spare) {
    // Five requests show that the main window kept trying. The detached one must neither offer its
    // button nor lose its stream, which is the one without an `end`.
    await expect.poll(async () => (await streams()).filter((a) => a.stream === `${archive}`).length).toBe(5);
    expect(await again.count()).toBe(0);
    expect((await streams()).filter((a) => a.stream === `${live}` && !a.end)).toHaveLength(1);
    return;
  }
  await again.waitFor();
  expect(await popup.textContent("#msg")).toContain("la fenêtre principale l'utilise");
  await plays();
  // Quiet first: if the losing window still retried, the click below would not show who took the
  // connection.
  await expect.poll(isCalm).toBe(true);

  await again.click();
  await page.waitForFunction(() => __vyn.player.msg.includes("la fenêtre détachée l'utilise"));
  await watched();
  await expect.poll(isCalm).toBe(true);
  // The main window stays stopped with its message and does not win the connection back by itself.
  expect(await page.evaluate(() => __vyn.player.state)).toBe("error");
});
