/*
 * Loads the real player frame into the page and follows it through `YtFrame`: orders go in with
 * `send`, and events come back through the three callbacks. `load` gathers these in one list, so a
 * test can check their order as well as their content. Failures are ordered from the outside
 * services before the frame is created.
 */
import { afterEach, beforeEach, expect, inject, test, vi } from "vitest";
import { visit } from "../../../test/outside/remote";
import { sleep } from "../../js/util";
import { embedUrl, type FrameEvents, type FrameOptions, YtFrame } from "./ytframe";

const world = visit(inject("outside"), "ytframe");
const TRAILER = "vynF01000-0";

beforeEach(() => void vi.stubGlobal("__vynOutside", world.places));
afterEach(async () => {
  vi.unstubAllGlobals();
  document.body.replaceChildren();
  await world.heal();
});

/** A player, and what it told. */
function load(src = embedUrl(TRAILER), options?: FrameOptions) {
  const told: unknown[] = [];
  const on: FrameEvents = {
    ready: () => told.push("ready"),
    state: (state) => told.push(state),
    failed: (why) => told.push(why),
  };
  // The options come last, so a test can replace the short interval of 50 ms or add a `patience`.
  return { frame: new YtFrame(document.body, src, "test", on, { every: 50, ...options }), told };
}

test("the player takes orders once it is ready, and tells what it does", async () => {
  const { frame, told } = load();
  await vi.waitFor(() => expect(frame.ready).toBe(true));
  frame.send("playVideo");
  frame.send("seekTo", 3, true);
  // More than 3.2 seconds shows that the video plays on from second 3, and not merely that the
  // jump arrived.
  await vi.waitFor(() => expect(frame.time).toBeGreaterThan(3.2));
  frame.send("pauseVideo");
  await vi.waitFor(() => expect(frame.state).toBe("paused"));
  expect(told).toEqual(["ready", "buffering", "playing", "paused"]);
  expect(frame.length).toBe(94);

  // Others may speak too: only this frame counts, and only what makes sense.
  postMessage(JSON.stringify({ event: "onError", info: 150 }), "*");
  // Messages are delivered later, so the frame needs time to hear this one. Error 150 from its own
  // player would end the load as "forbidden"; sent by the page itself, it must change nothing.
  await sleep(50);
  expect(frame.alive).toBe(true);
  frame.stop();
  expect(document.querySelector("iframe")).toBeNull();
});

test.each([
  [150, false, "forbidden"],
  [100, true, "broken"],
])("error %d ends this load", async (error, unasked, why) => {
  await world.fail({ how: "player", error, unasked });
  const late = vi.fn();
  // Asks for a delayed call at the moment the error arrives. It may name `frame` before that is
  // declared, because it runs only once a message comes in.
  const hear = ({ data }: MessageEvent) => String(data).includes("onError") && frame.later(50, late);
  addEventListener("message", hear);
  const { frame, told } = load();
  await vi.waitFor(() => expect(told).toContain(why));
  removeEventListener("message", hear);
  expect([frame.alive, document.querySelector("iframe")]).toEqual([false, null]);
  // Twice the 50 ms of the delayed call, so a call that outlived its load would have been made by
  // now.
  await sleep(100);
  expect(late).not.toHaveBeenCalled();
});

test("a player that never answers is given up", async () => {
  await world.fail({ how: "silence" });
  const { told } = load(undefined, { patience: 300 });
  // The whole list is compared: neither "ready" nor a state may come before the player is given
  // up.
  await vi.waitFor(() => expect(told).toEqual(["silent"]));
});

test("an address holds what was asked for, whatever the video's number holds", () => {
  // Takes away the places set before each test, so the address is that of the public player.
  vi.unstubAllGlobals();
  const url = new URL(embedUrl("../a?b", { autoplay: 1, mute: 0 }));
  // The slash and the question mark are encoded, so "../a?b" stays one part of the path and can
  // neither climb out of "/embed/" nor start the query.
  expect([url.origin, url.pathname]).toEqual(["https://www.youtube-nocookie.com", "/embed/..%2Fa%3Fb"]);
  expect(Object.fromEntries(url.searchParams)).toMatchObject({
    autoplay: "1",
    mute: "0",
    controls: "0",
    enablejsapi: "1",
    origin: location.origin,
  });
});
