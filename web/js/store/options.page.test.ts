import { afterEach, expect, test, vi } from "vitest";
import { hear } from "../changes";
import { DEF_OPT, opt, S, setOpt, takeHostOptions } from "../store";

afterEach(() => {
  vi.unstubAllGlobals();
  Object.assign(S.o, DEF_OPT);
});

test("an option answers a value of its kind, whatever an old state holds", () => {
  expect(Object.keys(DEF_OPT)).toHaveLength(147);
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

  expect(told).toEqual(["radius", "look", "proxyHost", "proxyHost"]);
  expect(cfgSet.mock.calls).toEqual([[{ proxyHost: "http://127.0.0.1:1" }], [{ proxyHost: "?" }]]);
  expect([opt("radius"), opt("proxyHost")]).toEqual([4, "?"]);

  takeHostOptions({ proxyHost: "", syncDir: "/tmp", lang: "nl" });
  expect([opt("proxyHost"), opt("syncDir"), opt("lang")]).toEqual(["", "/tmp", "fr"]);
});
