/*
 * Pins what healthIssues reports for a given state of sources, guide and sync, and how putAside
 * and checkUpdate change that. Before each test the shared S, cloud and sync are reset to a state
 * with no issue; a test then lays its own changes over it and compares the French texts in order.
 * The clock is held at NOW, so that ages written as offsets from it agree with the Date.now() that
 * putAside and checkUpdate read.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { cloud, sync } from "../devices";
import { DAY, HOUR } from "../lib/units";
import { S, setOpt } from "../store";
import type { Source } from "../types/catalog";
import { toast } from "../ui";
import { checkUpdate, healthIssues, putAside } from "./health";
import { use } from "./shell";

const NOW = Date.now();

const source = (id: string, more: Partial<Source> = {}): Source => ({
  id,
  kind: "xt",
  name: id,
  at: 1,
  ...more,
});
const ends = (ms: number): Partial<Source> => ({
  info: { status: "Active", exp: NOW + ms, maxc: 1, act: 0, at: NOW },
});
/**
 * The age counts back from NOW: a failure of 25 hours is past the one-day limit and is left out,
 * one of an hour is told.
 */
const failed = (ms: number, why = "late"): Partial<Source> => ({ err: { at: NOW - ms, msg: "raison", why } });
const texts = () => healthIssues(NOW).map(({ t, b }) => `${t} [${b}]`);

// The notices need a page.
vi.mock("../ui", () => ({ toast: vi.fn() }));
const setTab = vi.fn();

beforeEach(() => {
  // Both sync errors are set throughout, so whether they are told depends on syncLost alone. The
  // user is read from S.cloud at each call, which lets a case sign out with `cloud: null`.
  Object.assign(cloud, { halted: () => false, lastError: () => "Drive plein", user: () => S.cloud });
  sync.lastError = () => "introuvable";
  use({ setTab } as never);
  setOpt("syncLost", {});
  vi.setSystemTime(NOW);
  S.cloud = { email: "zoe@example.com", rt: "", noDrive: false };
  // A guide time of 0 counts as no age, and the one channel lets a case that sets `elast` get its
  // guide notice.
  Object.assign(S, { srcs: [], elast: 0, ch: [{ id: "x1", name: "", logo: "", group: "", tvg: "" }] });
  void setOpt("hHide", {});
});

// These rows are built before beforeEach first runs, so `...S.o` copies the options as they stand
// at load.
test.each<[string, Partial<typeof S>, string[]]>([
  [
    "subscriptions that end",
    {
      srcs: [
        source("a", ends(26 * HOUR)),
        source("b", ends(20 * HOUR)),
        source("c", { ...ends(-HOUR), ...failed(HOUR, "expired") }),
        source("d", ends(8 * DAY)),
        source("e", { ...ends(HOUR), on: false }),
      ],
    },
    [
      "Abonnement « a » : plus que 2 jours [Voir les sources]",
      "Abonnement « b » : plus que 1 jour [Voir les sources]",
      "Abonnement « c » expiré [Voir les sources]",
    ],
  ],
  [
    "the first source that doesn't answer, not for longer than a day",
    { srcs: [source("a", failed(25 * HOUR)), source("b", failed(HOUR)), source("c", failed(HOUR))] },
    ["« b » ne répond pas [Réessayer]"],
  ],
  [
    "a refused account isn't a silent server",
    { srcs: [source("a", failed(HOUR, "login"))] },
    ["« a » : raison [Voir les sources]"],
  ],
  [
    "nor is one that refuses with a status alone",
    { srcs: [source("a", failed(HOUR, "denied"))] },
    ["« a » : accès refusé (identifiants ou abonnement) [Réessayer]"],
  ],
  ["an old guide", { elast: NOW - 2.5 * DAY }, ["Guide des programmes vieux de 2 jours [Mettre à jour]"]],
  ["a guide of yesterday", { elast: NOW - 47 * HOUR }, []],
  [
    "a shared folder and an account that were out of reach for more than a day",
    { o: { ...S.o, syncLost: { folder: NOW - 25 * HOUR, gdrive: NOW - 25 * HOUR } } },
    [
      "Compte Google, rien depuis plus d'un jour : Drive plein [Réessayer]",
      "Dossier de synchronisation, rien depuis plus d'un jour : introuvable [Réessayer]",
    ],
  ],
  [
    "the same since this morning",
    { o: { ...S.o, syncLost: { folder: NOW - HOUR, gdrive: NOW - HOUR } } },
    [],
  ],
  [
    "an account whose session ended, and not one that somebody left",
    { cloud: null, o: { ...S.o, syncLost: { gdrive: NOW - HOUR } } },
    ["Compte Google à reconnecter (synchronisation arrêtée) [Se reconnecter]"],
  ],
  ["no account", { cloud: null }, []],
  ["no guide without channels", { elast: NOW - 9 * DAY, ch: [] }, []],
])("%s", (_, state, expected) => {
  Object.assign(S, state);
  expect(texts()).toEqual(expected);
});

test("a problem put aside comes back after a week", () => {
  Object.assign(S, { srcs: [source("a", failed(HOUR))], elast: NOW - 3 * DAY });
  putAside("epg");
  expect(texts()).toEqual(["« a » ne répond pas [Réessayer]"]);
  // The week is over by one millisecond, so the guide is back; the failure of "a" is by then older
  // than a day and drops out.
  expect(healthIssues(NOW + 7 * DAY + 1).map(({ k }) => k)).toEqual(["epg"]);
});

test("after an update only what is wrong is told, also when it was put aside", () => {
  vi.useFakeTimers({ now: NOW });
  void setOpt("seenVer", "1");
  checkUpdate();
  // A minute passes the 45 seconds that checkUpdate waits. With nothing wrong, no toast may come.
  vi.advanceTimersByTime(60_000);
  expect(toast).not.toHaveBeenCalled();
  S.srcs = [source("a", failed(HOUR))];
  putAside("down:a");
  checkUpdate();
  vi.advanceTimersByTime(60_000);
  vi.useRealTimers();
  expect(vi.mocked(toast).mock.calls.map(([text]) => text)).toEqual([
    "Après la mise à jour, 1 point à vérifier : « a » ne répond pas",
  ]);
  // Pressing "Voir" empties hHide before it opens the home, so the source put aside is listed
  // again.
  vi.mocked(toast).mock.lastCall![2]!.action!.fn();
  expect([setTab.mock.calls, texts()]).toEqual([[["home"]], ["« a » ne répond pas [Réessayer]"]]);
});
