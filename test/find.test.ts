/*
 * Looks one program up in a PATH that holds a single `.exe` file, under two pretended platforms:
 * just the Windows one may find it.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { which } from "../scripts/find.mjs";

test("under Windows a program is found by its name without the ending", () => {
  const dir = mkdtempSync(join(tmpdir(), "vyn-"));
  onTestFinished(() => {
    vi.unstubAllGlobals();
    rmSync(dir, { recursive: true });
  });
  writeFileSync(join(dir, "ffmpeg.exe"), "", { mode: 0o755 });
  // PATH names this folder alone, so an ffmpeg on the machine's own PATH doesn't count.
  const env = { PATH: dir };
  vi.stubGlobal("process", { ...process, env, platform: "linux" });
  expect(which("ffmpeg")).toBe(undefined);
  vi.stubGlobal("process", { ...process, env, platform: "win32" });
  expect(which("ffmpeg")).toBe(join(dir, "ffmpeg.exe"));
});
