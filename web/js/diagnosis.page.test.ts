/*
 * Runs the page's diagnostic tools in a real desktop page against a test provider: the check for
 * dead channels, the pane of cuts, reports, the stream test, updates and the journal. The provider
 * keeps a log of requests, and many checks read from it whether two streams overlapped. beforeAll
 * builds the desktop once and beforeEach resets the stored data. The tests still share one page
 * and one provider account, so those that open a stream, mock a function or change an option put
 * it back before they end.
 */
import { beforeAll, beforeEach, expect, inject, test, vi } from "vitest";
import { click, desktop, item, press, reset, texts } from "../../test/desktop";
import { remote } from "../../test/provider/remote";
import { read } from "../../test/read";
import { findDead } from "../common/care/channelcheck";
import { searches } from "../common/titles/trailers";
import type { Ctx } from "./app/ctx";
import { tell } from "./changes";
import { checkFavs, health, reports } from "./diagnosis/tools";
import { LOG } from "./lib/trailer";
import { getLog } from "./player";
import { boot, opt, S, setOpt, setOpts } from "./store";
import type { CatalogItem } from "./types/catalog";
import type { NetTestResult } from "./types/host";
import type { UpdateCheck } from "./types/updates";
import { lookForUpdate, updatePane } from "./update";
import { $, html, make, sleep } from "./util";

const provider = inject("provider");
const control = remote(provider);
const { samples, account } = provider;
const user = "demo-one-scan";
const url = (id: number) => `${account.h}/live/${user}/${account.p}/${id}.ts`;

/** The provider has noticed that the last stream is over. */
const free = () => vi.waitUntil(async () => !(await control.open(user)));

/** The host's stream test, from the page. */
let running = new AbortController();
/**
 * Reads until 5000 bytes have come. The end of the body counts as 5000, which ends the loop. After
 * that it waits until the provider sees the stream closed, so the next one doesn't overlap. An
 * abort or network error is swallowed, and the result then rests on the bytes read so far.
 */
async function netTest(address: string): Promise<NetTestResult> {
  let bytes = 0;
  try {
    const answer = await fetch(address, { signal: running.signal });
    if (!answer.ok) return { ok: false, bytes, status: answer.status };
    const reader = answer.body!.getReader();
    while (bytes < 5000) bytes += (await reader.read()).value?.length ?? 5000;
    await reader.cancel();
    await free();
  } catch {}
  return { ok: bytes > 0, bytes };
}

let ctx: Ctx;
beforeAll(async () => {
  // netStop reads `running` when it is called, so it aborts the controller of the current test.
  globalThis.appx = { netTest, netStop: async () => running.abort() };
  ctx = await desktop();
});
beforeEach(() => {
  // An aborted controller stays aborted, so each test needs a new one.
  running = new AbortController();
  // The order gives the names used below: x0 is the live sample, x1 the dead one, x2 the archive,
  // x3 and x4 the numbers following the dead and live ones. The separator "sep" carries the dead
  // address, so testing it by mistake would list it.
  const ids = [samples.live, samples.dead, samples.archive, samples.dead + 1, samples.live + 1];
  reset({
    srcs: [{ id: "a", kind: "xt", name: "", at: 1, on: true, ...account, u: user }],
    ch: [
      ...ids.map((id, i) => item(`x${i}`, `Chaîne ${i}`, { url: url(id), x: id })),
      item("sep", "##### SPORT #####", { url: url(samples.dead) }),
    ],
  });
});

/**
 * Leaves out requests that aren't for a stream, which the provider logs as well.
 */
const asked = async () => (await control.asked(user)).filter((a) => a.stream);

test("channels are tested one at a time where the account allows one connection, and none is hidden unasked", async () => {
  checkFavs("all");
  await vi.waitUntil(() => $('#dDead [data-do="all"]'));
  const streams = await asked();
  // `others` is the number of streams open beside this one; 0 throughout means that none
  // overlapped.
  expect(streams.map((a) => a.others)).toEqual(streams.map(() => 0));
  expect(texts("#dDead li b")).toContain("Chaîne 1");
  expect(texts("#dDead li b")).not.toContain("Chaîne 0");
  expect($('#dDead [data-id="sep"]')).toBeNull();
  // Finding dead channels hides nothing; that takes the button pressed next.
  expect(S.hidK).toEqual([]);
  click('#dDead [data-do="all"]');
  expect(ctx.visible(S.ch[1]!)).toBe(false);
  expect(ctx.visible(S.ch[0]!)).toBe(true);
});

