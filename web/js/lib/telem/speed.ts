import type { SpeedResult } from "../../types/telemetry";
import { redact } from "../redact";

const LONGEST = 15_000;

/** Asks the panel for something by its path. */
export type Ask = (path: string, how?: RequestInit) => Promise<Response>;

/** How fast the panel's data arrive. What came in 15 s counts, also when the rest never does. */
export async function speedOf(ask: Ask, mb: number): Promise<SpeedResult> {
  const result: SpeedResult = { at: Date.now() };
  const asked = performance.now();
  const pong = await ask("/v1/ping").catch(() => undefined);
  if (pong) result.ping = Math.round(performance.now() - asked);

  const stop = new AbortController();
  const late = setTimeout(() => stop.abort(), LONGEST);
  const begun = performance.now();
  let bytes = 0;
  try {
    const answer = await ask(`/v1/speed?mb=${mb}`, { signal: stop.signal });
    const reader = answer.body!.getReader();
    for (let part = await reader.read(); !part.done; part = await reader.read()) bytes += part.value.length;
  } catch (e) {
    if (!bytes) return { ...result, err: redact((e as Error).message) };
  } finally {
    clearTimeout(late);
  }
  const seconds = Math.max(0.2, (performance.now() - begun) / 1000);
  return {
    ...result,
    dl: Math.round((bytes * 8) / 1000 / seconds),
    mb: Math.round(bytes / 1_048_576),
  };
}
