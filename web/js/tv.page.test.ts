/*
 * Drives the desktop page with real keys and a simulated gamepad, and checks where the focus lands
 * in living-room mode. The page is built once and shared, so `beforeEach` restores the channels,
 * options, scroll position and focus, and tests take away the boxes they add. `press` sends
 * trusted keys, while `pad` goes through the gamepad polling, whose key events are untrusted; both
 * end in the same focus rules. Loading is stubbed, so choosing a channel is seen as a call and
 * starts no stream.
 */
import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { desktop, item, reset } from "../../test/desktop";
import { player } from "./app/video";
import { drawNow, tell } from "./changes";
import { setOpt } from "./store";
import { ask, pop } from "./ui";
import { $, html, make } from "./util";

const channels = Array.from({ length: 40 }, (_, i) => item(`c${i}`, `Chaîne ${i}`));
const load = vi.spyOn(player, "load").mockImplementation(() => {});

/**
 * Names the focused element by its `data-id`, else its id, else its trimmed text. That is why
 * expectations read "c1" for a row, "q" for the search field and "Après" for a plain button.
 */
const focused = () => {
  const el = document.activeElement as HTMLElement;
  return el.dataset["id"] ?? (el.id || el.textContent?.trim());
};
const press = (keys: string) => userEvent.keyboard(keys);

beforeAll(async () => {
  await desktop();
});
beforeEach(async () => {
  // This forgets the recorded calls but keeps the stub of `load`.
  vi.clearAllMocks();
  await page.viewport(1440, 900);
  reset({ ch: channels });
  void setOpt("tvMode", true);
  player.item = null;
  document.body.classList.remove("pl");
  $("#chs")!.scrollTop = 0;
  // Whoever lost the focus to the redraw has handed it on by then.
  await new Promise((done) => setTimeout(done));
  // With the focus on the body, the first arrow has no starting point and takes the first channel
  // row.
  (document.activeElement as HTMLElement).blur();
});

test("arrows lead to what lies on that side, and down a list that is longer than the window", async () => {
  await press("{ArrowDown}");
  expect(focused()).toBe("c0");
  // From c0 this goes to c1, c2 and back to c1.
  await press("{ArrowDown}{ArrowDown}{ArrowUp}");
  expect(focused()).toBe("c1");
  // Into the row, and out of it.
  await press("{ArrowRight}");
  expect($("#chs [data-id=c1]")!.contains(document.activeElement)).toBe(true);
  await press("{ArrowLeft}");
  expect(focused()).toBe("c1");
  // The key is held for 30 presses, so c1 leads to c31, far below the first windowful.
  await press("{ArrowDown>30/}");
  expect(focused()).toBe("c31");
  // The focused row must have been scrolled into view; the extra pixel allows for fractions.
  const row = document.activeElement!.getBoundingClientRect();
  expect(row.bottom).toBeLessThan(innerHeight + 1);
  // Beside the first category stands the list, though the bar above is nearer.
  $("#gl .g")!.focus();
  await press("{ArrowRight}");
  expect(document.activeElement!.closest("#lists")).toBeTruthy();
  // The caret of a field moves, and stays in it while the key is held. Down leaves it, and so do left and right where there
  // is no text on that side.
  const field = $<HTMLInputElement>("#q")!;
  field.focus();
  field.value = "a";
  // The first press brings the caret from behind the "a" to the start. The next two are repeats,
  // which stay in a field that has text even though the caret can go no further.
  await press("{ArrowLeft>3/}");
  expect(focused()).toBe("q");
  await press("{ArrowDown}");
  expect(focused()).not.toBe("q");
  field.value = "";
  field.focus();
  await press("{ArrowRight}");
  expect(focused()).not.toBe("q");
});

test("up and down lead through the rows of a page that is longer than the window", async () => {
  // Two cards of 900 pixels overflow a row sideways, and three rows of 600 overflow the window.
  // Each row scrolls by itself, so after Right its cards no longer line up with those of its
  // neighbours: that is why Down from 1.1 leads to 2.0.
  const cards = (row: number) =>
    [0, 1].map((i) => html`<button style="flex:none;width:900px">${row}.${i}</button>`);
  const page = make(
    html`<div style="position:fixed;inset:60px 0 0;overflow:auto">${[0, 1, 2].map(
      (row) => html`<div style="display:flex;height:600px;overflow-x:auto">${cards(row)}</div>`,
    )}</div>`,
  );
  document.body.append(page);
  $("button", page)!.focus();
  const way = [];
  for (const key of ["Down", "Right", "Down", "Up", "Up"]) {
    await press(`{Arrow${key}}`);
    way.push(focused());
  }
  // The box goes before the check, so a failure here leaves nothing on the shared page.
  page.remove();
  expect(way).toEqual(["1.0", "1.1", "2.0", "1.1", "0.0"]);
});

test("the focus stays in what lies on top, and the player has the arrows while it is all there is", async () => {
  const answer = ask({ title: "Vraiment ?" });
  for (const key of ["Left", "Up", "Down", "Right", "Right"]) await press(`{Arrow${key}}`);
  expect($("#dAsk")!.contains(document.activeElement)).toBe(true);
  // The menu now lies above the dialog and takes the arrows. Of the two Escapes that follow, one
  // is for the menu and one for the dialog, whose answer is then null.
  pop([{ label: "Un" }, { label: "Deux" }]);
  await press("{ArrowDown}");
  expect(focused()).toBe("Deux");
  await press("{Escape}{Escape}");
  expect(await answer).toBeNull();

  player.item = { id: "v", name: "", url: "http://x", live: false };
  document.body.classList.add("pl");
  tell("playing");
  drawNow();
  const seek = vi.spyOn(player, "seek").mockImplementation(() => {});
  // No button of the player has the focus yet, so the arrow is left to the player, which seeks.
  await press("{ArrowRight}");
  expect(seek).toHaveBeenCalledTimes(1);
  // OK leads to its buttons, and back from there before anything closes.
  await press("{Enter}{ArrowRight}");
  // Still one seek: after Enter the arrow moved between the buttons.
  expect([seek.mock.calls.length, focused()]).toEqual([1, "cr"]);
  await press("{Escape}");
  expect([focused(), document.body.classList.contains("pl")]).toEqual(["stage", true]);
});

