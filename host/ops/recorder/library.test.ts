/*
 * Drives the recorder's library mostly through a running test host, and compares its answers with
 * what then lies on the disk. Each test gets a new temporary folder and a new host, whose
 * recordings folder is set to `rec` inside it; `put` fills that folder and `names` reads it back.
 * The tables at the end call `cleanTitle` and `partOf` directly.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { advance } from "../../../test/clock";
import { startHost, type TestHost } from "../../../test/host";
import type { LibraryFile } from "../../../web/js/types/recording";
import { cleanTitle, SURE } from "./library";
import { partOf } from "./serve";

let host: TestHost;
let dir: string;
const home = process.env["XDG_DATA_HOME"];
beforeEach(async () => {
  dir = mkdtempSync(join(tmpdir(), "vyn-library-"));
  process.env["XDG_DATA_HOME"] = join(dir, "xdg");
  host = await startHost();
  mkdirSync(join(dir, "rec"));
  await host.call("cfg:set", { recDir: join(dir, "rec") });
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  host.end();
  rmSync(dir, { recursive: true, force: true });
  // Assigning undefined to an environment variable would store the text "undefined", so one that
  // wasn't set is deleted again.
  if (home === undefined) delete process.env["XDG_DATA_HOME"];
  else process.env["XDG_DATA_HOME"] = home;
});

/**
 * The name is repeated until `size` bytes are full: "Film.mp4" in 10 bytes reads "Film.mp4Fi".
 * `days` moves the modification time back, from which the library tells a file's age and order.
 */
const put = (name: string, days = 0, size = 10) => {
  writeFileSync(join(dir, "rec", name), Buffer.alloc(size, name));
  const at = Date.now() / 1000 - days * 86_400;
  utimesSync(join(dir, "rec", name), at, at);
};
const names = () => readdirSync(join(dir, "rec")).sort();

test("the library reaches its own films and nothing else", async () => {
  writeFileSync(join(dir, "secret.ts"), "secret");
  for (const name of ["Film.mp4", "lettre.odt", ".caché.ts"]) put(name);
  put("Ancien.ts", 2);
  expect(((await host.call("rec:library")) as LibraryFile[]).map((f) => f.name)).toEqual([
    "Film.mp4",
    "Ancien.ts",
  ]);
  for (const name of [
    "../secret.ts",
    "..\\secret.ts",
    `${dir}/secret.ts`,
    ".caché.ts",
    "lettre.odt",
    "",
    "rien.ts",
  ]) {
    expect((await host.load(`/rec?f=${encodeURIComponent(name)}`)).status, name).toBe(404);
    expect(await host.call("rec:delete", name).catch(() => false), name).toBe(false);
    expect(await host.call("rec:convert", name), name).toMatchObject({ ok: false });
  }
  // The four files made by `put` are still there, hidden one included: no refused call removed or
  // added anything.
  expect(names()).toHaveLength(4);
  expect((await host.load("/rec?f=Film.mp4")).body.toString()).toBe("Film.mp4Fi");
  await host.call("cfg:set", { recDir: join(dir, "none") });
  for (const op of ["rec:library", "rec:space"] as const)
    await expect(host.call(op)).rejects.toThrow("introuvable");
});

test("a folder of another computer is taken where it can be made, else all stays", async () => {
  writeFileSync(join(dir, "file"), "");
  const other = join(dir, "disk/films");
  for (const [folder, taken] of [
    [other, true],
    ["D:\\Films", false],
    [join(dir, "file/films"), false],
  ] as const) {
    expect([folder, await host.call("rec:use", folder)]).toEqual([folder, taken]);
    // A refused folder leaves the setting as it was, so the first choice is expected in all three
    // rounds.
    expect(await host.call("cfg:get")).toEqual({ recDir: other });
  }
});

