/*
 * Loads the detached player into a page made by hand and plays the application's part: it opens
 * titles through the address, announces a recording and says that it closes. The player registers
 * its handlers on import, so the page, `rec` and the history's state must be there before.
 */
import { expect, test, vi } from "vitest";
import { read } from "../test/read";
import type { HostEvents } from "./js/types/host";
import { $, draw, html } from "./js/util";

test("a planned recording that takes the connection is shown in exchange, and not even named while the lock is closed", async () => {
  draw(
    document.body,
    html`<video id="v"></video><p id="msg"></p><b id="name"></b><button id="back"></button><button id="close"></button>
      <button id="play"></button><input id="seek"><span id="time"></span><input id="vol"><button id="full"></button>`,
  );
  let crowded = (_: HostEvents["rec:crowded"]) => {};
  globalThis.rec = { onCrowded: (f: typeof crowded) => void (crowded = f) } as never;
  const item = { id: "x1", name: "Une", url: `http://127.0.0.1:9/live.ts`, live: true, of: "moi" };
  // With no title in the address, the player takes this state, as after a reload.
  history.replaceState(item, "", location.href);
  await import("./popout");

  expect(read($("#name"))).toBe("Une");
  // What somebody types into the address bar has passed no lock: only the application opens titles here.
  const typed = async (by: unknown) => {
    vi.stubGlobal("opener", by);
    location.hash = encodeURIComponent(JSON.stringify({ ...item, name: by ? "Une" : "Nuit" }));
    // The player empties the address once it has read the title.
    await vi.waitFor(() => expect(location.hash).toBe(""));
    return read($("#name"));
  };
  // The window's own title comes last: the recording below must meet a playing item of the same
  // `of`.
  expect([await typed(null), await typed(window)]).toEqual(["", "Une"]);
  const yields = () => {
    crowded({ id: "x2", name: "Nuit", of: "moi" });
    return [read($("#msg")), $("#msg button") && read($("#msg button"))];
  };
  expect(yields()).toEqual([expect.stringContaining("« Nuit »"), "Regarder"]);
  // The application says that it closes, also under what is offered already.
  new BroadcastChannel("vyn-detached").postMessage({ child: false, shut: true });
  const { isShut } = await import("./js/detached");
  await vi.waitUntil(isShut);
  // This button was drawn before the application closed, so the click itself must ask again.
  $("#msg button")!.click();
  const why = "Un enregistrement programmé a commencé : la lecture a été arrêtée (une seule connexion)";
  expect(read($("#msg"))).toBe(why);
  expect(yields()).toEqual([why, null]);
});
