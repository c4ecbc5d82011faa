/*
 * Drives the television player through remote keys and checks what the viewer sees on the page and
 * what the host is told. Keys take effect at once through key() and back(), while streams, retries
 * and timers need a wait; a run of presses without an await therefore meets one unchanged stream.
 * Host functions are stubbed as globals, and a test that stubs them has to undo it, or the next
 * title would show their buttons and messages.
 */
import { expect, test, vi } from "vitest";
import { S } from "../../../web/js/store";
import { sleep } from "../../../web/js/util";
import {
  account,
  channel,
  control,
  film,
  kinds,
  on,
  play,
  provider,
  samples,
  soon,
  tv,
  until,
  video,
} from "./fixture";
import { say } from "./osd";

/** The keys of the remote, one after the other. */
const press = (...keys: string[]) => {
  // Repeat 0 makes it a fresh press: held keys are dropped for OK, play and menu, and make jumps
  // grow.
  for (const key of keys) tv.key(key, 0);
};
const over = (name: string) => !!document.querySelector(`.tvp .with-${name}`);

test("no arrow throws away a pause, a button or a list, and OK goes on with what was paused", async () => {
  const list = [1, 2, 3].map((num) => channel(samples.live, { id: `c${num}` }));
  play(list[1]!, { list, tshift: true });
  await until("ok");
  press("play");
  expect([video().paused, over("pause")]).toEqual([true, true]);
  press("ok");
  expect([video().paused, over("btns")]).toEqual([false, false]);

  // OK selects the first button, and move() stops at the last one, so nine steps land there
  // however many there are.
  press("ok", ...Array<string>(9).fill("right"));
  // It brings a button, which is yet to be seen.
  vi.stubGlobal("__andRecToggle", vi.fn());
  // press() runs the button as it was drawn. In a list built anew, the recording button would have
  // shifted the rest, and the same place would hold the one before "Son et image".
  press("ok");
  vi.unstubAllGlobals();
  expect(document.querySelector(".tvp aside.on h2")!.textContent).toBe("Son et image");
  press("menu");

  // The buttons don't name play, so it falls through to the playing scene and pauses. Right goes
  // from place 0 to 1, "Programme"; down and up only restart the bar's timer and don't zap.
  press("ok", "play", "right", "down", "up");
  expect([video().paused, over("btns")]).toEqual([true, true]);
  expect(document.querySelector(".tvp .acts .f")!.textContent).toBe("Programme");
  // Once the list is open, right and left do nothing: a list has no fallback to the keys of the
  // playing scene.
  press("left", "ok", "right", "left", "down");
  expect(document.querySelector(".tvp aside.on .f")!.textContent).toContain("Chaîne");
  expect(over("bar")).toBe(false);
  expect([video().paused, kinds()]).toEqual([true, ["ok"]]);
  press("ok");
  expect(await until("zap")).toEqual({ t: "zap", id: "c3" });
});

test("a channel that another device sent has no list to open", async () => {
  play(channel());
  await until("ok");
  press("left");
  expect(document.querySelector(".tvp aside.on")).toBeNull();
});

test("a programme to come opens its menu, and a recording that is watched isn't ended by a zap", async () => {
  const list = [1, 2].map((num) => channel(samples.live, { id: `c${num}` }));
  const run = vi.fn();
  const acts = ["Annuler", "Regarder"].map((l) => ({ l, d: "", run: () => run(l) }));
  vi.stubGlobal("__andGuide", () => ["jeu. 21:00 – 22:00   Film"]);
  vi.stubGlobal("__andGuideMenu", () => ({ title: "Film", at: 1, acts }));
  const room = vi.fn(() => false);
  vi.stubGlobal("__andRoom", room);
  play({ ...list[0]!, relay: true }, { list });
  // Names and titles stay as they are in other languages.
  const side = () => document.querySelector(".tvp aside.on h2 > [translate=no]")?.textContent;
  press("right", "ok");
  const menu = side();
  // A short Back goes one list back, to the guide under the channel's name.
  tv.back(false);
  expect([menu, side()]).toEqual(["Film", list[0]!.name]);
  // The first OK opens the menu again, the second takes the act at place 1, "Regarder".
  press("ok", "ok");
  expect([run.mock.calls, tv.open()]).toEqual([[["Regarder"]], true]);

  const said = () => document.querySelector(".tvp .say.on")?.textContent ?? "";
  const why = "Un adulte peut arrêter l'enregistrement";
  vi.stubGlobal("__andRecToggle", () => why);
  press("rec");
  expect(said()).toBe(why);
  press("up");
  // Nothing was awaited since play, so not even "ok" has been told yet.
  expect([kinds(), said()]).toEqual([[], expect.stringContaining("Vous regardez l'enregistrement")]);
  room.mockReturnValue(true);
  press("up");
  expect(await until("zap")).toEqual({ t: "zap", id: "c2" });
  vi.unstubAllGlobals();

  play({ ...list[0]!, relay: true }, { list: [list[0]!] });
  // A relayed channel with fewer than two in its list gets the message in place of a list.
  press("left");
  expect([side(), said()]).toEqual([undefined, expect.stringContaining("Vous regardez l'enregistrement")]);
});

test("a message goes after its time, though what is on was chosen in the guide meanwhile", async () => {
  vi.stubGlobal("__andGuide", () => ["▶ jeu. 21:00 – 22:00   Film"]);
  vi.stubGlobal("__andGuidePick", () => "");
  play(channel());
  say("Retiré des favoris", 200);
  press("right", "ok");
  const said = () => !!document.querySelector(".tvp .say.on");
  expect(said()).toBe(true);
  // The wait gives up after a second by default, so a message whose timer was lost fails here.
  await vi.waitFor(() => expect(said()).toBe(false));
  vi.unstubAllGlobals();
});

