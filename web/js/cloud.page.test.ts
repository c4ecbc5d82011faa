/*
 * Runs the account code of the page against a native side and a sync engine that are both replaced
 * by mocks. A sign-in goes through gdConnect, an exchange through syncWith, or through firstRun
 * when the device has nothing to compare, and the tests read the outcome from toasts, the ring
 * around the profile button, the menu and the returned values. The account module keeps its state
 * from one test to the next, so each one begins by asking the status of the signed-in account
 * again. Parental codes, the age of an exchange and the question before a source is removed are
 * covered too.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { answer, desktop, item, reset, texts } from "../../test/desktop";
import { read } from "../../test/read";
import { drawNow, tell } from "./changes";
import * as Cloud from "./cloud";
import { since } from "./cloud/screens";
import { sync } from "./devices";
import { hash } from "./lib/hash";
import { newPin } from "./lib/pin";
import { openSrc } from "./srcui";
import { opt, S, setOpt } from "./store";
import type { Source } from "./types/catalog";
import type { SyncEngine } from "./types/sync";
import { $ } from "./util";

/* A phone, whose native side knows the account, and how the page speaks of its exchanges. */

const connect = vi.fn();
const exchange = vi.fn<SyncEngine["syncWith"]>();
const first = vi.fn<SyncEngine["firstRun"]>();
const ring = () => $("#bProf")!.classList.value;
const entries = () => Cloud.menuItems().flatMap((e) => ("label" in e ? e.label : []));

/** Settles once the exchanges that began are over. */
const whenFree = () => Promise.allSettled(exchange.mock.results.map((r) => r.value));

beforeAll(async () => {
  await desktop();
  // Replaces the methods on the shared object itself, so the account code calls the mocks. Its
  // whenFree waits for the promises that `exchange` has returned so far, which lets a test hold
  // back the exchange that follows a sign-in.
  Object.assign(sync, { syncWith: exchange, firstRun: first, whenFree, keepLocalMarks() {} });
});
beforeEach(async () => {
  const status = { signedIn: true, email: "zoe@example.com" };
  globalThis.android = { env: () => ({}) } as never;
  globalThis.appx = { gdConnect: connect, gdStatus: async () => status, gdOff: async () => {} } as never;
  reset({ ch: [item("x1", "Une")], srcs: [{ id: "a", kind: "m3u", name: "", at: 1 }] });
  // Also drops answers queued with "Once" that a test left unused. Unless a test says otherwise,
  // an exchange works and brings nothing new.
  exchange.mockReset().mockResolvedValue({ ok: true, changed: false });
  // Without this the page may not know yet who is signed in, and run() gives up before any
  // exchange when there is no user.
  await Cloud.status();
});
afterEach(() => {
  globalThis.android = globalThis.appx = undefined;
});

// A sign-in that the user cancels himself ends without a word; another error is shown behind a
// prefix. Only a success leads to welcome(), which starts one exchange.
test.each([
  [{ ok: false, error: "Connexion annulée" }, []],
  [{ ok: false, error: "service absent" }, ["Connexion Google impossible : service absent"]],
  [{ ok: true, email: "max@example.com" }, ["Connecté : max@example.com. Synchronisation…"]],
])("a sign-in that ends with %o", async (answer, said) => {
  connect.mockResolvedValue(answer);
  expect(await Cloud.login()).toBe(answer.ok);
  expect(texts("#toasts span")).toEqual(said);
  await vi.waitFor(() => expect(exchange).toHaveBeenCalledTimes(answer.ok ? 1 : 0));
});

test("an exchange that a new sign-in cuts short is no failure of that one, which has its own", async () => {
  // The promise below puts its own reject here at once, so the test decides when the exchange
  // fails.
  let cut = (_: Error) => {};
  exchange.mockReturnValueOnce(new Promise((_, reject) => (cut = reject)));
  const before = Cloud.run();
  connect.mockResolvedValue({ ok: true, email: "zoe@example.com" });
  await Cloud.login();
  // The run that welcome() asked for still waits in whenFree for the first exchange to settle, so
  // the count stays at 1.
  expect(exchange).toHaveBeenCalledTimes(1);
  cut(new Error("Non connecté"));
  // Both sign-ins have the same address, so only the count of sign-ins tells them apart: run()
  // sees that it rose since the exchange began and returns false without noting the error.
  expect([await before, Cloud.lastError()]).toEqual([false, ""]);
  await vi.waitFor(() => expect(exchange).toHaveBeenCalledTimes(2));
});

