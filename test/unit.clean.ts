import { afterAll, vi } from "vitest";
import "./patient";

/*
 * Test files take turns in a few processes: to begin one for each took longer than most tests. Each file has modules of
 * its own, and finds no host object, clock, limit or time zone of the one before.
 */
declare global {
  var __before: Set<PropertyKey> | undefined;
}
globalThis.__before ??= new Set([...Reflect.ownKeys(globalThis), "__before"]);
for (const key of Reflect.ownKeys(globalThis))
  if (!globalThis.__before.has(key)) Reflect.deleteProperty(globalThis, key);
vi.resetModules();

const env = { ...process.env };
afterAll(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
  vi.resetConfig();
  for (const name of Object.keys(process.env)) if (!(name in env)) delete process.env[name];
  Object.assign(process.env, env);
});
