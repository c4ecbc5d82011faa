/*
 * Mounts the desktop once, fills the store with a small catalogue and asserts on the rows, cards,
 * toasts and stored state that result. The helper that opens the home resets the store, waits for
 * the first drawing and flushes it, so the assertions after it can read the page at once. Playing
 * and opening a sheet are replaced by one shared spy, emptied before each test, so a click is
 * judged by what it would have started. Later changes to the store need a tell or drawNow before
 * the page is read again. Tests that change the clock, the viewport, the guide or the globals put
 * them back at their end.
 */
import { beforeAll, beforeEach, expect, inject, test, vi } from "vitest";
import { page } from "vitest/browser";
import { answer, click, desktop, item, press, reset, texts } from "../../test/desktop";
import { remote } from "../../test/provider/remote";
import { read } from "../../test/read";
import { holdGuide } from "../common/guide/programmes";
import { type Ctx, provide } from "./app/ctx";
import { drawNow, tell } from "./changes";
import * as Cloud from "./cloud";
import { afterEnd } from "./home";
import { lookForEpisodes } from "./home/followed";
import { heroPiece } from "./home/hero";
import { newPin } from "./lib/pin";
import { DAY } from "./lib/units";
import { opt, S, type State, setOpt, setPos } from "./store";
import type { CatalogItem, ItemType, Source } from "./types/catalog";
import type { ResumePoint } from "./types/playback";
import { $, $$ } from "./util";

/* The home with the whole shell behind it. Nobody outside answers. */

const account = { ...inject("provider").account, u: "demo-home" };
const source = (id: string, more: Partial<Source> = {}): Source => ({
  ...{ id, kind: "xt", name: id, at: 1, on: true, h: `http://${id}.tv`, u: "me", p: "pw" },
  ...more,
});

const title = (type: ItemType, id: string, name: string, more: Partial<CatalogItem> = {}): CatalogItem => {
  const n = id.replace(/\D/g, "");
  const host = more.s ?? "a";
  const way = type === "film" ? { vid: n, url: `http://${host}.tv/movie/me/pw/${n}.mkv` } : { sid: n };
  return item(id, name, { type, group: "FR | DRAME", ...way, ...more });
};
const film = (id: string, name: string, more?: Partial<CatalogItem>) => title("film", id, name, more);
const serie = (id: string, name: string, more?: Partial<CatalogItem>) => title("serie", id, name, more);

/**
 * Records what would have been played or opened, in order, as tuples such as ["play", "v1", 600]
 * or ["sheet", "s7"].
 */
const did = vi.fn();
let ctx: Ctx;

/** The home with these items, as somebody finds it who comes from the channels. */
async function home(ch: CatalogItem[], state: Partial<State> = {}): Promise<void> {
  // The bare reset leaves the former test's home before the second one opens it afresh with the
  // new state.
  reset();
  reset({ srcs: [source("a"), source("b")], ch, ...state }, { tab: "home" });
  // A child of #home without a spinner means that real content has been drawn; reading the rows
  // before that would find nothing.
  await vi.waitFor(() => expect($("#home > *:not(:has(.spin))")).toBeTruthy());
  drawNow();
}
const row = (id: string) => $$(`[data-row="${id}"] .hc`);
const ids = (id: string) => row(id).map((card) => card.dataset["id"]);
/**
 * Pairs the id of a card with its small line, so one comparison checks order, choice and wording
 * together.
 */
const lines = (id: string) => row(id).map((card) => `${card.dataset["id"]} ${$("small", card)!.textContent}`);

beforeAll(async () => {
  ctx = await desktop();
  // play stays async, as its caller may wait on it, but it resolves to undefined: for the shell
  // nothing has really played. The test of the evening's queue relies on that.
  provide({ play: async (c, o) => did("play", c.id, o?.pos), openDet: (c) => did("sheet", c.id) });
});
beforeEach(() => {
  did.mockClear();
});

