/*
 * Shows the player's page in an iframe and talks with it through `postMessage`, JSON both ways.
 * The listener gathers what the frame says in `heard`, and the tests poll that list. One frame
 * element serves all tests: `open` loads it anew, and the cleanup takes it out and empties the
 * list.
 */
import { afterEach, expect, inject, test } from "vitest";
import { visit } from "./outside/remote";

/* The played player speaks as the real one does: what is tried on it must hold there. */

const { places, fail, heal } = visit(inject("outside"), "player");
const frame = document.createElement("iframe");
type Said = { event: string; info: { playerState?: number; currentTime?: number } | number | null };
let heard: Said[] = [];

addEventListener("message", (e) => {
  if (e.source === frame.contentWindow) heard.push(JSON.parse(e.data));
});
afterEach(async () => {
  frame.remove();
  heard = [];
  await heal();
});

const say = (data: object) =>
  frame.contentWindow!.postMessage(JSON.stringify({ ...data, id: "t", channel: "widget" }), "*");
const command = (func: string, ...args: unknown[]) => say({ event: "command", func, args });
const events = () => heard.map((m) => m.event);

async function open(query: string): Promise<void> {
  frame.referrerPolicy = "strict-origin-when-cross-origin";
  frame.src = `${places["www.youtube-nocookie.com"]}/embed/vynF01000-0?${query}`;
  document.body.append(frame);
  // An address from the network never finishes loading within `append`, so this listener still
  // comes in time.
  await new Promise((done) => frame.addEventListener("load", done, { once: true }));
}

async function greet(): Promise<void> {
  await expect
    .poll(() => {
      // Said again at each poll, since the player may not listen yet; so the first test also
      // counts that `onReady` came once.
      say({ event: "listening" });
      return events();
    })
    .toContain("onReady");
}

test("it is silent until greeted, then ready once, and tells states only to who asks", async () => {
  await open(`enablejsapi=1&origin=${location.origin}`);
  // Nothing may be heard of this, yet the time that moves after the greeting shows that it was
  // obeyed.
  command("playVideo");
  await new Promise((done) => setTimeout(done, 500));
  expect(heard).toEqual([]);
  await greet();
  expect(events().slice(0, 2)).toEqual(["initialDelivery", "onReady"]);
  // A message without a time gives NaN, which is not above 0.2, so it doesn't count as playing.
  const moving = () => heard.some((m) => Number((m.info as { currentTime?: number })?.currentTime) > 0.2);
  await expect.poll(moving).toBe(true);
  expect(events()).not.toContain("onStateChange");
  command("addEventListener", "onStateChange");
  command("pauseVideo");
  await expect.poll(() => heard.find((m) => m.event === "onStateChange")?.info).toBe(2);
  expect(events().filter((e) => e === "onReady")).toHaveLength(1);
});

test.each([
  [150, `enablejsapi=1&origin=${location.origin}`, [150]],
  [150, `origin=${location.origin}`, []],
])("a video that may not be embedded says %s with %s", async (error, query, errors) => {
  await fail({ how: "player", error });
  await open(query);
  command("addEventListener", "onError");
  // The row that expects no error has no message to wait for, so a fixed half second stands in for
  // it.
  if (errors.length) await greet();
  else await new Promise((done) => setTimeout(done, 500));
  expect(heard.filter((m) => m.event === "onError").map((m) => m.info)).toEqual(errors);
});
