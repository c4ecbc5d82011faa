/*
 * Checks that rows updated in place look the same as rows drawn afresh. Each round changes the
 * state at random, lets the page bring it in, takes the looks of all rows, then forces a new
 * drawing through "view" and compares.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { desktop, reset, show } from "../../../test/desktop";
import { looks } from "../../../test/looks";
import { any, guideOf, motley, NOW, positions, some } from "../../../test/motley";
import { holdGuide } from "../../common/guide/programmes";
import { running } from "../../common/recorder/running";
import { drawNow, tell } from "../changes";
import { S } from "../store";
import type { RunningRecording } from "../types/recording";
import { $$ } from "../util";
import { st } from "./state";

/* What happens while a list stands is brought into its rows. Nobody may see that they weren't drawn anew. */

const live = motley("live", 40);
const films = motley("film", 40);

beforeAll(async () => {
  // Only the date is faked: it stands still at `NOW`, so marks and programmes can't expire between
  // the two pictures, while real timers still run for `desktop`.
  vi.useFakeTimers({ now: NOW, toFake: ["Date"] });
  await desktop();
});
afterAll(() => vi.useRealTimers());

function happen(): void {
  const ids = (n: number) => some(n, S.ch).map((c) => c.id);
  // In the favourites tab these ids are the list itself; changing them would change which rows
  // there are.
  if (st.tab !== "fav") S.fav = ids(3);
  S.dead = Object.fromEntries(ids(5).map((id) => [id, NOW + 1000]));
  S.pos = positions(some(2, films));
  st.cur = any(...S.ch);
  st.selC.clear();
  for (const id of ids(4)) st.selC.add(id);
  running.clear();
  for (const id of ids(5)) running.set(id, { id } as RunningRecording);
  holdGuide({ E: guideOf(live), N: {}, I: {} });
  for (const what of ["playing", "fav", "ticks", "dead", "epgsync", "recording"] as const) tell(what);
}

const rows = () => Object.fromEntries($$("#chs .c").map((row) => [row.dataset["id"], looks(row)]));

test.each([
  ["channels", live, { tab: "live" }],
  ["channels to be edited", live, { tab: "live", edit: true }],
  ["posters", films, { tab: "film" }],
  ["favourites", [...live.slice(0, 20), ...films.slice(0, 20)], { tab: "fav" }],
] as const)("%s look after a change as if drawn then", (_, items, place) => {
  reset({ srcs: [{ id: "a", kind: "xt", name: "", at: 1, on: true }], fav: items.map((c) => c.id) });
  show([...items], place);
  // Later rounds start from marked rows, so marks must also be taken away.
  for (let round = 0; round < 3; round++) {
    happen();
    drawNow();
    const changed = rows();
    tell("view");
    drawNow();
    // Two empty lists would be equal too.
    expect(Object.keys(changed)).toHaveLength(40);
    expect(changed).toEqual(rows());
  }
});
