import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { read } from "../../../test/read";
import { addStat } from "../../js/store";
import { draw, html } from "../../js/util";
import { S } from "../data";
import { installTimers } from "./sched";

beforeEach(() => void vi.useFakeTimers({ toFake: ["Date", "setTimeout", "setInterval"] }));
afterEach(() => void vi.useRealTimers());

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
