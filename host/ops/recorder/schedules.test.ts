/*
 * Drives the schedules through planning, starting, repeating and missing broadcasts, with a fake
 * system time and no real recorder. A test sets the time, calls `tick` and looks at what was
 * started, warned of or left in `memory`. The fake `start` marks the channel as busy, and a test
 * clears `recording` to say that a recording ended or was stopped. The last test leaves the
 * schedules aside and checks how the next occurrence is reckoned over changes of the clock.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { makeClock } from "../../../web/js/lib/clock";
import { comingOcc, nextOcc } from "../../../web/js/lib/occur";
import { MINUTE } from "../../../web/js/lib/units";
import type { RecordingPlan, RecordingSchedule } from "../../../web/js/types/recording";
import type { Memory } from "./memory";
import { makeSchedules } from "./schedules";

/**
 * Without a zone in the text, `Date` takes it as local time, so the result follows `TZ`, which the
 * last test changes.
 */
const at = (text: string) => new Date(text).getTime();

let memory: Memory;
let recording: Set<string>;
let started: string[];
let warned: string[];
/** How far the clock on the wall is off. */
let off: number;
/**
 * Each call stands for a restart: the plans in `memory` stay, but the new instance has forgotten
 * which of them it had met.
 */
const open = () =>
  makeSchedules({
    memory,
    clock: makeClock(() => Date.now() - off),
    isRecording: (cid) => recording.has(cid),
    start(plan) {
      started.push(plan.title);
      // From here on `isRecording` answers true, so the next `tick` lets other plans on this
      // channel wait.
      recording.add(plan.cid);
    },
    changed() {},
    waits() {},
    warn: (msg) => void warned.push(msg),
  });
const plan = (
  title: string,
  s: string,
  minutes: number,
  more: Partial<RecordingPlan> = {},
): RecordingPlan => ({
  ...{ cid: "a", url: "http://x/1.ts", name: "La Une", title },
  ...{ s: at(s), e: at(s) + minutes * MINUTE, ...more },
});

beforeEach(() => {
  vi.useFakeTimers({ now: at("2026-03-27T19:00") });
  memory = { begun: [], plans: [], missed: [], save() {}, stored: async () => "" };
  [recording, started, warned, off] = [new Set(), [], [], 0];
});
afterEach(() => void vi.useRealTimers());

test("each programme is started once, the second on a channel when the first is over", () => {
  const schedules = open();
  schedules.add(plan("Film", "2026-03-27T20:00", 60));
  schedules.add(plan("Journal", "2026-03-27T20:58", 32));
  // Guides differ by some seconds: this is the same broadcast.
  schedules.add(plan("Film", "2026-03-27T20:00:30", 60));
  expect(schedules.list()).toHaveLength(2);
  schedules.tick();
  expect(started).toEqual([]);
  // Both are due now, as Journal begins at 20:58. The plans are sorted by start, and one `tick`
  // starts a single plan per channel, so Film goes first.
  vi.setSystemTime(at("2026-03-27T20:59"));
  schedules.tick();
  schedules.tick();
  expect(started).toEqual(["Film"]);
  recording.clear();
  schedules.tick();
  schedules.tick();
  expect(started).toEqual(["Film", "Journal"]);
  // What the user stops now isn't started again, also after a restart.
  recording.clear();
  // Both plans carry `on: 1` in `memory`, which outlives the instance, so neither is wanted again.
  open().tick();
  expect(started).toHaveLength(2);
  vi.setSystemTime(at("2026-03-27T22:00"));
  schedules.tick();
  expect([schedules.list(), warned]).toEqual([[], []]);
});

test("whoever plans a broadcast again gets the longer and the repeated one, and what he had stopped", () => {
  const schedules = open();
  const wants = (minutes: number, more?: Partial<RecordingPlan>) => {
    schedules.add(plan("Film", "2026-03-27T20:00", minutes, more));
    return schedules.list().map((p) => [(p.e - p.s) / MINUTE, p.rep]);
  };
  expect(wants(60)).toEqual([[60, undefined]]);
  expect(wants(120)).toEqual([[120, undefined]]);
  expect(wants(120, { rep: "day" })).toEqual([[120, "day"]]);
  // The shorter, single wish is covered by the daily one of 120 minutes, which therefore stays as
  // it is.
  expect(wants(60)).toEqual([[120, "day"]]);
  // What was his father's too isn't a child's to call off, whoever was first.
  const whose = () => schedules.list().map((p) => p.by);
  // This longer plan replaces one without `by`. Since the two differ in that, the new one gets no
  // `by` either.
  wants(180, { rep: "day", by: "child" });
  expect(whose()).toEqual([undefined]);
  memory.plans = [];
  wants(180, { rep: "day", by: "child" });
  const save = vi.spyOn(memory, "save");
  wants(120, { by: "child" });
  // The child's own shorter wish changes nothing, so nothing is saved. The father's then removes
  // `by` from the same plan, which takes one save.
  expect([whose(), save.mock.calls.length]).toEqual([["child"], 0]);
  wants(120, { by: "father" });
  expect([whose(), save.mock.calls.length]).toEqual([[undefined], 1]);

  vi.setSystemTime(at("2026-03-27T20:10"));
  schedules.tick();
  recording.clear();
  // A plan made by a rule is held by the stopped recording, which still has `on: 1`. Without
  // `rule` it isn't, so the next wish is added and started at once.
  wants(120, { rule: "u1" });
  expect(started).toEqual(["Film"]);
  wants(120);
  expect(started).toEqual(["Film", "Film"]);
});

