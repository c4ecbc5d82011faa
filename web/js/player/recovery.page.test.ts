import { expect, test, vi } from "vitest";
import { sleep } from "../util";
import { control, film, item, live, p, picture, told, until, user } from "./fixture";

test("after an outage of 5 s the picture is back at the first retry", async () => {
  p.load(item(live()));
  await picture();
  await control.fail({ how: "hangup", user });
  await control.cut(user);
  await sleep(5000);
  const before = (await control.asked(user)).length;
  await control.heal(user);
  await picture();
  expect((await control.asked(user)).length).toBe(before + 1);
  expect(told("freeze").length).toBeGreaterThan(0);
  await until(() => p.state === "playing");
});

test("a film whose server is away for a while starts where it was asked to", async () => {
  await control.fail({ how: "hangup", user });
  p.load(item(film()), { pos: 40 });
  await until(() => p.fails === 2);
  expect(p.time()).toBe(40);
  p.seek(90);
  await until(() => p.fails === 3);
  await control.heal(user);
  await picture();
  expect(p.v.currentTime).toBeGreaterThanOrEqual(90);
});

test("a refusal is forgotten once the picture held for 15 s", async () => {
  const t0 = Date.now();
  const real = Date.now.bind(Date);
  vi.spyOn(Date, "now").mockImplementation(() => t0 + (real() - t0) * 8);
  await control.fail({ how: "refuse", status: 503, user, times: 1 });
  p.load(item(live()));
  await until(() => p.lastCode === 503);
  await until(() => !p.lastCode && !p.fails && p.state === "playing");
});
