import { afterEach, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { desktop, item, reset, texts } from "../../test/desktop";
import { provide } from "./app/ctx";
import { holdGuide } from "./app/epg";
import { st } from "./app/state";
import { player } from "./app/video";
import { drawNow, tell } from "./changes";
import { openGuide, replay } from "./epgui";
import { S } from "./store";
import type { CatalogItem, Source } from "./types/catalog";
import { $, $$ } from "./util";

const HOUR = 3_600_000;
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
function hold(list: typeof EVENING): void {
  const programmes = list.map(([h, t]) => ({ s: NOW + (h - 1) * HOUR, e: NOW + h * HOUR, t }));
  holdGuide({ E: { une: programmes }, N: {}, I: {} });
}
function watch(cur: CatalogItem | null): void {
  st.cur = cur;
  tell("playing");
  drawNow();
}
const remind = vi.fn();
const plan = vi.fn();

const text = (id: string) => $(`#${id}`)!.textContent?.trim();
const rowOf = (title: string) => $$("#gl2 li").find((li) => li.textContent?.includes(title));
const buttons = (title: string) => $$("button", rowOf(title)).map((b) => b.title || b.textContent);
const use = (title: string, button: string) =>
  userEvent.click($$("button", rowOf(title)).find((b) => (b.title || b.textContent) === button)!);

beforeAll(async () => {
  await desktop();
  vi.spyOn(player, "load").mockImplementation((what) => {
    player.item = what;
  });
});
beforeEach(() => {
  vi.useFakeTimers({ toFake: ["Date"], now: NOW });
  reset({ srcs: [source], ch: [c] });
  Object.assign(S.o, { epgOffset: 1 });
  hold(EVENING);
});
afterEach(() => {
  provide({ toggleReminder: undefined, hasRem: undefined, openPlan: undefined, addRule: undefined });
  globalThis.rec = undefined;
  player.item = null;
  vi.useRealTimers();
});

it("offers for each programme what its time allows", async () => {
  openGuide(c);
  expect(text("gt")).toBe("Guide – Une (replay 3 j)");
  expect($$("#gdays button").map((b) => b.textContent)).toEqual(["Aujourd'hui", "mer. 13 mai"]);
  expect(["Hier soir", "Le film", "La nuit"].map(buttons)).toEqual([["Revoir"], ["Direct"], []]);
  await use("Hier soir", "Revoir");
  // The provider's archive knows the times of the guide.
  const start = new Date(NOW - 4 * HOUR)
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

  provide({ toggleReminder: remind, hasRem: () => false, openPlan: plan, addRule() {} });
  globalThis.rec = {};
  openGuide(c);
  const record = ["Enregistrer", "Enregistrer toutes les diffusions"];
  expect(["Hier soir", "Le film", "La nuit"].map(buttons)).toEqual([
    ["Revoir"],
    ["Direct", ...record],
    ["Me rappeler", ...record],
  ]);
  await use("La nuit", "Me rappeler");
  expect(remind).toHaveBeenLastCalledWith(c, NOW, "La nuit");
  await use("La nuit", "Enregistrer");
  expect(plan).toHaveBeenLastCalledWith(c, NOW + HOUR, NOW + 2 * HOUR, "La nuit");
});

it("goes back in the player's own buffer when the provider keeps nothing", () => {
  const to = vi.spyOn(player, "seekLive").mockImplementation(() => {});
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
  hold(EVENING.slice(2));
  watch(c);
  expect([text("info"), text("otp")]).toEqual([
    "UnePas de programme en ce moment (trou dans le guide)",
    "Général  ·  À suivre : La nuit",
  ]);
  watch(null);
  expect([text("info"), text("otp"), $$("#epg li").length]).toEqual(["", "", 0]);
});
