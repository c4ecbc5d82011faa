import type { GuideMaps, Programme } from "../types/guide";

/** A guide channel that may be the one looked for. */
export interface Candidate {
  /** Guide channel id. */
  key: string;
  /** The name that fits, or the id itself. */
  label: string;
  /** Title of what it shows now, to recognise it by. */
  now: string;
}

/** Whoever looks for one channel reads no further. */
export const MOST = 40;

/** 3 for the name itself, near 2 for a name that contains the text, 1 for a name within the text, else 0. */
function score(name: string, text: string): number {
  if (!name || !text) return 0;
  if (name === text) return 3;
  if (name.includes(text)) return 2 - name.length / 1000;
  return name.length > 2 && text.includes(name) ? 1 : 0;
}

/**
 * The guide's channels for a typed name, best first. `norm` makes names comparable, `now` is in guide time: the
 * clock less the guide's offset.
 */
export function candidates(
  E: GuideMaps["E"],
  N: GuideMaps["N"],
  text: string,
  norm: (name: string) => string,
  now = Date.now(),
  max = MOST,
): Candidate[] {
  const name = norm(text);
  const id = text.trim().toLowerCase();
  const best = new Map<string, { points: number; label: string }>();
  const offer = (key: string, points: number, label: string) => {
    if (points > (best.get(key)?.points ?? 0) && Object.hasOwn(E, key)) best.set(key, { points, label });
  };
  for (const [n, key] of Object.entries(N)) offer(key, score(n, name), n);
  if (id) for (const key of Object.keys(E)) if (key.includes(id)) offer(key, 1.5, key);

  const on = (p: Programme) => p.s <= now && p.e > now;
  return [...best]
    .sort(([, a], [, b]) => b.points - a.points)
    .slice(0, max)
    .map(([key, { label }]) => ({ key, label, now: E[key]!.find(on)?.t ?? "" }));
}
