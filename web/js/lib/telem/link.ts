import type { NetTold, SubSummary } from "../../types/telemetry";
import { MINUTE, SECOND } from "../units";

/** How a device tells of its network, and reaches others. */
interface Ways {
  ask(url: string, how: RequestInit): Promise<Response>;
  net(): Promise<NetTold | null>;
}

/** How this device is connected. What was learned holds for some minutes. */
export function makeLink(ways: Ways) {
  let pinged = { ms: 0, at: 0 };
  let known: { told: NetTold | null; at: number } = { told: null, at: 0 };
  return {
    /** How fast the first subscription's server answers; 0 when it doesn't. */
    async ping(subs: readonly SubSummary[]): Promise<number> {
      const base = subs.find((s) => s.base)?.base;
      if (!base || Date.now() - pinged.at < 10 * MINUTE) return pinged.ms;
      pinged = { ms: 0, at: Date.now() };
      const stop = new AbortController();
      const late = setTimeout(() => stop.abort(), 5 * SECOND);
      const from = performance.now();
      try {
        await ways.ask(base, { method: "HEAD", mode: "no-cors", cache: "no-store", signal: stop.signal });
        pinged.ms = Math.round(performance.now() - from);
      } catch {
        // Nobody there.
      }
      clearTimeout(late);
      return pinged.ms;
    },

    async net(playing: boolean): Promise<NetTold | null> {
      if (known.told && Date.now() - known.at < (playing ? MINUTE : 5 * MINUTE)) return known.told;
      known = { told: await ways.net().catch(() => null), at: Date.now() };
      return known.told;
    },
  };
}