test("a plan that can't be kept takes none of those along that were there", () => {
  const schedules = open();
  const wish = plan("Film", "2026-03-27T20:00", 60);
  schedules.add(wish);
  const before = schedules.list();
  expect(schedules.add(wish).undo).toBe(undefined);
  // The longer plan had pushed out the first one, so `undo` must bring that back as well as remove
  // its own.
  schedules.add({ ...wish, e: wish.e + 30 * MINUTE }).undo!();
  expect(schedules.list()).toEqual(before);
});

test("a repeated recording comes again at the same hour, also when the program was closed", () => {
  open().add(plan("Journal", "2026-03-27T20:00", 30, { rep: "wd" }));
  vi.setSystemTime(at("2026-03-27T20:01"));
  open().tick();
  // Starting Friday's recording moved `rep` to a new plan for Monday, the next weekday.
  const next = memory.plans.find((p) => !p.on) as RecordingSchedule;
  expect([next.s, next.e, next.rep]).toEqual([at("2026-03-30T20:00"), at("2026-03-30T20:30"), "wd"]);
  expect(memory.plans.find((p) => p.on)?.rep).toBeUndefined();

  vi.setSystemTime(at("2026-04-01T10:00"));
  const schedules = open();
  schedules.tick();
  // Both plans ended long ago, yet the first `tick` after the restart deletes nothing. That takes
  // another one, a minute later.
  expect([memory.plans.length, warned]).toEqual([2, []]);
  vi.setSystemTime(at("2026-04-01T10:01"));
  schedules.tick();
  // Monday's was never started, hence one warning. The repetition goes on from now, not from
  // Monday: Tuesday is skipped and Wednesday evening comes next.
  expect(memory.plans.map((p) => p.s)).toEqual([at("2026-04-01T20:00")]);
  expect(warned).toEqual([expect.stringContaining("Journal")]);
});

test("a clock that is wrong for some seconds neither begins nor deletes a recording", () => {
  const schedules = open();
  schedules.add(plan("Film", "2026-03-27T20:00", 60));
  schedules.add(plan("Journal", "2026-03-27T21:00", 30, { cid: "b" }));
  for (const [hour, hours] of [
    ["19:30", 2],
    ["19:30:40", 0],
    ["20:00", 0],
  ] as const) {
    expect(started).toEqual([]);
    // `Date` jumps by two hours, to 21:30, while the time given to `makeClock` subtracts `off` and
    // runs on evenly. Believing `Date` would make Film seem over.
    off = hours * 60 * MINUTE;
    vi.setSystemTime(at(`2026-03-27T${hour}`) + off);
    schedules.tick();
  }
  expect([started, schedules.list().length, warned]).toEqual([["Film"], 2, []]);
});

test("the clock on the wall counts, over the change to summer time and back", () => {
  const zone = process.env["TZ"];
  process.env["TZ"] = "Europe/Brussels";
  // From one evening to the next it is 23 hours in March and 25 in October, so adding 24 would
  // miss the hour.
  for (const [day, next, rep] of [
    ["2026-03-28T21:00", "2026-03-29T21:00", "day"],
    ["2026-10-24T21:00", "2026-10-25T21:00", "day"],
    ["2026-03-27T21:00", "2026-03-30T21:00", "wd"],
    ["2026-03-25T21:00", "2026-04-01T21:00", "week"],
  ] as const)
    expect(nextOcc({ s: at(day), e: at(day) + 5 }, rep)).toEqual({ s: at(next), e: at(next) + 5 });
  // The margin of what begins at midnight belongs to the evening before: Saturday's isn't wanted, Monday's is.
  const friday = { s: at("2026-03-05T23:58"), e: at("2026-03-06T01:02"), ps: at("2026-03-06T00:00") };
  const monday = { s: at("2026-03-08T23:58"), e: at("2026-03-09T01:02"), ps: at("2026-03-09T00:00") };
  expect(comingOcc(friday, "wd", at("2026-03-06T12:00"))).toEqual(monday);
  // At noon on Monday that day's broadcast is over, so Tuesday's is the next.
  expect(comingOcc(friday, "wd", at("2026-03-09T12:00")).ps).toBe(at("2026-03-10T00:00"));
  // Its margin begins in the hour that is missing in one night, and comes twice in the other.
  for (const [day, next] of [
    ["2026-03-28", "2026-03-29"],
    ["2026-10-24", "2026-10-25"],
  ]) {
    // The margins are lengths of time counted from `ps`: five minutes before three is 01:55 on the
    // clock in the March night.
    const three = (on: string) => {
      const ps = at(`${on}T03:00`);
      return { s: ps - 5 * MINUTE, e: ps + 65 * MINUTE, ps };
    };
    expect(nextOcc(three(day!), "day")).toEqual(three(next!));
  }
  // There is no half past two in the night of the change.
  const moved = nextOcc({ s: at("2026-03-28T02:30"), e: at("2026-03-28T03:00") }, "day");
  expect(moved.s).toBe(at("2026-03-29T03:30"));
  // The shift to half past three isn't handed on: the night after has its 02:30 again.
  expect(nextOcc(moved, "day")).toEqual({ s: at("2026-03-30T02:30"), e: at("2026-03-30T03:00") });
  // Assigning `undefined` to an environment variable would store the word "undefined", so one that
  // wasn't set has to be deleted.
  if (zone === undefined) delete process.env["TZ"];
  else process.env["TZ"] = zone;
});