test("a photo that comes after another sign-in is nobody's", async () => {
  let send = (_: string) => {};
  Object.assign(globalThis.appx!, { gdPhoto: () => new Promise((done) => (send = done)) });
  const asked = Cloud.fetchPhoto();
  connect.mockResolvedValue({ ok: true, email: "max@example.com" });
  await Cloud.login();
  // askFor() noted the count of sign-ins before it asked. Login raised it meanwhile, so this
  // answer is dropped and fetchPhoto() returns the photo known now, which is none.
  send("https://photos.test/zoe=s96-c");
  expect(await asked).toBe("");
});

test("a failure stays to be seen until an exchange really took place", async () => {
  exchange.mockRejectedValueOnce(new Error("Réseau indisponible"));
  expect(await Cloud.run()).toBe(false);
  drawNow();
  expect([ring(), entries().length]).toEqual(["warn", 4]);
  expect($("#bProf")!.title).toContain("zoe@example.com · Réseau indisponible");

  // An exchange that was put off returns before the error is cleared, so the earlier failure
  // remains and only the toast speaks of the delay.
  exchange.mockResolvedValueOnce({ ok: false, changed: false });
  expect(await Cloud.run(true)).toBe(false);
  const later = "Synchronisation remise : réessayez dans un instant";
  expect([Cloud.lastError(), texts("#toasts span")]).toEqual(["Réseau indisponible", [later]]);

  // Falls back on the default answer, a success: it clears the error, the ring goes from "warn" to
  // "on" and the menu loses its fourth entry.
  expect(await Cloud.run(true)).toBe(true);
  drawNow();
  expect([ring(), entries().length, texts("#toasts span")]).toEqual(["on", 3, [later, "Compte synchronisé"]]);
});

test("a device whose only source is dead hears what the account knows, and goes on once there are items", async () => {
  // A source without items counts as empty, so run() calls firstRun instead of syncWith.
  S.ch = [];
  first.mockResolvedValueOnce({ ok: true, changed: false });
  await Cloud.run(true);
  expect([first.mock.calls.length, exchange.mock.calls.length]).toEqual([1, 0]);
  expect(texts("#toasts span")[0]).toMatch(/^Sources et réglages vérifiés/);

  // The items arrive during firstRun, so run() calls itself again and this time goes on to
  // syncWith. That makes two first runs in all and one exchange.
  first.mockImplementationOnce(async () => {
    S.ch = [item("x1", "Une")];
    return { ok: true, changed: true };
  });
  expect(await Cloud.run(true)).toBe(true);
  expect([first.mock.calls.length, exchange.mock.calls.length]).toEqual([2, 1]);
});

test.each([
  ["pull", "Code PIN pour tout récupérer depuis le compte"],
  ["versions", "Code PIN pour revenir à une version précédente"],
])("« %s » may bring another parental code: the present one is asked", async (act, question) => {
  // Any code that is set makes the page ask. It is never typed here, so it needn't match one.
  S.pin = "salt:digest";
  const pane = document.createElement("div");
  document.body.append(pane);
  await Cloud.settings(pane);
  $(`[data-do=${act}]`, pane)!.click();
  // Pulling everything has a confirmation of its own before the code is asked; going back to a
  // version has none.
  if (act === "pull") await answer();
  await vi.waitFor(() => expect(read($("#askM"))).toBe(question));
  $("#askC")!.click();
  await vi.waitFor(() => expect($("dialog[open], .pop")).toBe(null));
  expect(exchange).not.toHaveBeenCalled();
  pane.remove();
});

