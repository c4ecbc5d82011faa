/*
 * Runs the first-steps dialog in a real page with a small catalogue, and checks which categories
 * end up hidden and which colours are set. The clock is mocked, because the dialog ignores a
 * confirmation that comes too soon after it opened: `since(0)` before `run` and `since(1000)`
 * before the press get past that.
 */
import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { click, desktop, item, press, reset, texts } from "../../test/desktop";
import { opt, S, setOpt } from "./store";
import { $, $$ } from "./util";
import { run } from "./wizard";

const channel = (group: string, i = 0) => item(`${group}${i}`, "Une", { group });
const film = (group: string) => item(`v${group}`, "Un film", { group, type: "film" });
const ticked = () => $$<HTMLInputElement>("#wizL :checked").map((box) => box.value);
const open = () => !!$("#dWiz");

beforeAll(async () => void (await desktop()));
beforeEach(() => {
  vi.restoreAllMocks();
  // `run` does nothing while a dialog is in the page, so one left open by a failed test would
  // spoil the next.
  $<HTMLDialogElement>("#dWiz")?.close();
  const more = ["FR | Sport", "DE | Sport", "UK | News"].map((g) => film(g));
  const others = ["FR | Infos", "GB | News", "DE | Sport", "DE | Kino", "Divers"].map((g) => channel(g));
  reset({ ch: [...others, ...more] });
  void setOpt("wizardDone", false);
});

/** The questions are there since so many milliseconds. */
const since = (ms: number) => vi.spyOn(performance, "now").mockReturnValue(ms);

test("one press keeps what most people watch, and hides the other countries", async () => {
  since(0);
  run();
  // Germany has three categories, two live and one of films. "UK" and "GB" are counted as one
  // country.
  expect(texts("#wizL b")).toEqual(["Allemagne", "France", "Royaume-Uni"]);
  expect(ticked()).toEqual(["FR"]);
  // That one was for the form before.
  await userEvent.keyboard("{Enter}");
  expect([open(), S.hg]).toEqual([true, []]);
  since(1000);
  await userEvent.keyboard("{Enter}");
  await vi.waitFor(() => expect(open()).toBe(false));
  // "Divers" belongs to no country and stays. There are five entries but four names in the
  // message, since "DE | Sport" exists both live and as films.
  expect([...S.hg].sort()).toEqual([
    "film|DE | Sport",
    "film|UK | News",
    "live|DE | Kino",
    "live|DE | Sport",
    "live|GB | News",
  ]);
  expect(texts("#toasts > *")).toEqual(["4 catégories masquées (récupérables dans Éditer › Restaurer)"]);
  expect([opt("wizardDone"), texts(".gr .g").some((t) => t.includes("Kino"))]).toEqual([true, false]);
});

test("nothing is hidden when it is left, or when no country is ticked", async () => {
  run();
  press("Passer", $("#dWiz")!);
  await vi.waitFor(() => expect(open()).toBe(false));
  since(0);
  run();
  // Takes away the one tick there is. With none left, confirming must not hide the whole
  // catalogue.
  click("#wizL :checked");
  since(1000);
  press("Valider", $("#dWiz")!);
  await vi.waitFor(() => expect(open()).toBe(false));
  expect([S.hg, opt("wizardDone")]).toEqual([[], true]);
});

test("where there are two countries only the look is asked, and trying the light one costs no accent", () => {
  reset({ ch: [channel("FR | A"), channel("BE | B")], acc: "#22d3ee" });
  since(0);
  run();
  expect([$("#wizC")!.hidden, $("#wizSkip")!.hidden, $("#wizOk")!.textContent]).toEqual([
    true,
    true,
    "C'est parti",
  ]);
  click("#wizT [data-i='4']");
  // The light style brings an accent of its own, the dark one after it has none: the user's
  // "#22d3ee" has to come back.
  expect([S.th, S.bg, S.acc]).toEqual(["", "#f4f1ec", "#e8590c"]);
  click("#wizT [data-i='2']");
  expect([S.th, S.bg, S.acc]).toEqual(["cinema", "#07070a", "#22d3ee"]);
  since(1000);
  press("C'est parti");
  expect(S.hg).toEqual([]);
});