test("what was begun goes on: the right title, once, and not for ever", async () => {
  const now = Date.now();
  // A position of t seconds out of 3000, left the given number of days ago. Fractions of a day
  // serve to place an entry between two others.
  const left = (t: number, days = 1, more: Partial<ResumePoint> = {}) => ({
    t,
    d: 3000,
    at: now - days * DAY,
    ...more,
  });
  const at = (n: number) => `http://a.tv/movie/me/pw/${n}.mkv`;
  const episode = (id: string, n: string) => ({ m: { id, n } });
  // Films 2, 3 and 4 must stay out: 9 seconds is hardly begun, 2980 of 3000 is as good as
  // finished, and 91 days is too long ago. Film 5 and the playlist film must be found although the
  // host or the token in the stored address has changed.
  await home(
    [
      ...[1, 2, 3, 4, 6].map((n) => film(`v${n}`, `Film ${n}`)),
      film("b:v5", "Autre film", { s: "b", url: "http://b.tv/movie/you/pw/5.mkv" }),
      film("v5", "Film 5"),
      film("l:c1", "Liste", { s: "l", vid: undefined, url: "http://l.tv/films/1.mkv?token=here" }),
      ...[7, 8, 9].map((n) => serie(`s${n}`, `Série ${n}`)),
    ],
    {
      pos: {
        [at(1)]: left(600, 2),
        [at(2)]: left(9),
        [at(3)]: left(2980),
        [at(4)]: left(600, 91),
        // Left on the account's former server. The other subscription has a film of the same number.
        "http://old.tv/movie/me/pw/5.mkv": left(75, 3),
        "http://l.tv/films/1.mkv?token=there": left(90, 4.5),
        // What was seen to its end since doesn't come back.
        "http://old.tv/movie/me/pw/3.mkv": left(600, 3),
        "http://old.tv/series/me/pw/80.mkv": left(500, 21, episode("s8", "Série 8 S2E3")),
        "http://a.tv/series/me/pw/70.mkv": left(500, 5, episode("s7", "Série 7 S1E2")),
        "http://a.tv/series/me/pw/71.mkv": left(3000, 4, episode("s7", "Série 7 S1E1")),
        "http://a.tv/series/me/pw/80.mkv": left(3000, 20, episode("s8", "Série 8 S2E3")),
        "http://a.tv/series/me/pw/90.mkv": left(3000, 22, episode("s9", "Série 9 S1E1")),
        // A provider who is gone had another series under the number.
        "http://gone.tv/series/you/pw/91.mkv": left(500, 1, episode("s9", "Ancienne S1E1")),
      },
      srcs: [source("a", { h: "http://a.tv" }), source("b"), source("l", { kind: "m3u" })],
    },
  );
  // The order is by age: 2, 3, 4.5, 5 and 20 days. For s7 the unfinished episode counts, not the
  // one finished a day later, hence its place after the 4.5 days of l:c1. For s8 the newer,
  // finished position beats the begun one of the same episode, so the next episode is offered. s9,
  // finished 22 days ago, is no longer offered.
  expect(lines("cont")).toEqual([
    "v1 Reprendre à 10:00",
    "v5 Reprendre à 1:15",
    "l:c1 Reprendre à 1:30",
    "s7 S1E2 · Reprendre à 8:20",
    "s8 Épisode suivant · après S2E3",
  ]);
  // The bar is the rounded share that was seen: 600 of 3000 gives 20%, 75 gives 2.5 and so 3%, 500
  // gives 17%. An episode not yet begun has no bar, hence undefined.
  const seen = row("cont").map((card) => $(".pb > i", card)?.style.width);
  expect(seen).toEqual(["20%", "3%", "3%", "17%", undefined]);
  // A film resumes at its position straight from the card, whereas a series opens its sheet.
  click(row("cont")[0]!);
  click(row("cont")[3]!);
  expect(did.mock.calls).toEqual([
    ["play", "v1", 600],
    ["sheet", "s7"],
  ]);
});

test("the film that was left last is the first to go on with", async () => {
  const url = (n: number) => `http://a.tv/movie/me/pw/${n}.mkv`;
  // Both were left a day ago, film 2 one millisecond earlier, so film 1 leads until setPos gives
  // film 2 a new time.
  const at = Date.now() - DAY;
  await home([film("v1", "Film 1"), film("v2", "Film 2")], {
    pos: { [url(1)]: { t: 600, d: 3000, at }, [url(2)]: { t: 600, d: 3000, at: at - 1 } },
  });
  setPos(url(2), 700, 3000);
  tell("playing");
  drawNow();
  expect(ids("cont")).toEqual(["v2", "v1"]);
});

