/*
 * Plays both ends of the detached player's channel in one page: first the module answers as the
 * application, then answerFor() turns it into the player for good, so the order can't be swapped.
 */
import { expect, test, vi } from "vitest";
import { fillCatalogue } from "../common/catalogue";
import { S } from "./store";

/** What one page says, the others hear at once. */
class Channel extends EventTarget {
  static all = new Set<Channel>();
  constructor() {
    super();
    Channel.all.add(this);
  }
  /**
   * Delivered synchronously and not to the sender, so replies can be checked on the next line.
   */
  postMessage(data: unknown): void {
    for (const one of Channel.all) if (one !== this) one.dispatchEvent(new MessageEvent("message", { data }));
  }
}

test("a child's detached player ends when the application hasn't answered for ten seconds", async () => {
  // Must precede the import, because the module opens its channel while loading.
  vi.stubGlobal("BroadcastChannel", Channel);
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "setInterval"] });
  const { answerFor } = await import("./detached");
  const other = new Channel();
  const heard: unknown[] = [];
  other.addEventListener("message", (e) => heard.push((e as MessageEvent).data));
  const beat = { at: Date.now(), since: 0, plays: true, holds: true };

  // The application.
  S.profiles = [{ ...S.profiles[0]!, kids: true }];
  fillCatalogue({ lock: { closed: () => true } } as Parameters<typeof fillCatalogue>[0]);
  other.postMessage(beat);
  expect(heard).toEqual([{ child: true, shut: true }]);

  // The player.
  const close = vi.fn();
  const at = Date.now;
  const window = { at, since: at, reads: () => true, of: () => undefined, close, rest() {} };
  answerFor(document.createElement("video"), window);
  const wait = (ms: number, child?: boolean) => {
    vi.advanceTimersByTime(ms);
    // Another player that asks is no answer.
    other.postMessage(child === undefined ? beat : { child });
    return close.mock.calls.length;
  };
  // Each answer arrives after 9 seconds and clears the ten-second timer. After `false` no timer is
  // set, so a silent minute passes too.
  expect([wait(9000, true), wait(9000, true), wait(9000, false), wait(60_000, true)]).toEqual([0, 0, 0, 0]);
  // The clock stands at 87 s. The beat at 90 s starts the timer, nothing has happened at 96 s, and
  // it closes at 100 s, before 102 s.
  expect([wait(9000), wait(6000)]).toEqual([0, 1]);
  vi.useRealTimers();
  vi.unstubAllGlobals();
});
