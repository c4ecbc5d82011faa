/*
 * Runs the screen saver and the preview in a browser page on a faked clock, to see when the page
 * is covered, what wakes it and when a preview ends. The saver is installed once, so its
 * countdowns are shared and each test starts by waking it.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import "../../../test/tvshell";
import "../../css/tv.css";
import { MINUTE } from "../../js/lib/units";
import { $, draw, html } from "../../js/util";
import { C } from "../ctx";
import { setOpt } from "../data";
import { Menu, Screen, setBase } from "../ui";
import { installPreview } from "./preview";
import { installSaver } from "./saver";
import { setPlaying } from "./state";

const ok = vi.fn();
const covered = () => !!$("#saver");

// The clock has to be faked first: installSaver starts its countdowns and its 30-second interval
// at once, and real ones wouldn't follow advanceTimersByTime.
vi.useFakeTimers();
installSaver();

beforeEach(() => {
  draw(document.body, html`<main><b class="it">Un</b><b class="it">Deux</b></main>`);
  const base = new Screen($("main")!);
  base.zone("page", new Menu($("main")!, { ok }));
  setBase(base);
  base.focus("page");
  ok.mockClear();
  void setOpt("wxCity", "off");
  C.wake();
});
afterEach(() => setPlaying(null));

test("after five quiet minutes the time is shown, and the key that ends it does nothing else", async () => {
  vi.advanceTimersByTime(4 * MINUTE);
  globalThis.__tvKey("ok", 0);
  vi.advanceTimersByTime(4.9 * MINUTE);
  expect([ok.mock.calls.length, covered()]).toEqual([1, false]);
  for (const wake of [
    () => globalThis.__tvKey("ok", 0),
    () => globalThis.__saverPoke(),
    () => userEvent.keyboard("{Enter}"),
  ]) {
    vi.advanceTimersByTime(5 * MINUTE);
    expect([covered(), $("#saver .svhh")!.textContent]).toEqual([true, expect.stringMatching(/^\d\d$/)]);
    await wake();
    expect([covered(), document.body.classList.contains("rest"), ok.mock.calls.length]).toEqual([
      false,
      false,
      1,
    ]);
  }
});

test.each([
  ["without sound", false, 5],
  ["with sound", true, 60],
])("a preview %s ends with nobody there, also where the time isn't wanted", (_, sound, minutes) => {
  const host = { preview: vi.fn(), previewStop: vi.fn() };
  vi.stubGlobal("VynAndroid", host);
  installPreview();
  void setOpt("tvSaver", "off");
  void setOpt("tvPreviewSound", sound);
  // Coming to rest bars previews until the next key, so each row presses one before it asks for
  // its own.
  globalThis.__tvKey("ok", 0);
  C.preview({ id: "c", name: "Une", logo: "", group: "", tvg: "", url: "http://tv.test/1.ts" }, $("main"));
  vi.advanceTimersByTime((minutes - 1) * MINUTE);
  // With sound, the rest after 5 minutes has already passed here without ending the preview.
  expect([host.preview, host.previewStop].map((f) => f.mock.calls.length)).toEqual([1, 0]);
  vi.advanceTimersByTime(MINUTE);
  expect(host.previewStop).toHaveBeenCalledOnce();
  void setOpt("tvSaver", "auto");
  vi.unstubAllGlobals();
});

test("it stays away from films, and from who doesn't want it", () => {
  setPlaying({ kind: "film", c: { id: "f" } as never });
  vi.advanceTimersByTime(60 * MINUTE);
  setPlaying(null);
  vi.advanceTimersByTime(4 * MINUTE);
  expect(covered()).toBe(false);
  // The interval wakes the page every 30 seconds during the film, the last time up to half a
  // minute before its end. The cover so comes 4.5 to 5 minutes after it, between the two checks.
  vi.advanceTimersByTime(1.5 * MINUTE);
  expect(covered()).toBe(true);
  C.wake();
  void setOpt("tvSaver", "off");
  vi.advanceTimersByTime(60 * MINUTE);
  expect(covered()).toBe(false);
});
