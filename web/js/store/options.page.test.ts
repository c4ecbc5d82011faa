/*
 * Runs the options through the store's own functions, with a stubbed `appx` standing for the host.
 * Values go in by `S.o`, `setOpt` or `takeHostOptions`, and come out by `opt`, by what the stub
 * received and by the stored text. The tests share one state, so each sets what it relies on.
 */
import { afterEach, expect, test, vi } from "vitest";
import { hear } from "../changes";
import { DEF_OPT, KEY, opt, restoreHost, S, saveNow, setOpt, takeHostOptions } from "../store";

// Only the keys of `DEF_OPT` go back to their defaults: an option outside it, such as `saverMin`,
// keeps its value for the tests that follow.
afterEach(() => {
  vi.unstubAllGlobals();
  Object.assign(S.o, DEF_OPT);
});

test("an option answers a value of its kind, whatever an old state holds", () => {
  expect(Object.keys(DEF_OPT)).toHaveLength(147);
  // Numeric text counts within bounds, so "50" gives 50. 0 is below the minimum of 10 and blank
  // text is no number: both give the default, 40.
  const cases = [
    ["histMax", "50", 50],
    ["histMax", 0, 40],
    ["histMax", "", 40],
    ["merge", "always", "hide"],
    ["tshift", 1, true],
    ["keymap", null, {}],
    ["tvAfr", false, "off"],
    ["avOffset", 100, "100"],
    ["tvClock", undefined, true],
    ["saverMin", "15", 15],
  ] as const;
  for (const [k, stored, answer] of cases) {
    Object.assign(S.o, { [k]: stored });
    expect([k, opt(k)]).toEqual([k, answer]);
  }
});

test("a change is stored, told, and sent to the host that keeps it too", async () => {
  const cfgSet = vi.fn(async ({ proxyHost }: Record<string, unknown>) => {
    if (proxyHost === "?") throw new Error("adresse refusée");
  });
  vi.stubGlobal("appx", { cfgSet });
  const told: unknown[] = [];
  const off = [hear("option", (k) => told.push(k)), hear("look", () => told.push("look"))];

  expect(await setOpt("radius", 4)).toBe("");
  expect(await setOpt("proxyHost", "http://127.0.0.1:1")).toBe("");
  expect(await setOpt("proxyHost", "?")).toBe("adresse refusée");
  for (const stop of off) stop();

  // `radius` tells "look" too and has no host, so `cfgSet` never sees it. The refused "?" is told
  // and kept all the same.
  expect(told).toEqual(["radius", "look", "proxyHost", "proxyHost"]);
  expect(cfgSet.mock.calls).toEqual([[{ proxyHost: "http://127.0.0.1:1" }], [{ proxyHost: "?" }]]);
  expect([opt("radius"), opt("proxyHost")]).toEqual([4, "?"]);

  // `lang` only goes to the host and is never taken from it, so "nl" changes nothing.
  takeHostOptions({ proxyHost: "", syncDir: "/tmp", recMaxGB: 50, lang: "nl" });
  expect([opt("proxyHost"), opt("syncDir"), opt("recMaxGB"), opt("lang")]).toEqual(["", "/tmp", 50, "fr"]);
});

test("the proxy's password rests wrapped here and at the host, and an unreadable one isn't forgotten", async () => {
  const kept: Record<string, unknown> = {};
  vi.stubGlobal("appx", {
    cfgSet: async (config: object) => void Object.assign(kept, config),
    secEnc: (text: string) => `v1:${btoa(text)}`,
    secDec: (text: string) => (text === "v1:?" ? null : atob(text.slice(3))),
  });
  const [clear, wrapped] = ["joe:s3cret@proxy:1", `v1:${btoa("joe:s3cret@proxy:1")}`];
  await setOpt("proxyHost", clear);
  expect([opt("proxyHost"), kept["proxyHost"]]).toEqual([clear, wrapped]);
  saveNow();
  expect(localStorage.getItem(KEY)).toContain(wrapped);
  expect(localStorage.getItem(KEY)).not.toContain("s3cret");

  // An older version kept it clear.
  takeHostOptions({ proxyHost: "joe:old@proxy:1" });
  // A clear value from the host is sent back wrapped, but not at once, hence the wait.
  await vi.waitFor(() => expect(kept["proxyHost"]).toBe(`v1:${btoa("joe:old@proxy:1")}`));
  takeHostOptions({ proxyHost: wrapped });
  expect(opt("proxyHost")).toBe(clear);
  takeHostOptions({ proxyHost: "v1:?" });
  expect(opt("proxyHost")).toBe("v1:?");
});

test("a host that has lost its settings gets those of this device, and no other host does", async () => {
  const cfgSet = vi.fn(async (_: Record<string, unknown>) => {});
  for (const [config, given] of [
    [{ ua: "vlc" }, false],
    [{ lost: true }, true],
  ] as const) {
    vi.stubGlobal("appx", { cfgSet, cfgGet: async () => config });
    S.o = { ...S.o, proxyMode: "custom", proxyHost: "10.0.0.1:3128" };
    expect(await restoreHost()).toBe(given);
    // The mock counts across both rounds, 0 and then 1, so the lost host must come last.
    expect(cfgSet).toHaveBeenCalledTimes(Number(given));
  }
  expect(cfgSet.mock.lastCall![0]).toMatchObject({ proxyMode: "custom", proxyHost: "10.0.0.1:3128" });
});
