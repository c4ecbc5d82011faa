/*
 * Plays the host with a mocked `voice`, clicks the microphone button and checks both the query and
 * the results of the palette. Number words and leading verbs have to be resolved against the
 * catalogue's own spelling.
 */
import { beforeAll, expect, test, vi } from "vitest";
import { desktop, item, reset, texts } from "../../../test/desktop";
import type { Android } from "../types/host";
import { $ } from "../util";

const voice = vi.fn();

beforeAll(async () => {
  // Both objects must exist before `start` runs, since it adds no button without them.
  Object.assign(globalThis, { android: { env: () => ({}) } as unknown as Android, appx: { voice } });
  await desktop();
  const { start } = await import("./voice");
  start();
});

test.each([
  ["Mets La Une", "La Une", ["La Une"]],
  ["Mets France deux", "France 2", ["France 2"]],
  ["Cherche Le Phare", "Le Phare", ["Le Phare (2019)"]],
])("a phone that hears « %s » looks for « %s » in all tabs", async (text, query, found) => {
  const film = item("f", "Le Phare (2019)", { type: "film" });
  // "La 1" stands beside "La Une" so that the wrong spelling would show in the results.
  reset({ ch: [item("a", "La 1"), item("b", "La Une"), item("c", "France 2"), film] });
  voice.mockResolvedValue({ ok: true, text });
  $("#qMic")!.click();
  await vi.waitFor(() => expect(texts(".pr > b")).toEqual(found));
  expect($<HTMLInputElement>("#palI")!.value).toBe(query);
});