/** A gamepad with one button pressed for two frames. */
async function pad(button: number): Promise<void> {
  // An index of -1 matches no button, which gives a pad at rest.
  const state = (pressed: number) => ({
    id: "pad",
    axes: [0, 0],
    buttons: Array.from({ length: 17 }, (_, i) => ({ pressed: i === pressed, value: 0 })),
  });
  const frame = () => new Promise(requestAnimationFrame);
  const pads = vi.spyOn(navigator, "getGamepads");
  // The pad is first seen at rest, so that the press comes as a change. The empty first slot also
  // checks that the search for a pad passes over null.
  pads.mockReturnValue([null, state(-1)] as unknown as Gamepad[]);
  dispatchEvent(new Event("gamepadconnected"));
  await frame();
  await frame();
  pads.mockReturnValue([state(button)] as unknown as Gamepad[]);
  await frame();
  await frame();
  // Without a pad the polling stops, so the next call starts it anew through its own connection
  // event.
  pads.mockReturnValue([]);
  await frame();
  await frame();
}

test("a gamepad moves, presses buttons and rows, and goes back", async () => {
  // As the checks below show, button 13 acts as the down arrow, 0 as Enter and 1 as Escape.
  await pad(13);
  expect(focused()).toBe("c0");
  await pad(0);
  // Waits, as the load may come after the key has been handled. The match also demands that there
  // was exactly one.
  await vi.waitFor(() => expect(load.mock.calls).toMatchObject([[{ id: "c0" }, {}]]));
  $("#bMorePc")!.focus();
  await pad(0);
  expect($(".pop")).not.toBeNull();
  await pad(1);
  expect($(".pop")).toBeNull();
  const answer = ask({ title: "Vraiment ?" });
  await pad(1);
  expect(await answer).toBeNull();
});

test("arrows walk past a selection list; Enter takes hold of it, and only then they choose", async () => {
  const box = make(
    html`<div><select><option>Un<option>Deux<option disabled>Trois<option>Quatre</select><button>Après</button></div>`,
  );
  box.style.cssText = "position:fixed;inset:0;z-index:9999";
  document.body.append(box);
  const select = $<HTMLSelectElement>("select", box)!;
  const chosen: string[] = [];
  select.onchange = () => chosen.push(select.value);
  select.focus();
  await press("{ArrowRight}");
  expect([focused(), select.value]).toEqual(["Après", "Un"]);
  select.focus();
  // Enter takes hold at "Un", Right goes to "Deux", and Down skips the disabled "Trois" to
  // "Quatre". End is swallowed, and Escape restores "Un" without a change event.
  await press("{Enter}{ArrowRight}{ArrowDown}{End}{Escape}");
  expect([select.value, chosen, document.activeElement]).toEqual(["Un", [], select]);
  await pad(0);
  await pad(13);
  await pad(13);
  // The list already shows "Quatre", but no change is told until the next press of button 0
  // settles it.
  expect([select.value, chosen]).toEqual(["Quatre", []]);
  await pad(0);
  expect(chosen).toEqual(["Quatre"]);
  box.remove();
});

test("sideways leads to a slider in the same row only, so that the next arrow changes none unasked", async () => {
  const box = make(
    html`<dialog open><button style="left:0;top:300px">Loin</button><input type="range" style="left:300px;top:100px"><select style="left:340px;top:200px"><option>Un</select><button style="left:600px;top:100px">À côté</button></dialog>`,
  );
  box.style.cssText = "position:fixed;inset:0;width:900px;height:600px";
  // All four are 150 by 30 pixels, so a slider counts as in the same row up to 30 pixels off, half
  // the sum of both heights.
  for (const el of box.children as HTMLCollectionOf<HTMLElement>)
    Object.assign(el.style, { position: "absolute", width: "150px", height: "30px" });
  document.body.append(box);
  const [far, slider, select, beside] = box.children as HTMLCollectionOf<HTMLElement>;
  const reached = [];
  // From the list, the slider is 40 pixels to the left and 100 higher. By distance alone it would
  // win with 40 + 2.2 × 100 = 260 against 560 for the far button, but it is in another row. From
  // the last button it is level, and is reached.
  for (const from of [select!, beside!]) {
    from.focus();
    await press("{ArrowLeft}");
    reached.push(document.activeElement);
  }
  box.remove();
  expect(reached).toEqual([far, slider]);
});

test("one that nobody asked for is told of once, and moves nothing", async () => {
  void setOpt("tvMode", false);
  // Zero means that the hint has not been shown. The first connection shows it and sets the option
  // to 1, so the second adds no toast.
  void setOpt("padHint", 0);
  await pad(13);
  await pad(13);
  expect($("#toasts")!.childElementCount).toBe(1);
  expect($("#toasts")!.textContent).toContain("il ne commande pas Vyn TV");
  expect(document.activeElement).toBe(document.body);
});
