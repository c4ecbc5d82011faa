/*
 * Presses real keys in a browser page to check the user's keymap, the tab shortcuts and the help
 * dialog. The desktop is started once for all tests, with playback and full screen replaced by
 * recorders that write to one shared list; each test begins after a reset, with that list empty
 * and no field in focus.
 */
import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { click, desktop, reset, texts } from "../../test/desktop";
import { st } from "./app/state";
import { tabsOffered } from "./app/tabs";
import { player, V } from "./app/video";
import { opt, setOpt } from "./store";
import { $ } from "./util";

const pressed: string[] = [];

beforeAll(async () => {
  await desktop();
  player.item = { id: "x", name: "", url: "http://x", live: true };
  vi.spyOn(V, "play").mockImplementation(async () => void pressed.push("play"));
  $("#stage")!.requestFullscreen = async () => void pressed.push("fs");
  $("#cm")!.addEventListener("click", () => pressed.push("mute"));
});
beforeEach(() => {
  reset();
  // A field left in focus would swallow the next presses, since the keymap ignores what is typed
  // in one.
  (document.activeElement as HTMLElement | null)?.blur();
  pressed.length = 0;
});

const kbd = (id: string) => $(`#dKeys [data-id="${id}"] kbd`)!.textContent;
const change = (id: string) => click(`#dKeys [data-id="${id}"] [data-act="change"]`);

test("a key of the user's own does what the page's key does, which stays unless it means something else", async () => {
  // "k" is sent on as a space, and the space itself still works. "m" is given twice: the first
  // entry found wins, so it means full screen and mute isn't recorded.
  void setOpt("keymap", { pp: "k", fs: "m", mute: "m" });
  await userEvent.keyboard("k");
  await userEvent.keyboard("{ }");
  await userEvent.keyboard("m");
  expect(pressed).toEqual(["play", "play", "fs"]);
  // A letter typed in a field is a letter.
  $("#q")!.focus();
  await userEvent.keyboard("km");
  expect([$<HTMLInputElement>("#q")!.value, pressed.length]).toEqual(["km", 3]);
  $("#q")!.blur();
});

test("no figure changes the tab behind a dialog", async () => {
  const [first] = tabsOffered();
  const tab = async () => {
    await userEvent.keyboard("{Control>}1{/Control}");
    return st.tab;
  };
  const dialog = $<HTMLDialogElement>("#dAsk")!;
  dialog.showModal();
  expect(await tab()).toBe("live");
  dialog.close();
  expect([await tab(), first!.id]).toEqual([first!.id, "home"]);
});

test("the help changes a key with the next press, which does nothing else", async () => {
  await userEvent.keyboard("{F1}");
  expect(texts("#dKeys [data-act=reset]")).toEqual([]);
  change("fs");
  // Escape is neither a single character nor a function key: it ends the waiting, stores nothing,
  // and doesn't reach the dialog, which stays open.
  await userEvent.keyboard("{Escape}");
  expect([$<HTMLDialogElement>("#dKeys")!.open, kbd("fs"), opt("keymap")]).toEqual([true, "F", {}]);
  change("fs");
  await userEvent.keyboard("{F5}");
  change("pp");
  // Shift arrives first as a press of its own and is passed over; the "X" after it is what gets
  // stored.
  await userEvent.keyboard("{Shift>}X{/Shift}");
  expect([kbd("fs"), kbd("pp"), texts("#dKeys [data-act=reset]").length]).toEqual(["F5", "X", 2]);
  click('#dKeys [data-id="fs"] [data-act="reset"]');
  expect([kbd("fs"), opt("keymap")]).toEqual(["F", { pp: "X" }]);
});
