/*
 * Loads the Android bridge over a native object made of plain functions, then plays the host: it
 * answers calls, emits events, hides and shows the page and presses Back. The bridge is set up
 * once for all tests, so its device description, scale and call numbers carry over from one to the
 * next. Calls and the document are cleared before each test, and a test that changes the device or
 * a global puts it back where later ones depend on it.
 */
import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import { page } from "vitest/browser";
import { draw, html } from "./js/util";

const calls: { id: string; op: string; args: unknown[] }[] = [];
/**
 * Raw JSON text, as the host would return it: the first parses to a string, while the second makes
 * the parser throw, which the bridge turns into null.
 */
const answers: Record<string, string> = { "sec:enc": '"v1:abc"', "sec:dec": "not json" };

beforeAll(async () => {
  globalThis.VynAndroid = {
    env: () => JSON.stringify({ w: 390, model: "Phone" }),
    call: (id, op, args) => void calls.push({ id, op, args: JSON.parse(args) }),
    sync: (op, args) => answers[op] ?? args,
    player: (json) => void calls.push({ id: "", op: "player", args: [JSON.parse(json)] }),
    playerStop() {},
    exitApp() {},
  };
  // Imported only now, because the bridge looks for the native object while it loads and does
  // nothing without one. An import at the top would run too early.
  await import("./android-bridge");
});

beforeEach(() => {
  // Emptied in place, since the native object above writes to this very array. The bridge goes on
  // counting its calls, so tests take an id from here and don't assume a number.
  calls.length = 0;
  draw(document.body, html``);
  document.body.className = "";
});

const env = (data?: object) => globalThis.__andEmit("env", data as Record<string, unknown>);
const viewport = () => document.querySelector<HTMLMetaElement>("meta[name=viewport]")!.content;

test("answers reach their own call, in any order", async () => {
  const { appx } = globalThis;
  const [a, b] = [appx!.webGet!("http://a"), appx!.webGet!("http://b")];
  const saved = appx!.saveText!("list.m3u", "#EXTM3U");
  expect(calls.map((c) => [c.op, c.args])).toEqual([
    ["web:get", ["http://a", null]],
    ["web:get", ["http://b", null]],
    ["file:save", ["list.m3u", "#EXTM3U", null]],
  ]);
  // No call waits under this id, so the answer has to be dropped without an error.
  globalThis.__andRes("999", true, "nobody asked");
  globalThis.__andRes(calls[1]!.id, true, "B");
  globalThis.__andRes(calls[0]!.id, true, "A");
  globalThis.__andRes(calls[2]!.id, false, "disque plein");
  expect(await Promise.all([a, b])).toEqual(["A", "B"]);
  await expect(saved).rejects.toThrow("disque plein");
});

test("members that answer at once give null when the host can't", () => {
  expect(globalThis.appx!.secEnc!("pw")).toBe("v1:abc");
  expect(globalThis.appx!.secDec!("v1:abc")).toBeNull();
  globalThis.android!.play({ url: "http://a" });
  expect(calls[0]!.args).toEqual([{ url: "http://a" }]);
});

test("an event reaches every listener, also after one that fails", () => {
  const log = vi.spyOn(console, "error").mockImplementation(() => {});
  const heard = vi.fn();
  // The failing listener is registered first: the second is heard only if the bridge goes on after
  // the error.
  globalThis.rec!.onWarn!(() => {
    throw new Error("broken");
  });
  globalThis.rec!.onWarn!(heard);
  globalThis.__andEmit("rec:warn", { msg: "Disque presque plein" });
  expect(heard).toHaveBeenCalledWith({ msg: "Disque presque plein" });
  expect(log).toHaveBeenCalledOnce();
  log.mockRestore();
});

test("the viewport follows the device and the scale", () => {
  const zoomed = (f: number) => {
    globalThis.appx!.zoom!(f);
    return viewport();
  };
  expect(zoomed(1)).toBe("width=device-width, initial-scale=1, maximum-scale=1, user-scalable=no");
  // The device is 390 wide, and 390 / 1.3 = 300. Below, 9 is limited to 2.5, and 390 / 2.5 = 156.
  expect(zoomed(1.3)).toBe("width=300, user-scalable=no");
  expect(zoomed(9)).toBe("width=156, user-scalable=no");
  env({ tv: true, w: 960 });
  // A television counts as 1920 wide, whatever it reports. What isn't a number becomes a scale of
  // 1, and 1920 / 1.2 = 1600.
  expect([globalThis.android!.tv, zoomed(Number.NaN), zoomed(1.2)]).toEqual([
    true,
    "width=1920, user-scalable=no",
    "width=1600, user-scalable=no",
  ]);
  env({ w: 390 });
  // An event without data keeps the last description, so the phone from the line above stays.
  env();
  expect([globalThis.android!.env(), zoomed(1).slice(0, 18)]).toEqual([{ w: 390 }, "width=device-width"]);
});

/** A medium that plays without any file. */
async function playing(): Promise<HTMLVideoElement> {
  const canvas = document.createElement("canvas");
  canvas.getContext("2d");
  const v = Object.assign(document.createElement("video"), {
    muted: true,
    srcObject: canvas.captureStream(),
  });
  document.body.append(v);
  // Not awaited: a pause that comes before playback has begun rejects this promise, as can happen
  // to the video started in the background.
  v.play().catch(() => {});
  return v;
}

