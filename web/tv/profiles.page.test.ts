import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import { page } from "vitest/browser";
import "../../test/tvshell";
import "../css/tv.css";
import { choose, entries } from "../../test/choose";
import { read } from "../../test/read";
import { sharedWhen } from "../common/people/account";
import { newPin } from "../js/lib/pin";
import { MINUTE } from "../js/lib/units";
import type { CatalogItem } from "../js/types/catalog";
import type { Profile } from "../js/types/state";
import { $, draw, html } from "../js/util";
import { C } from "./ctx";
import { D, opt, reindex, S, setOpt, setPos, toggleFav } from "./data";
import { installGate } from "./main/gate";
import {
  askPin,
  cur,
  curfewBlocked,
  curId,
  installProfiles,
  manageProfiles,
  newProfile,
  onSwitch,
  parentRows,
  pickAvatar,
  pickProfile,
  profiles,
  relock,
  setupPin,
  switchTo,
  unlock,
  unlocked,
} from "./profiles";
import { type Row, rowsOf } from "./settingrows";
import { back, depth, popLayer, Screen, setBase } from "./ui";

/** What the user types into the fields that open, in turn; after that he goes back. */
const typed: string[] = [];
/**
 * The labels of the prompts so far, in order. Some tests empty it midway to look at the next
 * prompts alone.
 */
const asked: string[] = [];
const press = (...keys: string[]) => {
  for (const key of keys) globalThis.__tvKey(key, 0);
};
const said = () => read($("#toast"));

/**
 * An adult without a lock unless `more` says otherwise.
 */
const person = (id: string, more: Partial<Profile> = {}): Profile => ({
  id,
  name: id,
  color: "#3da9ff",
  ...more,
});
/**
 * Replaces all profiles and makes the first one current, without going through switchTo() and its
 * codes.
 */
const family = (...list: Profile[]) => Object.assign(S.o, { gProfiles: list, gProf: list[0]!.id });
const item = (id: string, group: string): CatalogItem => ({
  id,
  group,
  name: id,
  logo: "",
  tvg: "",
  url: `http://tv.test/${id}`,
});

beforeAll(() => {
  globalThis.VynAndroid = {
    prompt(id: string, json: string) {
      // Answers only after prompt() has returned, as a real keyboard would.
      setTimeout(() => {
        // Told with the answer: until that is there, a key asks nothing else.
        asked.push(JSON.parse(json).label);
        // With nothing left in the queue the answer is null, which stands for going back.
        globalThis.__andPrompt(id, typed.shift() ?? null);
      });
    },
  } as unknown as typeof globalThis.VynAndroid;
  installProfiles();
  installGate();
});
beforeEach(async () => {
  draw(document.body, html`<main id="view"></main><div id="layers"></div><div id="toast"></div>`);
  setBase(new Screen($("#view")!));
  // Closes windows that an earlier test left open, down to the base screen.
  while (depth() > 1) popLayer();
  // Emptied in place, because the prompt above holds on to these same arrays.
  asked.length = typed.length = 0;
  // Wrong codes are counted in local storage; what is left from one test would lock the next.
  localStorage.removeItem("vyn_pinlock");
  S.pin = await newPin("2580");
  S.srcs = [{ id: "a", kind: "m3u", name: "", at: 0, on: true }];
  S.ch = [item("a", "Infos"), item("b", "Soirées")];
  Object.assign(S, { lock: [], tvPd: {}, fav: [], tvh: [], pos: {} });
  Object.assign(S.o, {
    gProfEd: [],
    kidsMode: false,
    curfew: false,
    curfewAll: false,
    cfSkip: 0,
    unlockMin: 30,
  });
  family(person("p0"));
  // Ends an unlocking that a previous test may have left running.
  relock();
});

