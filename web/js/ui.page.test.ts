/*
 * Runs the notices, questions and menus of `ui.ts` in a real browser, since focus, hit testing,
 * the top layer and full screen decide most results. Before a test the body gets its original
 * elements back, with a new button to open things from and a new dialog. The module's variables
 * for the open menu, the notices and the question in progress outlive a test, so what one leaves
 * open can reach the next. Tests of durations use fake timers; those with real keys or clicks wait
 * for the browser's own events.
 */
import "../../test/markup";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { read } from "../../test/read";
import { ask, closePop, lockShown, openDlg, pop, popOpen, toast, whileHere } from "./ui";
import { $, $$, html, insert } from "./util";

/**
 * Taken before the first `beforeEach`, so the opener and `#dSet` aren't in it. These are the nodes
 * themselves, not copies: what a test changes inside them stays, while what it adds directly to
 * the body goes.
 */
const markup = [...document.body.children];
beforeEach(() => {
  document.body.replaceChildren(...markup);
  insert(
    document.body,
    "afterbegin",
    html`<button id="opener">Menu</button><dialog id="dSet"><button id="in">Ici</button></dialog>`,
  );
});
// The menu is held in a module variable, so replacing the body wouldn't clear it. Removing the
// style ends the zoom that the test of menu places sets.
afterEach(() => {
  vi.useRealTimers();
  closePop();
  document.documentElement.removeAttribute("style");
});

const texts = () => $$(".toast").map((el) => el.textContent);
const key = (k: string) => userEvent.keyboard(`{${k}}`);
/**
 * Whether a press at the centre of `el` would reach it. `contains` is needed because the topmost
 * element there may be a child, such as the label; what is covered or inert fails.
 */
const seen = (el: Element) => {
  const r = el.getBoundingClientRect();
  return el.contains(document.elementFromPoint(r.x + r.width / 2, r.y + r.height / 2));
};

test("a repeated notice stays one notice, from its last call on", () => {
  vi.useFakeTimers();
  // The repeats bring no action, so they renew this notice, button included, and replace its 9000
  // ms by 3400.
  toast("Reconnexion…", "warn", { action: { label: "Arrêter", fn() {} } });
  for (let i = 0; i < 5; i++) {
    vi.advanceTimersByTime(600);
    toast("Reconnexion…");
  }
  expect(texts()).toHaveLength(1);
  // The last call came at 3000 ms and gives 3400 more, so after 3300 it hasn't begun to leave. The
  // next 500 cover the remaining 100 and the 300 of leaving.
  vi.advanceTimersByTime(3300);
  expect($(".toast")!.matches(".out")).toBe(false);
  vi.advanceTimersByTime(500);
  expect(texts()).toEqual([]);
});

test("the last four notices show, and pressing an action ends its notice", () => {
  vi.useFakeTimers();
  const undo = vi.fn();
  for (const t of ["1", "2", "3", "4", "5"]) toast(t);
  toast("<b>6</b>", "err", { action: { label: "Annuler", fn: undo } });
  // The action's label follows the text directly in `textContent`. The tags are still readable, so
  // they weren't parsed.
  expect(texts()).toEqual(["3", "4", "5", "<b>6</b>Annuler"]);
  // Between the two lifetimes: plain notices are gone after 3400 + 300 ms, one with an action
  // stays for 9000.
  vi.advanceTimersByTime(8000);
  expect(texts()).toEqual(["<b>6</b>Annuler"]);
  $(".toast button")!.click();
  expect(undo).toHaveBeenCalledOnce();
  vi.advanceTimersByTime(300);
  expect(texts()).toEqual([]);
});

// Each row has the options, the user's act and the answer. "Deux" replaces "Une" because the
// field's text is selected at the start. With `danger` the focus is on the cancel button, so Enter
// answers null; an empty text is an answer and differs from that.
test.each([
  ["a text", { value: "Une" }, () => userEvent.keyboard("Deux{Enter}"), "Deux"],
  ["an empty text", { value: "" }, () => key("Enter"), ""],
  ["a confirmation", { msg: "Continuer ?" }, () => key("Enter"), true],
  ["no by a second Enter, where something is lost", { msg: "?", danger: true }, () => key("Enter"), null],
  ["an information", { msg: "Terminé", info: true }, () => userEvent.click($("#askO")!), true],
  ["the cancel button", { value: "Une" }, () => userEvent.click($("#askC")!), null],
  ["Escape", { msg: "Supprimer ?" }, () => key("Escape"), null],
])("the question ends with %s", async (_, options, act, answer) => {
  const asked = ask(options);
  await act();
  expect(await asked).toBe(answer);
});

