/*
 * Checks what a device publishes of itself, which others it offers, and how a message reaches one.
 * The clock is handed in as an argument, so ages and renewals can be tried right at their limits.
 * Sending runs on a mocked post function that records the addresses tried.
 */
import { expect, test, vi } from "vitest";
import type { DeviceKind, DeviceRecord } from "../types/sync";
import { endpoint, mergeDevs, mergeSeen, send, stampMine, targets } from "./devices";
import { DAY } from "./units";

const NOW = Date.UTC(2026, 5);
const device = (id: string, kind: DeviceKind, at = NOW): DeviceRecord => ({
  id,
  name: id,
  kind,
  urls: ["http://h/?k=a"],
  k: "a",
  at,
});

test("a device offers itself while its phone page is on, and is forgotten after a month", () => {
  // An age must be below thirty days: `old` is exactly that and is dropped, `ok` is a day younger
  // and stays.
  const devs = {
    old: device("old", "pc", NOW - 30 * DAY),
    ok: device("ok", "pc", NOW - 29 * DAY),
    me: device("me", "pc"),
  };
  expect(Object.keys(mergeDevs(devs, { id: "me" }, NOW))).toEqual(["ok"]);
  expect(Object.keys(mergeDevs(devs, { ...devs.me, k: "" }, NOW))).toEqual(["ok"]);
  expect(Object.keys(mergeDevs(null, devs.me, NOW))).toEqual(["me"]);
});

test("televisions are offered first", () => {
  const devs = [
    device("p", "phone"),
    device("pc1", "pc", NOW - 1),
    device("pc2", "pc"),
    device("tv", "tv", NOW - 9),
    device("me", "tv"),
  ];
  // Kind outranks date: tv comes first though it was seen earliest, and pc2 beats pc1 by 1 ms.
  // `off` has no address and is left out, as is the asking device.
  const list = {
    ...Object.fromEntries(devs.map((d) => [d.id, d])),
    off: { ...device("off", "tv"), urls: [] },
  };
  expect(targets(list, "me").map((d) => d.id)).toEqual(["tv", "pc2", "pc1", "p"]);
});

test("a message goes to the first address that takes it", async () => {
  expect(endpoint("http://h:1/?k=x", "open", "a b")).toBe("http://h:1/api/open?k=a%20b");
  const urls = ["https://no", "http://a/", "http://b/", "http://c/", "http://d/"];
  const post = vi.fn(async (url: string) => {
    if (url.includes("//a")) throw new Error("refused");
    return { ok: url.includes("//c") };
  });
  expect(await send(post, { ...device("x", "tv"), urls }, "open", { v: 1 })).toBe(true);
  expect(post.mock.calls.map(([url]) => url[7])).toEqual(["a", "b", "c"]);
  expect(await send(post, device("x", "tv"), "open", {})).toBe(false);
});

test("a quiet device writes nothing new of itself", () => {
  const mine = device("me", "pc");
  const { at, ...cur } = mine;
  expect(stampMine(mine, cur, at + DAY - 1)).toBe(mine);
  expect(stampMine(mine, cur, at + DAY)!.at).toBe(at + DAY);
  expect(stampMine(mine, { ...cur, k: "b" }, at + 1)!.at).toBe(at + 1);
  expect(stampMine(mine, null, at)).toBeNull();

  const me = { id: "me", name: "n".repeat(50), kind: "pc" } as const;
  const seen = mergeSeen({ gone: { name: "", kind: "", at: NOW - 60 * DAY } }, me, NOW);
  expect(seen).toEqual({ me: { name: "n".repeat(40), kind: "pc", at: NOW } });
  // The date holds for six hours, a quarter of DAY. The new name is cut to 40 letters before it is
  // compared with the stored one, or its 50 letters would renew the date each time.
  expect(mergeSeen(seen, me, NOW + DAY / 4 - 1)["me"]!.at).toBe(NOW);
  expect(mergeSeen(seen, me, NOW + DAY / 4)["me"]!.at).toBe(NOW + DAY / 4);
  expect(mergeSeen(seen, { ...me, name: "new" }, NOW + 1)["me"]!.at).toBe(NOW + 1);
  // Its clock was ahead.
  expect(mergeSeen(seen, me, NOW - DAY)["me"]!.at).toBe(NOW - DAY);
});
