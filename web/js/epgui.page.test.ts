import { afterEach, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { init, openGuide, replay, showInfo } from "./epgui";
import type { CatalogItem, Source } from "./types/catalog";
import type { Programme } from "./types/guide";
import { $, $$, draw, html } from "./util";

const HOUR = 3_600_000;
/** Ten in the evening. */
const NOW = new Date(2026, 4, 12, 22).getTime();
const c: CatalogItem = { id: "x1", name: "Une", logo: "", group: "Général", tvg: "une", arch: 1, ad: 3 };

const source: Source = { id: "a", kind: "xt", name: "", at: 0, h: "http://h", u: "u", p: "p", tz: "UTC" };

let list: Programme[] = [];
const show = (h: number, t: string): Programme => ({ s: NOW + h * HOUR, e: NOW + (h + 1) * HOUR, t });
const done = vi.fn();
const says =
  (what: string) =>
  (...args: unknown[]) =>
    done(what, ...args.slice(1));

const shell = {
  cur: c as CatalogItem | null,
  isLive: () => true,
  name: (x: CatalogItem) => x.name,
  catLabel: (g: string) => g,
  eo: () => HOUR,
  epgKey: (x: CatalogItem) => x.tvg,
  epgOf: () => list,
  nowOf: () => list.find((p) => p.s <= Date.now() && p.e > Date.now()) ?? null,
  openDlg: (id: HTMLDialogElement) => id.showModal(),
  play: (x: CatalogItem) => done("play", x),
  toast: done,
  setEpCtx: () => {},
  xtOf: () => source as Source | undefined,
  xid: () => "1",
};
const later = {
  toggleReminder: says("remind"),
  hasRem: () => false,
  openPlan: says("record"),
  addRule: says("rule"),
};

const text = (id: string) => $(`#${id}`)!.textContent?.trim();
const buttons = (row: string) =>
  $$(
    "button",
    $$("#gl2 li").find((li) => li.textContent?.includes(row)),
  ).map((b) => b.title || b.textContent);
const press = (row: string, button: string) =>
  userEvent.click(
    $$(
      "button",
      $$("#gl2 li").find((li) => li.textContent?.includes(row)),
    ).find((b) => (b.title || b.textContent) === button)!,
  );

beforeAll(() => {
  draw(document.body, html`<div id="under"></div><i id="otp"></i><dialog id="dAsk"></dialog>`);
  init(shell as never);
});
beforeEach(() => {
  vi.useFakeTimers({ toFake: ["Date"], now: NOW });
  list = [show(-3, "Hier soir"), show(-0.5, "Le film"), show(1, "La nuit"), show(3, "Demain")];
  done.mockClear();
});
afterEach(() => {
  $<HTMLDialogElement>("#dGd")!.close();
  for (const k of Object.keys(later)) delete (shell as Record<string, unknown>)[k];
  globalThis.rec = undefined;
  vi.useRealTimers();
});

it("offers for each programme what its time allows", async () => {
  openGuide(c);
  expect(text("gt")).toBe("Guide – Une (replay 3 j)");
  expect($$("#gdays button").map((b) => b.textContent)).toEqual(["Aujourd'hui", "mer. 13 mai"]);
  expect(["Hier soir", "Le film", "La nuit"].map(buttons)).toEqual([["Revoir"], ["Direct"], []]);
  await press("Hier soir", "Revoir");
  // The provider's archive knows the times of the guide.
  const start = new Date(list[0]!.s - HOUR)
    .toISOString()
    .slice(0, 16)
    .replace("T", ":")
    .replace(/:(\d\d)$/, "-$1");
  expect(done).toHaveBeenLastCalledWith(
    "play",
    expect.objectContaining({
      name: "Une – Hier soir",
      url: `http://h/timeshift/u/p/65/${start}/1.m3u8`,
      alt: `http://h/timeshift/u/p/65/${start}/1.ts`,
      replay: true,
    }),
  );

  Object.assign(shell, later);
  globalThis.rec = {};
  openGuide(c);
  const record = ["Enregistrer", "Enregistrer toutes les diffusions"];
  expect(["Hier soir", "Le film", "La nuit"].map(buttons)).toEqual([
    ["Revoir"],
    ["Direct", ...record],
    ["Me rappeler", ...record],
  ]);
  await press("La nuit", "Me rappeler");
  expect(done).toHaveBeenLastCalledWith("remind", list[2]!.s - HOUR, "La nuit");
  await press("La nuit", "Enregistrer");
  expect(done).toHaveBeenLastCalledWith("record", list[2]!.s, list[2]!.e, "La nuit");
});

it("goes back in the player's own buffer when the provider keeps nothing", () => {
  const to = vi.fn();
  const player = {
    item: { id: c.id },
    liveWindow: () => ({ start: 100, end: 4000, cur: 4000 }),
    seekLive: to,
  };
  Object.assign(shell, { player });
  const past = (minutes: number) => replay({ ...c, arch: 0 }, NOW - minutes * 60_000 - HOUR, NOW, "Le film");
  past(60);
  expect(to).toHaveBeenLastCalledWith(400);
  past(70);
  expect(to).toHaveBeenCalledTimes(1);
  expect(done).toHaveBeenLastCalledWith("Cette chaîne n'a pas de replay chez votre fournisseur.", "warn");
});

it("opens on the first day there is when today has nothing", () => {
  list = list.slice(3);
  openGuide(c);
  expect($$("#gl2 li")).toHaveLength(1);
  list = [];
  openGuide(c);
  expect($("#gno")!.hidden).toBe(false);
});

it("tells under the player what is on and what comes", () => {
  showInfo();
  expect([text("info"), text("otp")]).toEqual([
    "UneEn ce moment : Le film",
    "Le film  ·  À suivre : La nuit",
  ]);
  expect($$("#epg li")).toHaveLength(3);
  list = list.slice(2);
  showInfo();
  expect([text("info"), text("otp")]).toEqual([
    "UnePas de programme en ce moment (trou dans le guide)",
    "Général  ·  À suivre : La nuit",
  ]);
  shell.cur = null;
  showInfo();
  expect([text("info"), text("otp"), $$("#epg li").length]).toEqual(["", "", 0]);
});
