/*
 * Plays a user at the remote control: key presses drive the category lists, the list of hidden
 * items and the first questions, and what the page shows is compared with the stored state. Before
 * each test the page is drawn again and S is filled by hand, then reindex works out D from it. A
 * test usually keeps the promise of a screen, presses keys, closes the screen and only then awaits
 * the promise, because it settles when the screen is done. Answers to text fields wait in one
 * queue that the prompt empties in order.
 */
import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import "../../test/tvshell";
import "../css/tv.css";
import { read } from "../../test/read";
import type { CatalogItem } from "../js/types/catalog";
import { $, $$, draw, html } from "../js/util";
import {
  catMenu,
  hiddenCount,
  hiddenItemCount,
  hideItem,
  manageCats,
  manageHiddenItems,
  showAll,
} from "./cats";
import { D, groupLabel, hiddenGroups, opt, reindex, S, setHidden } from "./data";
import { back, depth, Screen, setBase } from "./ui";
import { firstRun } from "./wizard";

/** What is typed into the next fields. */
const typed: string[] = [];
const press = (...keys: string[]) => {
  for (const key of keys) globalThis.__tvKey(key, 0);
};
const said = () => read($("#toast"));
/**
 * Reads the last layer only, so what lies in a layer underneath is not counted.
 */
const top = (selector: string) => $$(`.layer:last-child ${selector}`).map(read);
const item = (id: string, group: string, type?: "film"): CatalogItem => ({
  ...{ id, type, group, name: `Titre ${id}`, logo: "", tvg: "", url: `http://tv.test/${id}` },
});

beforeAll(() => {
  globalThis.VynAndroid = {
    // Answers in a later task, as a real field would, so a test must wait before it looks at the
    // result. An empty queue answers null, which the screens take as a cancelled field.
    prompt: (id: string) => setTimeout(() => globalThis.__andPrompt(id, typed.shift() ?? null)),
  } as unknown as typeof globalThis.VynAndroid;
});
beforeEach(() => {
  draw(document.body, html`<main id="view"></main><div id="layers"></div><div id="toast"></div>`);
  setBase(new Screen($("#view")!));
  S.srcs = [{ id: "a", kind: "m3u", name: "", at: 0, on: true }];
  // Six live categories with one channel each, c0 to c5; the counts expected below rest on this.
  S.ch = ["FR | Infos", "NL | Nieuws", "FR | Sport", "NL | Films", "DE | Kino", "Divers"].map((group, i) =>
    item(`c${i}`, group),
  );
  // « NL | Films » exists as a live category and as a film category, which shows whether hiding
  // one type leaves the other alone.
  S.ch.push(item("f1", "NL | Films", "film"), item("f2", "FR | Films", "film"));
  Object.assign(S, { tvHid: { live: [], film: [], serie: [] }, tvHidK: [], ord: [] });
  Object.assign(S.o, { gGrenK: {}, wizardDone: false, tvTheme: "nuit", tvStart: "home" });
  // D would otherwise still hold the lists of the test before.
  reindex();
});

test("categories that a word finds are hidden at once, and only these", async () => {
  await setHidden("live", ["FR | Sport"], true);
  const done = manageCats("live");
  expect(top(".cms")).toEqual(["5 affichées · 1 masquée"]);
  typed.push("nl");
  // The keys end on « Filtrer », the first of the five buttons, which then takes the queued word.
  press("up", "left", "left", "left", "left", "ok");
  await vi.waitUntil(() => top(".cmr").length === 2);
  press("up", "right", "right", "ok");
  // One category was hidden beforehand and the filter lets two through: 1 + 2 = 3 hidden of 6. The
  // counts cover all categories, not just the two rows in sight.
  expect(top(".cms")).toEqual(["3 affichées · 3 masquées · filtre « nl » : 2 catégories"]);
  // The list works on its own set of ticks, so nothing is stored until it closes.
  expect(hiddenGroups("live")).toEqual(["FR | Sport"]);
  back();
  await done;
  expect(D.groups.live.map((g) => g.name)).toEqual(["FR | Infos", "DE | Kino", "Divers"]);
  // Both film categories remain, although a live one of the same name is now hidden.
  expect([said(), D.groups.film.length]).toEqual(["Direct : 3 catégories masquées", 2]);

  // Emptied so that the old message can't pass for a new one: closing an unchanged list must say
  // nothing.
  draw($("#toast")!, html``);
  const left = manageCats("live");
  back();
  await left;
  expect(said()).toBe("");
});

test("what a provider no longer has doesn't count as hidden, and is shown again with the rest", async () => {
  // No channel belongs to the two « Parti » names, so they are stored but have no category to
  // count.
  await setHidden("live", ["Parti 1", "Parti 2", "FR | Sport"], true);
  expect(hiddenCount("live")).toBe(1);
  const done = manageCats("live");
  // Hides the first row, which makes two with « FR | Sport »; the two names without a category
  // stay out of the message too.
  press("ok");
  back();
  await done;
  expect(said()).toBe("Direct : 2 catégories masquées");
  showAll(["live"]);
  expect(hiddenGroups("live")).toEqual([]);
});

test("categories are found without accents, and in any order of the words", async () => {
  S.ch.push(item("c9", "FR | Cinéma"));
  reindex();
  const done = manageCats("live");
  typed.push("cinema fr");
  press("up", "left", "left", "left", "left", "ok");
  await vi.waitUntil(() => top(".cmr").length === 1);
  expect(top(".cmr")[0]).toContain("Cinéma");
  back();
  await done;
});

