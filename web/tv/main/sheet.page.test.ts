import "../../css/tv.css";
import { beforeAll, beforeEach, expect, inject, test, vi } from "vitest";
import { html, insert } from "../../js/util";
import { C } from "../ctx";
import { addSource, D, S, seriesInfo } from "../data";
import { $, $$, back, depth, Screen, setBase } from "../ui";
import { details } from "./sheet";

const { h, p } = inject("provider").account;
const press = (...keys: string[]) => {
  for (const k of keys) globalThis.__tvKey(k, 0);
};
const buttons = () => $$(".dt .btn").map((b) => b.textContent);
const selected = () => $(".det .on .f")?.textContent;

beforeAll(async () => {
  insert(
    document.body,
    "beforeend",
    html`<div id="base"></div><div id="layers"></div><div id="toast"></div>`,
  );
  setBase(new Screen($("#base")!));
  Object.assign(S, { srcs: [], ch: [] });
  await addSource({ kind: "xt", h, u: "demo-tvsheet-s60", p });
});
beforeEach(() => {
  while (depth() > 1) back();
  $("#layers")!.replaceChildren();
  Object.assign(S, { pos: {}, sp: {}, fav: [], lists: [] });
  Object.assign(C, { playVod: vi.fn(), playEpisode: vi.fn(), resumeSeries: vi.fn() });
});

test.each([
  [25, 6000, "Lecture"],
  [600, 6000, "Reprendre à 10:00"],
  [5700, 6000, "Lecture"],
  [40, 0, "Reprendre à 0:40"],
])("a film left at %i of %i seconds opens on « %s »", (t, d, label) => {
  const film = D.film[0]!;
  S.pos = { [film.url!]: { t, d, at: Date.now() } };
  details(film);
  expect([selected(), buttons().includes("Depuis le début")]).toEqual([label, label !== "Lecture"]);
  // It was watched further meanwhile.
  S.pos[film.url!] = { t: t + 60, d, at: Date.now() };
  press("ok");
  expect(C.playVod).toHaveBeenCalledWith(film, label === "Lecture" ? 0 : t + 60);
});

test("a film's sheet tells what the provider does, and keeps the selection on what was chosen", async () => {
  const film = D.film[0]!;
  film._alts = [{ ...film, id: "other", name: "FR - Autre 4K" }];
  details(film);
  expect(C.curDet).toBe(film);
  await vi.waitUntil(() => $(".dir")!.textContent!.startsWith("Réalisation : "));
  expect($(".chips")!.textContent).toMatch(/\d min/);
  press("right", "ok");
  expect([selected(), S.fav]).toEqual(["Favoris", [film.id]]);
  press("right", "right", "ok");
  await vi.waitUntil(() => depth() === 3);
  press("down", "ok");
  await vi.waitFor(() => expect(C.playVod).toHaveBeenCalledWith(film._alts![0], 0));
  back();
  expect(C.curDet).toBeNull();
});

test("an episode of a playlist, which has an address of its own, plays it", () => {
  const episode = { ...D.serie[0]!, url: "http://x/series/1.mkv", sid: undefined };
  details(episode);
  press("ok");
  expect(C.playVod).toHaveBeenCalledWith(episode, 0);
});

test("a series goes on where it was left, and plays any episode of any season", async () => {
  const serie = (await Promise.all(D.serie.map(async (c) => ({ c, info: (await seriesInfo(c))! })))).find(
    ({ info }) => info.seasons.length > 1,
  )!;
  const { c, info } = serie;
  const [one, two] = info.seasons;
  details(c);
  // Pressed before the episodes are known, it waits for them.
  press("ok", "ok");
  expect([selected(), S.fav]).toEqual(["Un instant…", []]);
  await vi.waitFor(() => expect(C.resumeSeries).toHaveBeenCalledOnce());
  expect(selected()).toBe("Lecture S1 · E1");
  press("down", "right", "ok", "down", "ok");
  expect(C.playEpisode).toHaveBeenCalledWith(c, expect.anything(), 1, 1, 0);
  back();

  // The last episode of a season is over.
  const last = one!.eps.at(-1)!;
  S.sp = { [c.id]: { ep: last, at: Date.now() } };
  S.pos = { [last.url]: { t: 95, d: 100, at: Date.now() } };
  details(c);
  await vi.waitFor(() => expect(selected()).toBe(`Épisode suivant · S${two!.n} · E1`));
  expect($(".ss .btn")!.textContent).toBe(`Saison 11/${one!.eps.length}`);
  press("ok");
  expect(C.resumeSeries).toHaveBeenCalledWith(c, expect.objectContaining({ seasons: info.seasons }));
});