test("in the background everything is quiet, and only what played plays on", async () => {
  const [on, off] = [await playing(), await playing()];
  off.pause();
  // The inline document wins over the address, so nothing is fetched and the frame can be listened
  // to from here, while the bridge still recognises a trailer by its address.
  const trailer = Object.assign(document.createElement("iframe"), {
    srcdoc: "<p></p>",
    src: "https://www.youtube-nocookie.com/embed/x",
  });
  const loaded = new Promise((done) => (trailer.onload = done));
  document.body.append(trailer);
  await loaded;
  const told: string[] = [];
  trailer.contentWindow!.addEventListener("message", (e) => told.push(JSON.parse(e.data).func));

  globalThis.__vynHide();
  const late = await playing();
  // Hiding twice must change nothing. If the second call began anew, it would forget which media
  // it had silenced, and they would stay paused afterwards.
  globalThis.__vynHide();
  await vi.waitFor(() => expect([on.paused, off.paused, late.paused]).toEqual([true, true, true]));
  // One message comes at once and the next from the pass a second later, hence the longer limit.
  await vi.waitFor(() => expect(told.length).toBeGreaterThan(1), 3000);
  globalThis.__vynShow();
  // Playing clears the paused flag at once, so no wait is needed. The video that was paused before
  // hiding stays so.
  expect([on.paused, off.paused, late.paused]).toEqual([false, true, false]);
  await vi.waitFor(() => expect(told.pop()).toBe("playVideo"));
});

test("a narrow header has a second row, and gets its order back when the phone is turned", async () => {
  draw(
    document.body,
    html`<header id="top"><i id="tabs"></i><label><input id="q" /></label><b class="grow"></b>
      <button id="bSort"></button><button id="bEpg"></button><button id="bEdit">Éditer</button><button id="bSet"></button></header>`,
  );
  // Elements without an id appear under their tag name, here the label and the b.
  const order = (sel: string) => [...document.querySelectorAll(sel)].map((e) => e.id || e.localName);
  const wide = order("#top > *");
  await page.viewport(390, 844);
  env({ w: 390 });
  await vi.waitFor(() => expect(order("#top > *")).toEqual(["tabs", "b", "bSet", "tb2"]));
  expect(order("#tb2 > *")).toEqual(["label", "bSort", "bEpg", "bEdit", "bMore"]);
  expect(document.body.matches(".narrow")).toBe(true);

  const pop = vi.fn();
  const edit = vi.spyOn(document.querySelector<HTMLElement>("#bEdit")!, "click");
  // The button for more hands its entries to the application's menu, which this stands in for.
  Object.assign(globalThis, { __vyn: { ctx: { pop } } });
  document.querySelector<HTMLElement>("#bMore")!.click();
  const [items] = pop.mock.lastCall!;
  expect(items.map((i: { label: string }) => i.label)).toEqual(["Sources du guide", "Éditer"]);
  items[1].fn();
  expect(edit).toHaveBeenCalledOnce();

  // No event from the host this time: the resize alone must bring the single row back.
  await page.viewport(844, 390);
  await vi.waitFor(() => expect(order("#top > *")).toEqual(wide));
  expect(document.body.matches(".narrow")).toBe(false);
});

test("Back closes the last dialog, asking it first, and leaves the one that must be answered", () => {
  draw(
    document.body,
    html`<dialog id="a"></dialog><dialog id="b"></dialog><dialog id="c" data-modal></dialog>`,
  );
  const dialogs = [...document.querySelectorAll("dialog")];
  const open = () => dialogs.filter((d) => d.open).map((d) => d.id);
  for (const d of dialogs) d.showModal();
  // Refuses only the first request, so the same dialog stays open at one Back and closes at the
  // next.
  dialogs[1]!.addEventListener("cancel", (e) => e.preventDefault(), { once: true });

  // The last dialog in the document is asked first. It must be answered, so Back counts as used
  // but closes nothing.
  expect([globalThis.__andBack(), open()]).toEqual([true, ["a", "b", "c"]]);
  dialogs[2]!.close();
  expect([globalThis.__andBack(), open()]).toEqual([true, ["a", "b"]]);
  expect([globalThis.__andBack(), open()]).toEqual([true, ["a"]]);
  expect([globalThis.__andBack(), open()]).toEqual([true, []]);
});

test("Back without a dialog is an Escape, then the application's, then the host's", () => {
  const onEscape = vi.fn((e: KeyboardEvent) => e.key === "Escape" && document.body.classList.remove("mini"));
  addEventListener("keydown", onEscape);
  document.body.className = "mini";
  expect(globalThis.__andBack()).toBe(true);
  // The class is already gone, so this Escape changes nothing, and with no handler of the
  // application the key is left to the host.
  expect(globalThis.__andBack()).toBe(false);
  globalThis.__andBackApp = () => true;
  expect(globalThis.__andBack()).toBe(true);
  globalThis.__andBackApp = undefined;
  removeEventListener("keydown", onEscape);
});
