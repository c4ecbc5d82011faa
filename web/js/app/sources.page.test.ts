/*
 * Takes sources through their life in a real page (added, refreshed, edited, refused, removed,
 * restored from a backup) and checks what becomes of their channels and of the marks that cite
 * them: favourites, names, locks, hidden items, positions. Lists come from a local provider,
 * steered and questioned through control, or from M3U text given to importList. The results are
 * read from the shared S and st, which reset prepares before each test. A source made by source()
 * gets a login of its own unless the test gives one, so that failures ordered for one user don't
 * reach another.
 */
import { beforeAll, beforeEach, expect, inject, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { desktop, item, reset, show, texts } from "../../../test/desktop";
import { ANN, failing, openPanels } from "../../../test/panels";
import { remote } from "../../../test/provider/remote";
import { read } from "../../../test/read";
import { loadStored } from "../../common/guide/client";
import { backupText, claimIds, forgetDeleted, load, place } from "../../common/sources";
import { hold, memory } from "../../common/sources/deleted";
import { importFile as importBackup } from "../backups";
import { drawNow } from "../changes";
import { clock } from "../clock";
import { checkReminders } from "../epgui";
import { accountOf, nothingDeleted } from "../lib/deleted";
import { wideHash } from "../lib/hash";
import { parseM3U } from "../lib/m3u";
import { srcLabel } from "../lib/sources";
import { importFile, openSrc } from "../srcui";
import { boot, exportData, getPos, idbGet, KEY, S, trySource } from "../store";
import type { CatalogItem, Source } from "../types/catalog";
import { $, $$ } from "../util";
import { ensureIdx, itemKey, visible } from "./catalog";
import { groups } from "./categories";
import { refreshEPG } from "./guide/run";
import { importList, loadSrc } from "./loaders";
import { autoRefresh, checkAccounts, refreshSource, srcToggled } from "./refresh";
import { applyGren } from "./renames";
import { sharedHooks } from "./shared";
import { checkDupSources, mergeSource, newKeys, removeSource } from "./sources";
import { st } from "./state";
import { clearTrash, delChs, delGroups, meant, restoreIds } from "./trash";

const provider = inject("provider");
const control = remote(provider);
/**
 * Goes up with each call of account(), so that what control.fail orders, and what control.asked
 * tells, concerns one test's user. A suffix such as "-refused" or "-expired" makes the provider
 * answer that login accordingly.
 */
let users = 0;
/** An account that no other test knows. */
const account = (words = "") => ({ ...provider.account, u: `demo-s40-src${++users}${words}` });

beforeAll(desktop);
beforeEach(() => {
  // autoRefresh loads nothing while this is true, so a test that broke off in that state would
  // stop the refreshes of the next ones.
  globalThis.__andPlaying = false;
  reset();
});

const said = () => read($("#msg"))!;
/**
 * Any final message will do, also one that still stands from an earlier try. A second try in the
 * same form therefore waits for its exact text, or for a beginning that the old message didn't
 * have.
 */
const ended = async () => {
  await vi.waitFor(() => expect(said()).toMatch(/^(Source chargée|Échec)/), 20_000);
  return said();
};

function fill(values: Record<string, string>, button: string): void {
  // Setting a value from a script fires no event, so the input event is sent by hand. Fields that
  // aren't named keep what they had: a second call with only the password tries the same server
  // and user again.
  for (const [id, value] of Object.entries(values)) {
    const field = $<HTMLInputElement>(`#${id}`)!;
    field.value = value;
    field.dispatchEvent(new InputEvent("input", { bubbles: true }));
  }
  $(`#${button}`)!.click();
}

/**
 * Puts the source straight into the store, past the form and without loading it: at is 0 until a
 * load succeeds. The id is "a" unless given, so two sources side by side need different ids, while
 * one made after a removal takes "a" again, which some tests want. What is in more wins over the
 * new account.
 */
function source(more: Partial<Source>): Source {
  const added: Source = { id: "a", kind: "xt", name: "", at: 0, on: true, ...account(), ...more };
  S.srcs.push(added);
  return added;
}

const ids = (type: string) => S.ch.filter((c) => c.type === type).map((c) => c.id);

test("an account added again takes its id back, even after a mistyped password", async () => {
  // Takes the id "a", so the account added next is "b" and its channels' ids begin with "b:".
  source({ h: "http://autre.example" });
  const { h, u, p } = account();
  openSrc();
  // The whole link goes into the field for the server. The form must take it apart into server,
  // user and password, as the expected source shows.
  fill({ xh: `${h}/get.php?username=${u}&password=${p}&type=m3u_plus`, sn: "Salon" }, "goX");
  expect(await ended()).toBe("Source chargée : 40 éléments.");
  const [, added] = S.srcs;
  expect(added).toMatchObject({ id: "b", kind: "xt", name: "Salon", h, u, p, info: { maxc: 2 } });
  S.fav = [S.ch[0]!.id];
  expect(S.fav[0]).toMatch(/^b:x/);

  // S.eu joins guide addresses with commas, and this address has a comma itself. Removing the
  // account must take out its own guide and leave this one whole, not cut at "a,b".
  const guide = "http://guide.example/x.xml?only=a,b";
  S.eu = `${h}/xmltv.php?username=${u},${guide}`;
  await removeSource(added!);
  expect([S.srcs.length, S.ch.length, S.eu]).toEqual([1, 0, guide]);
  // A refused password must not use up the memory of the removed account: no source is added, and
  // the next try with the right one still gets "b" back. Only then do the favourite's id and the
  // channel's agree again, and S.srcGone is emptied.
  fill({ xh: h, xu: u, xp: "faux" }, "goX");
  expect(await ended()).toContain("Échec : identifiants refusés par le serveur.");
  expect(S.srcs).toHaveLength(1);
  fill({ xp: p }, "goX");
  await vi.waitFor(() => expect(said()).toMatch(/^Source/), 20_000);
  expect(S.ch.some((c) => c.id === S.fav[0])).toBe(true);
  expect(S.srcGone).toEqual([]);
});

test("keys that names were given by earlier rules are worked out anew, once", async () => {
  // Gives both channels the key "|sports|", without what stands in brackets. With equal keys they
  // count as duplicates, hence the size of 2; worked out anew the keys are "|sports arizona|" and
  // "|sports detroit|", and the size is 0.
  const old = (region: string) => {
    const name = `Sports (${region})`;
    return item(region, name, { group: "", _dk: "|sports|", _dkn: `${name}\u0001\u0001`, _sp: 0 });
  };
  source({});
  show([old("Arizona"), old("Detroit")]);
  expect(ensureIdx().dupOf.size).toBe(2);
  await newKeys(() => false);
  expect([ensureIdx().dupOf.size, S.ch.map((c) => c._dk)]).toEqual([
    0,
    ["|sports arizona|", "|sports detroit|"],
  ]);
  // That the work is done is noted in the database a little later. Only once it is there can the
  // second call show that it leaves S.ch alone, down to the same array.
  await vi.waitFor(async () => expect(await idbGet("keys")).toBeTruthy());
  const { ch } = S;
  await newKeys(() => false);
  expect(S.ch).toBe(ch);
});

test("after a source was added with Enter the keyboard is with it, not in the form of another kind", async () => {
  source({ h: "http://autre.example" });
  const { h, u, p } = account();
  openSrc();
  await userEvent.click($('[data-p="m3u"]')!);
  await userEvent.fill($("#m3u")!, `${h}/get.php?username=${u}&password=${p}&type=m3u_plus`);
  await userEvent.keyboard("{Enter}");
  expect(await ended()).toMatch(/^Source/);
  await vi.waitFor(() =>
    expect(document.activeElement!.closest("[data-id]")).toHaveProperty("dataset.id", "b"),
  );
});

test("what is only being tried is not stored: the source rests as it was, and a new one not at all", async () => {
  // Reads the sources as an export would give them. S.srcs can't serve here, because it holds what
  // is being tried as well.
  const resting = () => JSON.parse(exportData(true)).settings.srcs;
  const known = source({ at: 1, name: "Salon" });
  const before = resting();
  openSrc(known);
  fill({ xp: "faux", sn: "Cuisine" }, "goX");
  // Checked right after the click, while the load is under way: the live source already has the
  // typed password, and the export still has the old one.
  expect([known.p, resting()]).toEqual(["faux", before]);
  expect(await ended()).toContain("Échec");
  expect(resting()).toEqual(before);

  openSrc();
  const { h, u, p } = account();
  fill({ xh: h, xu: u, xp: p }, "goX");
  // In the same way the new source is the second in S.srcs at once, but joins the export only when
  // its load has succeeded.
  expect([S.srcs.length, resting()]).toEqual([2, before]);
  expect(await ended()).toContain("Source chargée");
  expect(resting()[1]).toMatchObject({ u, p });
});

test("who switches a source off leaves the category that it filled", async () => {
  const only = source({ at: 1 });
  show([item("x1", "Une")], { grp: "Infos" });
  only.on = false;
  await srcToggled(only);
  // No other source fills "Infos", so staying there would show an empty list; "*" is the view of
  // all categories.
  expect(st.grp).toBe("*");
});

// Each row has the login's suffix, the trouble ordered from the provider and the words that the
// user must read. With null the provider's own answer to that login is the trouble. The advice to
// check the address goes with an unreachable server or a 503, but not with a 401, which speaks of
// the login.
test.each([
  ["-refused", null, "identifiants refusés par le serveur"],
  ["-expired", null, "abonnement expiré"],
  ["-empty", null, "compte vide ou sans accès"],
  ["", { how: "page" }, "serveur injoignable (réponse illisible) — vérifiez l'adresse du serveur"],
  ["", { how: "hangup" }, "serveur injoignable (réseau) — vérifiez l'adresse du serveur"],
  ["", { how: "refuse", status: 503 }, "HTTP 503 — vérifiez l'adresse du serveur"],
  ["", { how: "refuse", status: 401 }, "accès refusé (identifiants ou abonnement)."],
] as const)("a first load that fails leaves nothing behind: demo%s, %o", async (words, trouble, text) => {
  const { h, u, p } = account(words);
  if (trouble) await control.fail({ ...trouble, user: u });
  openSrc();
  fill({ xh: h, xu: u, xp: p }, "goX");
  expect(await ended()).toContain(`Échec : ${text}`);
  expect([S.srcs, S.ch]).toEqual([[], []]);
});

/**
 * Two entries whose type is told by their addresses: "/1" has no extension and becomes a live
 * channel, "/2.mkv" a film.
 */
const M3U = "#EXTM3U\n#EXTINF:-1,Une\nhttp://tv.example/1\n#EXTINF:-1,Deux\nhttp://tv.example/2.mkv\n";

test("a playlist comes from a link, a file or pasted text", async () => {
  openSrc();
  $('[data-p="m3u"]')!.click();
  // The link works but brings an image, so the failure must speak of the content and not of the
  // server.
  fill({ m3u: `${provider.url}/logo/1.png` }, "goM3u");
  expect(await ended()).toContain("Échec : ce lien ne renvoie pas une liste M3U.");
  fill({ m3u: `${provider.playlist}?n=30` }, "goM3u");
  await vi.waitFor(() => expect(said()).toBe("Source chargée : 30 éléments."), 20_000);

  // The name comes from the file's, without its extension, and the address stays empty.
  await importFile(new File([M3U], "Ma liste.m3u"));
  expect(S.srcs[1]).toMatchObject({ id: "b", kind: "m3u", name: "Ma liste", url: "" });
  expect(S.ch.slice(-2).map((c) => [c.name, c.type, c.s])).toEqual([
    ["Une", "live", "b"],
    ["Deux", "film", "b"],
  ]);
  // The extension is right and the content is not: the content decides, and no source may be
  // added. That the pasted list below becomes the third source shows it.
  await importFile(new File(["<html>"], "page.m3u"));
  expect($("#toasts")!.textContent).toContain("Ce fichier n'est pas une liste M3U");

  const data = new DataTransfer();
  data.setData("text/plain", M3U);
  $("#m3u")!.dispatchEvent(new ClipboardEvent("paste", { clipboardData: data, cancelable: true }));
  // After "a" and "b" the next new id is "b1".
  await vi.waitFor(() => expect(S.srcs[2]).toMatchObject({ id: "b1", at: expect.any(Number) }), 20_000);
  await vi.waitFor(() => expect($$("#srcList li")).toHaveLength(3));
});

test("sources that are asked for during a load have their turn after it, each once", async () => {
  const all = ["a", "b", "c"].map((id) => source({ id }));
  // Isn't awaited, so that the three calls below come while a load is running. Each returns false
  // at once and leaves its source waiting for its turn.
  void refreshSource(false, all[0]);
  for (const one of all) expect(await refreshSource(true, one)).toBe(false);
  await vi.waitFor(() => expect([st.loading, all.every(({ at }) => at)]).toEqual([false, true]));
  const asked = all.map(({ u }) => control.asked(u!));
  const lists = (await Promise.all(asked)).map(
    (a) => a.filter(({ path }) => /get_live_streams/.test(path)).length,
  );
  // Also 1 for "a", which was asked for again while its own load was running.
  expect(lists).toEqual([1, 1, 1]);
});

test("the sources of a backup that comes in during a refresh are loaded after it", async () => {
  source({});
  const text = exportData(true);
  reset();
  const before = source({});
  // The delay of 500 ms keeps the refresh running while the backup comes in, which the check of
  // st.loading confirms. Without it the import could simply load its sources at once.
  await control.fail({ how: "slow", ms: 500, user: before.u });
  const running = refreshSource();
  await importBackup(new Blob([text]));
  expect(st.loading).toBe(true);
  await running;
  await vi.waitFor(() => expect(ids("film").length).toBeGreaterThan(0));
});

test("a refresh keeps dates, deletions and the lists that don't come", async () => {
  const s = source({});
  expect(await refreshSource()).toBe(true);
  const [first, second] = S.ch as [CatalogItem, CatalogItem];
  // Set by hand, so that finding 7 on the item after the refresh proves that the date was carried
  // over and not taken from the answer.
  first.added = 7;
  // Moved to the trash by hand. The provider still lists the channel, and the refresh must not
  // bring it back.
  st.tr = [second];
  S.ch = S.ch.filter((c) => c !== second);
  const films = ids("film");
  expect(films.length).toBeGreaterThan(0);
  const groupOf = () => Object.fromEntries(S.ch.map((c) => [c.id, c.group]));
  const groups = groupOf();

  // One list breaks off halfway and the live categories fail, yet the refresh counts as a success:
  // the films and categories of before are kept, and the warning names the films.
  await control.fail({ how: "half", user: s.u, path: "get_vod_streams" });
  await control.fail({ how: "refuse", status: 503, user: s.u, path: "get_live_categories" });
  expect(await refreshSource()).toBe(true);
  expect(ids("film")).toEqual(films);
  expect(groupOf()).toEqual(groups);
  expect(S.ch.find((c) => c.id === first.id)?.added).toBe(7);
  expect(S.ch.some((c) => c.id === second.id)).toBe(false);
  expect(s).toMatchObject({ err: null, warn: { msg: "films sans réponse" } });

  const before = S.ch;
  await control.fail({ how: "refuse", status: 500, user: s.u });
  // What is shown may ask for its programme meanwhile.
  const lists = async () => (await control.asked(s.u)).filter((a) => !/get_short_epg|_info&/.test(a.path));
  // Seven lists are asked for at once, and when all have failed one question follows alone: 7 + 1
  // = 8 more than before.
  const asked = (await lists()).length;
  expect(await refreshSource()).toBe(false);
  // Everything at once, then one question alone.
  expect(await lists()).toHaveLength(asked + 8);
  // The very same array, not an equal one: a refresh that brings nothing must not replace the
  // catalogue.
  expect(S.ch).toBe(before);
  drawNow();
  expect(read($("#srcBan p"))).toBe(`« ${srcLabel(s)} » ne répond pas. Vos listes précédentes sont gardées.`);
  // The address is right: lists have come from there.
  expect(read($("#srcBan small"))).toBe("HTTP 500");
  // Takes back the failure with 500 before the one with 403 is ordered, so that the banner can be
  // seen to change from a server that doesn't answer to a login that is refused.
  await control.heal(s.u!);
  await control.fail({ how: "refuse", status: 403, user: s.u });
  await refreshSource();
  drawNow();
  expect(read($("#srcBan b"))).toBe(`« ${srcLabel(s)} » : accès refusé (identifiants ou abonnement).`);

  const other = source({ id: "b" });
  await control.fail({ how: "half", user: other.u, path: "get_vod_streams" });
  await refreshSource(false, other);
  // Both lack the answer about films. The first had films from an earlier load and kept them; the
  // second was loaded for the first time and had none to keep.
  expect([s.warn?.kept, other.warn?.kept]).toEqual([true, false]);
});

test("a provider that has had no films for a day has none, and is still to bring its series", async () => {
  const s = source({});
  const missing = (path: string) => control.fail({ how: "refuse", status: 404, user: s.u, path });
  // Empties the toasts, refreshes and opens the sources, then returns the warnings told in toasts
  // and the number of those in the list. The toasts must go first, or an earlier warning would be
  // read again.
  const told = async () => {
    $("#toasts")!.replaceChildren();
    expect(await refreshSource(true)).toBe(true);
    openSrc();
    return [texts("#toasts .warn"), texts("#srcList .warn").length];
  };
  const silent = (lists: string) => [
    [`« ${srcLabel(s)} » : ${lists} sans réponse du serveur — actualisez la source dans un moment`],
    1,
  ];
  await missing("get_vod_streams");
  expect(await told()).toEqual(silent("films"));
  // 86,400,000 ms are 24 hours. Moving the warning's time back by a day spares the wait: the films
  // are then taken as not offered, and neither a toast nor the list speaks of them. When the
  // series fail as well, both are named again.
  s.warn!.at -= 86_400_000;
  expect(await told()).toEqual([[], 0]);
  await missing("get_series");
  expect(await told()).toEqual(silent("films, séries"));
});

test("an empty answer takes no category from its channels, and no list away before a day", async () => {
  const s = source({});
  const empty = (path: string, times?: number) => control.fail({ how: "empty", user: s.u, path, times });
  // Only the first question about the live categories gets an empty answer. It must be asked a
  // second time, and no live channel may end up in "Sans catégorie".
  await empty("get_live_categories", 1);
  await refreshSource();
  const groupOf = () => Object.fromEntries(S.ch.map((c) => [c.id, c.group]));
  const [groups, films] = [groupOf(), ids("film")];
  expect(S.ch.filter((c) => c.type === "live").every((c) => c.group !== "Sans catégorie")).toBe(true);

  // Without a number of times each question is answered empty. The categories of the last refresh
  // stay, and since nothing is lost there is no warning.
  await empty("get_live_categories");
  await refreshSource();
  expect([groupOf(), s.warn]).toEqual([groups, null]);

  await empty("get_vod_streams");
  const { h } = s;
  await delChs([films.at(-1)!]);
  s.h = h!.replace("127.0.0.1", "localhost");
  await refreshSource();
  restoreIds(films);
  expect([ids("film"), s.warn?.msg]).toEqual([films, "films sans réponse"]);
  // They are the new server's to give.
  expect(S.ch.filter((c) => c.type === "film" && !c.url!.startsWith(`${s.h}/`))).toEqual([]);
  // Moves the time since which the film list has been empty back by a day. From then on the empty
  // answer is believed: the films go, and so does the warning.
  s.emptyAt!.film! -= 86_400_000;
  await refreshSource();
  expect([ids("film"), s.warn]).toEqual([[], null]);
  // Another provider's account: what the old one had is not his.
  Object.assign(s, { ...account(), h });
  // The source keeps its id but has a new login. An empty answer must not keep the old account's
  // series here, although it would within a day for the same account.
  await control.fail({ how: "empty", user: s.u, path: "get_series" });
  await refreshSource();
  expect(ids("serie")).toEqual([]);
});

test("a portal that doesn't tell its categories is asked once more, and then they stay", async () => {
  // The number of questions about categories that stay unanswered. With 1 the first test, 1 < 1,
  // fails and the second, 0 < 1, holds, so the repeated question is answered. With 9, set further
  // down, both questions of a load stay unanswered and the categories must come from the load
  // before.
  let silent = 1;
  const answer = (action: string | null) => {
    if (action === "handshake") return { token: "T" };
    if (action === "get_all_channels")
      return [2, 3, 4].map((n) => ({ id: n, name: `${n}`, tv_genre_id: n, cmd: `c${n}` }));
    return action === "get_genres" && silent-- < 1 && [{ id: 2, title: "Nuit", censored: 1 }];
  };
  const stkReq = async (url: string) => {
    const js = answer(new URL(url).searchParams.get("action"));
    return { ok: true, status: 200, body: JSON.stringify({ js }) };
  };
  // Requests to the portal go through appx, so the stub answers in its place and no network is
  // used.
  vi.stubGlobal("appx", { ...globalThis.appx, stkReq });
  const s = source({ kind: "stk", url: "http://portail.example/c/", p: "00:1A:79:00:00:01" });
  const groups = async () => {
    await loadSrc(s);
    return S.ch.map((c) => `${c.group} ${c.adult ?? ""}`);
  };
  // Each entry is the category and the adult mark. Of the genres 2, 3 and 4 the portal names only
  // 2, which is censored, hence "Nuit 1"; the other two channels get the default category and no
  // mark.
  const sorted = ["Nuit 1", "Chaînes ", "Chaînes "];
  expect(await groups()).toEqual(sorted);
  silent = 9;
  expect(await groups()).toEqual(sorted);
  vi.unstubAllGlobals();
});

test("a server that swallows all questions at once is soon asked one by one", async () => {
  const s = source({});
  // As many as a browser asks at once. They have the time to get there.
  await control.fail({ how: "silence", user: s.u, times: 6 });
  // Calls load directly, without the page's catalogue. All 40 items must come although the first
  // six questions are never answered.
  const items = await load(s, {
    ext: "ts",
    account: { ms: 4000, first: false },
    playlist: 0,
    trial: false,
    step() {},
    whole: async () => {},
  });
  expect(items).toHaveLength(40);
});

test("the user stays where he is during a refresh, with what he has ticked", async () => {
  const s = source({});
  await refreshSource();
  const { id, group } = S.ch[0]!;
  // "gone" stands for a channel and a category that the list doesn't have. A refresh must drop
  // such ticks and keep the real ones; removing the source then drops them all and leaves the
  // category.
  Object.assign(st, { tab: "live", grp: group, selC: new Set([id, "gone"]), selG: new Set([group, "gone"]) });
  const here = () => [st.grp, [...st.selC], [...st.selG]];
  await refreshSource();
  expect(here()).toEqual([group, [id], [group]]);
  await removeSource(s);
  expect(here()).toEqual(["*", [], []]);
});

test("a page that another one has taken over from asks no provider and announces nothing by itself", async () => {
  const s = source({});
  const soon = { id: "r", cid: "x1", s: Date.now() + 60_000, t: "Le match", name: "Une" };
  // Runs by hand what the page does by itself, then returns three facts: whether the reminder was
  // announced (its f is set), whether channel lists were asked for, and whether the guide was. The
  // reminder is copied each time, because announcing it changes the copy.
  const act = async () => {
    S.rem = [{ ...soon }];
    checkReminders();
    await autoRefresh();
    await checkAccounts();
    await refreshEPG("sync");
    const asked = (await control.asked(s.u)).map(({ path }) => path).join(" ");
    return [!!S.rem[0]!.f, ...["get_live_streams", "xmltv.php"].map((what) => asked.includes(what))];
  };
  // Under this key stands the page that is in charge, here another one. Removing it gives the work
  // back to this page, and the same three facts must then all be true.
  localStorage.setItem(`${KEY}.page`, "1.other");
  expect([await act(), await control.asked(s.u)]).toEqual([[false, false, false], []]);
  localStorage.removeItem(`${KEY}.page`);
  // In the first minute after a start nothing is announced: the clock may be wrong.
  const { now } = performance;
  // Moves the page's running time on by 61 seconds, past the first minute. The original function
  // was taken before, as the mock would otherwise call itself. clock.slept makes the clock take
  // notice, now and once more after the mock is gone.
  const late = vi.spyOn(performance, "now").mockImplementation(() => now.call(performance) + 61_000);
  clock.slept();
  expect(await act()).toEqual([true, true, true]);
  late.mockRestore();
  clock.slept();
});

test("a deleted category stays away when its source is loaded again, until it is brought back", async () => {
  source({});
  await refreshSource();
  const before = S.ch.length;
  Object.assign(st, { tab: "live", grp: "*" });
  const [[group]] = groups() as [[string, number]];
  const n = S.ch.filter((c) => c.group === group).length;
  const there = () => [S.ch.length, groups().some(([name]) => name === group)];
  await delGroups(await meant([group]));
  // With the trash emptied only the memory of deletions can keep the category away, and that is
  // what the refresh has to prove.
  await clearTrash();
  await refreshSource();
  expect(there()).toEqual([before - n, false]);

  // On a new computer a backup knows it, and what was in the trash. On this one that can still be taken out.
  const { id } = S.ch[0]!;
  await delChs([id]);
  // The trash is written to the database a little later. The backup is made only once the deleted
  // channel is stored there.
  await vi.waitUntil(async () => (await idbGet<CatalogItem[]>("trash"))?.length);
  const { deleted } = JSON.parse(await backupText(true));
  await claimIds(S.srcs, deleted);
  // On this device the channel is still in the trash, so it can be taken out again. Only the n
  // channels of the category stay away.
  restoreIds([id]);
  await refreshSource();
  expect(there()).toEqual([before - n, false]);
  await forgetDeleted();
  // As after a move to another computer, neither the memory nor the trash is left. claimIds then
  // has only what the backup tells: the category with its n channels and the one from the trash,
  // hence before - n - 1.
  await vi.waitUntil(async () => !(await idbGet<CatalogItem[]>("trash"))?.length);
  await claimIds(S.srcs, deleted);
  await refreshSource();
  expect(there()).toEqual([before - n - 1, false]);
  await forgetDeleted();
  await refreshSource();
  expect(there()).toEqual([before, true]);
});

test("of a playlist, only the deleted entry stays away, also at another address", async () => {
  // Both entries have the same name and address and differ only in their category, so a mark that
  // ignored the category would take both away.
  const list = (server: string, password: string) => {
    const entry = (group: string) =>
      `#EXTINF:-1 group-title="${group}",Une\nhttp://${server}/ann/${password}/1.ts\n`;
    return parseM3U(entry("Infos") + entry("Favorites"));
  };
  const s = source({ kind: "m3u", url: "http://tv.example/get.php?username=ann&password=1" });
  await importList(s, list("tv.example", "1"));
  const groups = () => S.ch.map((c) => c.group);
  await delChs([S.ch[0]!.id]);
  // Port and password change together, in the source's address and in the entries. The deletion
  // must outlast this, first with the entry in the trash and then, with a third password, after
  // the trash was emptied.
  s.url = "http://tv.example:8080/get.php?username=ann&password=2";
  await importList(s, list("tv.example:8080", "2"));
  expect(groups()).toEqual(["Favorites"]);
  await clearTrash();
  await importList(s, list("tv.example", "3"));
  expect(groups()).toEqual(["Favorites"]);
});

test("an account that gets the id of a removed one finds nothing of it, and that one finds it again", async () => {
  const one = source({});
  await refreshSource();
  const [named, deleted] = S.ch as [CatalogItem, CatalogItem];
  S.ren = { [named.id]: "La mienne" };
  await delChs([deleted.id]);
  const all = () => [S.ch.length, { ...S.ren }, st.tr.map((c) => c.id)];
  const before = all();
  await removeSource(one);
  // Gets the free id "a" again, and so its items can have the very ids that the old names and
  // trash cite. Both must be put aside with the old account and come back when its login does, as
  // the last check shows.
  const other = source({});
  await refreshSource();
  expect(all()).toEqual([40, {}, []]);
  await removeSource(other);
  source({ u: one.u });
  await refreshSource();
  expect(all()).toEqual(before);
});

// Same tells whether the typed login still means the same source. Either the server or the user
// name may change. When both do, the titles decide: bob elsewhere with "Une 1" to "Une 3" is the
// same source, with "Autre 1" to "Autre 3" another one.
test.each([
  ["a new login at the same server", true, { u: "ann2" }],
  ["the login elsewhere", true, { h: "http://two.example" }],
  ["another account with the same titles", true, { h: "http://two.example", u: "bob" }],
  ["another provider's account", false, { h: "http://two.example", u: "bob" }, "Autre"],
  // Their old items aren't there.
  ["a new login on a restored device", true, { u: "ann2" }, "Une", true],
  ["another provider on a restored device", false, { h: "http://two.example", u: "bob" }, "Autre", true],
] as const)(
  "typed over an account, %s is the same source: %s",
  async (_, same, typed, names: string = "Une", restored: boolean = false) => {
    // Items of the source "a" have bare ids such as "x1", those of others a prefix, as in "b1:x1".
    // The default reads s.id at the time of the call, so a list built after the source got a new
    // id has the new prefix.
    const list = (name: string, id = s.id) =>
      [1, 2, 3].map((n) => item(`${id === "a" ? "" : `${id}:`}x${n}`, `${name} ${n}`, { x: n }));
    const s = source({ h: "http://one.example", u: "ann" });
    const other = source({ id: "b", u: "eve" });
    await mergeSource(s, list("Une"), () => true);
    await mergeSource(other, [item("b:x9", "Neuf")], () => true);
    s.at = 1;
    S.fav = ["x1"];
    S.ren = { x2: "La mienne" };
    // Leaves the source without its old items, as after a restored backup: only the other source
    // is loaded again.
    if (restored) {
      await claimIds([]);
      await mergeSource(other, [item("b:x9", "Neuf")], () => true);
    }
    // Keeps the source as it was before the edit, while the same object gets the typed values. The
    // call without an argument ends the trial.
    trySource({ source: s, before: { ...s } });
    Object.assign(s, typed);
    await mergeSource(s, list(names), () => true);
    trySource();
    // Whichever was loaded last, the sources stand as they were added.
    expect([S.srcs, S.ch.at(-1)?.id]).toEqual([[s, other], "b:x9"]);
    // A source that is another one may not keep "a", for the favourites and names cite its ids. It
    // gets "b1", "b" being taken, and the marks stay untouched for the old account's return.
    expect([s.id, S.ch[0]?.id]).toEqual(same ? ["a", "x1"] : ["b1", "b1:x1"]);
    expect([S.fav, { ...S.ren }]).toEqual([["x1"], { x2: "La mienne" }]);
    if (same) return;

    expect(S.srcGone).toMatchObject([{ id: "a", h: "http://one.example", u: "ann" }]);
    // Back to the old one.
    Object.assign(s, { h: "http://one.example", u: "ann" });
    await mergeSource(s, list("Une"), () => true);
    // With the old login the source takes "a" back, and the account that had "b1" now stands among
    // the removed ones.
    expect([s.id, S.ch.map((c) => c.id), S.srcGone?.map((gone) => gone.u)]).toEqual([
      "a",
      ["x1", "x2", "x3", "b:x9"],
      ["bob"],
    ]);
  },
);

test("what was hidden as films stays hidden once it is known for channels", async () => {
  const s = source({ kind: "m3u", url: "http://tv.example/1.m3u" });
  const list = parseM3U('#EXTINF:-1 group-title="FR | CINÉMA",Une\nhttp://tv.example/ann/1/1.ts');
  // The entry is first stored as a film, though its address makes it a live channel. The second
  // import therefore changes its type under the same category name.
  await importList(s, [{ ...list[0]!, type: "film" }]);
  S.hg = ["film|FR | CINÉMA"];
  S.hidK = [itemKey(S.ch[0]!)];
  await importList(s, list);
  // The hidden category is an entry per type, so "live|" is added and the old entry stays. The
  // type ends at the first bar; the one in "FR | CINÉMA" belongs to the name.
  expect(S.hg).toEqual(["film|FR | CINÉMA", "live|FR | CINÉMA"]);
  expect(visible(S.ch[0]!)).toBe(false);
});

test("a category that its provider renames keeps its lock, its name, its place, and from whom it is hidden", async () => {
  const s = source({ kind: "m3u", url: "http://tv.example/1.m3u" });
  // The place in the arguments becomes the address, so the same place in two calls is the same
  // channel. That is how the second list can tell that a category has only been renamed.
  const list = (...groups: string[]) =>
    importList(
      s,
      parseM3U(groups.map((g, i) => `#EXTINF:-1 group-title="${g}",${i}\nhttp://tv.example/${i}\n`).join("")),
    );
  const par = (lock: string[], at: number) => [{ pin: "1", lock }, at];
  await list("2025", "2025", "2025", "A", "A", "B", "C");
  // What the user set up, under the names that were shown: "2025" is called "Neufs" by him. The
  // times in hidAt, shwAt and the shared entries tell when each was set, and the later one counts.
  Object.assign(S, {
    lock: ["Neufs", "A", "B"],
    ord: ["B", "Neufs"],
    grenK: { 2025: ["Neufs", 5] },
    hg: ["live|Neufs", "live|A", "live|B"],
    hidAt: { "G|live|2025": 7, "G|live|A": 7 },
    shwAt: { "G|live|2027": 9 },
    pd: { other: { hg: ["live|A"] } },
    tvHid: { live: ["A"] },
  });
  Object.assign(S.o, {
    shared: { par: par(["2025", "A"], 7), ord: [["B", "2025"], 7] },
    gHidAt: { "G|live|A": 7 },
  });
  applyGren();
  // "A" is a new name, "B" becomes one that was there, and most of what is "D" comes from elsewhere.
  await list("2026", "2026", "2026", "A2", "A2", "C", "D", "D");
  // Channels 0 to 2 went from "2025" to "2026", 3 and 4 from "A" to "A2": these are renames.
  // Channel 5 went from "B" to "C", which existed already, and of the two in "D" one is new, so
  // neither takes over a lock or anything else.
  expect(S.ch.map((c) => c.group)).toEqual(["Neufs", "Neufs", "Neufs", "A2", "A2", "C", "D", "D"]);
  expect([S.lock, S.ord, S.hg]).toEqual([
    ["Neufs", "A", "A2", "B"],
    ["B", "Neufs"],
    ["live|Neufs", "live|A", "live|A2", "live|B"],
  ]);
  expect(S.grenK).toEqual({ 2025: ["Neufs", 5], 2026: ["Neufs", 5] });
  // The new name is added beside the old one, with the same time, so that what is marked under the
  // old name stays marked.
  expect(S.hidAt).toEqual({ "G|live|2025": 7, "G|live|2026": 7, "G|live|A": 7, "G|live|A2": 7 });
  expect([S.pd["other"]!.hg, S.tvHid, S.o["gHidAt"]]).toEqual([
    ["live|A", "live|A2"],
    { live: ["A", "A2"] },
    { "G|live|A": 7, "G|live|A2": 7 },
  ]);
  // Each rename that touches an entry moves its time on by one. The locks had both "2025" and "A",
  // so 7 becomes 9; the order had only "2025", so 7 becomes 8.
  expect(S.o["shared"]).toEqual({
    par: par(["2025", "2026", "A", "A2"], 9),
    ord: [["B", "2025", "2026"], 8],
  });
  // Shown again on another device, which met it first.
  await list("2027", "2027", "2027");
  // "2027" was shown at 9, after the category was hidden at 7. The rename must not hide it again.
  expect(S.hidAt).not.toHaveProperty("G|live|2027");
});

test("categories that come at last are locked and hidden as what had none", async () => {
  const s = source({ kind: "m3u", url: "http://tv.example/1.m3u" });
  const list = (line: string) =>
    importList(
      s,
      parseM3U(`#EXTINF:-1,Une\n${line}\nhttp://tv.example/1\n#EXTINF:-1,Deux\nhttp://tv.example/2`),
    );
  await list("");
  await delChs([S.ch[0]!.id]);
  await clearTrash();
  await list("#EXTGRP:Films");
  // The entry was deleted while it had no category. Now that it comes with one, it must still be
  // known as the deleted one.
  expect(S.ch.map((c) => c.name)).toEqual(["Deux"]);
  await forgetDeleted();
  await list("");
  Object.assign(S, { lock: ["Sans catégorie"], hg: ["live|Sans catégorie"], ord: ["Sans catégorie"] });
  await list("#EXTGRP:Films");
  expect(S.ch.map((c) => c.group)).toEqual(["Films", "Sans catégorie"]);
  // "Une" leaves "Sans catégorie" for "Films" and takes the lock and the hiding along. It now
  // counts as a film, hence "film|Films" where the old entry says "live|". The order gets no new
  // name.
  expect([S.lock, S.hg, S.ord]).toEqual([
    ["Sans catégorie", "Films"],
    ["live|Sans catégorie", "film|Films"],
    ["Sans catégorie"],
  ]);
});

test("what an older version deleted of a playlist stays so, and what is deleted now takes nothing like it along", async () => {
  const s = source({ kind: "m3u", url: "http://tv.example/2.m3u" });
  // All four addresses share the path /play.php and differ only in the query, and the first two
  // share the name as well. Only the whole address tells these two apart.
  const entries = [
    ["Une", ""],
    ["Une", "?id=2"],
    ["Deux", "?id=3"],
    ["Trois", "?ch=4"],
  ].map(([name, query]) => `#EXTINF:-1 group-title="Infos",${name}\nhttp://tv.example/play.php${query}`);
  const list = () => importList(s, parseM3U(entries.join("\n")));
  await list();
  await delChs([S.ch[0]!.id]);
  await clearTrash();
  const known = await memory();
  const account = accountOf(s);
  // Adds a mark in the older form by hand, made of category, name and path without the query. It
  // must still keep "Deux" away, while the mark of today's deletion removes one "Une" and leaves
  // the one with "?id=2".
  const older = Float64Array.of(...known.marks.get(account)!, wideHash("Infos\nDeux\n/play.php"));
  hold({ ...known, marks: new Map([[account, older]]) });
  await list();
  expect(S.ch.map((c) => c.url!.slice(-5))).toEqual(["?id=2", "?ch=4"]);
  await forgetDeleted();
});

test("what was deleted stays so once its long name is cut", async () => {
  const s = source({ kind: "m3u", url: "http://tv.example/3.m3u" });
  // 100 times four characters, less the last space: 399, more than a name keeps.
  const long = "Une ".repeat(100).trim();
  const list = (token: string) =>
    importList(
      s,
      parseM3U(
        [long, "Deux"].map((name, i) => `#EXTINF:-1,${name}\nhttp://tv.example/${i}${token}`).join("\n"),
      ),
    );
  await list("");
  const known = await memory();
  // The mark is made from the full name. The list must therefore be compared by the name before it
  // is cut, or "Une" would come back. Further down the entry is deleted anew in its cut form,
  // which has to hold as well; the token changes each time and mustn't matter.
  const mark = -wideHash(`Sans catégorie\n${long}\n/0`);
  hold({ ...known, marks: new Map([[accountOf(s), Float64Array.of(mark)]]) });
  await list("?token=1");
  expect(S.ch.map((c) => c.name)).toEqual(["Deux"]);
  await forgetDeleted();
  await list("?token=2");
  await delChs([S.ch[0]!.id]);
  await clearTrash();
  await list("?token=3");
  expect(S.ch.map((c) => c.name)).toEqual(["Deux"]);
  await forgetDeleted();
});

test("a name that the user gave is not taken for another provider's category", async () => {
  source({ id: "b", kind: "m3u", url: "http://tv.example/1.m3u" });
  const other = source({ kind: "m3u", url: "http://other.example/1.m3u" });
  show([{ ...item("b:x1", "Une"), s: "b", group: "SPORT", _og: "FR SPORT" }]);
  // The user calls "FR SPORT" by the name "SPORT", and a real category "SPORT" by the name "US".
  // The other provider brings the real one, so its channel is shown in "US". The lock on "SPORT"
  // means the user's name and must not spread to it.
  S.grenK = { "FR SPORT": ["SPORT", 1], SPORT: ["US", 1] };
  S.lock = ["SPORT"];
  await importList(other, parseM3U('#EXTINF:-1 group-title="SPORT",Deux\nhttp://other.example/1'));
  expect([S.lock, S.ch.map((c) => c.group)]).toEqual([["SPORT"], ["SPORT", "US"]]);
});

test("a file fills the list that came empty out of a backup, and gives it its favourites back", async () => {
  const file = (name: string) => new File([M3U], `${name}.m3u`);
  await importFile(file("Un"));
  await importFile(file("Deux"));
  const ids = S.ch.map((c) => c.id);
  // A backup has the sources, and no catalogue.
  show([]);
  // There is no address to load from, so the refresh ends well without a list. The user must be
  // told that it came from a file, and not that 0 elements were loaded.
  expect(await refreshSource(true)).toBe(true);
  const told = texts("#toasts span").join();
  expect([told.includes("Votre liste vient d'un fichier"), told.includes("0 élément")]).toEqual([
    true,
    false,
  ]);

  // Of the two empty sources the one with the file's name is filled, the second, whose ids are the
  // last two. "liste" matches neither name, but goes to the only source still empty. When none is
  // empty any more, the same file becomes a third source.
  await importFile(file("Deux"));
  expect(S.ch.map((c) => c.id)).toEqual(ids.slice(2));
  // The only one that is left needs no name.
  await importFile(file("liste"));
  expect([S.srcs.length, S.ch.map((c) => c.id).sort()]).toEqual([2, ids.toSorted()]);
  await importFile(file("liste"));
  expect(S.srcs).toHaveLength(3);
});

test.each([false, true])(
  "what was hidden stays hidden when the server has another name, removed meanwhile: %s",
  async (removed) => {
    const s = source({});
    await refreshSource();
    const [{ id }] = S.ch as [CatalogItem];
    S.hidK = [itemKey(S.ch[0]!)];
    // The same server under another name, so the lists are the same and only the address differs.
    const h = s.h!.replace("127.0.0.1", "localhost");
    if (removed) {
      await removeSource(s);
      source({ u: s.u, h });
    } else s.h = h;
    await refreshSource();
    const hidden = () => S.ch.filter((c) => !visible(c)).map((c) => c.id);
    expect(hidden()).toEqual([id]);
    if (!removed) return;
    // Shown again, it stays so.
    S.hidK = S.hidK.filter((key) => key !== itemKey(S.ch.find((c) => c.id === id)!));
    // The removal and return happen once more, now after the channel was shown again. What was
    // noted at the first removal must not hide it a second time.
    await removeSource(S.srcs[0]!);
    source({ u: s.u, h });
    await refreshSource();
    expect(hidden()).toEqual([]);
  },
);

test("a backup takes along what this device has of subscriptions that it lacks, or has under another account", async () => {
  const [stays, changes, goes] = [source({}), source({ id: "b" }), source({ id: "b1" })];
  const before = [...S.srcs];
  for (const s of before) await mergeSource(s, [item(`${s.id}:x1`, "Une", { s: s.id })], () => true);
  st.tr = [item("b1:x2", "Deux", { s: "b1" })];
  // The sources as the backup has them: "a" unchanged, "b" with another account, "b1" not at all.
  // claimIds compares them with those from before, drops the items of the last two and notes only
  // "b1" as removed.
  S.srcs = [stays, { ...changes, ...account() }];
  await claimIds(before);
  expect([S.ch.map((c) => c.id), S.srcGone]).toEqual([["a:x1"], [expect.objectContaining({ u: goes.u })]]);
  // The next subscription gets another id, and so has none of its trash.
  await sharedHooks.addSrc({ kind: "xt", ...account() }, provider.account.p);
  // The trash still has "b1:x2". A new source under "b1" would take that item for its own.
  expect(S.srcs.at(-1)!.id).not.toBe("b1");
});

test("a playlist's films are the same with another token: liked, hidden and begun", async () => {
  const list = (token: string) =>
    parseM3U(["Une", "Deux"].map((n) => `#EXTINF:-1,${n}\nhttp://tv.example/${n}.mkv?t=${token}\n`).join(""));
  const s = source({ kind: "m3u", url: "http://tv.example/1.m3u" });
  await importList(s, list("1"));
  const [one, two] = S.ch as [CatalogItem, CatalogItem];
  S.hidK = [itemKey(two)];
  // The position is stored under the film's address, which ends in "t=1". getPos must find it by
  // the address with "t=2", just as the id and the hidden key outlast the change.
  S.pos = { [one.url!]: { t: 60, d: 100, at: 1 } };
  await importList(s, list("2"));
  expect(S.ch.map((c) => [c.id, visible(c), getPos(c.url!)?.t])).toEqual([
    [one.id, true, 60],
    [two.id, false, undefined],
  ]);
  expect(S.ch[0]!.url).toMatch(/t=2$/);
});

test("where the panel has no account to ask, its playlist's link is a playlist", async () => {
  const { h, u, p } = account("-extgrp");
  const link = `${h}/get.php?username=${u}&password=${p}&type=m3u_plus`;
  // The panel gives the playlist but refuses questions about the account. The link is then kept
  // whole as an M3U source, without a server and password of its own.
  await control.fail({ how: "refuse", status: 404, user: u, path: "player_api" });
  openSrc();
  $('[data-p="m3u"]')!.click();
  fill({ m3u: link }, "goM3u");
  expect(await ended()).toBe("Source chargée : 40 éléments.");
  expect(S.srcs).toMatchObject([{ id: "a", kind: "m3u", url: link, h: undefined, p: undefined }]);
  expect(new Set(S.ch.map((c) => c.group)).size).toBeGreaterThan(3);
});

test("a playlist with another password, name or token stays the same list, with the same channels", async () => {
  const { h, u, p } = account();
  const link = (type: string) => `${h}/get.php?username=${u}&type=${type}&password=${p}`;
  const s = source({ kind: "m3u", h: undefined, u: undefined, p: undefined, url: link("m3u") });
  await loadSrc(s);
  const before = S.ch.map((c) => c.id);
  openSrc(s);
  fill({ m3u: link("m3u_plus") }, "goM3u");
  expect(await ended()).toMatch(/^Source chargée/);
  // The links differ in one parameter only. The source stays one, takes the new address and keeps
  // the ids of its channels.
  expect([S.srcs.length, s.kind, s.url, S.ch.map((c) => c.id)]).toEqual([1, "m3u", link("m3u_plus"), before]);

  const list = (name: string, password: string) =>
    importList(
      s,
      parseM3U(`#EXTINF:-1 tvg-id="tf1.fr",${name}\nhttp://x.example/${u}/${password}/1.ts?t=${name}`),
    );
  await list("TF1 HD", "1");
  const now = () => S.ch.map((c) => [c.id, itemKey(c)]);
  const first = now();
  // Only the name changes, and with it the token, which is made from it; the tvg-id and the path
  // stay. Both the id and the key under which a channel is hidden must be the same. After the
  // change of password below only the id is compared.
  await list("TF1 FHD", "1");
  expect(now()).toEqual(first);
  await list("TF1 FHD", "2");
  expect(now()[0]![0]).toBe(first[0]![0]);
  // Another provider's first channel is another channel.
  s.url = "http://other.example/list.m3u";
  await list("Une", "3");
  expect(now()[0]![0]).not.toBe(first[0]![0]);
});

test("a name that is given while a source is being put in place stays, and so do those of a backup", async () => {
  // A source that had its id before would take the names along.
  hold(nothingDeleted());
  const s = source({ kind: "m3u", url: "http://tv.example/1.m3u" });
  // Puts the source in place with a name given at the last moment: ready sets S.ren while place is
  // waiting for it. A copy of the names made before that and written back afterwards would lose
  // the new one.
  const placed = (name: string) => {
    const ready = async () => {
      S.ren = { x1: name };
      return true;
    };
    const shelf = { whole: async () => {}, newId: () => "z", trash: [], accept: () => true, put() {} };
    return place(s, [], { ...shelf, ready });
  };
  await placed("La mienne");
  expect(S.ren).toEqual({ x1: "La mienne" });
  // The backup had another source under the id: its lists aren't here.
  const before = { ...s, at: 5 };
  await claimIds([before]);
  // The address is the same, so the time of the last load is taken over. With another address
  // under the same id the lists are not those of this source, and 0 has it loaded anew.
  expect(s.at).toBe(5);
  s.url = "http://other.example/1.m3u";
  await claimIds([before]);
  expect(s.at).toBe(0);
  await placed("La sienne");
  expect(S.ren).toEqual({ x1: "La sienne" });
});

test("a list that is no longer wanted leaves its source as it was", async () => {
  hold(nothingDeleted());
  const s = source({ kind: "m3u", url: "http://tv.example/1.m3u" });
  const shelf = { whole: async () => {}, newId: () => "z", trash: [], ready: async () => true, put() {} };
  await place(s, [], { ...shelf, accept: () => true });
  Object.assign(s, { url: "http://other.example/1.m3u", was: ["m3u|third.example"] });
  const before = { ...s };
  // accept says no at the end, when the source has already been compared with its old account. The
  // id, the address and the earlier accounts in was must all stand as before.
  expect(await place(s, [], { ...shelf, accept: () => false })).toBe(false);
  expect(s).toEqual(before);
});

test("a password that this device can't read is asked for, and not guessed", async () => {
  const s = source({ p: "" });
  await checkAccounts();
  expect(await refreshSource()).toBe(false);
  drawNow();
  expect($("#srcBan b")!.textContent).toMatch(/ : cet appareil ne peut plus lire le mot de passe/);
  $("#srcBan .btn")!.click();
  // The banner's button leads to the form of this source with the focus in the password field.
  // Until something is typed there, no question goes to the provider, neither from checkAccounts
  // nor from the refresh.
  expect([read($("#srcFT")), document.activeElement!.id]).toEqual([`Modifier « ${srcLabel(s)} »`, "xp"]);
  expect(await control.asked(s.u)).toEqual([]);
});

test("a subscription that the account brings stays when it can't be loaded, and says why", async () => {
  const { h, u } = account();
  await sharedHooks.addSrc({ kind: "xt", h, u, name: "Salon" }, "faux");
  // Unlike a source from the form, which a first failure removes, this one stays: addSrc stores it
  // before loading and notes the failure on it.
  expect(S.srcs).toMatchObject([{ name: "Salon", err: { why: "login" } }]);
});

test("without workers an account is loaded all the same, and only the guide is missing", async () => {
  vi.stubGlobal("Worker", undefined);
  source({});
  expect([await refreshSource(), S.ch.length]).toEqual([true, 40]);
  // The lists can be read in the page itself. The stored guide can't be had without a worker, and
  // the call must fail instead of waiting for ever.
  await expect(loadStored()).rejects.toThrow();
  vi.unstubAllGlobals();
});

test("where the browser lets only the page itself out, an account is loaded all the same", async () => {
  // A worker that answers each message without a result and without a reason. Put in place of the
  // fetching worker alone, it forces the page to make the requests itself; the others run as
  // usual.
  const shut = "data:text/javascript,onmessage = (e) => e.ports[0].postMessage({ why: undefined })";
  class Shut extends Worker {
    constructor(url: URL, how: WorkerOptions) {
      super(url.href.includes("fetch.worker") ? shut : url, how);
    }
  }
  vi.stubGlobal("Worker", Shut);
  source({});
  expect([await refreshSource(), S.ch.length]).toEqual([true, 40]);
  vi.unstubAllGlobals();
});

test("a channel's address is no playlist, which its first bytes tell", async () => {
  const { h, u, p } = account();
  openSrc();
  $('[data-p="m3u"]')!.click();
  fill({ m3u: `${h}/live/${u}/${p}/${provider.samples.live}.ts` }, "goM3u");
  expect(await ended()).toContain("Échec : cette adresse est celle d'une chaîne");
  expect(said()).not.toContain("bloque");
  // A live stream has no end, so the load must stop reading once the first bytes have told what it
  // is. The provider then counts no open connection for this user.
  await vi.waitFor(async () => expect(await control.open(u)).toBe(0));
});

test("a playlist from a file that finds no room is not called loaded", async () => {
  const file = new File([M3U], "Ma liste.m3u");
  // Every write to the database fails as if the storage were full. The list itself was read well,
  // so only the failed write can keep the source from being called loaded.
  const put = vi.spyOn(IDBObjectStore.prototype, "put").mockImplementation(() => {
    throw new DOMException("", "QuotaExceededError");
  });
  await importFile(file);
  expect(await ended()).toContain("Échec : stockage plein");
  expect([S.srcs, S.ch]).toEqual([[], []]);
  put.mockRestore();
  await importFile(file);
  expect(await ended()).toMatch(/^Source chargée/);
  expect(await idbGet<CatalogItem[]>("ch")).toHaveLength(2);
});

test("a dead subscription holds up no other, and nothing is loaded during a film", async () => {
  const dead = source({ id: "a" });
  const good = source({ id: "b" });
  await control.fail({ how: "hangup", user: dead.u });
  globalThis.__andPlaying = true;
  await autoRefresh();
  expect(await control.asked(dead.u)).toEqual([]);
  globalThis.__andPlaying = false;
  await autoRefresh();
  // One call loads one source. The first was due and failed, and the second is still untouched;
  // the next call must go on to it and not try the failed one again.
  expect([dead.err?.msg, good.at]).toEqual([expect.stringContaining("injoignable"), 0]);
  await autoRefresh();
  expect(good.at).toBeGreaterThan(0);
  Object.assign(S.o, { srcRefreshH: 0 });
  // With 0 hours the automatic refresh is off, so even a source that counts as never loaded is
  // left alone.
  good.at = 0;
  await autoRefresh();
  expect(good.at).toBe(0);
});

test("what a load brings waits for the full list, and is dropped with its source", async () => {
  const s = source({});
  // As in a start where only part of the stored catalogue is there. The seven answers arrive
  // meanwhile and must wait: put in place now, they would be lost or overwrite the rest when the
  // full list comes.
  boot.partial = true;
  const load = loadSrc(s);
  await vi.waitFor(
    async () => expect((await control.asked(s.u)).filter((a) => a.end)).toHaveLength(7),
    20_000,
  );
  const kept: CatalogItem = { id: "b:x1", s: "b", name: "Une", logo: "", group: "", tvg: "" };
  expect([S.ch, s.at]).toEqual([[], 0]);
  S.ch = [kept];
  boot.partial = false;
  await load;
  // The 40 items that were loaded and the one from the full list, which must still be the same
  // object.
  expect(S.ch).toHaveLength(41);
  expect(S.ch.at(-1)).toBe(kept);

  const again = loadSrc(s);
  // The source goes while its second load is under way. What that load brings has no owner any
  // more and must not be added.
  await removeSource(s);
  await again;
  expect(S.ch).toEqual([kept]);
});

test.each(["", "-expired"])(
  "nothing comes of a refresh of the old account%s once a source has another",
  async (words) => {
    const s = source(account(words));
    const old = s.u;
    await control.fail({ how: "slow", ms: 800, user: old, path: "action=get_series", times: 2 });
    const refresh = refreshSource();
    // The new account may be set only when the seven questions for the old one are under way, or
    // the refresh would simply use the new login.
    await vi.waitFor(async () => expect(await control.asked(old)).toHaveLength(7), 5000);
    Object.assign(s, account());
    await loadSrc(s);
    const { ch } = S;
    expect(ch).toHaveLength(40);
    await refresh;
    // The late answers change neither the list nor the state of the account. With "-expired" the
    // old answer would have set an error, and the status would no longer be "Active".
    expect(S.ch).toBe(ch);
    expect([s.err, s.info?.status]).toEqual([null, "Active"]);
  },
);

test("the same account twice: the one with the favourites stays on", async () => {
  const { u } = account();
  source({ id: "a", h: "http://tv.example:8000", u, at: 9 });
  source({ id: "b", h: "https://www.tv.example", u, at: 1 });
  S.ch = [{ id: "b:x1", s: "b", name: "Une", logo: "", group: "", tvg: "" }];
  S.fav = ["b:x1"];
  const asked = checkDupSources();
  await vi.waitFor(() => expect($("#askO")!.textContent).toBe("Garder www.tv.example"));
  $("#askO")!.click();
  await asked;
  expect(S.srcs.map((s) => s.on)).toEqual([false, true]);
});

test("whoever keeps one of two equal sources keeps his favourites, and is told of those that aren't there", async () => {
  const { u } = account();
  source({ id: "a", h: "http://tv.example:8000", u });
  source({ id: "b", h: "https://tv.example", u });
  reset({
    srcs: S.srcs,
    ch: [
      ...["x1", "x2", "x4", "x5"].map((id) => item(id, id)),
      ...["b:x1", "b:x2", "b:x3"].map((id) => item(id, id, { s: "b" })),
    ],
    fav: ["b:x1", "x2", "b:x3", "x4"],
    favDel: { x1: Date.now() - 1000 },
    lists: [{ id: "l1", name: "Soir", ids: ["b:x1", "x5"] }],
    pd: { p2: { fav: ["b:x2", "x1", "b:x1"] } },
  });
  const asked = checkDupSources();
  await vi.waitFor(() =>
    expect(read($("#dAsk"))).toMatch(/Garder seulement tv.example:8000 \?.*affichés : 1\./s),
  );
  $("#askO")!.click();
  await asked;
  // The twin is put right after the entry that goes out of use: "b:x1" brings "x1". Where the twin
  // is already in the list nothing is added, as with "x1" in the other profile, and "b:x3" stays
  // for the day when its source is on again.
  expect([S.fav, S.lists[0]!.ids, S.pd["p2"]!.fav]).toEqual([
    ["b:x1", "x1", "x2", "b:x3", "x4"],
    ["b:x1", "x1", "x5"],
    ["b:x2", "x2", "x1", "b:x1"],
  ]);
  // To the account it is a favourite from now on, though it was once removed.
  expect([S.favAt, S.favDel]).toEqual([{ x1: expect.any(Number) }, {}]);
  expect(S.srcs.map((s) => s.on)).toEqual([true, false]);
});

test.each([
  ["panel", ANN],
  ["list", { kind: "m3u", url: "http://one.example/list.m3u" }],
] as const)("whatever a %s doesn't answer, what was there stays, with its marks", async (_, account) => {
  openPanels();
  const s = source(account);
  await refreshSource();
  const [one, two] = S.ch as [CatalogItem, CatalogItem];
  // One mark of each kind, so that a refresh that goes wrong can't harm any of them unnoticed. The
  // recording begins at 4e12 ms, in the year 2096, and so never falls due here.
  Object.assign(S, {
    ...{ fav: [one.id], ren: { [one.id]: "La mienne" }, hidK: [itemKey(two)] },
    ...{ lock: ["Une 2"], hg: ["live|Une 3"], pos: { [one.url!]: { t: 60, d: 100, at: 1 } } },
    sch: [{ id: "r", cid: one.id, url: one.url, name: "Une", title: "", s: 4e12, e: 5e12 }],
  });
  const shown = () => [
    [S.fav, S.lock, S.hg, S.hidK, S.ren, S.pos, S.sch, s.id, s.info?.maxc],
    S.ch.map((c) => [c.id, c.name, c.url, c.group, visible(c)]).sort(),
  ];
  // Runs the refresh under the failures of the helper and collects the cases where shown gives
  // something else; an empty list means that nothing was lost.
  expect(await failing(refreshSource, shown)).toEqual([]);
  vi.unstubAllGlobals();
});
