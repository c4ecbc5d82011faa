import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { desktop, item, press, reset } from "../../test/desktop";
import {
  beginWeek,
  endWeek,
  faults,
  guideAt,
  lately,
  makeRecorder,
  pass,
  truth,
  wishes,
} from "../../test/week";
import { holdGuide } from "../common/guide/programmes";
import { player } from "./app/video";
import { tell } from "./changes";
import { checkReminders, openGuide, toggleReminder } from "./epgui";
import { HOUR, MINUTE } from "./lib/units";
import { breathe } from "./pacing";
import { addRule, applyRules, openPlan } from "./recui";
import { tick } from "./recui/plan";
import { opt, S } from "./store";
import type { Source } from "./types/catalog";
import type { Appx, HostEvents } from "./types/host";
import { $ } from "./util";

/** How many hours the guide is early. The user has said so. */
const EARLY = 1;

/**
 * Replaced when the app registers through `onEnd`. The recorder's callback reads the variable at
 * each call, so it may be made before that.
 */
let end = (_: HostEvents["rec:end"]) => {};
const recorder = makeRecorder((id) => end({ id, file: `/films/${id}.ts`, bytes: 1 }));
/** What was announced, and when. */
const told: [text: string, at: number][] = [];

beforeAll(async () => {
  globalThis.appx = { notify: async ({ body }) => void told.push([body, truth()]) } satisfies Partial<Appx>;
  globalThis.rec = {
    async start(o) {
      // The app gives a duration in ms, the recorder wants the moment of the end.
      await recorder.start(o, Date.now() + o.ms!);
      return { ok: true, file: `/films/${o.name}.ts` };
    },
    list: async () => recorder.running().map(({ id, from }) => ({ id, file: "", start: from, bytes: 1 })),
    onEnd: (f) => void (end = f),
  };
  await desktop();
  // Nothing is played: the item is just noted, for its address to be read at the end.
  vi.spyOn(player, "load").mockImplementation((what) => {
    player.item = what;
  });
  // The second time that it is 02:40.
  await beginWeek("2026-10-25T01:40Z");
});
afterAll(endWeek);

it("what was planned in a week is there once and whole, reminded of once, and replayed at its hour", {
  timeout: 240_000,
}, async () => {
  const source: Source = { id: "a", kind: "xt", name: "", at: 0, h: "http://h", u: "u", p: "p", tz: "UTC" };
  const channels = ["x0", "x1"].map((id) => item(id, id, { tvg: id, arch: 1, ad: 7 }));
  reset({ srcs: [source], ch: channels });
  Object.assign(S.o, { epgOffset: EARLY, maxConn: 1 });
  const guide = () => {
    // The guide tells each time an hour early: what begins at 20:00 stands there at 19:00. The
    // `epgOffset` setting has to make up for it.
    holdGuide(guideAt(truth(), (t) => t - EARLY * HOUR));
    tell("guide");
    applyRules();
  };
  guide();

  const { series, weekdays, once, wanted } = wishes();
  const channelOf = (id: string) => channels.find((c) => c.id === id)!;
  addRule(channelOf(series.on), series.t, series.s);
  for (const p of [...once, weekdays]) {
    await openPlan(channelOf(p.on), p.s, p.e, p.t);
    $<HTMLSelectElement>("#rRep")!.value = p === weekdays ? "wd" : "none";
    press("Programmer", $("#rForm")!);
    await breathe();
  }
  // A reminder is set with the guide's own time, an hour before the true one, whereas the plan
  // form above gets the true times.
  for (const p of once) toggleReminder(channelOf(p.on), p.s - EARLY * HOUR, p.t);

  await pass(() => {
    checkReminders();
    void tick();
    recorder.look();
  }, guide);
  expect([faults(recorder.tapes, wanted), opt("recWarn")]).toEqual([[], []]);
  // One notice for each programme, five minutes before its true start: 19:55 for 20:00. A second
  // notice, or one that is an hour off, would fail here.
  expect(told).toEqual(once.map((p) => [expect.stringContaining(p.t), p.s - 5 * MINUTE]));
  for (const [on, s, name] of lately(recorder.tapes)) {
    openGuide(channelOf(on), s);
    // Opening the guide at that hour has to leave the focus on the programme, as the click goes to
    // whatever has it.
    (document.activeElement as HTMLElement).click();
    await breathe();
    expect(player.item?.url).toContain(name);
  }
});