test("while the provider keeps one waiting, OK tries again, and what went wrong has no banner over it", async () => {
  await control.fail({ how: "refuse", status: 458, user: on.user });
  play(channel());
  const asked = async () => (await control.asked(on.user)).length;
  // After the second refusal the next attempt is 5 s away.
  await soon(async () => (await asked()) === 2);
  // OK tries again only in the phase that waits; while the title still loads it would bring up the
  // buttons.
  await soon(() => document.querySelector(".tvp .mid small"));
  press("ok");
  await soon(async () => (await asked()) === 3);
  const [, second, third] = await control.asked(on.user);
  // Less than the 5 s pause between the two shows that the key, not the timer, made the third
  // request.
  expect(third!.at - second!.at).toBeLessThan(5000);
  await control.heal(on.user);
  await until("ok");

  Object.assign(S.o, { maxRetry: 1 });
  play(channel(0, { url: `${provider.url}/live/${on.user}/${account.p}/999999.ts` }));
  expect(over("bar")).toBe(true);
  await until("dead");
  // The bar that came with the opening is hidden on an error; one with buttons in use would stay.
  expect(over("bar")).toBe(false);
});

test("an episode's opening is skipped by OK for 10 s, and then by a button of the bar", async () => {
  const episode = film({ id: "s1:2", type: "serie" });
  play(episode, { introSkip: 60 });
  await soon(() => over("intro"));
  const begun = Date.now();
  await soon(() => !over("intro"));
  // The offer is counted in seconds up to 10; the rest is slack for a slow start.
  expect(Date.now() - begun).toBeLessThan(20_000);
  press("ok");
  expect(video().paused).toBe(true);
  // Down goes from the film's line (-1) to button 0, right to button 1, which seeks to 60 while
  // the opening lasts.
  press("down", "right", "ok");
  await soon(() => video().currentTime >= 60);

  play(episode, { introSkip: 60 });
  await soon(() => over("intro"));
  press("ok");
  await soon(() => video().currentTime >= 60);
});

test("a language menu that was opened early holds up no subtitles, and keeps its selection when they come", async () => {
  let found!: (info: unknown) => void;
  vi.stubGlobal("__andLeft", () => 1);
  play(film({ vost: true, osq: { query: "Film" } }), { vostFr: true, osKey: "key" });
  vi.stubGlobal("appx", { webReq: vi.fn() });
  // Set after play and removed right after the keys, so it is the menu that asks. The answer is
  // held until found() is called.
  vi.stubGlobal("tx", { probe: () => new Promise((done) => (found = done)) });
  press("menu", "down");
  vi.stubGlobal("tx", undefined);
  const selected = () => document.querySelector(".tvp aside.on .f b")?.textContent;
  expect(selected()).toBe("Chercher en ligne…");
  await until("perf");
  // The new track redraws the list; the selection finds its row again by name, not by place.
  found({ ok: true, subs: [{ codec: "subrip", lang: "fra", title: "" }] });
  await soon(() => document.querySelector(".tvp .say.on")?.textContent?.startsWith("Sous-titres"));
  expect(selected()).toBe("Chercher en ligne…");
  vi.unstubAllGlobals();
});

test("subtitles found online don't take the place of what the viewer turned to meanwhile", async () => {
  const answers: ((answer: unknown) => void)[] = [];
  vi.stubGlobal("appx", { webReq: () => new Promise((done) => answers.push(done)) });
  const data = ["Un", "Deux"].map((release) => ({ attributes: { files: [{ file_id: 1 }], release } }));
  const answer = async () => {
    // Takes the newest request, so of two searches the later is answered first.
    answers.pop()!({ ok: true, status: 200, body: JSON.stringify({ data }) });
    await sleep(50);
  };
  const selected = () => document.querySelector(".tvp aside.on .f b")?.textContent;
  play(film({ osq: { query: "Film" } }), { osKey: "key" });
  // He does without.
  press("menu", "down", "ok", "up", "ok");
  await answer();
  expect(selected()).toBe("Aucun");
  // He has asked twice, and chooses among the first ones.
  press("down", "ok", "ok");
  await answer();
  press("down");
  await answer();
  expect(selected()).toBe("Deux");
  vi.unstubAllGlobals();
});

test("while the credits run, OK goes on with the next episode, and Back lets this one end", async () => {
  const episode = film({ id: "s1:2", type: "serie" });
  const announced = () => !!document.querySelector(".tvp .follow.on");
  const asked = { pos: provider.length - 15, hasNext: true, next: { name: "S1 E3" } };
  // Positions are reported along the way, and their number depends on timing.
  const ends = () => kinds().filter((t) => t !== "pos");
  play(episode, asked);
  await soon(announced);
  press("ok");
  expect([ends(), announced()]).toEqual([["ended"], false]);

  on.told = [];
  play(episode, asked);
  await soon(announced);
  // Back only refuses the next episode here: the title stays open and runs to its own end.
  tv.back(false);
  expect([tv.open(), announced()]).toEqual([true, false]);
  press("right");
  await until("closed");
  expect(ends()).toEqual(["closed"]);
  // A precision of -1 allows a difference of less than 5 s.
  expect(on.told.findLast((e) => e.t === "pos")).toMatchObject({ pos: expect.closeTo(provider.length, -1) });
});
