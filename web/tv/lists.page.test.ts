/*
 * Works the list menu with real key presses and checks what ends up in the lists: a new list is
 * made, a second item joins it and "Famille", and is then taken out again. `take` handles one
 * visit to the menu and returns the choices that were offered.
 */
import "../css/tv.css";
import { beforeEach, expect, test } from "vitest";
import { userEvent } from "vitest/browser";
import "../../test/tvshell";
import { read } from "../../test/read";
import { draw, html } from "../js/util";
import { reindex, S } from "./data";
import { famItems, listItems, listMenu, lists } from "./lists";
import { $$, top } from "./ui";

const channel = (id: string) => ({ id, name: id, logo: "", group: "TV", tvg: "" });

beforeEach(() => {
  draw(document.body, html`<div id="layers"></div><div id="toast"></div>`);
  S.srcs = [{ id: "a", kind: "m3u", name: "", at: 0, on: true }];
  S.ch = ["un", "deux"].map(channel);
  reindex();
});

/** Opens the menu for an item and takes its choice number `n`; `text` answers what is asked then. */
async function take(id: string, n: number, text?: string): Promise<string[]> {
  // Not awaited yet: the promise settles only after the keys below have made a choice.
  const done = listMenu(channel(id));
  const offered = $$(".it", top()!.el).map((e) => read(e)!);
  // What comes from other devices meanwhile makes the lists anew.
  S.lists = structuredClone(S.lists);
  await userEvent.keyboard(`${"{ArrowDown}".repeat(n)}{Enter}`);
  if (text) await userEvent.keyboard(`${text}{Enter}`);
  await done;
  return offered;
}

test("an item is put into lists and taken out of them again", async () => {
  S.lists = [];
  // "Famille" starts full, with 200 ids that no channel has. Adding "deux" pushes out the last, so
  // the length stays 200 and `famItems` finds only "deux".
  Object.assign(S.o, { famIds: Array.from({ length: 200 }, (_, i) => `old${i}`) });
  // Without lists, choice 0 is "Famille" and 1 makes a new list. Once "Soirée" exists it is choice
  // 0 and "Famille" moves to 1.
  await take("un", 1, "Soirée");
  await take("deux", 0);
  await take("deux", 1);
  expect([lists()[0]!.name, listItems(lists()[0]!).map((c) => c.id)]).toEqual(["Soirée", ["un", "deux"]]);
  expect([famItems().map((c) => c.id), S.o.famIds!.length]).toEqual([["deux"], 200]);

  // The provider no longer has it.
  lists()[0]!.ids.push("parti");
  // Three ids are stored, but "parti" has no item, so the menu counts two. Taking out "deux" must
  // leave "parti" in place.
  const offered = await take("deux", 0);
  expect(offered[0]).toContain("Retirer de « Soirée »");
  expect(offered[0]).toContain("2 éléments");
  expect(lists()[0]!.ids).toEqual(["un", "parti"]);
});