test("a category gets another name, and its own again; it moves among the others", async () => {
  // Presses down to reach an entry of the menu: 1 renames, 2 moves up, 4 moves to the front.
  const use = async (down: number, name?: string) => {
    const menu = catMenu("live", { id: "Divers", name: "Divers" });
    if (name !== undefined) typed.push(name);
    press(...Array<string>(down).fill("down"), "ok");
    await menu;
  };
  await use(1, "x".repeat(70));
  expect([groupLabel("Divers"), opt("gGrenK")["Divers"]![0].length]).toEqual(["x".repeat(60), 60]);
  // A single space is trimmed to nothing, which brings the original name back.
  await use(1, " ");
  expect([groupLabel("Divers"), said()]).toEqual(["Divers", "Nom d'origine rétabli"]);
  await use(4);
  expect([D.groups.live[0]!.name, said()]).toEqual(["Divers", "« Divers » déplacée"]);
  for (const again of [2, 4]) {
    await use(again);
    expect(said()).toBe("« Divers » est déjà en premier");
  }

  // What a screen adds itself can't be hidden.
  void catMenu("live", { id: "@fav", name: "Favoris" });
  expect(top(".it b")).toEqual(["Gérer les catégories…"]);
  back();
});

test("what was hidden one by one is shown again", async () => {
  // The three channels are picked from D.live before the first one is hidden, so the shrinking
  // list doesn't shift the choice.
  await Promise.all(D.live.slice(0, 3).map(hideItem));
  expect([D.live.length, hiddenItemCount()]).toEqual([3, 3]);
  const done = manageHiddenItems();
  press("up", "right", "ok");
  expect(said()).toBe("Cochez d'abord les éléments à réafficher");
  // The warning has put the focus back on the rows, so these keys tick the first and the second.
  press("ok", "down", "ok");
  expect(top(".btn.pri")).toEqual(["Réafficher (2)"]);
  press("up", "up", "ok");
  await done;
  expect([D.live.length, hiddenItemCount(), said()]).toEqual([5, 1, "2 éléments réaffichés"]);
});

test("the first questions: one press each, and the lists hold what was chosen", async () => {
  const done = firstRun();
  // Already set while the first question is still open.
  expect(opt("wizardDone")).toBe(true);
  expect(top(".cmr:not(.off) b")).toEqual(["France"]);
  press("ok");
  await vi.waitUntil(() => top("h2")[0] === "Votre style");
  // Moving onto a style shows its colours at once, without OK.
  press("down");
  const color = (name: string) => document.documentElement.style.getPropertyValue(name);
  expect(color("--bg")).toBe("#000000");
  const dots = $$(".layer .dot").map((dot) => dot.style.getPropertyValue("--c"));
  expect(new Set(dots).size).toBe(5);
  // Black and gold.
  press("down");
  expect(color("--a")).toBe(dots[2]);
  press("up", "up", "ok");
  await vi.waitUntil(() => top("h2")[0] === "Au démarrage");
  press("down", "ok");
  await done;
  // « Divers » names no country and stays with the French ones.
  expect(D.groups.live.map((g) => g.name)).toEqual(["FR | Infos", "FR | Sport", "Divers"]);
  expect([opt("tvTheme"), opt("tvStart")]).toEqual(["nuit", "live"]);
  // Three live categories and the film category « NL | Films » make four.
  expect(said()).toContain("C'est prêt ! Bon visionnage · 4 catégories masquées");
  await firstRun();
  expect(depth()).toBe(1);
});

test("Back in the countries keeps what was ticked; a proposal that nobody touched hides nothing", async () => {
  // Keys pressed before Back, and the live categories left. With one more country ticked, France
  // keeps two, the Netherlands two, and « Divers » stays: 5 of 6.
  for (const [keys, left] of [
    [[], 6],
    [["down", "down", "ok"], 5],
  ] as const) {
    // Without this the second round would find the questions already done and open nothing.
    Object.assign(S.o, { wizardDone: false });
    const done = firstRun();
    press(...keys);
    for (const title of ["Votre style", "Au démarrage"]) {
      back();
      await vi.waitUntil(() => top("h2")[0] === title);
    }
    back();
    await done;
    expect(D.groups.live).toHaveLength(left);
  }
});

test("two countries need no choice, and none keeps everything", async () => {
  // Leaves France and the Netherlands, so the first screen to appear is the one about style.
  S.ch = S.ch.filter((c) => !c.group.startsWith("DE"));
  reindex();
  let done = firstRun();
  await vi.waitUntil(() => top("h2")[0] === "Votre style");
  back();
  await vi.waitUntil(() => top("h2")[0] === "Au démarrage");
  back();
  await done;

  S.ch = [item("a", "PL | A"), item("b", "NL | B"), item("c", "DE | C")];
  Object.assign(S.o, { wizardDone: false });
  reindex();
  done = firstRun();
  // None of these three countries is proposed, and with nothing ticked the button offers to keep
  // everything.
  expect(top(".btn.pri")).toEqual(["Tout garder"]);
  press("ok");
  await vi.waitUntil(() => top("h2")[0] === "Votre style");
  back();
  await vi.waitUntil(() => top("h2")[0] === "Au démarrage");
  back();
  await done;
  expect(D.groups.live).toHaveLength(3);
});
