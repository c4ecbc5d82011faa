/*
 * Opens one channel's programmes with remote keys and the grid of all channels by call, then loads
 * and checks guides over HTTP and waits for the words the user is told. The channel and its five
 * programmes are set anew before each test, and the players are mocks. `depth()` counts the base
 * screen as 1, and the tests that open layers close them again.
 */
import { beforeAll, beforeEach, expect, inject, it, vi } from "vitest";
import "../../../test/tvshell";
import "../../css/tv.css";
import { hear } from "../../js/changes";
import { HOUR } from "../../js/lib/units";
import type { CatalogItem } from "../../js/types/catalog";
import type { Programme } from "../../js/types/guide";
import { $, html, insert } from "../../js/util";
import { C } from "../ctx";
import { D, reindex, S } from "../data";
import { back, depth, Screen, setBase } from "../ui";
import { firstGuide, installGuide } from "./guide";

const c: CatalogItem = { id: "x1", name: "Une", tvg: "une", x: 1, logo: "", group: "TV", arch: 1, ad: 3 };
const on = (t: string, from: number): Programme => ({
  t,
  s: Date.now() + from * HOUR,
  e: Date.now() + (from + 2) * HOUR,
});
const press = (k: string) => globalThis.__tvKey(k, 0);
const selected = () => $("#layers .row.f b")?.textContent;

beforeAll(() => {
  insert(
    document.body,
    "beforeend",
    html`<div id="base"></div><div id="layers"></div><div id="toast"></div>`,
  );
  setBase(new Screen($("#base")!));
  Object.assign(C, { playLive: vi.fn(), playReplay: vi.fn(), previewStop: vi.fn() });
  installGuide();
});
beforeEach(() => {
  vi.clearAllMocks();
  S.srcs = [{ id: "a", kind: "xt", name: "", at: 0, on: true }];
  S.ch = [c];
  reindex();
  // Two hours each from -7, -5, -3, -1 and 1: a, b and c are over, and d has been on for an hour.
  D.E = { une: ["a", "b", "c", "d", "e"].map((t, i) => on(t, i * 2 - 7)) };
});

it("opens a channel's programmes at the current one, with the past to see again above", async () => {
  C.guide(c);
  expect(selected()).toBe("d");
  press("up");
  press("ok");
  expect(C.playReplay).toHaveBeenCalledWith(c, D.E["une"]![2]);
  expect(depth()).toBe(1);

  C.guide(c);
  press("ok");
  // Base, list and the question of `recFromGuide`. The next key chooses to watch, which closes
  // both layers and starts the channel.
  expect(depth()).toBe(3);
  press("ok");
  await vi.waitUntil(() => depth() === 1);
  expect(C.playLive).toHaveBeenCalledWith(c, [c]);
});

it("opens the guide of all channels once, however often it was asked for", async () => {
  // Both calls wait for the same import. The first to go on puts the grid on top, and the second
  // sees another top than before and does nothing.
  await Promise.all([C.openGrid(), C.openGrid()]);
  expect(depth()).toBe(2);
  back();
});

it("tells the user how loading and checking went", async () => {
  const says = (text: string) =>
    vi.waitUntil(() => document.body.textContent!.replace(/\s/g, " ").includes(text), 15_000);
  S.eu = `${inject("provider").guide}?c=1&p=20`;
  // The list's channel takes an id from the served guide, or no programme would belong to it.
  const [, tvg] = /<channel id="([^"]+)/.exec(await (await fetch(S.eu)).text())!;
  S.srcs = [{ id: "a", kind: "m3u", name: "", at: 0, on: true }];
  S.ch = [{ ...c, tvg: tvg! }];
  reindex();
  const { eu } = S;
  S.eu = "";
  await C.loadGuide(true);
  await says("Ajoutez d'abord le lien du guide.");
  S.eu = eu;
  const told = vi.fn();
  hear("guide", told);
  await C.loadGuide(true);
  await says("Guide mis à jour (");
  expect(told).toHaveBeenCalledOnce();
  const typed = S.eu;
  S.eu += " http://127.0.0.1:9/faute.xml";
  await C.loadGuide(true);
  await says("· 1 lien sur 2 indisponible");
  S.eu = typed;

  // At the start, one that took the device down is left alone for an hour.
  S.elast = 0;
  localStorage.setItem("vynEpgTry", `${Date.now() - 0.9 * HOUR}`);
  await firstGuide();
  expect(S.elast).toBe(0);
  localStorage.setItem("vynEpgTry", `${Date.now() - 1.1 * HOUR}`);
  await firstGuide();
  expect([S.elast > 0, localStorage.getItem("vynEpgTry")]).toEqual([true, null]);

  S.eu = "http://127.0.0.1:9/guide.xml";
  await C.loadGuide(true);
  await says("Guide indisponible : serveur injoignable");
  D.E = {};
  expect(await C.syncGuide(true)).toBeNull();
  await says("Vérification impossible pour le moment");
});
