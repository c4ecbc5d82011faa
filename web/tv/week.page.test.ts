/*
 * Plays through a week of planned recordings and reminders against a simulated host and recorder,
 * then compares what was taped and announced with what was wished for. The set-up connects the app
 * to both through the appx and rec objects. The test loads a guide, makes its plans, lets the week
 * pass while the guide is renewed, and checks tapes, warnings, reminders and replay addresses.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import "../../test/tvshell";
import {
  beginWeek,
  endWeek,
  faults,
  guideAt,
  lately,
  makeHost,
  makeRecorder,
  moment,
  pass,
  truth,
  wishes,
} from "../../test/week";
import { holdGuide } from "../common/guide/programmes";
import { tell } from "../js/changes";
import { localTime } from "../js/lib/localtime";
import { MINUTE } from "../js/lib/units";
import type { CatalogItem } from "../js/types/catalog";
import type { Appx, HostEvents } from "../js/types/host";
import { $, draw, html } from "../js/util";
import { C } from "./ctx";
import { epgOf, pastOf, reindex, replayUrl, S, setOpt } from "./data";
import { installRec, recProgram, recRule } from "./rec";
import { installReminders, toggleReminder } from "./remind";
import { Screen, setBase } from "./ui";

/**
 * Does nothing until the app hands over its own handler through onEnd. The recorder calls it
 * through this variable, so it reaches the later one; host, too, is filled in only after the
 * recorder is made.
 */
let end = (_: HostEvents["rec:end"]) => {};
const recorder = makeRecorder((id) => {
  end({ id, file: `/rec/${id}.ts`, bytes: 1 });
  host.tick();
});
const warned: string[] = [];
let host: ReturnType<typeof makeHost>;
/** What was announced, and when. */
const told: [text: string, at: number][] = [];

beforeAll(async () => {
  // This falls on the Sunday when Brussels goes back from UTC+2 to UTC+1, so an hour worked out
  // with a fixed shift can be wrong.
  await beginWeek("2026-10-25T02:30Z");
  host = makeHost(recorder, (msg) => warned.push(msg));
  draw(document.body, html`<div id="base"></div><div id="layers"></div><div id="toast"></div>`);
  setBase(new Screen($("#base")!));
  globalThis.appx = { notify: async ({ body }) => void told.push([body, truth()]) } satisfies Partial<Appx>;
  globalThis.rec = {
    // Recording at once is refused, so tapes have to come from plans held by the host.
    start: async () => ({ ok: false }),
    list: async () => recorder.running().map(({ id, from }) => ({ id, file: "", start: from, bytes: 1 })),
    sched: async () => host.list(),
    schedAdd: async (plan) => host.add(plan),
    schedDel: async (id) => host.remove(id),
    onEnd: (f) => void (end = f),
  };
  Object.assign(C, { isPlaying: () => false });
  installRec();
  installReminders();
});
afterAll(endWeek);

test("what was planned in a week is there once and whole, reminded of once, and replayed at its hour", {
  timeout: 240_000,
}, async () => {
  const channels = ["x0", "x1"].map(
    (id): CatalogItem => ({
      id,
      name: id,
      tvg: id,
      x: id,
      logo: "",
      group: "TV",
      url: `http://h/${id}`,
      arch: 1,
      ad: 7,
    }),
  );
  const channelOf = (id: string) => channels.find((c) => c.id === id)!;
  S.srcs = [{ id: "a", kind: "xt", name: "", at: 0, on: true, h: "http://h", u: "u", p: "p", tz: "UTC" }];
  S.ch = channels;
  reindex();
  // The guide writes the time of Brussels as if it were UTC. Until Friday the device knows a number for that, then the zone.
  const guide = async () => {
    // Minutes from local time to UTC, so -60 for a clock one hour ahead. There, a programme at
    // 19:00 UTC stands in the guide as 20:00 UTC.
    void setOpt("epgAuto", new Date(truth()).getTimezoneOffset());
    if (new Date(truth()).getDay() === 5) void setOpt("epgZone", "Europe/Brussels");
    holdGuide(guideAt(truth(), (t) => Date.parse(`${localTime(t)}Z`)));
    tell("guide");
  };
  await guide();

  const { series, weekdays, once, wanted } = wishes();
  await recRule(channelOf(series.on), series);
  for (const { on, t } of once) {
    // Found by title in what the app shows, so the plan and the reminder both start from the app's
    // corrected times.
    const shown = epgOf(channelOf(on), 80).find((p) => p.t === t)!;
    await recProgram(channelOf(on), shown);
    toggleReminder(channelOf(on), shown);
    moment();
  }
  const { on: cid, t: title, s, e } = weekdays;
  // Given straight to the host, with a start two minutes early: for a programme at 20:00, s is
  // 19:58 while ps stays 20:00.
  host.add({ cid, title, name: cid, url: "http://h/x0", s: s - 2 * MINUTE, e, ps: s, rep: "wd" });

  await pass(() => {
    recorder.look();
    host.tick();
  }, guide);
  expect([faults(recorder.tapes, wanted), warned]).toEqual([[], []]);
  // Whole lists are compared, so a missing, doubled or misplaced reminder fails. Rounding allows
  // some seconds: 4 minutes 40 before the start still counts as 5.
  expect(told.map(([text, at], i) => [text, Math.round((once[i]!.s - at) / MINUTE)])).toEqual(
    once.map((p) => [expect.stringContaining(p.t), 5]),
  );
  // The programme is looked up by its exact start, so a guide shifted by an hour fails here too.
  for (const [on, s, name] of lately(recorder.tapes)) {
    const p = pastOf(channelOf(on)).find((one) => one.s === s)!;
    expect(replayUrl(channelOf(on), p)![0]).toContain(name);
  }
});