test("a child doesn't keep new limits away from this device", async () => {
  S.pin = await newPin("1234");
  S.profiles = [{ ...S.profiles[0]!, kids: true }];
  tell("profile");
  const pane = document.createElement("div");
  document.body.append(pane);
  await Cloud.settings(pane);
  const own = $<HTMLInputElement>("[data-on=syncSet]", pane)!;
  for (const code of [undefined, "1234"]) {
    own.click();
    await vi.waitFor(() => expect($("#dAsk[open]")).toBeTruthy());
    if (code) await answer(code);
    else $("#askC")!.click();
    // The click has already changed the box when the code is asked. Cancelling must put it back,
    // so box and option are both true; with the right code both become false.
    await vi.waitFor(() => expect([own.checked, opt("syncSet")]).toEqual([!code, !code]));
  }
  pane.remove();
});

test("with a code, an adult agrees to another account before anything is exchanged, and to leaving one", async () => {
  S.pin = await newPin("1234");
  // Notes which account was used last here, so that the next one counts as another and needs an
  // adult.
  void setOpt("gLast", hash("zoe@example.com"));
  let native = "max@example.com";
  Object.assign(globalThis.appx!, {
    gdStatus: async () => ({ signedIn: !!native, email: native }),
    gdOff: async () => (native = ""),
  });
  const question = () => vi.waitFor(() => expect($("#dAsk[open]")).toBeTruthy());
  connect.mockResolvedValue({ ok: true, email: native });
  const refused = Cloud.login();
  // The application may have been started again meanwhile.
  const status = Cloud.status();
  await question();
  // While the question is open the new account isn't in use yet: no user is reported and run()
  // refuses, even though the native side is already signed in.
  expect([read($("#askM")), Cloud.user(), await Cloud.run()]).toEqual([
    "Code PIN pour utiliser le compte max@example.com",
    null,
    false,
  ]);
  $("#askC")!.click();
  // Refusing also signs the native side out, and the status asked meanwhile ends without a user.
  expect([await refused, await status, native]).toEqual([false, null, ""]);

  // Capitals don't make it another account: this login goes through without a question.
  native = "Zoe@example.com";
  connect.mockResolvedValue({ ok: true, email: native });
  expect(await Cloud.login()).toBe(true);
  await vi.waitFor(() => expect(exchange).toHaveBeenCalled());
  for (const code of [undefined, "1234"]) {
    const left = Cloud.logout();
    await question();
    if (code) await answer(code);
    else $("#askC")!.click();
    await left;
    expect(native).toBe(code ? "" : "Zoe@example.com");
  }
});

test("who signs out leaves nothing of himself", async () => {
  await Cloud.logout();
  drawNow();
  expect([ring(), Cloud.email(), Cloud.photo(), opt("gEmail")]).toEqual(["", "", "", ""]);
  // run() stops at the missing user, before it reaches the engine.
  expect(await Cloud.run()).toBe(false);
  expect(exchange).not.toHaveBeenCalled();
});

// Each case sits at a change of unit: 90 s is 1.5 min and rounds to 2, 59.6 min would round to 60
// and is told as 1 h, and 36 h is 1.5 days, told as 2.
test.each([
  [89, "à l'instant"],
  [90, "il y a 2 min"],
  [59.6 * 60, "il y a 1 h"],
  [36 * 3600, "il y a 2 j"],
])("%s seconds ago", (seconds, text) => {
  expect(since(0, seconds * 1000)).toBe(text);
});

// The question speaks of all devices only when the source has an address and sources are shared; a
// playlist from a file stays a matter of this device even when they are.
test.each<[string, Partial<Source>, boolean, boolean]>([
  ["a subscription", { url: "http://tv/liste" }, true, true],
  ["one that isn't shared", { url: "http://tv/liste" }, false, false],
  ["a playlist from a file", {}, true, false],
])("who removes %s hears whether his other devices lose it", async (_, more, shared, everywhere) => {
  Object.assign(S.srcs[0]!, more);
  void setOpt("syncSrcs", shared);
  openSrc();
  await vi.waitFor(() => expect($('#srcList [data-act="delete"]')).toBeTruthy());
  $('#srcList [data-act="delete"]')!.click();
  await vi.waitFor(() => expect($<HTMLDialogElement>("#dAsk")!.open).toBe(true));
  expect(read($("#askM"))!.includes("de tous vos appareils ?")).toBe(everywhere);
  $("#askC")!.click();
});