test("a question waits until the one before it is closed, and markup is never made of texts", async () => {
  const pin = ask({ title: "Code PIN", value: "", secret: true });
  const next = ask({ title: "Mode sans échec", html: "<img src=x>" });
  expect([$("#askT")!.textContent, $<HTMLInputElement>("#askI")!.type]).toEqual(["Code PIN", "password"]);
  await userEvent.keyboard("1234{Enter}");
  expect(await pin).toBe("1234");
  // The second question is drawn only after the promise of the first has settled, so its title
  // can't be expected at once.
  await vi.waitFor(() => expect($("#askT")!.textContent).toBe("Mode sans échec"));
  expect($("#askM")!.textContent).toBe("<img src=x>");
  // Both questions share one field; the PIN must not remain in it.
  expect($<HTMLInputElement>("#askI")!.value).toBe("");
  await key("Escape");
  expect(await next).toBeNull();
});

test("the second click of two is neither for a dialog that the first opened, nor for what it bared", async () => {
  // `detail` is the browser's count of clicks in a row. 1 starts a new row; 2 is swallowed when a
  // dialog has opened or closed since.
  const click = (at: string, detail: number) =>
    $(at)!.dispatchEvent(new MouseEvent("click", { bubbles: true, cancelable: true, detail }));
  const open = vi.fn(() => void (asked = ask({ msg: "Tout effacer ?", danger: true })));
  let asked: Promise<true | null> | undefined;
  $("#opener")!.onclick = open;
  click("#opener", 1);
  click("#askO", 2);
  expect($<HTMLDialogElement>("#dAsk")!.open).toBe(true);
  click("#askO", 1);
  expect(await asked).toBe(true);
  click("#opener", 2);
  expect(open).toHaveBeenCalledOnce();
  click("#opener", 1);
  expect(open).toHaveBeenCalledTimes(2);
  // Until this question closes, a later `ask` would wait for its turn.
  await key("Escape");
});

test("a menu is driven by the keyboard, and its keys stay in it", async () => {
  const run = vi.fn();
  // Hides the imported `page` within this test. It listens on the window, where keys arrive unless
  // the menu stops them.
  const page = vi.fn();
  addEventListener("keydown", page);
  $("#opener")!.focus();
  pop([
    { hdr: "Trier" },
    { label: "A", fn: () => run("A") },
    { sep: true },
    { label: "B", on: true, fn: () => run("B", popOpen()) },
  ]);
  expect(document.activeElement!.textContent).toBe("B");
  await key("ArrowDown");
  // Only buttons count as entries, and the ends join: from B, index 1, down gives 2 % 2 = 0, which
  // is A; up from there gives B again.
  expect(document.activeElement!.textContent).toBe("A");
  await key("ArrowUp");
  await key("Enter");
  // The false shows that the menu is closed before the entry's function runs, so that function may
  // open another.
  expect(run.mock.calls).toEqual([["B", false]]);
  expect(document.activeElement!.id).toBe("opener");
  expect(page).not.toHaveBeenCalled();
  removeEventListener("keydown", page);

  pop([{ label: "C" }]);
  await userEvent.click($("#opener")!);
  expect(popOpen()).toBe(false);
});

test("a finger that closes a menu does nothing else", () => {
  const opener = $("#opener")!;
  const run = vi.fn();
  opener.onclick = run;
  const tap = (pointerType: string) => {
    opener.dispatchEvent(new PointerEvent("pointerdown", { bubbles: true, pointerType }));
    opener.dispatchEvent(new MouseEvent("click", { bubbles: true, detail: 1 }));
    return [popOpen(), run.mock.calls.length];
  };
  pop([{ label: "A" }]);
  // The touch closes the menu and its click is swallowed. The second touch finds no menu and
  // reaches the button, as does the mouse's click even while closing one.
  expect(tap("touch")).toEqual([false, 0]);
  expect(tap("touch")).toEqual([false, 1]);
  pop([{ label: "A" }]);
  expect(tap("mouse")).toEqual([false, 2]);
});

test("a menu goes when the device is turned, and stays when a keyboard comes up", async () => {
  const before = [innerWidth, innerHeight] as const;
  const turn = async (width: number, height: number) => {
    await page.viewport(width, height);
    await vi.waitFor(() => expect([innerWidth, innerHeight]).toEqual([width, height]));
    // Resize listeners run before the frame's callbacks, so the menu has reacted by then.
    await new Promise(requestAnimationFrame);
  };
  await turn(600, 800);
  pop([{ label: "A" }], { x: 300, y: 10 });
  // Only the height changes here, as with a keyboard on the screen; the next turn changes the
  // width.
  await turn(600, 400);
  expect(popOpen()).toBe(true);
  await turn(800, 600);
  expect(popOpen()).toBe(false);
  await page.viewport(...before);
});

