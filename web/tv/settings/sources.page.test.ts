/*
 * Drives the account form, the source menu and the phone window with simulated remote keys against
 * an injected provider, then checks the screen and the shared state. One page skeleton with two
 * screens is built before the tests and reused by them, so S, C and the open layers carry over and
 * order matters: the second test renames the account that the first one added. What happens
 * asynchronously is mostly awaited by polling the DOM or S, since a key press returns before its
 * effects are done.
 */
import { afterAll, beforeAll, expect, inject, test, vi } from "vitest";
import "../../../test/tvshell";
import "../../css/tv.css";
import { choose } from "../../../test/choose";
import { remote } from "../../../test/provider/remote";
import { read } from "../../../test/read";
import { hear } from "../../js/changes";
import { ready, set } from "../../js/i18n";
import { Refusal } from "../../js/lib/refusals";
import { KEY } from "../../js/store";
import { $, $$, draw, html, sleep } from "../../js/util";
import { C } from "../ctx";
import { S } from "../data";
import { installGuide } from "../main/guide";
import { autoSrc } from "../main/upkeep";
import { Page } from "../pages";
import { fromPhone, welcome } from "../settings";
import { depth, Layer, Menu, popLayer, pushLayer, setBase, whenIdle } from "../ui";
import { Settings } from "./screen";
import { connect, reason } from "./sources";

const { h, p } = inject("provider").account;
/**
 * Label of the open input dialog, or undefined when none is open, so it serves both to wait for a
 * question and to show that none was asked.
 */
const asks = () => $("dialog.ask b")?.textContent;
/**
 * For an Xtream form the indexes are 0 address, 1 user name, 2 password, 3 name and 4 the connect
 * button.
 */
const lines = () => $$("#layers .in .form b").map((b) => b.textContent);
/**
 * The keys go out back to back without waiting. Whatever a key opens asynchronously has to be
 * awaited before the next call.
 */
const press = (...keys: string[]) => {
  for (const key of keys) globalThis.__tvKey(key, 0);
};
const says = (text: string) => vi.waitUntil(() => read(document.body)!.includes(text), 10_000);

/** Types into the field that asks for `label`. */
async function type(label: string, text: string): Promise<void> {
  // The form asks for one gap after another. Without this wait the text could land in the dialog
  // of the field before.
  await vi.waitUntil(() => asks() === label);
  $<HTMLInputElement>("dialog.ask input")!.value = text;
  $<HTMLFormElement>("dialog.ask form")!.requestSubmit();
}

let page: Settings;
beforeAll(() => {
  draw(
    document.body,
    html`<nav id="rail"><b class="it">Sources</b></nav><main id="view"></main><div id="layers"></div>
      <div id="toast"></div>`,
  );
  // With wizardDone set, connect doesn't start the wizard after the first account.
  Object.assign(S, { srcs: [], ch: [], o: { ...S.o, wizardDone: true } });
  // As a spy, go records the jump that connect makes after a first account and leaves the page
  // where it is.
  Object.assign(C, { home: () => "live", go: vi.fn(), previewStop: vi.fn() });
  const first = new Page("first");
  first.zone("wel", welcome());
  first.el.append(first.z["wel"]!.el);
  installGuide();
  page = new Settings();
  for (const screen of [first, page]) {
    screen.attach(new Menu($("#rail")!));
    $("#view")!.append(screen.el);
  }
  // rename and the loads change S without touching the page; this listener is what redraws its
  // rows.
  hear(["catalogue", "sources"], () => page.refresh());
  setBase(first);
  first.enter();
});
afterAll(() => Object.assign(S, { srcs: [], ch: [] }));

