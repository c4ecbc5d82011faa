/*
 * Checks what the player says and does when a provider refuses an account, a connection or one
 * channel, or sends a picture that can't be shown. Retries are cut to one for the whole file
 * through the shared options, so ordinary failures soon end in an error. Refusals for want of a
 * connection follow their own pauses and ignore that limit. What the account answers, and whether
 * another channel played lately, decides between waiting, blaming other devices and calling the
 * channel dead.
 */
import { afterAll, beforeAll, describe, expect, vi } from "vitest";
import { usedElsewhere } from "../../common/sources";
import { DEF_OPT, S } from "../store";
import type { Source } from "../types/catalog";
import type { PlayItem } from "../types/playback";
import { Player } from "./engine";
import { control, item, provider, samples, test, until } from "./fixture";

beforeAll(() => {
  // With these values failure 1 is retried and failure 2 ends in `over`, not in `waits`.
  Object.assign(S.o, { maxRetry: 1, infiniteRetry: false });
});
afterAll(() => {
  Object.assign(S.o, DEF_OPT);
});

describe.concurrent("a provider that refuses", () => {
  test("an account: the error says why, and a new try plays once it is accepted", async ({ on }) => {
    const { p, user, live, film, picture, told } = on;
    await control.fail({ how: "refuse", status: 403, user });
    p.load(item(live()));
    await until(() => p.state === "error");
    expect(p.msg).toBe(
      "Flux indisponible : accès refusé (identifiants, abonnement expiré ou trop de connexions simultanées)",
    );
    expect(told("fail")).toEqual([
      { id: live(), live: true, reason: "ts", code: 403, mode: "ts", fmt: "ts" },
    ]);
    await control.heal(user);
    // After giving up no restart is planned, so healing the provider isn't enough.
    p.reconnect();
    await picture();

    // The video element doesn't tell what a film's provider answers.
    await control.fail({ how: "refuse", status: 404, user });
    p.load(item(film()));
    await until(() => p.state === "error");
    expect(p.msg).toBe("Flux indisponible : chaîne ou contenu introuvable chez le fournisseur");
  });

  test("an account in use on another device is no broken channel", async ({ on }) => {
    const { p, user, url, live, picture, told } = on;
    const source: Source = { ...provider.account, id: user, kind: "xt", name: "", at: 1, h: url, u: user };
    S.srcs = [source];
    let ours = 0;
    // `ours` is read at each call, so setting it to 1 later changes the answer for the same
    // player.
    p.elsewhere = ({ id }) => usedElsewhere({ id, s: user, name: "", logo: "", group: "", tvg: "" }, ours);
    p.load(item(live()));
    await picture();
    p.stop();
    const other = new AbortController();
    // The player's own stream may still hold the connection just after `stop`, so the request is
    // repeated until it is accepted. It then stays open until `other.abort()`.
    await vi.waitFor(async () => {
      const { ok } = await fetch(live(), { signal: other.signal });
      if (!ok) throw new Error("the last stream isn't over yet");
    });
    p.load(item(live(samples.archive)));
    await until(() => p.state === "error");
    expect(p.msg).toBe("Flux indisponible : l'abonnement est utilisé sur un autre appareil");

    // Nor is one that this device records.
    ours = 1;
    p.load(item(live(samples.archive)));
    // The account is first asked at the second refusal. Its `false` sets `taken` to -1, and the
    // third refusal is the first whose message can say so.
    await until(() => p.fails > 2);
    expect(p.msg).toContain("Vos enregistrements ou vos autres lectures occupent l'abonnement");
    expect(told("dead")).toEqual([]);
    // The same where the account doesn't say how many connections it allows.
    source.u = `${user}-untold`;
    // `false` and `undefined` differ here: `look` turns the first into -1, this device's own use,
    // and the second into 0, not known.
    expect(await p.elsewhere({ id: "" } as PlayItem)).toBe(false);
    other.abort();
    p.reconnect();
    await picture();
  });

  test.for([
    [429, 3],
    [503, 2],
  ] as const)(
    "a channel (%s) while others play: it is out of service, but the first one is only waited for",
    async ([status, tries], { on: { p, user, live, told } }) => {
      await control.fail({ how: "refuse", status, user, times: 1 });
      p.load(item(live()));
      await until(() => p.fails);
      expect(p.msg).toBe("Le fournisseur refuse ce flux pour le moment – nouvel essai dans 1,5 s");
      await until(() => p.okId);
      expect(told("fail")).toEqual([]);
      // It has played for long when the viewer zaps.
      p.okAt -= 600_000;
      // A channel counts as playing for 180 s after `okAt`. Moved back by 600 s it would no longer
      // count, so playback has to keep renewing it.
      await until(() => Date.now() - p.okAt < 60_000);

      await control.fail({ how: "refuse", status, user });
      const other = live(samples.archive);
      p.load(item(other));
      await until(() => p.state === "error");
      expect(p.msg).toContain("Essai est hors service chez le fournisseur pour le moment");
      expect(told("dead")).toEqual([other]);
      // One refusal belongs to the first channel. The second is given up at its third 429, or
      // already at its second 503.
      expect((await control.asked(user)).filter((a) => a.status === status)).toHaveLength(1 + tries);
    },
  );

  // Without ffmpeg every channel of the sample provider has a picture that browsers show.
  test.skipIf(!provider.ffmpeg)(
    "a picture beside others that can't be shown: another version takes its place, else it says so",
    async ({ on: { user, live } }) => {
      // A player of its own, which the case has to dispose of itself.
      const p = new Player(document.createElement("video"), { quiet: true });
      p.load(item(live(samples.hevc)));
      await until(() => p.state === "error");
      expect(p.msg).toBe("Flux indisponible : format non pris en charge");
      expect(await control.asked(user)).toHaveLength(1);
      const said: string[] = [];
      p.on("warn", (text) => said.push(text));
      const hevc = live(samples.hevc);
      // The first two addresses can't be shown and are passed over silently. The third has index
      // 2, and as there is an `alt`, its name is `altNames[2 - 2]`.
      p.load(item(hevc, { alt: `${hevc}?2`, alts: [live()], altNames: ["Essai SD"] }));
      await until(() => p.state === "playing");
      expect(said).toEqual(["Chaîne de secours activée : Essai SD"]);
      p.dispose();
    },
  );
});