test.each([
  ["nothing happened", () => {}, true],
  ["another dialog is open", () => void openDlg("#dSet"), false],
  ["another menu is open", () => void pop([{ label: "A" }]), false],
  ["the user writes", () => document.body.appendChild(document.createElement("input")).focus(), false],
])("a menu that was waited for, when %s", (_, happens, opens) => {
  // Has to come first: it remembers the top dialog and the focused element to compare with
  // afterwards.
  const isHere = whileHere();
  happens();
  expect(isHere()).toBe(opens);
});

test("menus stay in the window, also when the page is zoomed", () => {
  const items = Array.from({ length: 5 }, (_, i) => ({ label: `Choix ${i}` }));
  const box = (place?: Parameters<typeof pop>[1]) => {
    pop(items, place);
    return $(".pop")!.getBoundingClientRect();
  };
  const [W, H] = [innerWidth, innerHeight];
  for (const z of [1, 1.25]) {
    Object.assign(document.documentElement.style, { zoom: z });
    // Sizes read for the placing are whole pixels, so a zoomed menu may be off by a fraction.
    const near = (a: number, b: number) => expect(Math.abs(a - b)).toBeLessThan(1.5);
    const corner = box({ x: W - 3, y: H - 3 });
    // The margin of 8 is in page pixels: at zoom 1.25 it measures 10 in the window. Points are
    // given in window pixels and must come back unchanged.
    near(corner.right, W - 8 * z);
    near(corner.bottom, H - 8 * z);
    const at = box({ x: 20, y: 30 });
    near(at.left, 20);
    near(at.top, 30);
    const middle = box();
    near(middle.left + middle.right, W);
    near(middle.top + middle.bottom, H);
    const anchor = $("#opener")!;
    // The opener is at the top of the page with no room above it, so the menu goes below.
    near(box({ anchor }).top, anchor.getBoundingClientRect().bottom + 8 * z);
  }
});

test.each([
  ["an open dialog", undefined],
  ["a dialog over one that comes later in the page", "#dAsk"],
])("inside %s the menu and the notices are alive, and its Escape closes the menu only", async (_, below) => {
  // `#dSet` comes earlier in the page than `#dAsk`, so opening it must move it behind, or the
  // wrong dialog would be taken for the top one.
  if (below) openDlg(below);
  toast("Avant", "ok", { action: { label: "Voir", fn() {} } });
  const dialog = openDlg("#dSet");
  // A filter makes the dialog the reference for fixed positions inside it; the menu must still be
  // placed from the window.
  dialog.style.filter = "sepia(0.3)";
  pop([{ label: "Exporter" }], { x: 15, y: 25 });
  expect($(".pop")!.getBoundingClientRect()).toMatchObject({ x: 15, y: 25 });
  expect([seen($(".pop button")!), seen($(".toast button")!)]).toEqual([true, true]);
  await key("Escape");
  expect([popOpen(), dialog.open]).toEqual([false, true]);

  pop([{ label: "Exporter" }]);
  dialog.close();
  // The close event comes later than `close()`, and it is what removes the menu and moves the
  // notices out of the closed dialog.
  await vi.waitFor(() => expect([popOpen(), seen($(".toast button")!)]).toEqual([false, true]));
  if (below) $<HTMLDialogElement>(below)!.close();
});

test("over a full-screen picture a notice goes to the warning bar and the menu to the picture", async () => {
  const stage = $("#stage")!;
  const full = new Promise((done) => document.addEventListener("fullscreenchange", done, { once: true }));
  // Browsers grant full screen only upon a user's gesture, hence the real click below.
  $("#opener")!.onclick = () => stage.requestFullscreen();
  await userEvent.click($("#opener")!);
  await full;
  toast("Volume 40 %");
  expect(read($("#warnb"))).toBe("Volume 40 %");
  expect($("#warnb")!.matches(".on")).toBe(true);
  pop([{ label: "Audio" }]);
  expect(seen($(".pop button")!)).toBe(true);
  await document.exitFullscreen();
  await vi.waitFor(() => expect(popOpen()).toBe(false));
});

test("a lock over the page is known", () => {
  expect(lockShown()).toBe(false);
  // Its presence in the document is enough; the selector asks nothing more of `#curfew`.
  document.body.append(Object.assign(document.createElement("div"), { id: "curfew" }));
  expect(lockShown()).toBe(true);
});