test("what is taken out of the home is forgotten, here and on the other devices", async () => {
  const url = (n: number) => `http://a.tv/movie/me/pw/${n}.mkv`;
  const left = (n: number) => [url(n), { t: 600, d: 3000, at: Date.now() - n * 1000 }];
  // One of them is watched in a version that the lists leave out.
  const channels = [item("x1", "Une SD"), item("x3", "Une HD"), item("x2", "Deux")];
  await home([...[1, 2, 3].map((n) => film(`v${n}`, `Film ${n}`)), ...channels], {
    fav: ["x2"],
    pos: Object.fromEntries([1, 2, 3].map(left)),
    hist: [
      { id: "x1", at: 2 },
      { id: "x2", at: 1 },
    ],
  });
  void setOpt("lastId", "x1");
  expect(ids("live")).toEqual(["x1", "x2"]);
  click('[data-row="cont"] [data-do="edit"]');
  press("Tout sélectionner");
  // Everything is ticked by now, so this click unticks the second card, v2, and leaves two of
  // three to be removed.
  click(row("cont")[1]!);
  expect($('[data-row="cont"] header > span')!.textContent).toBe("2 sélectionnés");
  press("Retirer");
  expect(ids("cont")).toEqual(["v2"]);
  expect(texts(".toast")).toContain("2 éléments retirés de l'accueil");
  // Removal moves the addresses from pos to posDel. That second list keeps a trace of what was
  // deleted, and v2 must not be in it.
  expect([Object.keys(S.pos), Object.keys(S.posDel!)]).toEqual([[url(2)], [url(1), url(3)]]);

  const takeOut = () => {
    row("live")[0]!.dispatchEvent(new MouseEvent("contextmenu", { bubbles: true, button: 2 }));
    press("Retirer de l'accueil");
    return texts(".toast > span").at(-1);
  };
  // The elements are evaluated from left to right, so takeOut has run before the row and the store
  // are read. lastId has to move on to x2, or the channel just removed would still count as the
  // last one.
  expect([takeOut(), ids("live"), opt("lastId"), "x1" in S.histDel!]).toEqual([
    "Retiré de l'accueil",
    ["x2"],
    "x2",
    true,
  ]);
  // x2 is also a favourite: its history goes, but the card stays, and the message says so instead
  // of announcing a removal.
  expect([takeOut(), S.hist]).toEqual(["Vos chaînes favorites restent à l'accueil", []]);
});

test("nobody is shown what he may not see, nor proposed what has a lock", async () => {
  const added = Date.now();
  await home(
    [
      item("x1", "Info"),
      item("x2", "Dessins animés"),
      item("x3", "Rose", { group: "XXX | ADULTES" }),
      item("x4", "Hors service"),
      film("v1", "Drame", { added, logo: "/p.png" }),
      film("v2", "Rose", { added, group: "XXX | FILMS" }),
      film("v3", "Pomme", { added, group: "FR | JEUNESSE" }),
    ],
    { fav: ["x1", "x4", "x2", "v1", "v3"], hist: [{ id: "x3", at: 1 }], dead: { x4: added + DAY } },
  );
  // x4 is missing because it is marked dead until tomorrow, and v2 is not proposed among the new
  // films. x3 does appear, since it is in the history and no code has been set yet.
  expect([ids("live"), ids("newf"), ids("mylist")]).toEqual([
    ["x3", "x1", "x2"],
    ["v1", "v3"],
    ["v1", "v3"],
  ]);

  // Draws first, as both ways into the children's mode change the store just before. v3 is
  // expected twice, once as a new film and once in the list of favourites.
  const children = () => {
    drawNow();
    expect($$("#home .hc").map((card) => card.dataset["id"])).toEqual(["x2", "v3", "v3"]);
    expect(texts("#home h2")).toContain("Films et dessins animés");
    expect($(".home-hero")).toBeNull();
  };
  // The mode is tested through the profile, then through the option with the profile set back, so
  // that neither can hide a failure of the other.
  S.profiles = [{ ...S.profiles[0]!, kids: true }];
  tell("profile");
  children();
  S.profiles = [{ ...S.profiles[0]!, kids: false }];
  void setOpt("kidsMode", true);
  children();

  // Nobody leaves it without the code.
  S.pin = await newPin("1234");
  // Cancelling the question must leave the mode on, which the second press proves by finding the
  // button again. After the right code x1 is back, but x3 is not: with a code in place it is no
  // longer proposed.
  press("Quitter");
  $("#askC")!.click();
  press("Quitter");
  await answer("1234");
  await vi.waitFor(() => expect(ids("live")).toEqual(["x1", "x2"]));
});

