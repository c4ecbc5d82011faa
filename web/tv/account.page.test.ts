/*
 * Drives the account page and its dialogs with the remote's keys, in the real shell, against a
 * Google host kept in memory. The shell is installed once; before each test the layers are closed,
 * the catalogue is set again and the page is opened signed out. `account` and `document_` are the
 * state shared with that host, which reads them at each call. A test that changes the account must
 * therefore call syncStatus and tell before the page can follow, which is what signedIn does.
 */
import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import "../../test/tvshell";
import "../css/tv.css";
import { read } from "../../test/read";
import { tell } from "../js/changes";
import { hash } from "../js/lib/hash";
import { newPin } from "../js/lib/pin";
import type { CatalogItem } from "../js/types/catalog";
import type { Gsync } from "../js/types/host";
import { $, $$, draw, html } from "../js/util";
import { accountRows, googleSignIn, invite } from "./account";
import { C } from "./ctx";
import { lastWatched, opt, reindex, S, setOpt } from "./data";
import { installChanged } from "./main/changed";
import { getPage, go, installShell } from "./main/shell";
import { installProfiles } from "./profiles";
import type { Settings } from "./settings/screen";
import { sourceRows } from "./settings/srcmenu";
import { SY, syncStatus } from "./sync";
import { installTheme } from "./theme";
import { depth, popLayer } from "./ui";

const item = (id: string, type: CatalogItem["type"], name: string): CatalogItem => ({
  ...{ id, type, name, group: "Tout", logo: "", tvg: "" },
  url: `http://tv.test/${id}`,
});
const CATALOGUE = [
  item("c1", "live", "Une"),
  item("f1", "film", "Dune"),
  item("f2", "film", "Alien"),
  item("s1", "serie", "Dark"),
];

/** An account with a host that does what it is asked. */
let account: { email?: string };
/**
 * The text that the account keeps: `put` replaces it and `get` returns it, so a test can see
 * whether anything was written.
 */
let document_: string;
const google = {
  // The email is spread last and is there only while somebody is signed in, so one variable
  // decides the whole answer.
  status: async () => ({ signedIn: !!account.email, configured: true, ...account }),
  start: vi.fn<NonNullable<Gsync["start"]>>(),
  signOut: async () => void (account = {}),
  name: async () => "Zoé Exemple",
  photo: async () => "",
  get: async () => document_,
  put: async (text: string) => !!(document_ = text),
  // This date is a Monday; the test of older versions looks for it as "lundi 2 mars".
  bkList: async () => [{ id: "k", createdTime: "2026-03-02T18:03:52Z" }],
  bkGet: async () => "",
  boxList: async () => [],
} satisfies Gsync;

beforeAll(() => {
  draw(
    document.body,
    html`<nav id="rail"></nav><main id="view"></main><div id="clock"></div><div id="layers"></div>
      <div id="toast"></div>`,
  );
  globalThis.gsync = google;
  // Mocks stand for playback, so a test can check what would be played without a player.
  Object.assign(C, { previewStop: vi.fn(), playLive: vi.fn(), details: vi.fn() });
  installTheme();
  installShell();
  installChanged();
  installProfiles();
});

beforeEach(async () => {
  // Depth 1 is the page alone; a dialog left open by a failed test would otherwise catch the next
  // one's keys.
  while (depth() > 1) popLayer();
  [account, document_] = [{}, ""];
  // Drops the calls counted and the answers prepared by the test before.
  google.start.mockReset();
  S.srcs = [{ id: "a", kind: "m3u", name: "", url: "http://tv.test/a", at: 1, on: true }];
  S.ch = CATALOGUE;
  Object.assign(S, { pos: {}, sp: {}, tvh: [] });
  reindex();
  await syncStatus();
  tell("account");
  go("account");
  // Keys pressed before the page has changed would go to the one before it.
  await vi.waitUntil(() => document.body.dataset["page"] === "account");
});

/**
 * Goes round googleSignIn, so `google.start` isn't called and a test can begin with an account in
 * place.
 */
async function signedIn(): Promise<void> {
  account = { email: "zoe@example.com" };
  await syncStatus();
  tell("account");
}

const press = (...keys: string[]) => {
  for (const key of keys) globalThis.__tvKey(key, 0);
};
const said = () => read($("#toast"));
/**
 * Labels hold no-break spaces, as French punctuation wants; they become plain ones so that tests
 * can be typed normally.
 */
const labels = (list: string) => $$(`${list} .it b`).map((b) => b.textContent?.replaceAll("\u00a0", " "));
const rows = () => labels(".acc-rows");
/** Presses OK on an entry of the page, or of the dialog in front. */
async function use(label: string): Promise<void> {
  // Worked out anew at each call, because a dialog may open or close during the wait.
  const list = () => (depth() > 1 ? ".layer:last-child .list" : ".acc-rows");
  await vi.waitUntil(() => labels(list()).includes(label));
  const to = labels(list()).indexOf(label);
  const at = $$(`${list()} .it`).findIndex((el) => el.classList.contains("f"));
  // From entry 1 to entry 4 this presses "down" three times, then "ok"; on the entry itself only
  // "ok". The two indexes agree as long as each entry has exactly one `b`.
  press(...Array<string>(Math.abs(to - at)).fill(to > at ? "down" : "up"), "ok");
}

