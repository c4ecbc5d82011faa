import type { RelayedReport } from "../types/sync";
import { dateOf } from "./gestures";
import { isBag } from "./objects";
import { WEEK } from "./units";

const MOST = 6;

/** The reports of both lists that are still to be relayed, newest first. Of two with one id, that of `a`. */
export function mergeReps(a: unknown, b: unknown, now = Date.now()): RelayedReport[] {
  const out = new Map<string, RelayedReport>();
  const text = (v: unknown, most: number) => String(v ?? "").slice(0, most);
  for (const list of [a, b]) {
    for (const r of Array.isArray(list) ? list : []) {
      const at = dateOf(r?.at);
      if (!isBag(r) || !r["id"] || !at || now - at > WEEK || out.has(String(r["id"]))) continue;
      out.set(String(r["id"]), {
        id: String(r["id"]),
        at,
        dev: text(r["dev"], 60),
        devName: text(r["devName"], 60),
        title: text(r["title"], 120) || "Rapport",
        text: text(r["text"], 16_000),
      });
    }
  }
  return [...out.values()].sort((x, y) => y.at - x.at).slice(0, MOST);
}

/** The reports of other devices, without those that were removed here. */
export const repsFor = (
  list: readonly RelayedReport[],
  me: string,
  hidden: readonly string[] = [],
): RelayedReport[] => list.filter((r) => r.dev !== me && !hidden.includes(r.id));