test("what is deleted can be taken back from the desktop's bin", async () => {
  const bin = join(dir, "xdg/Trash");
  for (let i = 0; i < 2; i++) {
    put("Été 1.ts");
    expect(await host.call("rec:delete", "Été 1.ts")).toBe(true);
  }
  // The same name is deleted twice, so the second file needs a number in the bin to keep the
  // first.
  expect(readdirSync(join(bin, "files")).sort()).toEqual(["Été 1 2.ts", "Été 1.ts"]);
  const note = readFileSync(join(bin, "info/Été 1.ts.trashinfo"), "utf8");
  expect(decodeURIComponent(/^Path=(.*)$/m.exec(note)?.[1] ?? "")).toBe(join(dir, "rec/Été 1.ts"));
  expect(existsSync(join(dir, "rec/Été 1.ts"))).toBe(false);
});

test("where there is no bin, a file goes only when the user says so again", async () => {
  const { platform } = process;
  Object.defineProperty(process, "platform", { value: "win32" });
  put("La Une 2026-01-01 20h00.ts");
  const [name] = names();
  expect(await host.call("rec:delete", name)).toBeNull();
  expect(names()).toEqual([name]);
  expect(await host.call("rec:delete", name, true)).toBe(true);
  expect(names()).toEqual([]);
  Object.defineProperty(process, "platform", { value: platform });
});

test("only old recordings are tidied away, never other films", async () => {
  put("Vacances.mp4", 400);
  put("La Une 2026-01-01 20h00.ts", 40);
  put("La Une 2026-01-02 20h00 (2).mp4", 20);
  put("La Une 2026-01-03 20h00.ts", 3);
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  advance(SURE);
  const keep = async (...limits: object[]) => {
    for (const limit of limits) await host.call("cfg:set", limit);
    // Each changed limit starts the wait of SURE anew, so only the last one of a call is applied.
    // Here that is 30 days without a size limit: just the recording of 40 days goes, and three
    // files stay.
    vi.advanceTimersByTime(SURE);
  };
  // What he passes on the way to his choice does nothing.
  await keep({ recKeepDays: 1 }, { recKeepDays: 7, recMaxGB: 1e-9 }, { recKeepDays: 30, recMaxGB: 0 });
  await expect.poll(names).toHaveLength(3);
  // More than the limit, but the newest one stays until it is old.
  await keep({ recKeepDays: 0, recMaxGB: 1e-9 });
  // 1e-9 GB is one byte. The two recordings left hold 20, so the older goes; the newest is exempt
  // from the size limit.
  await expect.poll(names).toEqual(["La Une 2026-01-03 20h00.ts", "Vacances.mp4"]);
  // Age spares no recording, not even the newest: 3 days are more than 2. The film of 400 days
  // stays because its name carries no start time.
  await keep({ recKeepDays: 2 });
  await expect.poll(names).toEqual(["Vacances.mp4"]);
});

test.each([
  ['a/b\\c:d*e?f"g<h>i|j\n', "a b c d e f g h i j"],
  ["../../.bashrc", "bashrc"],
  [" . ", "Enregistrement"],
  ["الجزيرة الإخبارية", "الجزيرة الإخبارية"],
  ["é".repeat(200), "é".repeat(90)],
])("%j becomes a file's name", (name, title) => {
  // The limit is 180 bytes, not characters: "é" takes two in UTF-8, so 90 of 200 remain.
  expect(cleanTitle(name)).toBe(title);
});

test("parts of a file", () => {
  const parts = ["bytes=0-", "bytes=5-7", "bytes=5-99", "bytes=-3", "bytes=10-", "bytes=7-5", undefined];
  // Both ends are inclusive, in a file of 10 bytes. An end of 99 is cut to 9, and "-3" means the
  // last three bytes, 7 to 9. A start at 10 or a reversed range gives undefined, while no header
  // at all gives the whole file.
  expect(parts.map((r) => partOf(r, 10))).toEqual([
    [0, 9],
    [5, 7],
    [5, 9],
    [7, 9],
    undefined,
    undefined,
    [0, 9],
  ]);
});