test("the account is joined by one visit, and left again; the selection is always on an entry", async () => {
  let answer = (_: { ok: boolean; email: string }) => {};
  // The visit stays open until `answer` is called, so a second request can be made meanwhile.
  google.start.mockReturnValue(new Promise((done) => (answer = done)));
  expect(rows()).toHaveLength(3);
  press("ok", "ok");
  // Had this begun a visit of its own, it would wait for the same open promise and never return.
  expect(await googleSignIn()).toBe(false);
  expect(google.start).toHaveBeenCalledOnce();
  // Set before the visit is answered, so that a status asked for right afterwards finds the
  // account.
  account = { email: "zoe@example.com" };
  answer({ ok: true, email: account.email! });
  await vi.waitUntil(() => rows().includes("Mon historique"));
  expect($(".acc-card")!.textContent).toContain("zoe@example.com");
  await vi.waitUntil(() => opt("gName") === "Zoé Exemple");
  expect($(".acc-rows.on .f")).toBeTruthy();

  await use("Se déconnecter");
  // The same label again, now in the dialog that the first press opened.
  await use("Se déconnecter");
  await vi.waitUntil(() => rows().length === 3);
  expect([said(), opt("gName")]).toEqual(["Compte Google déconnecté", ""]);
  expect($(".acc-rows.on .f")).toBeTruthy();
});

test("with a code, an adult agrees to another account, to leaving one and to taking all of it", async () => {
  S.pin = await newPin("2580");
  // The account used last is another one than the one that signs in below, which is why a code is
  // asked for.
  void setOpt("gLast", hash("zoe@example.com"));
  const typed: string[] = [];
  const asked: string[] = [];
  globalThis.VynAndroid = {
    prompt(id: string, json: string) {
      asked.push(JSON.parse(json).label);
      // Nothing is ever put into `typed`, so each question gets null, no code at all, and each
      // action must leave things as they were. The answer comes after `prompt` has returned.
      setTimeout(() => globalThis.__andPrompt(id, typed.shift() ?? null));
    },
  } as unknown as typeof globalThis.VynAndroid;
  const get = vi.spyOn(google, "get");
  google.start.mockImplementation(async () => {
    account = { email: "max@example.com" };
    return { ok: true, email: account.email! };
  });
  // The elements are evaluated in order, so the account is looked at after the refusal: it has
  // been left again, and its document wasn't read.
  expect([await googleSignIn(), account, get.mock.calls.length]).toEqual([false, {}, 0]);
  // `splice(0)` also empties the list, so the next check sees only new questions.
  expect(asked.splice(0)).toEqual(["Code PIN pour utiliser le compte max@example.com"]);

  await signedIn();
  await use("Se déconnecter");
  await use("Se déconnecter");
  await vi.waitUntil(() => asked.length);
  expect([asked.splice(0), account.email]).toEqual([
    ["Code PIN pour se déconnecter du compte"],
    "zoe@example.com",
  ]);
  const rows = accountRows() as { l?: string; ok?(): unknown }[];
  // Not awaited: the dialog that it opens is answered only below.
  void rows.find(({ l }) => l?.startsWith("Tout récupérer"))!.ok!();
  await vi.waitUntil(() => depth() > 1);
  await use("Récupérer");
  await vi.waitUntil(() => asked.length);
  expect([asked, !!opt("syncPull")]).toEqual([["Code PIN pour tout récupérer depuis le compte"], false]);
  // Without this the following tests would be asked for a code too.
  globalThis.VynAndroid = undefined as never;
  S.pin = "";
});

test("who changes his mind hears nothing; who couldn't sign in hears why", async () => {
  $("#toast")!.textContent = "";
  google.start.mockResolvedValueOnce({ ok: false, error: "Connexion annulée" });
  expect(await googleSignIn()).toBe(false);
  // A visit that ends with `ok: false` is silent, even with an error text; only the rejected one
  // below is shown.
  expect(said()).toBe("");
  google.start.mockRejectedValueOnce(new Error("Réseau indisponible"));
  expect(await googleSignIn()).toBe(false);
  expect(said()).toBe("Connexion Google impossible : Réseau indisponible");
});

