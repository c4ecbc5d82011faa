import { vi } from "vitest";
import { cdp } from "vitest/browser";
import type { Memory } from "../host/ops/recorder/memory";
import { makeSchedules } from "../host/ops/recorder/schedules";
import { makeClock } from "../web/js/lib/clock";
import { localTime } from "../web/js/lib/localtime";
import { DAY, HOUR, MINUTE } from "../web/js/lib/units";
import { breathe } from "../web/js/pacing";
import type { ItemId } from "../web/js/types/catalog";
import type { GuideMaps, Programme } from "../web/js/types/guide";
import type { RecordingStart } from "../web/js/types/recording";

/*
 * A week in Brussels in which the clocks are put back, and in which go wrong: the machine's clock, the guide, the disk
 * of the recordings. The account has one connection.
 */

/** Margins end at whole steps. From four in the morning to seven in the evening nothing happens. */
const STEP = 30_000;
const QUIET = 10 * MINUTE;

/** When the film of that night ends; a guide in local time can't say it for the hour that comes twice. */
let night = "";

/** Begins it on Thursday, 22 October 2026 at 18:00. */
export async function beginWeek(nightEnds: string): Promise<void> {
  night = nightEnds;
  // The provider tells nothing more: a browser would look for him hundreds of times.
  vi.stubGlobal("fetch", async () => {
    throw new TypeError("unreached");
  });
  await setZone("Europe/Brussels");
  vi.useFakeTimers({
    now: new Date("2026-10-22T18:00"),
    toFake: ["Date", "performance", "setTimeout", "clearTimeout", "setInterval", "clearInterval"],
  });
}

export async function endWeek(): Promise<void> {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  await setZone("");
}

const setZone = (timezoneId: string) =>
  cdp().send("Emulation.setTimezoneOverride" as never, { timezoneId } as never);

export interface Aired extends Programme {
  on: ItemId;
}

const aired = (on: ItemId, t: string, from: string, minutes: number): Aired => {
  const s = new Date(from).getTime();
  return { on, t, s, e: s + minutes * MINUTE };
};
const days = Array.from({ length: 8 }, (_, i) => `2026-10-${22 + i}`);

/** What two channels send in this week. */
const sent = (): Aired[] => [
  ...days.map((d) => aired("x0", "Le feuilleton", `${d}T00:00`, 30)),
  // The news of Friday begins later than was announced, and that of Monday takes longer.
  ...days.map((d, i) => aired("x0", "Le journal", `${d}T19:${i === 1 ? 40 : 30}`, i === 4 ? 50 : 30)),
  aired("x0", "Le film", "2026-10-24T20:00", 90),
  aired("x1", "Le match", "2026-10-24T21:30", 105),
  aired("x1", "La nuit", "2026-10-25T00:30", (Date.parse(night) - Date.parse("2026-10-24T22:30Z")) / MINUTE),
];

/** What the user plans on the first evening, and the programmes that he wants by that. */
export function wishes() {
  const all = sent().filter((p) => p.e > truth());
  const next = (title: string) => all.find((p) => p.t === title)!;
  return {
    /** Every broadcast. */
    series: next("Le journal"),
    /** From Monday to Friday. */
    weekdays: next("Le feuilleton"),
    once: ["Le film", "Le match", "La nuit"].map(next),
    wanted: all.filter((p) => p.t !== "Le feuilleton" || new Date(p.s).getDay() % 6 > 0),
  };
}

/** The guide as it is at this moment. `stated`: how it writes a time. */
export function guideAt(now: number, stated: (t: number) => number): GuideMaps {
  const E: GuideMaps["E"] = {};
  for (const { on, ...p } of sent().sort((a, b) => a.s - b.s)) {
    if (p.s > now + 3 * DAY || p.e < now - 5 * DAY) continue;
    const day = localTime(p.s).slice(8, 10);
    const news = p.t === "Le journal" && now < p.s - 3 * HOUR;
    const s = news && day === "23" ? p.s - 10 * MINUTE : p.s;
    const e = news && (day === "23" || day === "26") ? s + 30 * MINUTE : p.e;
    (E[on] ??= []).push({ ...p, s: stated(s), e: stated(e) });
  }
  return { E, N: {}, I: {} };
}

/** When the clock on the wall is wrong for half a minute, and by how many hours. */
const JUMPS: [at: string, hours: number][] = [
  ["2026-10-23T19:10", 2],
  ["2026-10-24T20:45", 2],
  ["2026-10-24T21:50", -2],
  ["2026-10-25T19:15", -1],
  ["2026-10-26T19:45", 24 * 200],
];

