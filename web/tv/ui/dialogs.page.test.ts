/*
 * Drives the dialogs, notices and waiting layers with key presses in a browser, under the
 * television style sheet, because several checks measure where boxes really stand. The tests open
 * their windows over a small base screen with a menu of two entries, whose index shows whether a
 * key slipped through to the page. A dialog's promise settles when it closes, so a test keeps the
 * promise, presses keys, and awaits the answer last.
 */
import "../../css/tv.css";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { userEvent, page as view } from "vitest/browser";
import { read } from "../../../test/read";
import { draw, html } from "../../js/util";
import { pickMany } from "../pick";
import {
  $,
  $$,
  busy,
  choose,
  confirm,
  depth,
  info,
  input,
  Layer,
  Menu,
  popLayer,
  pushLayer,
  Screen,
  setBase,
  toast,
} from "../ui";

const press = (keys: string) => userEvent.keyboard(keys);
const texts = (sel: string) => $$(sel).map((e) => e.textContent!.trim());
let page: Menu;

beforeEach(() => {
  draw(
    document.body,
    html`<main><b class="it">Un</b><b class="it">Deux</b></main><div id="layers"></div><div id="toast"></div>`,
  );
  const base = new Screen($("main")!);
  page = base.zone("page", new Menu($("main")!));
  setBase(base);
  base.focus("page");
});
// The stack of layers and the globals outlive a test. The base screen counts as one in `depth()`,
// so popping stops there, and the popped layers settle their open promises through `hidden`.
afterEach(() => {
  while (depth() > 1) popLayer();
  vi.useRealTimers();
  globalThis.VynAndroid = undefined;
  globalThis.__vynCinema = undefined;
});

test("a notice keeps clear of a window that takes the height", async () => {
  await view.viewport(1920, 1080);
  void pickMany({ title: "Pays", items: ["France"], label: String, okLabel: "Garder" } as never);
  toast("Abonnement · 12 000 chaînes · 30 000 films · 4 000 séries");
  const box = $(".layer .box")!;
  expect($("#toast")!.offsetLeft).toBeGreaterThanOrEqual(box.offsetLeft + box.offsetWidth);
  // One that says what came of the answer has its own place again.
  popLayer();
  // The closed window may still be in the page for a moment, but inert, and `placeToast` skips it.
  // It also removes the inline style before measuring, so no attribute remains.
  toast("Abonnement · 12 000 chaînes · 30 000 films · 4 000 séries");
  expect($("#toast")!.getAttribute("style")).toBeNull();
});

test("a notice keeps clear of the buttons beside a trailer, which stand at the lower edge", () => {
  // This layer has no `.box`, so the notice is placed by the `cine` class alone: 24px from the
  // top, with `bottom` set to auto.
  pushLayer(new Layer("det cine", html``));
  toast("Astuce : la touche Retour arrête la bande-annonce sans fermer la fiche");
  expect($("#toast")!.getBoundingClientRect().bottom).toBeLessThan(innerHeight / 2);
});

test("the keys for a code fit where the interface is largest", async () => {
  await view.viewport(1536, 864);
  void input({ label: "Code PIN pour quitter le profil enfant", type: "pin", hint: "4 essais restants" });
  expect($(".ask")!.getBoundingClientRect().bottom).toBeLessThan(innerHeight);
  expect($(".ask")!.scrollHeight).toBeLessThanOrEqual($(".ask")!.clientHeight);
  await press("{Escape}");
  // The viewport isn't reset between tests, so the usual size is put back here.
  await view.viewport(1920, 1080);
});

test("a long list of choices opens at its current value; the rest follows", async () => {
  const items = Array.from({ length: 200 }, (_, i) => ({ l: `Langue ${i}`, v: i }));
  const answer = choose("<b>Langue</b>", items, 150);
  // The value 150 is found at index 150, and the first draw reaches 20 further: max(40, 150 + 20)
  // = 170. Otherwise the selected entry would not exist yet when the list gets the focus.
  expect($$(".it", $(".list")!).length).toBe(170);
  // The title is inserted as text, so markup in it is shown and not interpreted.
  expect($("h2")!.textContent).toBe("<b>Langue</b>");
  await vi.waitFor(() => {
    const at = $(".list .f")!.getBoundingClientRect();
    const view = $(".list")!.getBoundingClientRect();
    expect(at.top >= view.top && at.bottom <= view.bottom).toBe(true);
    expect($(".list")!.className).toBe("list on ft fb");
  });
  // The 30 entries left fit in one portion of 60, which a timer adds after the dialog has opened.
  await vi.waitFor(() => expect($$(".list .it").length).toBe(200));
  await press("{ArrowDown}{Enter}");
  expect(await answer).toBe(151);
  expect(depth()).toBe(1);
  await press("{ArrowDown}");
  expect(page.i).toBe(1);
});