test("a child goes on in the version that he may see", async () => {
  // Both titles are versions of one film once merged. The position belongs to the address of v1,
  // which a child may not see, so it has to carry over to v2.
  const begun = film("v1", "Pomme HD (2019)", { group: "XXX | FILMS" });
  const open = film("v2", "Pomme 4K (2019)", { group: "FR | JEUNESSE" });
  const profiles = [{ ...S.profiles[0]!, kids: true }];
  await home([begun, open], { profiles, pos: { [begun.url!]: { t: 600, d: 3000, at: Date.now() } } });
  void setOpt("mergeVod", true);
  drawNow();
  expect(ids("cont")).toEqual(["v2"]);
});

test("this evening: what runs plays, and what comes later has a menu", async () => {
  const hour = (h: number, m = 0) => new Date(2026, 2, 3, h, m).getTime();
  // Without fake timers this changes the date alone. Real timers go on running, which the polling
  // in home() needs.
  vi.setSystemTime(hour(21));
  try {
    const programme = (s: number, e: number, t: string) => ({ s, e, t });
    holdGuide({
      E: {
        un: [programme(hour(20, 45), hour(22), "Le film")],
        deux: [programme(hour(21, 5), hour(22, 30), "Le débat")],
      },
      N: {},
      I: {},
    });
    await home([item("x1", "Une", { tvg: "un" }), item("x2", "Deux", { tvg: "deux" })], {
      fav: ["x1", "x2"],
    });
    // At 21:00 the first programme, begun at 20:45, is running and shows its end only; the second
    // starts at 21:05 and shows both times.
    expect(lines("tonight")).toEqual(["x1 En cours – 22:00 · Une", "x2 21:05 – 22:30 · Deux"]);
    // In the evening it leads.
    expect($(".home-row")!.dataset["row"]).toBe("tonight");
    click(row("tonight")[0]!);
    click(row("tonight")[1]!);
    press("Regarder Deux maintenant");
    expect(did.mock.calls.map(([, id]) => id)).toEqual(["x1", "x2"]);
  } finally {
    // The clock and the guide are held outside the store, so a reset would not bring them back for
    // the next tests.
    vi.useRealTimers();
    holdGuide({ E: {}, N: {}, I: {} });
  }
});

test("the evening goes from title to title, over what is gone", async () => {
  // v9 and v8 are not in the catalogue. The row skips them, but the queue itself keeps them until
  // the evening has passed them.
  await home([film("v1", "Un"), film("v2", "Deux"), serie("s3", "Trois")], { queue: ["v9", "v1", "v8"] });
  ctx.toggleQueue(ctx.byId.get("s3")!);
  drawNow();
  expect(ids("queue")).toEqual(["v1", "s3"]);
  press("Lancer la soirée");
  expect(afterEnd()).toBe(true);
  expect(read($("#next b"))).toBe("Suite de la soirée : Trois");
  // Starting v1 dropped it and v9 before it, while v8 still waits ahead of s3. Cancelling takes
  // nothing off the queue, so the next call to afterEnd proposes s3 again.
  press("Annuler");
  // It may come back.
  expect([S.queue, afterEnd()]).toEqual([["v8", "s3"], true]);
  press("Lire maintenant");
  // Nothing has been awaited since the evening began, so the promise of the first play has not
  // settled yet. That is why the queue is still empty here and holds v1 again only afterwards.
  expect([did.mock.calls, S.queue, afterEnd()]).toEqual([
    [
      ["play", "v1", 0],
      ["sheet", "s3"],
    ],
    [],
    false,
  ]);
  // It didn't play: a child who was refused it finds it there again.
  await vi.waitFor(() => expect(S.queue).toEqual(["v1"]));
});

