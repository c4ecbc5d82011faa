/*
 * Drives the palette in a real page and checks the rows it draws, what its keys and taps run, and
 * the answers that `pickChannel` gives. Most tests go through `look`, which opens the dialog with
 * a text and returns the titles of the rows. The mocks stand in the context that the palette
 * calls, so a chosen row shows up as a call. Before each test their calls are cleared and the
 * catalogue is set up again.
 */
import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { desktop, item, reset, texts } from "../../test/desktop";
import { holdGuide } from "../common/guide/programmes";
import { provide } from "./app/ctx";
import { st } from "./app/state";
import { tell } from "./changes";
import { ready, set } from "./i18n";
import { HOUR } from "./lib/units";
import { open, pickChannel } from "./palette";
import { opt, S } from "./store";
import { $ } from "./util";

/**
 * Ten, because a search shows at most eight channels: "une" has to stop at "La Une 7".
 */
const many = Array.from({ length: 10 }, (_, i) => item(`n${i}`, `La Une ${i}`));
const tf1 = item("t", "FR| TF1 HD", { tvg: "tf1" });
const film = item("v1", "FR - Une vie (2019)", { type: "film", group: "FR | Drame" });
const serie = item("s1", "Unes", { type: "serie" });

const play = vi.fn();
const openDet = vi.fn();
const remind = vi.fn();
const openSrc = vi.fn();

/**
 * Each kind of row has its title in a `b` directly below it.
 */
const rows = () => texts(".pr > b");
const heads = () => texts("#palR > h3");
const field = () => $<HTMLInputElement>("#palI")!;
const dialog = () => $<HTMLDialogElement>("#dPal")!;
/** Looks a text up, and waits until it is done. */
async function look(text: string): Promise<string[]> {
  const rest = (ms: number) => new Promise((done) => setTimeout(done, ms));
  // It has to watch before `open`, which may draw the rows before it returns.
  const drawn = new Promise((done) =>
    new MutationObserver(done).observe(dialog(), { childList: true, subtree: true }),
  );
  open(text);
  // A busy machine takes its time. What reads as before isn't drawn anew.
  await Promise.race([drawn, rest(1000)]);
  // The first change may just be the old rows being cleared, so the search gets a moment more.
  await rest(30);
  return rows();
}

beforeAll(async () => {
  await desktop();
  provide({ play, openDet, openSrc, toggleReminder: remind });
});
beforeEach(() => {
  vi.clearAllMocks();
  reset({ ch: [...many, tf1, film, serie] });
});

test("each type shows its first matches, those that begin so ahead, and a word amiss is found too", async () => {
  // Eight of the ten channels, then the film and the series: ten rows in the order of the
  // sections.
  expect(await look("une")).toEqual([...many.slice(0, 8).map((c) => c.name), "Une vie (2019)", "Unes"]);
  expect(heads()).toEqual(["Chaînes", "Films", "Séries"]);
  // The new name begins with the text, while "La Une 0" only contains it. `tell` makes names that
  // were kept for searching count as old.
  S.ren["n7"] = "Une à moi";
  tell("catalogue");
  expect((await look("une"))[0]).toBe("Une à moi");
  expect(await look("unne vie")).toEqual(["Une vie (2019)"]);
  // What is hidden isn't found, and a single letter finds no commands.
  S.hidK = [];
  S.srcs = [{ id: "a", kind: "m3u", name: "", at: 0, on: false }];
  reset({ ch: [tf1], srcs: S.srcs });
  expect([await look("tf1"), await look("f")]).toEqual([[], []]);
});

test("commands are found by their names, and alone after the sign for them", async () => {
  // Commands keep the order of their list; a label that begins with the text gets no precedence.
  expect(await look("> gui")).toEqual(["Guide des programmes", "Actualiser le guide"]);
  expect((await look(">")).length).toBeGreaterThan(8);
  expect(heads()).toEqual(["Commandes"]);
  expect(await look("sources")).toEqual(["Ajouter ou gérer les sources", "Actualiser les sources"]);
  // Enter runs the first row. The text has no ">" in front, so it is also kept among the recent
  // searches.
  await userEvent.keyboard("{Enter}");
  expect([openSrc.mock.calls.length, dialog().open, opt("qhist")]).toEqual([1, false, ["sources"]]);
});

test("in another language commands are found by what is read there, too", async () => {
  set("en");
  await ready();
  try {
    expect([await look("> settings"), await look("> réglages")]).toEqual([["Settings"], ["Settings"]]);
  } finally {
    // Even after a failure, as the other tests expect French headings and labels.
    set("fr");
  }
});

