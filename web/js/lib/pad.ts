/*
 * What a gamepad says, as presses of keys. A wheel, a pedal or a worn stick that never comes to rest must not move
 * anything.
 */

/** The key of each button of the standard layout. */
export const MAP: Readonly<Record<number, string>> = {
  12: "ArrowUp",
  13: "ArrowDown",
  14: "ArrowLeft",
  15: "ArrowRight",
  0: "Enter",
  1: "Escape",
  2: "f",
  3: " ",
  4: "PageUp",
  5: "PageDown",
  8: "g",
  9: "Escape",
};

/** How far a stick must lean to count, and under which it counts as let go. */
export const DEAD = 0.6;
export const REST = 0.3;
/** An arrow that is held comes again after the first time, then at the second, ms. */
export const FIRST = 380;
export const REP = 140;
/** Nobody holds a button for so long, ms. */
export const STUCK = 8000;

/** The part of a browser's gamepad that counts here. */
export interface PadState {
  id: string;
  buttons: readonly { pressed: boolean; value: number }[];
  axes: readonly number[];
}

/** What is known of the pad between two looks at it. */
export interface PadTrack {
  id: string;
  held: Map<string, { since: number; next: number }>;
  /** Not heard until it has come to rest. */
  ignored: Set<string>;
}

export const newTrack = (): PadTrack => ({ id: "", held: new Map(), ignored: new Set() });

const STICK = [
  ["ax-", 0, -1, "ArrowLeft"],
  ["ax+", 0, 1, "ArrowRight"],
  ["ay-", 1, -1, "ArrowUp"],
  ["ay+", 1, 1, "ArrowDown"],
] as const;

/** The pressed inputs by name, each with its key: buttons as "b0", the left stick as "ax-", "ax+", "ay-" and "ay+". */
export function active({ buttons, axes }: PadState, limit = DEAD): Map<string, string> {
  const found = new Map<string, string>();
  buttons.forEach(({ pressed, value }, i) => {
    const key = MAP[i];
    if (key && (pressed || value > 0.5)) found.set(`b${i}`, key);
  });
  for (const [name, axis, sign, key] of STICK) if ((axes[axis] ?? 0) * sign > limit) found.set(name, key);
  return found;
}

/** Goes on from `track` to the pad's present state. Answers the keys to press now, and what seems stuck since now. */
export function step(track: PadTrack, pad: PadState, now: number): { keys: string[]; stuck: string[] } {
  const { held, ignored } = track;
  const leaning = active(pad, REST);
  if (track.id !== pad.id) {
    track.id = pad.id;
    held.clear();
    ignored.clear();
    for (const name of leaning.keys()) ignored.add(name);
  }
  for (const name of ignored) if (!leaning.has(name)) ignored.delete(name);

  const pressed = active(pad);
  const keys: string[] = [];
  const stuck: string[] = [];
  for (const [name, key] of pressed) {
    if (ignored.has(name)) continue;
    const hold = held.get(name);
    if (!hold) {
      keys.push(key);
      held.set(name, { since: now, next: now + FIRST });
    } else if (now - hold.since > STUCK) {
      held.delete(name);
      ignored.add(name);
      stuck.push(name);
    } else if (key.startsWith("Arrow") && now >= hold.next) {
      keys.push(key);
      hold.next = now + REP;
    }
  }
  for (const name of held.keys()) if (!pressed.has(name)) held.delete(name);
  return { keys, stuck };
}