test("the title on top can be played again once the player has closed", async () => {
  await home([film("v1", "Un", { logo: "data:," })], {
    pos: { "http://a.tv/movie/me/pw/1.mkv": { t: 600, d: 3000, at: Date.now() } },
  });
  tell("playing");
  // A click that comes too early has no effect and is tried again. The first one that works must
  // give exactly one call, at the stored position.
  await vi.waitFor(() => {
    click($('[data-do="hero"]')!);
    expect(did.mock.calls).toEqual([["play", "v1", 600]]);
  });
});

test("a long plot is cut between two words, and anywhere where it has no spaces", () => {
  const about = (plot: string) =>
    String(
      heroPiece({ c: film("v1", "Film", { plot }), label: "" }).parts?.find((p) => p.key === "about")?.look,
    );
  expect(about("mot ".repeat(80))).toContain(" mot…<");
  // The only space comes after the first two characters. A cut at the last space would leave just
  // those, so at least a hundred pairs must remain; the optional character allows for a cut in the
  // middle of a pair.
  expect(about(`進撃 ${"巨人".repeat(200)}`)).toMatch(/進撃 (巨人){100,}.?…</);
});

test("on a phone the evening goes on at once: its player lies over the page", async () => {
  await home([film("v1", "Un"), serie("s2", "Deux")], { queue: ["v1", "s2"] });
  const stop = vi.fn();
  globalThis.android = { stop } as never;
  globalThis.__andPlaying = true;
  try {
    // The counts are read between the two calls. The film takes over the player without a stop,
    // but the sheet of s2 would open underneath it, so the player is stopped first.
    expect([afterEnd(), stop.mock.calls.length, afterEnd(), stop.mock.calls.length]).toEqual([
      true,
      0,
      true,
      1,
    ]);
    expect([did.mock.calls, $("#next")]).toEqual([
      [
        ["play", "v1", 0],
        ["sheet", "s2"],
      ],
      null,
    ]);
  } finally {
    globalThis.android = undefined;
    globalThis.__andPlaying = false;
  }
});

test("the user is told of new episodes of the series that he loves", async () => {
  const n = inject("provider").samples.series;
  const c = serie(`s${n}`, "La Nuit du nord");
  await home([c, serie("s0", "À quelqu'un d'autre")], { srcs: [source("a", account)], fav: [c.id] });
  const first = remote(inject("provider"));
  await lookForEpisodes();
  // The first look only notes how many episodes there are. Announcing them would present a whole
  // series as new.
  const count = S.eps![c.id]!;
  expect([count > 2, S.newEp]).toEqual([true, undefined]);

  // Lowering the count by two makes two known episodes look new. s0 has a fresh mark as well but
  // is no favourite, so it must not show up in the row.
  S.eps = { [c.id]: count - 2 };
  S.newEp = { s0: Date.now() };
  await lookForEpisodes();
  drawNow();
  expect([ids("newep"), texts(".toast > span")]).toEqual([[c.id], ["Nouvel épisode : La Nuit du nord"]]);

  // A provider that fails tells nothing.
  await first.fail({ how: "refuse", status: 503, user: account.u });
  await lookForEpisodes();
  // The failure was set for this file's own user. It is lifted before the assertion, so a failed
  // expectation does not leave the provider refusing. The count must have survived it.
  await first.heal(account.u);
  expect(S.eps[c.id]).toBe(count);
});

