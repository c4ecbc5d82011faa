/*
 * Takes three followed series through `upcomingRefresh`, which stores what it learns, and
 * `upcomingList`, which reads only what is stored. The one test goes through three stages in
 * order: no key, a good key, then a refusal a good while later.
 */
import { afterAll, afterEach, beforeEach, expect, test, vi } from "vitest";
import { startOutside } from "../../../test/outside";
import { type Visit, visit } from "../../../test/outside/remote";
import { TMDB_KEY } from "../../../test/outside/tmdb";
import { byId } from "../../../test/outside/works";
import type { CatalogItem } from "../../js/types/catalog";

const services = await startOutside({ control: true });
afterAll(services.close);

let outside: Visit;
let coming: typeof import("./upcoming");
let store: typeof import("../../js/store");

beforeEach(async () => {
  outside = visit(services, "u");
  vi.stubGlobal("appx", { webGet: outside.webGet });
  vi.stubGlobal("dispatchEvent", () => true);
  coming = await import("./upcoming");
  store = await import("../../js/store");
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/**
 * Built like catalogue names, with a language prefix and the year in brackets, so the refresh has
 * to get the title out of them first.
 */
const followed = [5000, 5001, 5002].map((id): CatalogItem => {
  const { title, year } = byId(id, true)!;
  return { id: `s${id}`, type: "serie", name: `FR - ${title} (${year})`, group: "", logo: "", tvg: "" };
});

test("the next episodes of followed series are known to who has a key, and outlive a refusal", async () => {
  // Only the date is faked. Timers stay real, as the requests to the services need them.
  vi.useFakeTimers({ toFake: ["Date"] });
  await coming.upcomingRefresh(followed);
  expect(await outside.asked()).toEqual([]);
  store.S.tmdb = TMDB_KEY;
  await coming.upcomingRefresh(followed);
  const list = coming.upcomingList(followed);
  // The second series, s5001, is followed too but has no place in the list.
  expect(list.map(({ c, next }) => [c.id, next.e])).toEqual([
    ["s5000", 4],
    ["s5002", 4],
  ]);
  // Moves the clock on by 21 hours, or 75,600,000 ms, before the service starts to refuse.
  vi.setSystemTime(Date.now() + 21 * 3_600_000);
  await outside.fail({ how: "refuse", status: 401 });
  await coming.upcomingRefresh(followed);
  expect(coming.upcomingList(followed)).toEqual(list);
});
