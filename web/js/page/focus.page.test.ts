/*
 * Each test starts from three rows with the focus on the button of row b and the keyboard as the
 * last thing used. It then redraws, disables or presses, and looks at which element has the focus.
 * The listeners and their state are shared by all tests.
 */
import "../../../test/markup";
import { beforeAll, beforeEach, expect, test } from "vitest";
import { userEvent } from "vitest/browser";
import { $, draw, html, make } from "../util";
import { nextPart, ownFocus } from "./focus";

/* Who has the focus after a redraw, when many buttons are called alike. */

const row = (id: string) => html`<li data-id="${id}"><div>${inside(id)}</div></li>`;
/**
 * The rows share these data-act values, so a button is found again only together with its row:
 * [data-id="b"] [data-act="edit"].
 */
const inside = (id: string) => html`<button data-act="edit">${id}</button><button data-act="drop">x</button>`;
const button = (id: string) => $(`[data-id="${id}"] button`)!;
const focused = () => document.activeElement?.textContent;

beforeAll(() => ownFocus(() => null));
beforeEach(async () => {
  document.body.replaceChildren(make(html`<ul id="rows">${["a", "b", "c"].map(row)}</ul>`));
  // Without a key first, a lost focus would be dropped instead of handed on.
  await userEvent.keyboard("{Shift}");
  button("b").focus();
});

test("the button of the same row has it when a part of the row is drawn anew", async () => {
  draw(button("b").parentElement!, inside("b"));
  await expect.poll(focused).toBe("b");
});

test("one that waited disabled, and was drawn anew meanwhile, has it again with the next key", async () => {
  (button("b") as HTMLButtonElement).disabled = true;
  await expect.poll(() => document.activeElement).toBe(document.body);
  // Still disabled, the button can't take the focus yet.
  await userEvent.keyboard("{Shift}");
  expect(document.activeElement).toBe(document.body);
  draw($("#rows")!, html`${["a", "b", "c"].map(row)}`);
  await userEvent.keyboard("{Shift}");
  expect(focused()).toBe("b");
});

test("a mouse leaves the focus to the player, a screen reader's press doesn't", () => {
  const press = (detail: number) =>
    button("b").dispatchEvent(new MouseEvent("mousedown", { bubbles: true, cancelable: true, detail }));
  press(0);
  expect(focused()).toBe("b");
  // The button could still have the focus, so its blur counts as intended and nothing gives it
  // back.
  press(1);
  expect(document.activeElement).toBe(document.body);
});

test("from nowhere the way leads to the first part of the page, and back to the last", () => {
  document.body.replaceChildren(
    ...["top", "lists", "view"].map((id) => make(html`<div id="${id}"><button>${id}</button></div>`)),
  );
  const from = (step: 1 | -1) => {
    (document.activeElement as HTMLElement).blur();
    nextPart(step);
    return focused();
  };
  // With no part found the index is -1: a step on gives 0, while a step back is sent straight to
  // the last, as (-1 - 1) % 3 would give "lists".
  expect([from(1), from(-1)]).toEqual(["top", "view"]);
});