test("quick keys are for what is typed, not for what was found before", async () => {
  await look("une");
  // Enter comes before the pause after typing is over. It has to run the pending search first, or
  // it would play "La Une 0".
  await userEvent.keyboard("{Control>}a{/Control}tf1{Enter}");
  await vi.waitFor(() => expect(play).toHaveBeenCalledWith(tf1));
  expect(dialog().open).toBe(false);
  await look("vie");
  await userEvent.keyboard("{Enter}");
  await vi.waitFor(() => expect(openDet).toHaveBeenCalledWith(film));
  await look("tf1");
  // The new search selects row 0 of 10, and the arrow then leads to (0 + 1 + 10) % 10 = 1.
  await userEvent.keyboard("{Control>}a{/Control}une{ArrowDown}{Enter}");
  await vi.waitFor(() => expect(play).toHaveBeenLastCalledWith(many[1]));
});

test("a tap beside it closes it; text that is marked beyond its edge doesn't", () => {
  open("une");
  // A press in the field that is let go elsewhere gives a click on the dialog, so both events get
  // their own target. `x` serves as both coordinates.
  const tap = (from: Element, x = 1) => {
    for (const [type, at] of [
      ["pointerdown", from],
      ["click", dialog()],
    ] as const)
      at.dispatchEvent(new PointerEvent(type, { bubbles: true, clientX: x, clientY: x }));
    return dialog().open;
  };
  // It moves while its first results come.
  const inside = () => dialog().getBoundingClientRect().left + 9;
  // The closing tap stands last, since the others need the dialog open.
  expect([tap(field()), tap(dialog(), inside()), tap(dialog())]).toEqual([true, true, false]);
});

test("what was searched for is offered again, the newest first, and can be forgotten", async () => {
  const search = async (text: string) => {
    await look(text);
    dialog().querySelector<HTMLElement>(".pr")!.click();
  };
  // "> films" is a command and "u" is too short, so neither is kept. "Une" replaces "une" and
  // moves to the front.
  for (const text of ["une", "TF1", "> films", "u", "Une"]) await search(text);
  expect([await look(""), heads()]).toEqual([["Une", "TF1"], ["Recherches récentes"]]);
  // Choosing a recent search only puts it in the field and looks it up; the dialog stays open.
  await userEvent.keyboard("{ArrowDown}{Enter}");
  await vi.waitFor(() => expect(rows()).toEqual(["TF1 HD"]));
  await look("");
  $(".pr button")!.click();
  await vi.waitFor(() => expect(rows()).toEqual(["TF1"]));
  expect(opt("qhist")).toEqual(["TF1"]);
});

test("a programme to come can be remembered, one that runs can be watched", async () => {
  const now = Date.now();
  // An hour's programme that starts `h` hours from now: -0.5 is half over, 2 is still to come.
  const at = (h: number, t: string) => ({ s: now + h * HOUR, e: now + (h + 1) * HOUR, t });
  holdGuide({ E: { tf1: [at(-0.5, "Le Journal"), at(2, "Journal du soir")] }, N: {}, I: {} });
  expect(await look("journal")).toEqual(["Le Journal", "Journal du soir"]);
  expect(texts(".pr > small")[0]).toBe("TF1 HD · en ce moment");
  $(".pr")!.click();
  expect(texts(".pop button")).toEqual(["Regarder maintenant", "Guide de la chaîne"]);
  await look("journal");
  // Up from the first of two rows wraps around to the last: (0 - 1 + 2) % 2 = 1.
  await userEvent.keyboard("{ArrowUp}{Enter}");
  await vi.waitFor(() => expect(texts(".pop button")[0]).toBe("Me rappeler"));
  $(".pop button")!.click();
  expect(remind).toHaveBeenCalledWith(tf1, now + 2 * HOUR, "Journal du soir");
});

test("nothing opens above a lock, and whoever asks for a channel gets one or nothing", async () => {
  const lock = Object.assign(document.createElement("div"), { id: "curfew" });
  document.body.append(lock);
  open("une");
  // Under a lock the promise is resolved at once with nothing, so the caller doesn't wait forever.
  expect([dialog().open, await pickChannel("Laquelle ?")]).toEqual([false, undefined]);
  lock.remove();

  S.fav = ["t"];
  st.cur = null;
  const chosen = pickChannel("Laquelle ?");
  // No wait is needed: with an empty text the search never yields, so the rows are drawn before
  // `pickChannel` returns. The favourite comes ahead of the other channels.
  expect([field().placeholder, rows()[0], rows().includes("Une vie (2019)")]).toEqual([
    "Laquelle ?",
    "TF1 HD",
    false,
  ]);
  $(".pr")!.click();
  expect([await chosen, play.mock.calls]).toEqual([tf1, []]);
  // Word that the dialog was closed comes when it is open again.
  const next = pickChannel("Laquelle ?");
  // This event belongs to the choice before. It must not end the new one, whose dialog is already
  // open.
  await new Promise((done) => dialog().addEventListener("close", done, { once: true }));
  $(".pr")!.click();
  expect(await next).toBe(tf1);
  const none = pickChannel("Laquelle ?", new Set(["t"]));
  expect(rows()).not.toContain("TF1 HD");
  // Leaving without a choice resolves with nothing.
  dialog().close();
  expect(await none).toBeUndefined();
});
