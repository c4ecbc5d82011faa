/*
 * Lets faked days pass over the timers of a television that stays on, and reads from the page
 * which decoration and monthly summary they bring. Each start's timers are cleared at its end, as
 * they would otherwise run on into the next.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import "../../../test/tvshell";
import { read } from "../../../test/read";
import { tell } from "../../js/changes";
import { addStat, setOpt } from "../../js/store";
import { draw, html } from "../../js/util";
import { C } from "../ctx";
import { S } from "../data";
import { applyTheme } from "../theme";
import { installTimers } from "./sched";

beforeEach(() => void vi.useFakeTimers({ toFake: ["Date", "setTimeout", "setInterval"] }));
afterEach(() => void vi.useRealTimers());

test("a new day brings its decoration and the month's summary to a television that stays on, after the picture", async () => {
  draw(document.body, html`<div id="toast"></div>`);
  vi.setSystemTime(new Date("2026-11-30T23:59:30"));
  S.recap = {};
  void setOpt("tvSeason", true);
  // 3750 seconds are 62.5 minutes, which the summary rounds to 1 h 03.
  addStat("x1", "TV", "live", 3750);
  applyTheme();
  installTimers();
  let playing = true;
  C.isPlaying = () => playing;
  const decor = () => document.body.classList.contains("s-xmas");
  // Midnight comes after 30 seconds, but what is playing holds back both the decoration and the
  // summary.
  await vi.advanceTimersByTimeAsync(60_000);
  expect([decor(), read(document.body)]).toEqual([false, ""]);
  playing = false;
  tell("playing");
  await vi.advanceTimersByTimeAsync(5000);
  expect([decor(), read(document.body)]).toEqual([true, "Votre mois de novembre : 1 h 03 sur 1 jour"]);
  vi.clearAllTimers();
});

test("a month that ended is summed up once, in the first days of the next", async () => {
  const started = async (day: string) => {
    draw(document.body, html`<div id="toast"></div>`);
    vi.setSystemTime(new Date(`${day}T12:00`));
    installTimers();
    await vi.advanceTimersByTimeAsync(15_000);
    vi.clearAllTimers();
    return read(document.body);
  };
  S.recap = {};
  for (const day of ["2026-12-05", "2026-12-06", "2027-04-05"]) {
    vi.setSystemTime(new Date(`${day}T20:00`));
    addStat("x1", "TV", "live", 3750);
  }
  const said: (string | undefined)[] = [];
  // On the 6th it is too late for a summary, and none is marked as said, so the 3rd still shows
  // it. The 4th finds it said, and in January nothing was watched.
  for (const day of ["2027-01-06", "2027-01-03", "2027-01-04", "2027-02-01", "2027-05-01"])
    said.push(await started(day));
  expect(said).toEqual([
    "",
    "Votre mois de décembre : 2 h 05 sur 2 jours",
    "",
    "",
    "Votre mois d'avril : 1 h 03 sur 1 jour",
  ]);
});
