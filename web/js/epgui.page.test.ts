/*
 * Checks the guide dialog, the panel under the player and the reminders on a real page with a
 * fixed date. Each test starts from one channel, one source and the same evening of programmes,
 * then opens the guide or moves the clock and reads what is on the page. Guide times lie an hour
 * before shown times: `replay` and `toggleReminder` take guide time, while `openGuide` takes shown
 * time. That is why many calls subtract an `HOUR`.
 */
import { afterEach, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { desktop, item, press, reset, texts } from "../../test/desktop";
import { read } from "../../test/read";
import { holdGuide } from "../common/guide/programmes";
import { provide } from "./app/ctx";
import { setCatalogue, st } from "./app/state";
import { player } from "./app/video";
import { drawNow, tell } from "./changes";
import { clock } from "./clock";
import { checkReminders, openGuide, replay, toggleReminder } from "./epgui";
import { HOUR } from "./lib/units";
import { boot, opt, S, setOpt } from "./store";
import type { CatalogItem, Source } from "./types/catalog";
import { $, $$ } from "./util";

/** Ten in the evening. */
const NOW = new Date(2026, 4, 12, 22).getTime();
const c = item("x1", "Une", { group: "Général", tvg: "une", arch: 1, ad: 3 });
const source: Source = { id: "a", kind: "xt", name: "", at: 0, h: "http://h", u: "u", p: "p", tz: "UTC" };

/** Programmes of an hour each, by when they are shown. The guide is an hour early. */
const EVENING: [hour: number, title: string][] = [
  [-3, "Hier soir"],
  [-0.5, "Le film"],
  [1, "La nuit"],
  [3, "Demain"],
];
/**
 * The number is the shown start in hours from `NOW`. "Le film" at -0.5 is stored from 20:30 to
 * 21:30 and, with the offset of 1, shown from 21:30 to 22:30, so it is on at ten.
 */
function hold(list: typeof EVENING): void {
  const programmes = list.map(([h, t]) => ({ s: NOW + (h - 1) * HOUR, e: NOW + h * HOUR, t }));
  holdGuide({ E: { une: programmes }, N: {}, I: {} });
}
/**
 * Drawn at once, so that the panel can be read on the next line.
 */
function watch(cur: CatalogItem | null): void {
  st.cur = cur;
  tell("playing");
  drawNow();
}
const plan = vi.fn();
/** How long the page has been open at the least, ms. */
let open = 60_000;

const text = (id: string) => read($(`#${id}`));
const rowOf = (title: string) => $$("#gl2 li").find((li) => li.textContent?.includes(title));
/**
 * Icon buttons are known by their title; "Revoir" and "Direct" have none and are known by their
 * text.
 */
const buttons = (title: string) => $$("button", rowOf(title)).map((b) => b.title || b.textContent);
const use = (title: string, button: string) =>
  userEvent.click($$("button", rowOf(title)).find((b) => (b.title || b.textContent) === button)!);

beforeAll(async () => {
  // The real function is taken before the spy replaces it; otherwise the mock would call itself
  // without end.
  const { now } = performance;
  vi.spyOn(performance, "now").mockImplementation(() => now.call(performance) + open);
  await desktop();
  // Nothing is loaded; what would have played can be read from `player.item`.
  vi.spyOn(player, "load").mockImplementation((what) => {
    player.item = what;
  });
});
beforeEach(() => {
  // Only `Date` is faked. Real timers go on, so waiting and user events still work.
  vi.useFakeTimers({ toFake: ["Date"], now: NOW });
  reset({ srcs: [source], ch: [c] });
  Object.assign(S.o, { epgOffset: 1 });
  hold(EVENING);
});
afterEach(() => {
  globalThis.rec = undefined;
  player.item = null;
  vi.useRealTimers();
});

it("offers for each programme what its time allows", async () => {
  openGuide(c);
  expect(text("gt")).toBe("Guide – Une (replay 3 j)");
  expect($$("#gdays button").map((b) => b.textContent)).toEqual(["Aujourd'hui", "mer. 13 mai"]);
  expect(["Hier soir", "Le film", "La nuit"].map(buttons)).toEqual([["Revoir"], ["Direct"], ["Me rappeler"]]);
  await use("Hier soir", "Revoir");
  // The provider's archive has it where it is shown.
  const start = new Date(NOW - 3 * HOUR)
    .toISOString()
    .slice(0, 16)
    .replace("T", ":")
    .replace(/:(\d\d)$/, "-$1");
  await vi.waitFor(() =>
    expect(player.item).toMatchObject({
      name: "Une – Hier soir",
      url: `http://h/timeshift/u/p/65/${start}/1.m3u8`,
      alt: `http://h/timeshift/u/p/65/${start}/1.ts`,
      live: false,
    }),
  );

  // Whose provider keeps nothing offers nothing that would fail.
  openGuide({ ...c, arch: 0 });
  // The player now holds the replay, whose id differs from the channel's, so its buffer offers no
  // way back either.
  expect(buttons("Hier soir")).toEqual([]);

  provide({ openPlan: plan });
  globalThis.rec = {};
  openGuide(c);
  const record = ["Enregistrer", "Enregistrer toutes les diffusions"];
  expect(["Hier soir", "Le film", "La nuit"].map(buttons)).toEqual([
    ["Revoir"],
    ["Direct", ...record],
    ["Me rappeler", ...record],
  ]);
  await use("La nuit", "Me rappeler");
  // The reminder keeps guide time: shown at 23:00, stored as 22:00. The recording below gets the
  // shown 23:00 to midnight.
  expect(S.rem).toMatchObject([{ cid: "x1", s: NOW, t: "La nuit", name: "Une" }]);
  await use("La nuit", "Enregistrer");
  expect(plan).toHaveBeenLastCalledWith(c, NOW + HOUR, NOW + 2 * HOUR, "La nuit");
});

it("opens at the programme that was asked for, with what can be done for it at hand", async () => {
  // The title of the marked row, then the name of the focused button, which has only a label when
  // it is an icon.
  const at = () => [
    ...texts("#gl2 .at > span"),
    document.activeElement!.textContent || document.activeElement!.ariaLabel,
  ];
  openGuide(c, NOW - 3 * HOUR);
  expect(at()).toEqual(["Hier soir", "Revoir"]);
  openGuide(c, NOW + HOUR);
  expect(at()).toEqual(["La nuit", "Me rappeler"]);
  openGuide(c, NOW + 3 * HOUR);
  expect(at()).toEqual(["Demain", "Me rappeler"]);
  // Enter presses the focused bell. The rows are redrawn after that, and mark and focus must
  // survive it.
  await userEvent.keyboard("{Enter}");
  expect([S.rem.length, ...at()]).toEqual([1, "Demain", "Me rappeler"]);
  openGuide(c);
  expect($("#gl2 .at")).toBe(null);
});

it("goes back in the player's own buffer when the provider keeps nothing", () => {
  const to = vi.spyOn(player, "seekLive").mockImplementation(() => {});
  // The window is in seconds and its end is now. An hour back is 4000 - 3600 = 400, which is held;
  // 70 minutes back gives -200, before the start at 100, so the message comes instead.
  vi.spyOn(player, "liveWindow").mockReturnValue({ start: 100, end: 4000, cur: 4000 });
  player.item = { id: c.id, name: "", url: "", live: true };
  const past = (minutes: number) => replay({ ...c, arch: 0 }, NOW - minutes * 60_000 - HOUR, NOW, "Le film");
  past(60);
  expect(to).toHaveBeenLastCalledWith(400);
  past(70);
  expect(to).toHaveBeenCalledTimes(1);
  expect(texts("#toasts > *")).toEqual(["Cette chaîne n'a pas de replay chez votre fournisseur."]);
});

it("opens on the first day there is when today has nothing", () => {
  hold(EVENING.slice(3));
  openGuide(c);
  expect($$("#gl2 li")).toHaveLength(1);
  // After midnight, what is on began yesterday.
  vi.setSystemTime(NOW + 2.1 * HOUR);
  // It is now 00:06. "La nuit" runs from 23:30 to 00:30, so it is listed under today although it
  // began the day before.
  hold([[1.5, "La nuit"], ...EVENING.slice(3)]);
  openGuide(c);
  expect($$("#gl2 li")).toHaveLength(2);
  hold([]);
  openGuide(c);
  expect($("#gno")!.hidden).toBe(false);
});

it("tells under the player what is on and what comes", () => {
  watch(c);
  expect([text("info"), text("otp")]).toEqual([
    "UneEn ce moment : Le film",
    "Le film  ·  À suivre : La nuit",
  ]);
  expect($$("#epg li")).toHaveLength(3);
  // Leaves 23:00 as the next start. Programmes are known but none is on, so the heading speaks of
  // a gap and the caption falls back to the group.
  hold(EVENING.slice(2));
  watch(c);
  expect([text("info"), text("otp")]).toEqual([
    "UnePas de programme en ce moment (trou dans le guide)",
    "Général  ·  À suivre : La nuit",
  ]);
  watch(null);
  expect([text("info"), text("otp"), $$("#epg li").length]).toEqual(["", "", 0]);
});

it("reminds once of what begins soon, at the hour that the guide shows, and forgets it a day later", async () => {
  const notify = vi.fn(async () => {});
  globalThis.appx = { ...globalThis.appx, notify };
  const start = NOW + HOUR;
  /** The clock is so many minutes from the start. */
  const look = (minutes: number) => {
    vi.setSystemTime(start + minutes * 60_000);
    clock.slept();
    checkReminders();
    return [notify.mock.calls.length, S.rem.length];
  };
  toggleReminder(c, start - HOUR, "La nuit");
  // The reminder comes five minutes before the start, and later looks don't repeat it.
  expect([-6, -5, -4, 10].map(look)).toEqual([
    [0, 1],
    [1, 1],
    [1, 1],
    [1, 1],
  ]);
  expect(notify).toHaveBeenCalledWith({
    title: "Programme bientôt",
    body: "La nuit sur Une à 23:00",
    tag: "play:x1",
  });
  expect(texts("#toasts .bell")).toEqual(["La nuit sur Une à 23:00Regarder"]);
  // Another offset is tried, and then one that moves the programme.
  for (const epgOffset of [-12, 1, 2]) {
    // With -12 the programme lies far in the past, and going back to 1 must not remind again. With
    // 2 it moves to midnight, still 49 minutes away at 23:11.
    Object.assign(S.o, { epgOffset });
    expect(look(11)).toEqual([1, 1]);
  }
  // At 23:55 the moved start is five minutes off, so it counts as a new one and reminds a second
  // time.
  expect(look(55)).toEqual([2, 1]);
  // The clock is days off. By then the account still has the reminder.
  const { id } = S.rem[0]!;
  const mark = { ck: "", s: start, t: "", n: "", at: 1, del: 0, here: 1 } as const;
  void setOpt("shared", { rem: { [id]: mark } });
  vi.setSystemTime(start + 48 * HOUR);
  checkReminders();
  expect(S.rem).toHaveLength(1);
  // The jump of the date alone removed nothing. The reminder goes once the page has also been open
  // for another 61 seconds; its shared mark stays, with `here` at 0.
  open += 61_000;
  clock.slept();
  checkReminders();
  expect([S.rem, opt("shared")?.rem]).toEqual([[], { [id]: { ...mark, here: 0 } }]);

  Object.assign(S.o, { remindOn: false, epgOffset: 1 });
  vi.setSystemTime(NOW);
  toggleReminder(c, start - HOUR, "La nuit");
  // With reminders off, even the start itself brings no notice. After "Activer" the same look
  // does, so the reminder wasn't used up.
  expect(look(0)).toEqual([2, 1]);
  press("Activer");
  expect(texts("#toasts .ok").at(-1)).toBe("Rappel : « La nuit » (5 min avant)");
  expect(look(0)).toEqual([3, 1]);
});

it("reminds who comes back to the page in time", () => {
  const page = vi.spyOn(document, "hidden", "get").mockReturnValue(true);
  // Shown at 22:04, it is already due, but a hidden page must keep the notice until it is seen
  // again.
  toggleReminder(c, NOW + 4 * 60_000 - HOUR, "La nuit");
  checkReminders();
  expect($("#toasts .bell")).toBeNull();
  page.mockRestore();
  document.dispatchEvent(new Event("visibilitychange"));
  expect(texts("#toasts .bell")).toEqual(["La nuit sur Une à 22:04Regarder"]);
});

it("says nothing of a channel before the catalogue knows whether it is locked", () => {
  toggleReminder(c, NOW + 4 * 60_000 - HOUR, "La nuit");
  $("#toasts")!.replaceChildren();
  // An empty, partial catalogue can't tell whether the channel is locked, so the due reminder has
  // to wait and not be lost.
  setCatalogue([]);
  boot.partial = true;
  checkReminders();
  expect($("#toasts .bell")).toBeNull();
  setCatalogue([c]);
  boot.partial = false;
  checkReminders();
  expect($("#toasts .bell")).not.toBeNull();
});

it("takes starts within a minute for the same programme, and none that has passed", () => {
  toggleReminder(c, NOW, "La nuit");
  // Exactly a minute apart counts as another programme. The 59 seconds below count as the same
  // one, so that call takes "La nuit" off again.
  toggleReminder(c, NOW + 60_000, "Suite");
  expect(S.rem).toHaveLength(2);
  toggleReminder(c, NOW - 59_000, "La nuit");
  expect(S.rem.map((r) => r.t)).toEqual(["Suite"]);
  // Shown at 21:59, a minute ago, so nothing is added and a warning appears.
  toggleReminder(c, NOW - HOUR - 60_000, "Le film");
  expect(S.rem).toHaveLength(1);
  expect(texts("#toasts .warn")).toEqual(["Ce programme a déjà commencé"]);
});