test("a phone that shows everything larger has no words over others, and its posters stand on one line", async () => {
  await page.viewport(390, 844);
  const long = "Les Aventures extraordinaires du petit tailleur de Bruges";
  const films = [long, "Un", "Deux"].map((name, i) => film(`v${i}`, name, { logo: "data:," }));
  const fav = films.map((c) => c.id);
  await home(films, {
    z: 1.5,
    fav,
    queue: fav,
    pos: { [films[0]!.url!]: { t: 600, d: 3000, at: Date.now() } },
  });
  tell("look");
  drawNow();
  await vi.waitFor(() => expect(document.documentElement.classList.contains("w360")).toBe(true));
  const at = (selector: string) => $$(selector).map((el) => el.getBoundingClientRect());
  // Elements come in document order, whatever the order in the selector, so the greeting is first
  // and the label of the top title must start below it.
  const [greeting, label] = at(".home-corner, .home-hero > small");
  expect(label!.top).toBeGreaterThanOrEqual(greeting!.bottom);
  expect(at(".home-hero > .bar")[0]!.right).toBeLessThan(innerWidth);
  // The long name takes more lines than "Un" or "Deux", and that must not shift its poster: each
  // top is compared with the first.
  const posters = at('[data-row="mylist"] .po').map(({ top }) => top);
  expect(posters).toEqual(films.map(() => posters[0]));
  // The buttons beside it leave a row its name.
  const name = $('[data-row="queue"] h2')!;
  // A content width beyond the visible width would mean that the name is cut off.
  expect(name.scrollWidth).toBeLessThanOrEqual(name.clientWidth);
  // The enlarged look is applied to the document, so it has to be announced and drawn again after
  // the reset, before the viewport goes back.
  reset();
  tell("look");
  drawNow();
  await page.viewport(1440, 900);
});

test("rows of the home are ticked one after another, and stay under the pointer", async () => {
  // The low window makes the menu scroll, without which a jump of the list could not be noticed.
  await page.viewport(1440, 500);
  await home([film("v1", "Un")], { fav: ["v1"] });
  click('[data-do="rows"]');
  $(".pop")!.scrollTop = 100;
  // Looked up anew each time, because a redraw may replace the button. The focus check would fail
  // on a stale element.
  const entry = () => $$(".pop button")[8]!;
  const place = () => [entry().getBoundingClientRect().top, document.activeElement === entry()];
  const [top] = place();
  // The row starts ticked, so the first click turns it off and the second on. Position and focus
  // must stay the same after both.
  for (const on of [false, true]) {
    click(entry());
    expect([entry().matches(".on"), ...place()]).toEqual([on, top, true]);
  }
  await page.viewport(1440, 900);
});

test("who signs in on a phone is greeted with his photo", async () => {
  const photo = "https://lh3.googleusercontent.com/a/zoe=s96-c";
  globalThis.android = { env: () => ({}) } as never;
  globalThis.appx = {
    gdConnect: async () => ({ ok: true, email: "zoe@example.com" }),
    gdPhoto: async () => photo,
    gdOff: async () => {},
  } as never;
  try {
    await home([item("x1", "Une")]);
    expect($(".home-face img")).toBeNull();
    await Cloud.login();
    await vi.waitFor(() => expect($(".home-face img")).toBeTruthy());
  } finally {
    // Signs out while the fake bridge still exists, then removes it, so that neither the account
    // nor the globals reach the next test.
    await Cloud.logout();
    globalThis.android = globalThis.appx = undefined;
  }
});

test("an empty home says why, and what helps", async () => {
  const err = { at: 2, msg: "délai dépassé", why: "late" };
  // Each state overrides the default of two sources and one channel. The third case therefore has
  // a channel nobody has watched, and the last has one whose source is switched off.
  for (const [state, title, button] of [
    [{ srcs: [], ch: [] }, "Bienvenue sur Vyn TV", "Ajouter une source"],
    [{ srcs: [source("a", { err })], ch: [] }, "« a » ne répond pas", "Réessayer"],
    [{}, "Votre accueil se remplira tout seul", "Voir les chaînes"],
    [{ ch: [film("v1", "Film 1")] }, "Votre accueil se remplira tout seul", "Voir les films et séries"],
    [{ srcs: [source("a", { on: false })] }, "Toutes vos sources sont désactivées", "Ouvrir Sources"],
  ] as const) {
    await home([item("x1", "Une")], state as Partial<State>);
    // Comparing whole lists also proves that a single message and a single button are shown.
    expect([texts("#home .empty b"), texts("#home .empty .btn")]).toEqual([[title], [button]]);
  }
});