let off = 0;
/** The time as it really is. */
export const truth = (): number => Date.now() - off;

/** The user takes his time. */
export const moment = () => void vi.advanceTimersByTime(STEP);

/** Lets the week pass. `each` does what the programs do by themselves, besides what their own timers do. */
export async function pass(each: () => unknown, guide: () => unknown): Promise<void> {
  const jumps = new Map(JUMPS.map(([at, hours]) => [new Date(at).getTime(), hours * HOUR]));
  const end = new Date("2026-10-29T22:00").getTime();
  while (truth() < end) {
    const now = truth();
    off = jumps.get(now) ?? 0;
    vi.setSystemTime(now + off);
    if (now % (2 * HOUR) === 0 || off) await guide();
    await each();
    await breathe();
    const hour = new Date(now).getHours();
    vi.advanceTimersByTime(hour < 4 || hour > 18 ? STEP : QUIET);
  }
}

/** A file of the recorder: from when to when it goes. */
export interface Taped {
  id: ItemId;
  name: string;
  /** When it should have begun. */
  wanted: number;
  from: number;
  to: number;
}

/** A television's host, with this recorder. */
export function makeHost(recorder: ReturnType<typeof makeRecorder>, warn: (msg: string) => void) {
  const memory: Memory = { begun: [], plans: [], missed: [], save() {}, stored: async () => "" };
  return makeSchedules({
    memory,
    clock: makeClock(() => performance.now()),
    isRecording: (cid) => recorder.running().some((t) => t.id === cid),
    start: ({ cid: id, url, name, title, s: from, e, after }) =>
      void recorder.start({ id, url, name: `${name} - ${title}`, from, ...(after && { after }) }, e),
    waits() {},
    changed() {},
    warn,
  });
}

/**
 * A recorder without streams. Recordings get the only connection one after the other, and the next one has it as soon as
 * the one before has come to its margin.
 */
export function makeRecorder(ended: (id: ItemId) => void) {
  const tapes: (Taped & { until: number; after: number })[] = [];
  const running = () => tapes.filter((t) => !t.to);

  function look(): void {
    const now = truth();
    for (const tape of running()) {
      const isWanted = tape.from > 0 && running().some((t) => !t.from);
      if (now < tape.until - (isWanted ? tape.after : 0)) continue;
      tape.to = now;
      ended(tape.id);
    }
    const next = running().find((t) => !t.from);
    if (!next || running().some((t) => t.from)) return;
    // What two programmes in a row on one channel have in common is in both files, when the next one begins at once.
    const before = tapes.findLast((t) => t.id === next.id && t.to === now);
    next.from = before ? Math.max(before.from, next.wanted) : now;
  }

  return {
    tapes,
    look,
    running,
    async start({ id, name, from = 0, after = 0 }: RecordingStart, until: number): Promise<void> {
      // The folder that the user chose doesn't answer that night.
      if (localTime(truth()).startsWith("2026-10-26")) await new Promise((done) => setTimeout(done, STEP));
      tapes.push({ id, name, wanted: from, from: 0, to: 0, until, after });
      look();
    },
  };
}

/** Margin before and after, ms. */
const PAD = 2 * MINUTE;

/** What was recorded and is still in the guide: its channel, its start, and how the provider's archive names that. */
export const lately = (tapes: readonly Taped[]): [on: ItemId, s: number, name: string][] =>
  tapes
    .filter((t) => t.from > truth() - 5 * DAY)
    .map(({ id, wanted }) => {
      const [day, time] = new Date(wanted + PAD).toISOString().slice(0, 16).split("T");
      return [id, wanted + PAD, `/${day}:${time!.replace(":", "-")}/`];
    });

/** What is wrong with the files: of each wanted programme there has to be one, with all of it, and no other. */
export function faults(tapes: readonly Taped[], wanted: readonly Aired[]): string[] {
  const of = (p: Aired) =>
    tapes.filter((t) => t.id === p.on && t.name.endsWith(p.t) && t.from && t.from < p.e && t.to > p.s);
  const day = (t: number) => localTime(t).slice(5, 16);
  return [
    ...wanted.flatMap((p) => {
      const found = of(p);
      const [tape] = found;
      if (found.length === 1 && tape!.from <= p.s && tape!.to >= p.e) return [];
      return `${p.t} ${day(p.s)}–${day(p.e)}: ${found.map((t) => `${day(t.from)}–${day(t.to)}`).join(", ") || "none"}`;
    }),
    ...tapes
      .filter((t) => !wanted.some((p) => of(p).includes(t)))
      .map((t) => `${t.name} ${day(t.from)}: not wanted`),
  ];
}
