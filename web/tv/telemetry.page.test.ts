/*
 * Sends orders from a test panel to the television's telemetry and checks the answers, the options
 * stored and the player calls made. One setup draws the page and starts the telemetry for all
 * tests, so options, the catalogue and what plays carry over from one to the next; a test that
 * closes the lock opens it again. The last test gathers what was told and looks for a planted
 * mark.
 */
import { beforeAll, expect, inject, test, vi } from "vitest";
import "../../test/tvshell";
import "../css/tv.css";
import { panelOf } from "../../test/panel.remote";
import { ADDRESS, fillWithSecrets, MARK, secretItem } from "../../test/secrets";
import { tel } from "../common/care/telemetryqueue";
import type { CatalogItem } from "../js/types/catalog";
import { draw, html } from "../js/util";
import { C } from "./ctx";
import { lockHook, opt, reindex, S, setOpt } from "./data";
import { type Playing, playing, setPlaying } from "./main/state";
import { explainCut, reportText } from "./maint";
import { initTelem } from "./telemetry";
import { Screen, setBase } from "./ui";

const panel = inject("panel");
const channel = (id: string, name: string, more: Partial<CatalogItem> = {}): CatalogItem => ({
  ...secretItem(id, { name, ...more }),
});
const order = (cmd: string, arg?: unknown) => panelOf(panel, tel()!).order(cmd, arg);

beforeAll(() => {
  draw(document.body, html`<main></main><div id="layers"></div><div id="toast"></div>`);
  setBase(new Screen(document.querySelector("main")!));
  Object.assign(C, {
    playLive: vi.fn((c: CatalogItem) => setPlaying({ kind: "live", c })),
    loadGuide: vi.fn(),
  });
  // The planted mark sits in the host's log as well, so the log order has something that redaction
  // must catch.
  globalThis.appx = { logRead: async () => `2026-01-02 10:00:00 lecteur : ${ADDRESS} u=${MARK}1&p=${MARK}2` };
  initTelem(playing);
  void setOpt("panelUrl", panel.url);
  void setOpt("panelKey", panel.key);
});

test("settings from afar are those of the list, and a closed lock keeps its own", async () => {
  const asked = async (k: string, v: unknown) => order("set", { k, v });
  expect(await asked("kidsMin", "90")).toBe("kidsMin = 90");
  expect(opt("kidsMin")).toBe(90);
  expect(await asked("curfewFrom", "21:30")).toBe("curfewFrom = 21:30");
  Object.assign(lockHook, { pin: () => true, active: () => true });
  // kidsMin 0 and curfew false are valid values, refused only for the closed lock; the others are
  // a malformed time, two keys outside the list and a value outside its own.
  for (const [k, v] of [
    ["kidsMin", 0],
    ["curfew", false],
    ["curfewFrom", "21:3"],
    ["kidsMode", false],
    ["__proto__", {}],
    ["zapFast", "yes"],
  ] as const)
    expect(await asked(k, v)).toBe("réglage refusé");
  // Needs no code, so the closed lock doesn't stop it.
  expect(await asked("prefQuality", "fhd")).toBe("prefQuality = fhd");
  expect([opt("kidsMin"), opt("prefQuality")]).toEqual([90, "fhd"]);

  // What needs the page anew waits for the end of the video.
  setPlaying({ kind: "live", c: channel("x1", "Une") } as Playing);
  expect(await asked("tvSize", "l")).toBe("tvSize = l (appliqué à la fin de la vidéo)");
  Object.assign(lockHook, { pin: () => false, active: () => false });
  setPlaying(null);
  void setOpt("tvSize", "m");
});

test("a channel is played by its name, with its category to zap through, unless it is locked", async () => {
  S.srcs = [{ id: "a", kind: "m3u", name: "Liste", at: 1, on: true }];
  S.ch = [
    channel("x1", "Horizon Infos"),
    channel("x2", "Horizon Sport", { group: "Sport" }),
    channel("x3", "Minuit X", { group: "Adultes" }),
    channel("x4", "Arène Sport", { group: "Sport" }),
  ];
  S.lock = ["Adultes"];
  Object.assign(lockHook, { pin: () => true, active: () => true });
  reindex();
  expect(await order("play", "horizon s")).toBe("lecture : Horizon Sport");
  // The list to zap through is the whole Sport category, x2 and x4, not just the channel that was
  // found.
  expect(vi.mocked(C.playLive).mock.lastCall?.[1]?.map((c) => c.id)).toEqual(["x2", "x4"]);
  // By its id or by part of its name, the locked x3 gets the same answer as a query that fits
  // nothing.
  for (const query of ["x3", "minuit", "%%"])
    expect(await order("play", query)).toBe(`chaîne introuvable : ${query}`);
  Object.assign(lockHook, { pin: () => false, active: () => false });
});

test("neither the report of a television nor what the panel hears holds a secret", async () => {
  fillWithSecrets();
  Object.assign(S.o, { panelUrl: panel.url, panelKey: panel.key });
  reindex();
  const cutting = channel(`x${performance.now()}`, "Une");
  setPlaying({ kind: "live", c: cutting });
  for (let i = 0; i < 3; i++) await explainCut(cutting);
  await vi.waitUntil(() => S.reports?.length);
  await order("log", 5);
  await order("report");
  const told = await panelOf(panel, tel()!).beats();
  expect(told.at(-1)).toMatchObject({ now: { title: "Une" }, subs: [{ host: "127.0.0.1:9" }] });
  const text = JSON.stringify([await reportText(), S.reports, told]);
  expect(text).toContain("Coupures répétées : Une");
  const at = text.indexOf(MARK);
  // A mark that slipped through makes the test fail with up to 80 characters before it and 60 from
  // its start, which shows where it came from.
  expect(at < 0 ? "" : text.slice(Math.max(0, at - 80), at + 60)).toBe("");
});