test.for([true, false])(
  "a channel refused with 503 is dead, unless the account is in use: %s",
  async (used) => {
    const other = new AbortController();
    const [c] = S.ch as [CatalogItem];
    // When `used` is true, the mock opens a stream and leaves it unread, so the account is busy
    // when the 503 is judged. The same refusal then gives an empty list instead of [c].
    const refuses = vi.spyOn(globalThis.appx!, "netTest").mockImplementation(async () => {
      if (used) await fetch(c.url!, { signal: other.signal });
      return { ok: false, bytes: 0, status: 503 };
    });
    const address = ({ url }: CatalogItem) => url!;
    const how = { most: 1, pause: 0, held: () => 0, address, told() {}, stop: new AbortController() };
    expect(await findDead([c], how)).toMatchObject({ done: 1, dead: used ? [] : [c] });
    refuses.mockRestore();
    // Lets go of the stream held by the mock and waits for the provider to notice, or the next
    // test would start with its connection taken.
    other.abort();
    await free();
  },
);

test("a check can be stopped at once, and doesn't begin while the connection is used", async () => {
  // The provider accepts the request but sends nothing, which leaves the check hanging in the
  // middle of a channel until it is stopped.
  await control.fail({ how: "silence", user, path: "/live/" });
  checkFavs("all");
  // Word of this comes when the next check has begun.
  $<HTMLDialogElement>("#dDead")!.close();
  checkFavs("all");
  await vi.waitUntil(() => $('#dDead [data-do="stop"]'));
  // A logged request without an end is one that is still open, so the stop really interrupts
  // something.
  await vi.waitUntil(async () => (await control.asked(user)).some((a) => /^\/live\//.test(a.path) && !a.end));
  press("Arrêter");
  await vi.waitUntil(() => running.signal.aborted && !$("#dDead[open]"));
  await control.heal(user);

  // Takes the connection from outside the check. The count before and after has to be equal: the
  // check must give up without asking for a stream.
  const other = await fetch(url(samples.live));
  const before = (await asked()).length;
  checkFavs("all");
  await vi.waitUntil(() => $("#dDead .bad"));
  expect($("#dDead .bad")!.textContent).toContain("plus de connexion libre");
  expect(await asked()).toHaveLength(before);
  // It ends by itself once nobody has it any more.
  await other.body!.cancel();
});

test("the pane of cuts says what happened, and its button changes the setting that helps", async () => {
  const day = new Date().toISOString().slice(0, 10);
  const c = { "403": 2, "458": 3 };
  // x1 has 7 cuts today, with stall at 5 against eof at 2, and its row below names the frozen
  // picture. x2 has a single cut, which also tests the singular.
  S.fl = {
    x1: { t: Date.now(), d: { [day]: 7 }, r: { stall: 5, eof: 2 }, c, f: {}, m: {} },
    x2: { t: Date.now(), d: { [day]: 1 }, r: { online: 1 }, c: {}, f: {}, m: {} },
  };
  const pane = make(html`<div></div>`);
  document.body.append(pane);
  health(pane);
  expect(texts("div > ul b")).toEqual(
    expect.arrayContaining(["Le fournisseur refuse des connexions (limite atteinte)", "Chaîne 1"]),
  );
  expect(texts(".diag-rows span")).toEqual(["7 coupures · image figée", "1 coupure · réseau"]);
  press("Désactiver le préchargement", pane);
  expect(opt("prefetch")).toBe(false);
  press("Utiliser l'identité VLC", pane);
  // The button ends in a failure message here, and waiting for it keeps the toast from arriving
  // during a later step.
  await vi.waitUntil(() => read($("#toasts"))?.includes("Échec : "));
  press("Mettre de côté", pane);
  expect(ctx.visible(S.ch[1]!)).toBe(false);
  // It cuts no more: nothing but the pane can bring it back.
  press("Effacer l'historique des coupures", pane);
  press("Remettre", pane);
  expect(ctx.visible(S.ch[1]!)).toBe(true);
  // The pane has switched this option off; it is put back for the tests that follow.
  void setOpts({ prefetch: true });
  pane.remove();
});

test("nothing locked is named among cuts, searches for trailers and in reports, once the lock has closed", async () => {
  const day = new Date().toISOString().slice(0, 10);
  const cuts = { t: Date.now(), d: { [day]: 1 }, r: {}, c: {}, f: {}, m: {} };
  const about = { at: Date.now(), boots: 0, kind: "cuts" as const };
  // Only channel 1 is in the locked group. Channel 2 stays free, so the test also shows that the
  // lock doesn't remove too much.
  Object.assign(S.ch[1]!, { group: "Nuit" });
  Object.assign(S, { lock: ["Nuit"], fl: { x1: cuts, x2: cuts }, bad: { x1: 1 } });
  tell("catalogue");
  // The locked name stands in the title of r1, but in r2 only on one line of the text. So r1 has
  // to vanish as a whole, while r2 keeps its other line.
  S.reports = [
    { ...about, id: "r1", title: "Coupures répétées : Chaîne 1", text: "" },
    { ...about, id: "r2", title: "Coupures répétées : Chaîne 2", text: "Lecture : Chaîne 1\nFlux stable" },
  ];
  const panes = [health, reports].map((fill) => {
    const pane = make(html`<div></div>`);
    document.body.append(pane);
    fill(pane);
    return pane;
  });
  const named = () => panes.map((pane) => new Set(pane.textContent!.match(/Chaîne \d/g)));
  const both = new Set(["Chaîne 1", "Chaîne 2"]);
  for (const title of both)
    LOG.unshift({ title, at: 0, year: "", orig: "", q: [], n: 0, kept: 0, tmdb: 0, why: "" });
  // Without a PIN the group in `lock` hides nothing, so both names are expected first.
  expect(named()).toEqual([both, both]);
  expect(searches(2)).toHaveLength(2);
  // Setting the PIN is what closes the lock; the panes redraw themselves on the word "profile".
  S.pin = "a:b";
  tell("profile");
  expect(searches(2)).toEqual([["Chaîne 2", expect.anything()]]);
  expect(named()).toEqual([new Set(["Chaîne 2"]), new Set(["Chaîne 2"])]);
  expect(panes[1]!.textContent).toContain("Flux stable");
  // Opened before the whole list is there, they are named as soon as it is.
  boot.partial = true;
  // While the list is partial, it can't be told which names are locked, so none is shown.
  reports(panes[1]!);
  expect(named()[1]).toEqual(new Set());
  boot.partial = false;
  await vi.waitFor(() => expect(named()[1]).toEqual(new Set(["Chaîne 2"])));
  for (const pane of panes) pane.remove();
});

test("a stream test borrows the only connection from the player, which then goes on", async () => {
  const pane = make(html`<div></div>`);
  document.body.append(pane);
  void setOpts({ maxConn: 1 });
  await ctx.play(S.ch[0]!);
  const plays = () => ctx.player.state === "playing";
  await vi.waitUntil(plays);
  // The player's first stream is already in the log; slicing from here leaves the test's stream
  // and the one the player opens afterwards.
  const before = (await asked()).length;
  health(pane);
  // Waits for the player's stream to end before opening its own, as the provider sees the end with
  // a delay.
  const test = vi
    .spyOn(globalThis.appx!, "netTest")
    .mockImplementation((at) => free().then(() => netTest(at)));
  press("Tester la chaîne en cours", pane);
  await vi.waitUntil(() => read($(".diag-result", pane))?.includes("Verdict"));
  test.mockRestore();
  await vi.waitUntil(plays);
  const streams = (await asked()).slice(before);
  // Two streams, each alone: the player gave up its connection for the test and took it back only
  // when the test was over.
  expect(streams.map((a) => a.others)).toEqual([0, 0]);
  ctx.stopPlayer();
  pane.remove();
});

test("who looks for updates while that goes on by itself hears what is found", async () => {
  // Replaced by the resolver once updCheck is called. Both searches below start before it is used,
  // so they wait on the same unanswered check.
  let found = (_: UpdateCheck) => {};
  const updCheck = vi.fn(() => new Promise<UpdateCheck>((done) => (found = done)));
  Object.assign(globalThis.appx!, { updCheck });
  const both = Promise.all([lookForUpdate(true), lookForUpdate()]);
  found({ ok: true, current: "1.2.3" });
  await both;
  expect(read($("#toasts"))).toContain("Vous avez la dernière version (1.2.3)");
  // The second search joined the first instead of asking again, and its user still got the
  // message.
  expect(updCheck).toHaveBeenCalledOnce();
});

test("an update is installed when its user still waits for it, and never once he ignores it", async () => {
  let latest = "";
  let arrive = () => {};
  const updOnQuit = vi.fn(async (on: boolean) => on);
  const updInstall = vi.fn(async () => ({ ok: true }));
  Object.assign(globalThis.appx!, {
    // `latest` is read at each call, so changing the variable publishes another version.
    updCheck: async () => ({ ok: true, newer: true, latest, dl: "x" }),
    // The download stays open until `arrive` is called, which leaves time to press buttons while
    // it runs.
    updDownload: () => new Promise((done) => (arrive = () => done({ ok: true }))),
    updOnQuit,
    updInstall,
  });
  /** The package comes, and then it is armed or not, with so many installed in all. */
  const come = async (...then: [armed: boolean, installed: number]) => {
    // Gives the download time to start; before that, `arrive` still belongs to an earlier one or
    // does nothing.
    await sleep(20);
    arrive();
    await sleep(20);
    // The first value is the last word on installing at quit, the second counts installations
    // since the test began.
    const now = () => [updOnQuit.mock.lastCall?.[0], updInstall.mock.calls.length];
    await vi.waitFor(() => expect(now()).toEqual(then));
  };

  latest = "9.0.1";
  await lookForUpdate(true);
  await lookForUpdate();
  press("Ignorer cette version");
  // The version was ignored while its package was on the way: it is neither armed nor installed.
  await come(false, 0);

  latest = "9.0.2";
  await lookForUpdate();
  press("Plus tard");
  await lookForUpdate();
  press("Mettre à jour", $("#dUpd")!);
  // Postponed, then asked for: it is installed at once, which brings the total to 1.
  await come(false, 1);

  latest = "9.0.3";
  await lookForUpdate();
  press("Mettre à jour", $("#dUpd")!);
  press("Plus tard");
  // Asked for, then postponed: it waits for the application to quit, and the total stays at 1.
  await come(true, 1);

  // Whoever wants no updates by themselves doesn't want this one either.
  const pane = make(html`<div></div>`);
  document.body.append(pane);
  // The loop assigns the outer variable. The list is built first, so it runs with 9.0.3, which is
  // already known here, and then with 9.0.4, which is new.
  for (latest of [latest, "9.0.4"]) {
    void setOpt("updMode", "notify");
    await lookForUpdate(true);
    updatePane(pane);
    // Switches to manual while the package may still be coming; its arrival must not arm it.
    pane.querySelector<HTMLInputElement>("[value=manual]")!.click();
    await come(false, 1);
  }
  pane.remove();
});

test("a report of another device that was removed here stays away", async () => {
  const at = Date.now();
  // `repIn` holds reports received from other devices, `reports` those of this one. The pane lists
  // the received ones first.
  S.repIn = [{ id: "r1", at, dev: "tv", devName: "Salon", title: "Rapport de la TV", text: "…" }];
  S.reports = [{ id: "r2", at, boots: 0, kind: "crash", title: "Fermeture inattendue", text: "…" }];
  const pane = make(html`<div></div>`);
  reports(pane);
  // One that comes now is there, and what is being read stays open.
  pane.querySelector("details")!.open = true;
  // A copy of r1 under another id, so only the id can tell the two apart.
  S.repIn.push({ ...S.repIn[0]!, id: "r3" });
  tell("reports");
  const found = [...pane.querySelectorAll("li")].map((li) => [
    li.dataset["id"],
    !!li.querySelector("[open]"),
  ]);
  expect(found).toEqual([
    ["r1", true],
    ["r3", false],
    ["r2", false],
  ]);
  // One that couldn't be sent is still there.
  vi.spyOn(navigator.clipboard, "writeText").mockRejectedValueOnce(new Error("refusé"));
  click(pane.querySelector('[data-do="send"][data-id="r2"]')!);
  await vi.waitFor(() => expect(texts("#toasts .toast").at(-1)).toBe("Envoi impossible"));
  expect(S.reports).toHaveLength(1);
  for (const id of ["r1", "r3", "r2"]) click(pane.querySelector(`[data-do="drop"][data-id="${id}"]`)!);
  // Both lists are empty, but only the ids of received reports are remembered in repHide: those
  // could come again from the other device, while r2 existed only here.
  expect([S.repIn, S.reports, opt("repHide")]).toEqual([[], [], ["r1", "r3"]]);
  expect(pane.textContent).toContain("Aucun rapport.");
});

test("the journal says why a promise failed, also where the stack doesn't", () => {
  // The stack is replaced by one without the message, as some browsers give it.
  const reason = Object.assign(new TypeError("Load failed"), { stack: "load@http://tv/app.js:1:2" });
  // The promise itself is resolved, so this dispatched event is the only rejection that is
  // reported.
  dispatchEvent(new PromiseRejectionEvent("unhandledrejection", { promise: Promise.resolve(), reason }));
  expect(getLog().at(-1)!.m).toContain("TypeError: Load failed\nload@");
});