test("the history has what was really watched, each title once, and forgets what it is told to", async () => {
  const at = Date.now();
  // Alien is the newest but was seen for 20 of 100 only, and stays out; Dune, with 31, is in. Both
  // episodes lead to s1, one by `sid` and one by `m.id`, so Dark appears once, at its later time.
  // By time that gives Dark (-1), Une (-2), Dune (-3).
  S.pos = {
    [CATALOGUE[1]!.url!]: { t: 31, d: 100, at: at - 3 },
    [CATALOGUE[2]!.url!]: { t: 20, d: 100, at },
    "http://tv.test/e1": { t: 50, d: 100, at: at - 9, sid: "s1" },
    "http://tv.test/e2": { t: 50, d: 100, at: at - 1, m: { id: "s1", n: "Dark", logo: "" } },
  };
  S.tvh = ["c1"];
  void setOpt("tvhT", { c1: at - 2 });
  const names = () => lastWatched(40).map(({ c }) => c.name);
  expect(names()).toEqual(["Dark", "Une", "Dune"]);

  await signedIn();
  await use("Mon historique");
  await use("Dark");
  await use("Retirer de l'historique");
  await vi.waitUntil(() => said() === "Retiré de l'historique");
  // Removing the series drops the places of both its episodes, while that of Alien stays, although
  // the history doesn't show it.
  expect([names(), Object.keys(S.pos)]).toEqual([
    ["Une", "Dune"],
    [CATALOGUE[1]!.url, CATALOGUE[2]!.url],
  ]);
  await use("Une");
  await use("Regarder");
  await vi.waitFor(() => expect(C.playLive).toHaveBeenCalledWith(CATALOGUE[0], [CATALOGUE[0]]));
});

test("who removes a subscription hears whether his other devices lose it", async () => {
  const [row] = sourceRows() as readonly { ok(): unknown }[];
  const question = async () => {
    row!.ok();
    await use("Supprimer");
    await vi.waitUntil(() => $(".layer:last-child .tx"));
    const text = $(".layer:last-child .tx")!.textContent!.replaceAll("\u00a0", " ");
    // Cancelled, so that the subscription is still there for the second question.
    await use("Annuler");
    return text;
  };
  expect(await question()).toBe("Ses chaînes, films et séries seront retirés de l'application.");
  await signedIn();
  expect(await question()).toContain("de tous vos appareils. « Désactiver » ne vaut que pour celui-ci.");
});

test("a silent Google isn't taken for an account without copies", async () => {
  await signedIn();
  const boxes = vi.spyOn(google, "boxList").mockRejectedValueOnce(new Error("HTTP 503"));
  await use("Restaurer une box depuis Drive…");
  await vi.waitUntil(() => said()!.startsWith("Google Drive ne répond pas"));
  expect(boxes).toHaveBeenCalledOnce();
  // The same message is awaited twice; left standing, the first would satisfy the second wait.
  draw($("#toast")!, html``);
  vi.spyOn(google, "get").mockRejectedValueOnce(new Error("réseau"));
  await use("Versions précédentes…");
  await vi.waitUntil(() => said()!.startsWith("Google Drive ne répond pas"));
});

test("an older version that can't be read changes nothing, and says so", async () => {
  await signedIn();
  await use("Versions précédentes…");
  await use("lundi 2 mars");

  await use("Revenir");
  await vi.waitUntil(() => said() === "Impossible de rétablir cette version");
  expect(document_).toBe("");
});

test("the settings ask how the account stands, and follow it", async () => {
  // Nothing is known of the account, so the settings have to ask by themselves.
  SY.status = undefined;
  // Taken before the spy replaces it, or the mock would call itself.
  const { status } = google;
  let answer = () => {};
  const answering = new Promise<void>((done) => (answer = done));
  // The page asks as soon as it is made: a quick answer would be there before its rows.
  vi.spyOn(google, "status").mockImplementation(() => answering.then(status));
  go("settings");
  const page = (await getPage("settings")) as Settings;
  page.show("acct");
  expect(labels(".set-rows")).toEqual(["Chargement…"]);
  answer();
  await vi.waitUntil(() => labels(".set-rows").includes("Se connecter avec Google"));
  await signedIn();
  await vi.waitUntil(() => labels(".set-rows").includes("Tout récupérer depuis mon compte"));
});

test("the invitation waits until nothing plays, and isn't made again to who wants none", async () => {
  // Only `setTimeout` is replaced; the rest of the clock goes on.
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  let playing = true;
  const invited = invite(() => playing);
  await vi.advanceTimersByTimeAsync(9000);
  expect(depth()).toBe(1);
  playing = false;
  // Time moves on by 5 s at each try, so the test needn't know how often `invite` looks whether
  // something plays.
  await vi.waitFor(async () => {
    await vi.advanceTimersByTimeAsync(5000);
    expect(depth()).toBe(2);
  });
  vi.useRealTimers();
  await use("Ne plus demander");
  await invited;
  expect(opt("gNever")).toBe(true);
  // Returns without a dialog, though nothing plays.
  await invite(() => false);
  expect(depth()).toBe(1);
});

test("whoever has erased the television goes back to nothing without the account's code", async () => {
  await signedIn();
  // The code is in the account's document alone, as this television has none of its own.
  document_ = JSON.stringify({ v: 1, data: {}, shared: { par: [{ pin: await newPin("2580") }, 1] } });
  for (const [entry, label] of [
    ["Versions précédentes…", "Code PIN pour revenir à une version précédente"],
    ["Restaurer une box depuis Drive…", "Code PIN pour restaurer une sauvegarde"],
  ] as const) {
    await use(entry);
    await vi.waitUntil(() => $("dialog.ask b")?.textContent === label);
    // It has to bubble, to reach a listener on the dialog or above as well.
    $("dialog.ask input")!.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape", bubbles: true }));
    await vi.waitUntil(() => !$("dialog.ask"));
    expect(depth()).toBe(1);
  }
});