test("the first account: a pasted link fills the form, which keeps what was typed after a refusal", async () => {
  expect($(".on .f b")!.textContent).toBe("Compte Xtream");
  press("ok");
  // The form splits the link into server, user and password, so no required field is left and no
  // further question opens. The bullets match p.length only up to 12 characters, where the form
  // caps them.
  await type("Adresse du serveur", `${h}/get.php?username=refused&password=${p}&type=m3u_plus`);
  await vi.waitUntil(() => lines()[1] === "refused");
  expect([...lines().slice(0, 3), asks()]).toEqual([h, "refused", "•".repeat(p.length), undefined]);

  // With nothing missing, the selection already stands on the connect button.
  press("ok");
  await says("Identifiants refusés par le serveur.");
  expect(S.srcs).toEqual([]);
  // Closing the message lets connect call its `failed` callback, which opens the form again with
  // the typed values.
  press("ok");
  await vi.waitUntil(() => lines()[1] === "refused");

  expect($("#layers .in .f small")!.textContent).toBe("Mot de passe");
  // The refusal selected the password at index 2, so one step up is the user name.
  press("up", "ok");
  await type("Identifiant", "");
  // An empty answer leaves the same field as the next gap, and the form doesn't ask for that one
  // twice in a row.
  await vi.waitUntil(() => lines()[1] === "OK pour saisir");
  expect(asks()).toBeUndefined();
  // Three steps lead from index 1 to the button at 4. Submitting with a gap puts the selection
  // back on it, so the next OK asks for the user name.
  press("down", "down", "down", "ok");
  expect(read($("#toast"))).toBe("Renseignez : Identifiant");
  press("ok");
  await type("Identifiant", "demo-tvform-s40");
  await vi.waitUntil(() => lines()[1] === "demo-tvform-s40");
  press("ok");
  await vi.waitUntil(() => S.srcs.length === 1, 10_000);
  await vi.waitUntil(() => /· \d+ chaînes · \d+ films · \d+ séries$/.test(read($("#toast"))!));
  expect(C.go).toHaveBeenCalledExactlyOnceWith("live");
});

test("an account is renamed, and removed: there are ways to add another", async () => {
  setBase(page);
  page.refresh();
  page.focus("opts");
  press("ok");
  await choose("Renommer");
  await type("Nom de la source", " Salon <b> ");
  // The name is trimmed, and its `<b>` must appear as text: parsed as a tag, it would be absent
  // from textContent.
  await vi.waitUntil(() => $(".set-rows .f b")!.textContent === "Salon <b>");
  press("ok");
  await choose("Supprimer");
  await says("Supprimer « Salon <b> » ?");
  await choose("Supprimer");
  await vi.waitUntil(() => !S.srcs.length && $(".set-rows b")!.textContent === "Ajouter un compte Xtream");
  expect(S.ch).toEqual([]);
});

test("a phone is shown where to type once the way is open, and the window leaves when it has answered", async () => {
  let on = false;
  const urls = ["http://10.0.0.2:47832/?k=ab"];
  globalThis.appx = {
    // The way opens 300 ms late, so phoneSetup has to look again, which it does every 400 ms.
    cfgSet: async () => void setTimeout(() => (on = true), 300),
    remote: { info: async () => (on ? { on, urls, token: "ab" } : { on, urls: [], token: "" }) },
  };
  page.refresh();
  page.focus("opts");
  page.z["opts"]!.i = $$(".set-rows b").findIndex((b) => b.textContent === "Ajouter depuis mon téléphone");
  // The second OK arrives while the first is still being worked on. The depth of 2 below, the base
  // and one window, shows that it opened nothing more.
  press("ok", "ok");
  await says("http://10.0.0.2:47832/setup?k=ab");
  expect(depth()).toBe(2);
  // A message of this kind holds no source: fromPhone closes the phone window, then stops before
  // connecting.
  await fromPhone({ kind: "text" } as never);
  expect(depth()).toBe(1);
  delete globalThis.appx;
});

test("a child's phone adds no subscription beside the family's without the code", async () => {
  // The options are copied separately because the test writes into S.o itself; a shallow copy of S
  // would share them.
  const before = { ...S, o: { ...S.o } };
  Object.assign(S, {
    srcs: [{ id: "a", kind: "m3u", name: "", at: 0, url: "http://tv.test/a" }],
    pin: "a:b",
  });
  Object.assign(S.o, { gProfiles: [{ id: "p0", name: "Léa", color: "#3da9ff", kids: true }] });
  while (depth() > 1) popLayer();
  const added = fromPhone({ kind: "xt", h, u: "demo-tvphone", p, name: "" });
  await vi.waitUntil(() => asks() === "Code PIN pour gérer les sources");
  // Escape gives up the code, so fromPhone returns before it reaches connect.
  $<HTMLInputElement>("dialog.ask input")!.dispatchEvent(
    new KeyboardEvent("keydown", { key: "Escape", bubbles: true }),
  );
  await added;
  expect(S.srcs).toHaveLength(1);
  Object.assign(S, before);
});

test("a status that refuses the access sends the user to what he typed of the account", async () => {
  const u = "demo-tvform403";
  await remote(inject("provider")).fail({ how: "refuse", status: 403, user: u });
  // Not awaited, because connect settles only after its message is closed, which the last key
  // press does.
  void connect({ kind: "xt", h, u, p });
  await says("Accès refusé (identifiants ou abonnement).");
  await says("Vérifiez l'identifiant et le mot de passe.");
  press("ok");
});

