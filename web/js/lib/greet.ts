import type { Profile } from "../types/state";

/** Times of the day by the hour at which each ends, with their words and picture. The night comes again at the end. */
const SLOTS = [
  { until: 5, slot: "night", words: ["Bonsoir", "Encore debout"], emoji: "🌙" },
  { until: 12, slot: "morning", words: ["Bonjour", "Bien réveillé"], emoji: "☀️" },
  { until: 14, slot: "noon", words: ["Bon appétit", "Bonjour"], emoji: "🍽️" },
  { until: 18, slot: "afternoon", words: ["Bon après-midi", "Re-bonjour"], emoji: "🌤️" },
  { until: 23, slot: "evening", words: ["Bonsoir", "Bonne soirée"], emoji: "🌆" },
] as const;

type Slot = (typeof SLOTS)[number]["slot"];

const at = (hour: number) => SLOTS.find(({ until }) => hour < until) ?? SLOTS[0];

export const slot = (hour: number): Slot => at(hour).slot;

/** Days with a picture of their own; the first that fits. */
const FEASTS: readonly [
  emoji: string,
  fits: (month: number, day: number, hour: number, d: Date) => boolean,
][] = [
  ["🎄", (m, d) => m === 12 && (d === 24 || d === 25)],
  ["🎉", (m, d, h) => (m === 12 && d === 31 && h >= 18) || (m === 1 && d === 1)],
  ["🎃", (m, d, h) => m === 10 && d === 31 && h >= 16],
  ["🎉", (_m, _d, h, d) => d.getDay() === 5 && slot(h) === "evening"],
];

/** What to say to somebody now. The word stays the same for as long as the time of the day and the date do. */
export function greeting(name: string, d = new Date()): { title: string; emoji: string } {
  const [month, day, hour] = [d.getMonth() + 1, d.getDate(), d.getHours()];
  const { slot, words, emoji } = at(hour);
  const seed = d.getFullYear() * 400 + month * 31 + day + 7 * slot.length;
  const word = words[seed % words.length];
  const feast = FEASTS.find(([, fits]) => fits(month, day, hour, d));
  return { title: name ? `${word} ${name}` : `${word}`, emoji: feast?.[0] ?? emoji };
}

/** The first name in what an account calls its owner; empty when it calls him nothing. */
export function firstName(display?: string | null): string {
  const [first = ""] = (display ?? "").trim().split(/\s+/);
  const letters = [...first].slice(0, 20);
  return letters.length ? letters[0]!.toUpperCase() + letters.slice(1).join("") : "";
}

/**
 * Whom to greet: who watches, unless that is the first profile, which may have chosen a name, `chosen`, or have an
 * `account` that knows it.
 */
export function whoIsGreeted(
  profiles: readonly Profile[],
  active: Profile | undefined,
  chosen = "",
  account?: string | null,
): string {
  const several = profiles.length > 1;
  const own = (several && active?.name) || "";
  if (own && active?.id !== profiles[0]?.id) return own;
  return chosen.trim() || firstName(account) || own;
}
