import { expect, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { askText } from "../../../web/tv/ui/field";
import { remoteControl } from "./keys";

const send = (type: string, key: string, repeat = false) =>
  dispatchEvent(new KeyboardEvent(type, { key, repeat, cancelable: true }));

test("a keyboard is the remote: presses, repeats, long presses, and none of them while a text is typed", async () => {
  let playing = false;
  const told: (string | number | boolean)[][] = [];
  remoteControl(
    (key, repeat) => told.push([key, repeat]),
    (long) => told.push(["back", long]),
    () => playing,
  );
  const since = () => told.splice(0);

  await userEvent.keyboard("{ArrowDown>3/}5");
  // In one go: on a busy machine the time between two messages would make a long press of it.
  send("keydown", "Enter");
  send("keyup", "Enter");
  await userEvent.keyboard("s{Escape}");
  expect(since()).toEqual([
    ["down", 0],
    ["down", 1],
    ["down", 2],
    ["d5", 0],
    ["ok", 0],
    ["search", 0],
    ["back", false],
  ]);

  // OK acts when it is released, unless it was held: then once, and not again on release.
  send("keydown", "Enter");
  expect(since()).toEqual([]);
  await vi.waitUntil(() => told.length);
  send("keyup", "Enter");
  expect(since()).toEqual([["long", 0]]);

  // In the player Back is one or the other too.
  playing = true;
  send("keydown", "Escape");
  expect(since()).toEqual([]);
  send("keyup", "Escape");
  expect(since()).toEqual([["back", false]]);
  send("keydown", "Escape");
  await new Promise((done) => setTimeout(done, 550));
  send("keydown", "Escape", true);
  send("keyup", "Escape");
  expect(since()).toEqual([["back", true]]);

  const text = askText({ label: "Nom" });
  await userEvent.keyboard("ab5{Backspace}{Enter}");
  expect(await text).toBe("ab");
  expect(since()).toEqual([]);
});