test("whoever adds or refreshes a source hears which lists didn't come", async () => {
  const u = "demo-tvlost-s40";
  const silent = "« Salon » : films sans réponse du serveur — actualisez la source dans un moment";
  const { fail, heal } = remote(inject("provider"));
  // Empties the toast after reading it, so that the same sentence seen again must come from a new
  // message.
  const told = async () => {
    await vi.waitUntil(() => /^(« Salon »|Sources? actualisée)/.test(read($("#toast"))!), 10_000);
    const text = read($("#toast"));
    draw($("#toast")!, "");
    return text;
  };
  const use = (name: string) => {
    page.refresh();
    page.focus("opts");
    page.z["opts"]!.i = $$(".set-rows b").findIndex((b) => b.textContent === name);
    press("ok");
  };
  Object.assign(S, { srcs: [], ch: [] });
  // Only the film list fails. The account itself still loads, with a warning.
  await fail({ how: "refuse", status: 404, user: u, path: "get_vod_streams" });
  await connect({ kind: "xt", h, u, p, name: "Salon" });
  expect(await told()).toBe(silent);
  const since = S.srcs[0]!.warn!.at;
  use("Salon");
  await choose("Actualiser");
  expect(await told()).toBe(silent);
  use("Tout actualiser");
  // A repeated loss keeps the time of the first warning.
  expect([await told(), S.srcs[0]!.warn]).toEqual([silent, expect.objectContaining({ at: since })]);
  await heal(u);
  use("Tout actualiser");
  expect([await told(), S.srcs[0]!.warn]).toEqual(["Sources actualisées", null]);
});

test("a password that this television can't read any more is asked for", async () => {
  S.srcs = [{ id: "a", kind: "xt", name: "Salon", at: 0, h, u: "demo", p: "" }];
  await whenIdle(1500);
  await autoSrc(0);
  // The user name in the second line shows that the form came up filled in, ready for the password
  // alone.
  await vi.waitUntil(() => lines()[1] === "demo");
  expect($("#layers .in .f small")!.textContent).toBe("Mot de passe");
  expect(read($("#toast"))).toContain("« Salon » indisponible : cet appareil ne peut plus lire");
});

test("a page that another one has taken over from loads neither lists nor guides by itself", async () => {
  const { asked } = remote(inject("provider"));
  const u = "demo-tvother-s40";
  S.srcs = [{ id: "o", kind: "xt", name: "Salon", at: 0, h, u, p, on: true }];
  const act = async () => {
    await autoSrc(0);
    await C.loadGuide();
    return (await asked(u)).length > 0;
  };
  localStorage.setItem(`${KEY}.page`, "1.other");
  expect(await act()).toBe(false);
  localStorage.removeItem(`${KEY}.page`);
  // The same steps now do reach the provider, which proves that the mark of the other page was
  // what held them back.
  expect(await act()).toBe(true);
});

test("a first account that was loaded in the background asks nothing over what is open by then", async () => {
  while (depth() > 1) popLayer();
  Object.assign(S, { srcs: [], ch: [], o: { ...S.o, wizardDone: false } });
  const wizard = vi.fn(async () => {});
  Object.assign(C, { wizard, go: vi.fn() });
  const loaded = connect({ kind: "xt", h, u: "demo-tvlater-s40", p });
  // Takes away the waiting window and puts another layer in its place, so connect finds the user
  // elsewhere and doesn't jump to the home page.
  popLayer();
  pushLayer(new Layer("", html``));
  await loaded;
  await whenIdle(1500);
  // connect pauses 600 ms before it looks for a free moment; 700 ms goes past that, and the open
  // layer must still hold the wizard back.
  await sleep(700);
  expect([S.srcs.length, wizard.mock.calls, vi.mocked(C.go).mock.calls]).toEqual([1, [], []]);
  popLayer();
  await vi.waitUntil(() => wizard.mock.calls.length, 3000);
});

test("why a source can't be loaded is said in the language of the page", async () => {
  set("en");
  await ready();
  const said = reason(new Refusal("box"));
  // The first sentence was already worded in English, as reason translates at the time of the
  // call.
  set("fr");
  expect([said, reason(new Refusal("box"))]).toEqual([
    "Portal: MAC address refused or blocked.",
    "Portail : adresse MAC refusée ou bloquée.",
  ]);
});
