import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { desktop, item, press, reset, texts } from "../../test/desktop";
import { sleepMenu } from "./app/sleep";
import { st } from "./app/state";
import { player } from "./app/video";
import { cancelCountdown } from "./countdown";
import { afterEnd } from "./nextup";
import { setOpt } from "./store";
import { $ } from "./util";

const episode = (n: number) => ({ ...item(`e${n}`, `Épisode ${n}`), url: `http://h/series/${n}` });
const LENGTH = 2400;
let at = 0;
let length = LENGTH;
const loaded: string[] = [];

/** The episode is at this second. */
function play(t: number): void {
  at = t;
  player.emit("time");
}
const card = () => texts("#next > b, #next > small > span").map((text) => text.replace("\u00a0", " "));
const intro = () => !$("#intro")!.hidden;

beforeAll(async () => {
  await desktop();
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  vi.spyOn(player, "time").mockImplementation(() => at);
  vi.spyOn(player, "duration").mockImplementation(() => length);
  vi.spyOn(player, "load").mockImplementation((what) => {
    player.item = what;
    loaded.push(what.name);
  });
});
beforeEach(() => {
  player.emit("state", { s: "idle", msg: "" });
  const series = item("s1", "La série", { type: "serie" });
  reset({ ch: [series] }, { epCtx: { series, list: [1, 2, 3].map(episode), i: 0 } });
  player.item = { id: "e1", name: "Épisode 1", url: "http://h/series/1", live: false };
  length = LENGTH;
  loaded.length = 0;
  at = 0;
});

test("the next episode is announced while the credits run, and comes when they end", async () => {
  for (const t of [2379, 2398.5]) play(t);
  expect(card()).toEqual([]);
  play(2380);
  expect(card()).toEqual(["dans 20 s", "Épisode 2"]);
  expect(afterEnd()).toBe(true);
  vi.advanceTimersByTime(19_000);
  expect([card()[0], loaded]).toEqual(["dans 1 s", []]);
  vi.advanceTimersByTime(1000);
  await vi.waitFor(() => expect(loaded).toEqual(["Épisode 2"]));
  expect(card()).toEqual([]);
});

test("an announcement that is refused isn't repeated, and nothing follows it", async () => {
  play(2395);
  expect(card()[0]).toBe("dans 5 s");
  await userEvent.keyboard("{Escape}");
  play(2396);
  expect([card(), afterEnd(), st.epCtx?.i]).toEqual([[], true, 0]);
  player.emit("state", { s: "idle", msg: "" });
  play(2390);
  expect(card()).toEqual([]);
});

test("nothing follows an episode with which the viewer wants to sleep", () => {
  st.epCtx!.i = 1;
  play(2385);
  expect(card()[0]).toBe("dans 15 s");
  sleepMenu();
  press("À la fin du film / de l'épisode");
  play(2386);
  expect(card()).toEqual([]);
  player.emit("ended");
  vi.advanceTimersByTime(20_000);
  expect([loaded, player.item]).toEqual([[], null]);
});

test("what follows an end without credits, by option and place", async () => {
  length = 250;
  play(240);
  expect(card()).toEqual([]);
  expect([afterEnd(), card()]).toEqual([true, ["dans 8 s", "Épisode 2"]]);
  press("Lire maintenant");
  await vi.waitFor(() => expect(loaded).toEqual(["Épisode 2"]));
  void setOpt("nextCountdown", false);
  afterEnd();
  await vi.waitFor(() => expect(loaded).toEqual(["Épisode 2", "Épisode 3"]));
  expect([card(), afterEnd()]).toEqual([[], false]);
  st.epCtx!.i = 0;
  void setOpt("autoNext", false);
  expect(afterEnd()).toBe(false);
  cancelCountdown();
});

test("the way past the opening titles shows for ten seconds, and leads behind them", () => {
  const shown = (...times: number[]) =>
    times.map((t) => {
      play(t);
      return intro();
    });
  expect(shown(1, 3, 12.9, 13.1, 20, 1, 3, 86)).toEqual([
    false,
    true,
    true,
    false,
    false,
    false,
    true,
    false,
  ]);
  const seek = vi.spyOn(player, "seek").mockImplementation(() => {});
  play(1);
  play(5);
  $("#intro")!.click();
  expect([seek.mock.calls, intro()]).toEqual([[[90]], false]);
  // The host's picture begins at a key frame before that place.
  expect(shown(1, 78)).toEqual([false, true]);
  Object.assign(player, { mode: "tx", tx: { t: 90 } });
  expect(shown(80)).toEqual([false]);
  Object.assign(player, { mode: "", tx: null });
  st.epCtx = null;
  expect(shown(1, 5)).toEqual([false, false]);
});
