import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test, vi } from "vitest";

const dir = mkdtempSync(join(tmpdir(), "vyn-reminders-"));
const shown = join(dir, "shown");
writeFileSync(join(dir, "notify-send"), `#!/bin/sh\nprintf '%s|' "$@" >> '${shown}'\n`, { mode: 0o755 });
vi.stubEnv("PATH", `${dir}:${process.env["PATH"]}`);
vi.stubEnv("DISPLAY", ":0");
afterAll(() => rmSync(dir, { recursive: true }));

test("the desktop shows the television's alarms that are due and not withdrawn", async () => {
  const { startHost } = await import("../../test/host");
  const { advance } = await import("../../test/clock");
  const { room } = await import("./reminders");
  const host = await startHost({ face: "tv", rooms: { room } });
  const alarm = (id: string, seconds: number) => ({
    ...{ id, at: Date.now() + seconds * 1000, tag: "" },
    ...{ title: "Rappel Vyn TV", body: `« ${id} <b>& co » à 20:00` },
  });
  await host.call("rem:set", [alarm("replaced", 30)]);
  await host.call("rem:set", [
    alarm("now", 0),
    alarm("done", 30),
    alarm("slept", -3600),
    alarm("next", 50),
    alarm("later", 3600),
  ]);
  await host.call("rem:done", "done");
  const line = (id: string) => `--app-name=Vyn TV|--|Rappel Vyn TV|« ${id} &lt;b&gt;&amp; co » à 20:00|`;
  const read = () => existsSync(shown) && readFileSync(shown, "utf8");
  await vi.waitUntil(() => read() === line("now"), { timeout: 20_000 });
  advance(50_000);
  await vi.waitUntil(() => String(read()).includes("next"), { timeout: 20_000 });
  await new Promise((r) => setTimeout(r, 200));
  host.end();
  expect(read()).toBe(line("now") + line("next"));
}, 30_000);
