/*
 * Starts the whole TV program on a bare page with small fake hosts for the device functions. It
 * must open the home screen and fill `C` with every name that the test shell and `MORE` list.
 */
import { beforeAll, expect, test, vi } from "vitest";
import "../css/tv.css";
import { shell } from "../../test/tvshell";
import { draw, html } from "../js/util";
import { C, type TvCtx } from "./ctx";
import { current } from "./main/shell";

/** What only some devices have. */
const MORE: readonly (keyof TvCtx)[] = [
  ...(["syncNow", "syncSoon", "dateGestures"] as const),
  ...(["recToggle", "recPlan", "recordingMenu", "isScheduled", "scheduleRec", "unscheduleRec"] as const),
  ...(["playMany", "inMulti", "multiCount", "multiToggle", "multiOpen", "multiClear"] as const),
  "pushSaver",
];

beforeAll(async () => {
  // Entries left by the test shell would pass the check below without the program having set them.
  for (const name in shell) Reflect.deleteProperty(C, name);
  const parts = ["rail", "view", "clock", "layers", "numov", "toast"];
  draw(document.body, html`${parts.map((id) => html`<div id="${id}"></div>`)}`);
  const host = { mvOpen: async () => 2, saverSet: async () => {} };
  const rec = { start: async () => ({ ok: false }), schedAdd: async () => ({ ok: false }) };
  Object.assign(globalThis, { appx: host, rec, gsync: {} });
  // Imported only now, since a static import would run before the page and the globals exist.
  await import("./main");
});

test("the program fills what its screens rely on, and opens the first of them", async () => {
  await vi.waitFor(() => expect(current()?.id).toBe("home"));
  expect([...Object.keys(shell), ...MORE].filter((name) => !Object.hasOwn(C, name))).toEqual([]);
});