test("yes, no and Back are three answers; the one that destroys is never selected first", async () => {
  for (const [keys, answer] of [
    ["{Enter}", false],
    ["{ArrowUp}{Enter}", true],
    ["{Backspace}", undefined],
  ] as const) {
    const asked = confirm("Supprimer ?", "Vos listes restent.", "Supprimer", undefined, true);
    expect(texts(".layer:last-child .f")).toEqual(["Annuler"]);
    await press(keys);
    expect(await asked).toBe(answer);
  }
  // The launcher, a phone or a colour key closes what stands over the screen.
  const closed = confirm("Supprimer ?");
  // Closed from outside, the layer runs its `hidden` hook, which ends the question without a
  // value. Without that hook the promise would stay open for good.
  popLayer();
  expect(await closed).toBeUndefined();
});

test("a long message is read with Up and Down", async () => {
  const done = vi.fn();
  const closed = info(
    "Nouveautés",
    html`${Array.from({ length: 60 }, (_, i) => html`<p>Ligne ${i}</p>`)}`,
  ).then(done);
  // Down scrolls the text by 0.6 of its visible height, smoothly, so the position has to be waited
  // for.
  await press("{ArrowDown}");
  await vi.waitFor(() => expect($(".txt")!.scrollTop).toBeGreaterThan(100));
  expect(done).not.toHaveBeenCalled();
  await press("{Enter}");
  await closed;
});

test("the page's own field masks secrets and keeps every key from the screens", async () => {
  const pin = input({ label: "Code PIN", type: "pin" });
  const field = $<HTMLInputElement>(".ask input")!;
  expect(field.type).toBe("password");
  // The OK that opened it was pressed twice.
  dispatchEvent(new KeyboardEvent("keydown", { key: "Enter" }));
  // What can't be a code isn't sent.
  await press("12{Backspace}34{Enter}5{ArrowDown}");
  // Traced: 12, erased to 1, then 134, where Enter leaves the field open, then 1345. The arrow
  // stayed within the field, so the menu below is still at 0.
  expect([field.value, page.i]).toEqual(["1345", 0]);
  await press("{Enter}");
  expect(await pin).toBe("1345");

  const live = vi.fn();
  const emptied = input({ label: "Nom", value: "Salon", live });
  // The field opens with its text selected, so one Backspace erases the whole word. As a text was
  // there before, this doesn't count as leaving, and Enter answers the empty text.
  await press("{Backspace}{Enter}");
  expect(await emptied).toBe("");
  expect(live).toHaveBeenCalledExactlyOnceWith("");

  const hidden = input({ value: "Un" });
  const left = input({ value: "Salon" });
  // Opening the second field cancels the first, since two at once would compete for the keys.
  expect(await hidden).toBeNull();
  await press("{Escape}");
  expect(await left).toBeNull();
  expect($("dialog")).toBeNull();

  const erased = input({ value: "Salon" });
  // End drops the selection, so Backspace takes one letter. After ArrowDown the focus is on the
  // button, where the same key cancels.
  await press("{End}{Backspace}");
  expect($<HTMLInputElement>(".ask input")!.value).toBe("Salo");
  await press("{ArrowDown}{Backspace}");
  expect(await erased).toBeNull();
});

// The columns are the request, the text typed, the keys after which the field still stands, and
// the key that closes it. For "ab", two presses erase it, two held repeats on the empty field are
// ignored, and a fresh press leaves.
test.each([
  ["a code, digit by digit", { type: "pin" }, "12", "bb", "b"],
  ["a code, at once", { type: "pin" }, "12", "b", "B"],
  ["a text, once it is erased", {}, "ab", "bbBB", "b"],
] as const)("Back leaves %s", async (_, o, typed, stays, leaves) => {
  // A remote's Back; in capitals it is held.
  const key = (keys: string) => {
    for (const k of keys) {
      const on = document.activeElement!;
      const init = { key: "Backspace", repeat: k === "B", bubbles: true, cancelable: true };
      // The browser erases only for real keys.
      if (on.dispatchEvent(new KeyboardEvent("keydown", init)) && on instanceof HTMLInputElement)
        on.value = on.value.slice(0, -1);
    }
  };
  const answer = input(o);
  await press(typed);
  key(stays);
  expect($("dialog")).toBeTruthy();
  key(leaves);
  expect(await answer).toBeNull();
});

