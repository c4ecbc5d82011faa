import { expect, test, vi } from "vitest";
import { S } from "../store";
import { sleep } from "../util";
import { control, film, item, live, p, picture, provider, samples, told, until, user } from "./fixture";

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

test("a refused account ends in an error that says why, and a new try plays once it is accepted", async () => {
  Object.assign(S.o, { maxRetry: 1, infiniteRetry: false });
  await control.fail({ how: "refuse", status: 403, user });
  p.load(item(live()));
  await until(() => p.state === "error");
  expect(p.msg).toBe(
    "Flux indisponible : accès refusé (identifiants, abonnement expiré ou trop de connexions simultanées)",
  );
  expect(told("fail")).toEqual([{ id: live(), live: true, reason: "ts", code: 403, mode: "ts", fmt: "ts" }]);
  await control.heal(user);
  p.reconnect();
  await picture();

  // The video element doesn't tell what a film's provider answers.
  await control.fail({ how: "refuse", status: 404, user });
  p.load(item(film()));
  await until(() => p.state === "error");
  expect(p.msg).toBe("Flux indisponible : chaîne ou contenu introuvable chez le fournisseur");
});

test("a channel refused while others play is out of service; the first one is only waited for", async () => {
  await control.fail({ how: "refuse", status: 503, user, times: 1 });
  p.load(item(live()));
  await until(() => p.fails);
  expect(p.msg).toBe("Le fournisseur refuse ce flux pour le moment – nouvel essai dans 1,5 s");
  await picture();
  expect(told("fail")).toEqual([]);

  await control.fail({ how: "refuse", status: 503, user });
  const other = live(samples.archive);
  p.load(item(other));
  await until(() => p.state === "error");
  expect(p.msg).toContain("Essai est hors service chez le fournisseur pour le moment");
  expect(told("dead")).toEqual([other]);
  expect((await control.asked(user)).filter((a) => a.status === 503)).toHaveLength(3);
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

test.each([".ts", ".m3u8"])("a provider that answers nothing (%s) is asked again", async (ext) => {
  S.o.stall = 1;
  await control.fail({ how: "silence", user, times: 1 });
  p.load(item(live(samples.live, ext)));
  await picture();
  expect(told("recover")).toEqual(["stall"]);
});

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
    expect(told("warn")).toEqual(["Son indisponible : codec audio non pris en charge."]);
  },
);
