/*
 * Takes one made-up tab through a first load that fails, a retry, a redraw after a change of
 * favourites, and its hiding when another tab opens.
 */
import { expect, test, vi } from "vitest";
import { click, desktop, item, press, reset, texts } from "../../../test/desktop";
import { $ } from "../util";
import { afterFav, setInList } from "./favs";
import { TABS } from "./tabs";

test("a tab with a screen of its own loads it when it opens, and draws it with its changes", async () => {
  let here = false;
  const load = vi.fn(async () => {
    if (!here) throw new Error("no network");
    return {
      draw: (at: HTMLElement, { favAll }: { favAll(): Set<string> }) =>
        void (at.textContent = `${favAll().size}`),
    };
  });
  // It goes in before desktop(): screens() filters TABS once per call, so a tab pushed after that
  // call gets no view.
  TABS.push({ id: "mine", label: "À moi", icon: "star", on: ["fav"], screen: load });
  await desktop();
  reset({ ch: [item("x1", "Un")] });
  expect(load).not.toHaveBeenCalled();

  press("À moi");
  await vi.waitFor(() => expect(texts("#mine b")).toEqual(["Cet écran n'a pas pu s'ouvrir."]));
  here = true;
  press("Réessayer");
  await vi.waitFor(() => expect(texts("#mine")).toEqual(["0"]));
  setInList("x1", "", true);
  afterFav("x1");
  await vi.waitFor(() => expect(texts("#mine")).toEqual(["1"]));
  expect([$("#mine")!.checkVisibility(), $("#lists")!.checkVisibility()]).toEqual([true, false]);
  click('#tabs [data-t="live"]');
  expect([$("#mine")!.checkVisibility(), $("#lists")!.checkVisibility()]).toEqual([false, true]);
  // The failed load and the retry make two: neither the new favourite nor the change of tab loads
  // again.
  expect(load).toHaveBeenCalledTimes(2);
});
