/*
 * Plays streams whose picture freezes, whose clock jumps or whose sound can't be decoded, and
 * checks what the player tells and that a picture comes. The provider's fault is set before
 * loading and lifted before the next picture is awaited.
 */
import { expect, test, vi } from "vitest";
import { sleep } from "../util";
import { control, film, item, live, p, picture, provider, samples, told, until, user } from "./fixture";

test.each([
  ["channel", () => item(live()), 0, 500],
  ["film", () => item(film()), 17, 0],
])("a %s whose picture stands still under its sound starts again", async (_, make, pos, ms) => {
  await control.fail({ how: "freeze", ms, user });
  p.load(make(), { pos });
  await until(() => told("recover").length, 25_000);
  await control.heal(user);
  await picture();
  expect(told("recover")).toHaveLength(1);
});

test("after a standby a film goes on, but a paused one stays paused", async () => {
  p.load(item(film()), { pos: 40 });
  await picture();
  // Bound before the spy, so both offsets count from the true clock: 120 000 after 60 000 is a
  // further jump of one minute.
  const real = Date.now.bind(Date);
  const sleepFor = (ms: number) => vi.spyOn(Date, "now").mockImplementation(() => real() + ms);
  p.v.pause();
  sleepFor(60_000);
  await sleep(2200);
  expect(p.v.paused).toBe(true);
  expect(p.state).toBe("playing");

  await p.v.play();
  sleepFor(120_000);
  await until(() => p.msg === "Reconnexion après veille…");
  await picture();
  expect(p.v.currentTime).toBeGreaterThanOrEqual(40);
  expect(told("fail")).toEqual([]);
});

test.runIf(samples.ac3 && provider.ffmpeg)(
  "a channel with sound that browsers can't decode has its picture",
  async () => {
    p.load(item(live(samples.ac3)));
    await picture();
    await until(() => p.state === "playing");
    // Exactly one, though several events can report the same codec: `_silentSaid` holds back
    // repeats.
    expect(told("warn")).toEqual(["Son indisponible : codec audio non pris en charge."]);
  },
);
