import { expect, test } from "vitest";
import { S } from "../store";
import { control, film, item, live, p, picture, samples, told, until, user } from "./fixture";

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
  await until(() => p.okId);
  expect(told("fail")).toEqual([]);

  await control.fail({ how: "refuse", status: 503, user });
  const other = live(samples.archive);
  p.load(item(other));
  await until(() => p.state === "error");
  expect(p.msg).toContain("Essai est hors service chez le fournisseur pour le moment");
  expect(told("dead")).toEqual([other]);
  expect((await control.asked(user)).filter((a) => a.status === 503)).toHaveLength(3);
});

test.each([".ts", ".m3u8"])("a provider that answers nothing (%s) is asked again", async (ext) => {
  S.o.stall = 1;
  await control.fail({ how: "silence", user, times: 1 });
  p.load(item(live(samples.live, ext)));
  await picture();
  expect(told("recover")).toEqual(["stall"]);
});
