import { beforeAll, beforeEach, expect, inject, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { desktop, reset } from "../../../test/desktop";
import { remote } from "../../../test/provider/remote";
import { drawNow } from "../changes";
import { importFile, openSrc } from "../srcui";
import { boot, S } from "../store";
import type { CatalogItem, Source } from "../types/catalog";
import { $, $$ } from "../util";
import { autoRefresh, refreshSource } from "./refresh";
import { checkDupSources, loadSrc, removeSource } from "./sources";
import { st } from "./state";

const provider = inject("provider");
const control = remote(provider);
let users = 0;
/** An account that no other test knows. */
const account = (words = "") => ({ ...provider.account, u: `demo-s40-src${++users}${words}` });

beforeAll(desktop);
beforeEach(() => {
  globalThis.__andPlaying = false;
  reset();
});

const said = () => $("#msg")!.textContent!;
const ended = async () => {
  await vi.waitFor(() => expect(said()).toMatch(/^(Source chargée|Échec)/), 20_000);
  return said();
};

async function fill(values: Record<string, string>, button: string): Promise<void> {
  for (const [id, value] of Object.entries(values)) await userEvent.fill($(`#${id}`)!, value);
  $(`#${button}`)!.click();
}

function source(more: Partial<Source>): Source {
  const added: Source = { id: "a", kind: "xt", name: "", at: 0, on: true, ...account(), ...more };
  S.srcs.push(added);
  return added;
}

const ids = (type: string) => S.ch.filter((c) => c.type === type).map((c) => c.id);

test("an account added again takes its id back, even after a mistyped password", async () => {
  source({ h: "http://autre.example" });
  const { h, u, p } = account();
  openSrc();
  await fill({ xh: `${h}/get.php?username=${u}&password=${p}&type=m3u_plus`, sn: "Salon" }, "goX");
  expect(await ended()).toBe("Source chargée : 40 éléments.");
  const [, added] = S.srcs;
  expect(added).toMatchObject({ id: "b", kind: "xt", name: "Salon", h, u, p, info: { maxc: 2 } });
  S.fav = [S.ch[0]!.id];
  expect(S.fav[0]).toMatch(/^b:x/);

  await removeSource(added!);
  expect([S.srcs.length, S.ch.length]).toEqual([1, 0]);
  await fill({ xh: h, xu: u, xp: "faux" }, "goX");
  expect(await ended()).toContain("Échec : identifiants refusés par le serveur.");
  expect(S.srcs).toHaveLength(1);
  await fill({ xp: p }, "goX");
  await vi.waitFor(() => expect(said()).toMatch(/^Source/), 20_000);
  expect(S.ch.some((c) => c.id === S.fav[0])).toBe(true);
  expect(S.srcGone).toEqual([]);
});

test.each([
  ["-refused", null, "identifiants refusés par le serveur"],
  ["-expired", null, "abonnement expiré"],
  ["-empty", null, "compte vide ou sans accès"],
  ["", { how: "page" }, "serveur injoignable (réponse illisible) — vérifiez l'adresse du serveur"],
  ["", { how: "hangup" }, "serveur injoignable (réseau) — vérifiez l'adresse du serveur"],
  ["", { how: "refuse", status: 503 }, "HTTP 503 — vérifiez l'adresse du serveur"],
] as const)("a first load that fails leaves nothing behind: demo%s, %o", async (words, trouble, text) => {
  const { h, u, p } = account(words);
  if (trouble) await control.fail({ ...trouble, user: u });
  openSrc();
  await fill({ xh: h, xu: u, xp: p }, "goX");
  expect(await ended()).toContain(`Échec : ${text}`);
  expect([S.srcs, S.ch]).toEqual([[], []]);
});

const M3U = "#EXTM3U\n#EXTINF:-1,Une\nhttp://tv.example/1\n#EXTINF:-1,Deux\nhttp://tv.example/2.mkv\n";

test("a playlist comes from a link, a file or pasted text", async () => {
  openSrc();
  $('[data-p="m3u"]')!.click();
  await fill({ m3u: `${provider.url}/logo/1.png` }, "goM3u");
  expect(await ended()).toContain("Échec : ce lien ne renvoie pas une liste M3U.");
  await fill({ m3u: `${provider.playlist}?n=30` }, "goM3u");
  await vi.waitFor(() => expect(said()).toBe("Source chargée : 30 éléments."), 20_000);

  await importFile(new File([M3U], "Ma liste.m3u"));
  expect(S.srcs[1]).toMatchObject({ id: "b", kind: "m3u", name: "Ma liste", url: "" });
  expect(S.ch.slice(-2).map((c) => [c.name, c.type, c.s])).toEqual([
    ["Une", "live", "b"],
    ["Deux", "film", "b"],
  ]);
  await importFile(new File(["<html>"], "page.m3u"));
  expect($("#toasts")!.textContent).toContain("Ce fichier n'est pas une liste M3U");

  const data = new DataTransfer();
  data.setData("text/plain", M3U);
  $("#m3u")!.dispatchEvent(new ClipboardEvent("paste", { clipboardData: data, cancelable: true }));
  await vi.waitFor(() => expect(S.srcs[2]).toMatchObject({ id: "b1", at: expect.any(Number) }), 20_000);
  await vi.waitFor(() => expect($$("#srcList li")).toHaveLength(3));
});

test("a refresh keeps dates, deletions and the lists that don't come", async () => {
  const s = source({});
  expect(await refreshSource()).toBe(true);
  const [first, second] = S.ch as [CatalogItem, CatalogItem];
  first.added = 7;
  st.tr = [second];
  S.ch = S.ch.filter((c) => c !== second);
  const films = ids("film");
  expect(films.length).toBeGreaterThan(0);
  const groupOf = () => Object.fromEntries(S.ch.map((c) => [c.id, c.group]));
  const groups = groupOf();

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
  const asked = (await control.asked(s.u)).length;
  expect(await refreshSource()).toBe(false);
  // Everything at once, then one question alone.
  expect(await control.asked(s.u)).toHaveLength(asked + 8);
  expect(S.ch).toBe(before);
  drawNow();
  expect($("#srcBan")!.textContent).toContain("Vos listes précédentes sont gardées.");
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
  expect([dead.err?.msg, good.at]).toEqual([expect.stringContaining("injoignable"), 0]);
  await autoRefresh();
  expect(good.at).toBeGreaterThan(0);
  Object.assign(S.o, { srcRefreshH: 0 });
  good.at = 0;
  await autoRefresh();
  expect(good.at).toBe(0);
});

test("what a load brings waits for the full list, and is dropped with its source", async () => {
  const s = source({});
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
  expect(S.ch).toHaveLength(41);
  expect(S.ch[0]).toBe(kept);

  const again = loadSrc(s);
  await removeSource(s);
  await again;
  expect(S.ch).toEqual([kept]);
});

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