test("five wrong codes, in one window or in several, close the door for a minute", async () => {
  // The clock can be moved by hand but also runs on by itself; otherwise the timeout in the prompt
  // would never fire.
  vi.useFakeTimers({ shouldAdvanceTime: true });
  // What can't be a code was sent by mistake.
  typed.push("1111", "", "12", "2222");
  expect(await askPin("Code PIN du salon")).toBe(false);
  // The first prompt and one repeat for each of the four answers; the fifth finds an empty queue
  // and ends it. Only two answers had the form of a code, so 5 - 2 leaves 3 tries.
  expect(asked).toEqual(["Code PIN du salon", ...Array(4).fill("Code incorrect. Réessayez.")]);
  expect(said()).toBe("Code incorrect (3 essais restants)");

  // The count goes on in a new window: two more make four wrong codes, and one try is left.
  typed.push("3333", "4444");
  await askPin();
  expect(said()).toBe("Code incorrect (1 essai restant)");
  typed.push("5555");
  // Not awaited yet, since the fifth wrong code opens a question that must be answered first.
  const last = askPin();
  // Whoever has lost the code finds the way out there.
  await vi.waitUntil(() => $(".layer .f b")?.textContent === "Je réessaierai plus tard");
  press("ok");
  expect([await last, said()]).toEqual([false, "5 codes erronés : verrouillé 60 secondes"]);

  typed.push("2580");
  // 58 of the 60 seconds, so the message names 1 or 2, depending on how much real time has passed
  // as well.
  vi.advanceTimersByTime(58_000);
  // The right code is still in the queue, which proves that no prompt was opened during the lock.
  expect([await askPin(), typed.length]).toEqual([false, 1]);
  expect(said()).toMatch(/^Trop d'essais : réessayez dans [12] s$/);
  // Now 61 seconds are over, and the code left in the queue is accepted.
  vi.advanceTimersByTime(3000);
  expect(await askPin()).toBe(true);

  // A clock that was a year ahead must not lock for a year.
  localStorage.setItem("vyn_pinlock", JSON.stringify({ n: 0, until: Date.now() + 365 * 24 * 60 * MINUTE }));
  expect(await askPin()).toBe(false);
  // A little more than a minute is enough, although the stored end lies a year ahead.
  vi.advanceTimersByTime(61_000);
  // Spaces around the code don't matter.
  typed.push(" 2580 ");
  expect(await askPin()).toBe(true);
  vi.useRealTimers();
});

test("a new code wants the old one, 4 to 8 digits, and the same again", async () => {
  // The rows build on each other: the fourth sets a new code, which the fifth has to give as the
  // old one before it restores the first.
  for (const [answers, message] of [
    [["1111"], "Code incorrect (4 essais restants)"],
    [["2580", "123"], "Le code doit contenir 4 à 8 chiffres"],
    [["2580", "1234", "1243"], "Les deux codes ne correspondent pas"],
    [["2580", "12345678", "12345678"], "Code PIN enregistré"],
    [["12345678", "2580", "2580"], "Code PIN enregistré (aussi sur vos autres appareils)"],
  ] as const) {
    // True only for the last row, whose message therefore also speaks of the other devices.
    sharedWhen(() => answers[1] === "2580");
    // Drops whatever the previous row left unused before the new answers go in.
    typed.splice(0, 9, ...answers);
    await setupPin();
    expect(said()).toBe(message);
  }
  // What is stored is a short prefix and 64 hexadecimal digits, not the code itself.
  expect(S.pin).toMatch(/^[\da-z]{1,8}:[\da-f]{64}$/);
  typed.push("2580");
  expect(await askPin()).toBe(true);
});

test("a face is chosen among all that there are, by its name", async () => {
  // A fixed size, because the test measures whether the faces fit.
  await page.viewport(1920, 1080);
  const chosen = pickAvatar();
  await vi.waitFor(() => expect($(".faces .f b")?.textContent).toBe("Initiales"));
  const list = $(".faces .pfs")!;
  // Everything is visible without scrolling; one pixel is allowed for rounding.
  expect(list.scrollHeight).toBeLessThanOrEqual(list.clientHeight + 1);
  press("right", "right");
  expect($(".faces .f b")!.textContent).toBe("Panda");
  press("ok");
  expect([await chosen, cur().av]).toEqual([true, "🐼"]);
});

test("each profile finds its own again, and nothing of the others", async () => {
  const switched = vi.fn();
  onSwitch(switched);
  family(person("p0"), person("p1"));
  reindex();
  toggleFav("a");
  setPos("http://tv.test/film", 100, 200);
  Object.assign(S, { tvh: ["a"], tvHid: { live: ["Soirées"], film: [], serie: [] } });
  reindex();
  // Watched on his phone.
  void setOpt("lastFrom", { id: "a", at: 1 });
  void setOpt("tvRecentQ", ["dune"]);
  // Everything that should belong to one profile, gathered in a fixed order so that two moments
  // can be compared at once.
  const own = () => [
    ...[S.fav, Object.keys(S.pos), S.tvh, D.live.map((c) => c.id), Object.keys(opt("gFavAt"))],
    ...[opt("lastFrom")?.id, opt("tvRecentQ")],
  ];
  const mine = own();
  // Only channel "a" is live here, because this profile has hidden the group of "b".
  expect(mine).toEqual([["a"], ["http://tv.test/film"], ["a"], ["a"], ["a"], "a", ["dune"]]);

  // Unlocked on purpose: the switch must end that, as the next check shows.
  typed.push("2580");
  await unlock();
  expect(await switchTo("p1")).toBe(true);
  // The other profile starts empty and sees both channels, since the hidden group isn't his.
  expect([own(), cur().id, unlocked()]).toEqual([[[], [], [], ["a", "b"], [], undefined, []], "p1", false]);
  expect(switched).toHaveBeenCalledOnce();
  toggleFav("b");
  await switchTo("p0");
  expect(own()).toEqual(mine);
  // A second visit, to see that his own favourite was kept as well and not just the first
  // profile's data.
  await switchTo("p1");
  expect(S.fav).toEqual(["b"]);
});

// Each row gives the profile one leaves, the one to enter, the mode for children, and the codes
// expected in that order. Entering a child's profile asks nothing; leaving one does.
test.each<[from: Partial<Profile>, to: Partial<Profile>, kidsMode: boolean, labels: string[]]>([
  [{}, {}, false, []],
  [{}, { kids: true }, false, []],
  [{ kids: true }, { kids: true }, false, ["Code PIN pour quitter le profil enfant"]],
  [{}, {}, true, ["Code PIN pour quitter le profil enfant"]],
  [{}, { lock: true }, false, ["Code PIN du profil « p1 »"]],
  [
    { kids: true },
    { lock: true },
    false,
    ["Code PIN pour quitter le profil enfant", "Code PIN du profil « p1 »"],
  ],
])("from %o to %o, mode for children %s: %j", async (from, to, kidsMode, labels) => {
  family(person("p0", from), person("p1", to));
  Object.assign(S.o, { kidsMode });
  // All but the last code are right.
  typed.push(...labels.slice(1).map(() => "2580"));
  expect(await switchTo("p1")).toBe(!labels.length);
  expect([asked, curId()]).toEqual([labels, labels.length ? "p0" : "p1"]);
  // Now there is a code for each prompt. In rows without labels the switch has already happened,
  // and doing it again still answers true.
  typed.push(...labels.map(() => "2580"));
  expect(await switchTo("p1")).toBe(true);
});

test("at the start a locked profile isn't open to whoever finds it, and nothing plays before", async () => {
  family(person("p0", { lock: true }), person("p1", { kids: true }));
  const play = vi.fn();
  // Waits until the profile of this name has the focus in the window that asks who is watching.
  const shown = (name: string) => vi.waitUntil(() => $(".pf-who .on .f b")?.textContent === name);
  const chosen = C.askProfile();
  void C.gate(play);
  await shown("p0");
  // OK and Back must both end at the code of the locked profile. Nothing is queued, so each prompt
  // is cancelled and the window stays.
  for (const way of [() => press("ok"), back]) {
    way();
    await vi.waitUntil(() => asked.length);
    // Takes the labels out as well, so that the next round waits for a fresh prompt.
    expect(asked.splice(0)).toEqual(["Code PIN du profil « p0 »"]);
  }
  // The keys for search and guide close all windows.
  const first = $(".pf-who")!;
  popLayer();
  // The question comes again at once.
  await vi.waitUntil(() => !first.isConnected);
  await shown("p0");
  expect(play).not.toHaveBeenCalled();
  // The child's profile has no lock, so it opens without a code and playing may begin.
  press("right", "ok");
  await chosen;
  expect([curId(), asked]).toEqual(["p1", []]);
  await vi.waitUntil(() => play.mock.calls.length);
});

test("what is unlocked stays so until the last time is over, also when the television slept", async () => {
  vi.useFakeTimers({ shouldAdvanceTime: true });
  S.lock = ["Soirées"];
  reindex();
  const seen = () => D.live.length;
  expect(seen()).toBe(1);
  // One code for each of the two calls to unlock().
  typed.push("2580", "2580");
  await unlock();
  expect(seen()).toBe(2);
  vi.advanceTimersByTime(10 * MINUTE);
  await unlock();
  // 39 minutes after the first code but 29 after the second: the second one has renewed the 30
  // minutes.
  vi.advanceTimersByTime(29 * MINUTE);
  expect(seen()).toBe(2);
  // Moves the clock without running timers, as in a television that slept. At 41 minutes the
  // renewed time, which ended at 40, is over, and the minute event makes that take effect.
  vi.setSystemTime(Date.now() + 2 * MINUTE);
  window.dispatchEvent(new Event("vyn:minute"));
  expect(seen()).toBe(1);

  typed.push("2580");
  await unlock();
  expect(unlocked()).toBe(true);
  // The account brings another code.
  S.pin = await newPin("1234");
  // An unlocking holds only for the code it was given with, so a different S.pin ends it at once.
  expect(unlocked()).toBe(false);
  vi.useRealTimers();
});

test("hours without television", async () => {
  const at = (time: string) => new Date(`2026-05-12T${time}:00`);
  // Sets the hours and returns those of the given times that are blocked.
  const blocked = (from: string, to: string, ...times: string[]) => {
    Object.assign(S.o, { curfew: true, curfewFrom: from, curfewTo: to });
    return times.filter((time) => curfewBlocked(at(time)));
  };
  family(person("p0", { kids: true }));
  // A span across midnight: the minute before the end is still blocked, the end itself is not.
  expect(blocked("21:00", "07:00", "20:59", "23:30", "06:59", "07:00")).toEqual(["23:30", "06:59"]);
  expect(blocked("09:00", "17:00", "12:00", "17:00")).toEqual(["12:00"]);
  // The same start and end block nothing, rather than the whole day.
  expect(blocked("08:00", "08:00", "08:00", "20:00")).toEqual([]);
  // The start can't be read as a time. Midnight is blocked and 21:45 isn't, as if the span began
  // at 00:00.
  expect(blocked("21h30", "07:00", "00:00", "21:45")).toEqual(["00:00"]);

  // Adults only when it holds for all; one who gave the code has six hours.
  family(person("p0"));
  expect(blocked("21:00", "07:00", "23:00")).toEqual([]);
  Object.assign(S.o, { curfewAll: true, cfSkip: at("21:10").getTime() });
  // The code was given at 21:10, so 21:05 lies before the free time and 23:00 within it.
  expect(blocked("21:00", "07:00", "21:05", "23:00")).toEqual(["21:05"]);
  // One minute after the six hours, which ended at 03:10.
  expect(curfewBlocked(new Date("2026-05-13T03:11:00"))).toBe(true);
  family(person("p0"), person("p1"));
  // The free time belongs to the profile that gave the code: the first still has it, the second,
  // after the switch, does not.
  expect(curfewBlocked(at("23:00"))).toBe(false);
  await switchTo("p1");
  expect(curfewBlocked(at("23:00"))).toBe(true);
});

test("where there are only children, one becomes an adult's again behind the code; beside an adult none does", async () => {
  // Opens the choice of profiles, notes its entries and the rows for parents, and closes it again.
  const offered = async (start = false) => {
    void pickProfile(start);
    await vi.waitUntil(() => entries().length);
    const there = [entries(), rowsOf(parentRows()).map((row) => (row as Row).l)];
    popLayer();
    // The old entries must be gone, or the next call would read them as its own.
    await vi.waitUntil(() => !entries().length);
    return there;
  };
  family(person("p0", { kids: true }), person("p1"));
  expect(await offered()).toEqual([["p0", "p1"], []]);
  family(person("p0", { kids: true }));
  expect(await offered()).toEqual([["p0", "Gérer les profils…"], ["Gérer les profils"]]);
  // In the choice at the start, managing isn't offered even to a lone child's profile.
  expect((await offered(true))[0]).toEqual(["p0"]);

  typed.push("2580");
  void pickProfile();
  for (const label of ["Gérer les profils…", "p0", "Passer en profil adulte"]) await choose(label);
  await vi.waitFor(() => expect(cur().kids).toBe(false));
  // A single code covers the whole way from the list to the change.
  expect(asked).toEqual(["Code PIN pour gérer les profils"]);
});

test("profiles are made, changed and removed, and the account hears of it", async () => {
  typed.push("  Léa  ");
  const made = newProfile();
  await choose("Enfant");
  await choose("Non");
  expect(await made).toBe(true);
  const lea = profiles()[1]!;
  // The name is trimmed, and the new id is noted in gProfEd.
  expect([lea.name, lea.color, lea.kids, opt("gProfEd")]).toEqual(["Léa", "#3da9ff", true, [lea.id]]);

  // Goes through one entry of the managing window; each time the code is asked again.
  const change = async (label: string) => {
    typed.push("2580");
    const done = manageProfiles(profiles()[1]);
    await choose(label);
    return done;
  };
  // Emptied to see what the next change adds: turning a child's profile into an adult's adds
  // nothing there, but kidsAt gets a later time.
  S.o = { ...S.o, gProfEd: [] };
  await change("Passer en profil adulte");
  const grown = profiles()[1]!;
  expect([grown.kids, grown.kidsAt! > lea.kidsAt!, opt("gProfEd")]).toEqual([false, true, []]);
  expect(S.profiles[1]).toEqual({
    id: lea.id,
    name: "Léa",
    color: lea.color,
    kids: false,
    kidsAt: grown.kidsAt,
  });
  await change("Verrouiller ce profil (code PIN)");
  expect(profiles()[1]!.lock).toBe(true);

  // The first one is greeted by its new name, whatever device gave it the old one.
  void setOpt("greetName", profiles()[0]!.name);
  // The first answer is the code, the second the new name.
  typed.push("2580", "Zoé");
  const renamed = manageProfiles(profiles()[0]);
  await choose("Renommer");
  await renamed;
  expect([profiles()[0]!.name, opt("greetName")]).toEqual(["Zoé", "Zoé"]);

  // The first profile, and the one who watches, stay.
  typed.push("2580");
  void manageProfiles(profiles()[0]);
  await vi.waitUntil(() => entries().length);
  expect(entries()).not.toContain("Supprimer ce profil");
  popLayer();
  // Still pending here, because the removal asks for a confirmation before it ends.
  const gone = change("Supprimer ce profil");
  await choose("Supprimer");
  await gone;
  expect([profiles().length, S.profiles.length]).toEqual([1, 1]);
});