test("a device's field answers each prompt by its own id", async () => {
  const prompt = vi.fn<(id: string, json: string) => void>();
  globalThis.VynAndroid = { prompt } as unknown as typeof VynAndroid;
  // A callback that throws must not cost the prompt its answer: `__andPromptLive` swallows the
  // error and the entry stays in the map.
  const live = vi.fn(() => {
    throw new Error("callback");
  });
  const first = input({ label: "Recherche", type: "search", live });
  const second = input({});
  const [a, b] = prompt.mock.calls.map(([id]) => id);
  expect(JSON.parse(prompt.mock.calls[0]![1])).toEqual({
    label: "Recherche",
    value: "",
    type: "search",
    hint: "",
    live: true,
  });
  globalThis.__andPromptLive(a!, "du");
  // The answers come in reverse order, with an unknown id between them, which is ignored.
  globalThis.__andPrompt(b!, null);
  globalThis.__andPrompt("p999", "x");
  globalThis.__andPrompt(a!, "dune");
  expect([await first, await second]).toEqual(["dune", null]);
  expect(live).toHaveBeenCalledWith("du");
});

test("waiting can be sent to the background, but not by the key that started it", () => {
  vi.useFakeTimers();
  const wait = busy("Connexion…");
  wait.set("Chargement…");
  expect(texts(".bt")).toEqual(["Chargement…"]);
  const leave = () => window.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape" }));
  // Back is swallowed during the first 1500 ms: at 1000 the window stays, at 2000 it goes.
  vi.advanceTimersByTime(1000);
  leave();
  expect(depth()).toBe(2);
  vi.advanceTimersByTime(1000);
  leave();
  expect([depth(), read($("#toast"))]).toEqual([1, "Chargement en arrière-plan…"]);
  wait.done();
  expect(depth()).toBe(1);
});

test("what can be stopped ends with its window, whatever closed that", () => {
  const stop = vi.fn();
  // `done` marks the work as over before it pops the layer, so the `hidden` hook doesn't call
  // `stop`.
  busy("Chargement…", stop).done();
  expect(stop).not.toHaveBeenCalled();
  busy("Chargement…", stop);
  popLayer();
  expect(stop).toHaveBeenCalledOnce();
});

test("a notice replaces the one before for its full time; a film evening lets only errors through", () => {
  vi.useFakeTimers();
  const el = $("#toast")!;
  toast("Un", "ok");
  vi.advanceTimersByTime(3000);
  toast("Deux", "warn");
  // The first notice would have gone at 3500 ms. The second, shown at 3000, cancels that timer and
  // lasts until 6500, so it still stands at 6000.
  vi.advanceTimersByTime(3000);
  expect([el.className, el.textContent]).toEqual(["show warn", "Deux"]);
  vi.advanceTimersByTime(500);
  expect(el.className).toBe("");

  globalThis.__vynCinema = true;
  toast("Trois", "ok");
  expect(el.className).toBe("");
  toast("Quatre", "err");
  expect([el.className, el.textContent]).toEqual(["show err", "Quatre"]);
});

test("many are ticked at once", async () => {
  const items = ["France", "Belgique", "Suisse"];
  const open = (list = items) =>
    pickMany({ title: "Pays", items: list, label: (t) => t, selected: list.length ? [1] : [] });
  const some = open();
  await press("{Enter}{ArrowDown}{Enter}");
  expect(texts(".cms")).toEqual(["1 sélectionné sur 3"]);
  expect(texts(".cmr:not(.off) b")).toEqual(["France"]);
  await press("{ArrowUp}{ArrowUp}{Enter}");
  expect([...texts(".cms"), texts(".cma .it")[0]]).toEqual(["3 sélectionnés sur 3", "Tout désélectionner"]);
  // Enter clears the ticks, two steps down reach Belgique, and the way back up and to the right
  // leads to the button that confirms.
  await press("{Enter}{ArrowDown}{ArrowDown}{Enter}{ArrowUp}{ArrowUp}{ArrowRight}{Enter}");
  expect([...(await some)!]).toEqual([1]);

  const none = open([]);
  await press("{ArrowRight}{Enter}");
  // Confirming with nothing ticked gives an empty set, which differs from the undefined of Escape.
  expect((await none)!.size).toBe(0);
  const left = open();
  await press("{Escape}");
  expect(await left).toBeUndefined();
});
