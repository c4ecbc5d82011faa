import type { ItemId } from "../types/catalog";
import type { Programme } from "../types/guide";
import type { RecordingPlan, RecordingRule } from "../types/recording";
import { sameAiring } from "./occur";

const WEEK = 7 * 24 * 3_600_000;

/** The plan that records a programme of a channel from `s` on, in shown time. `pad` is the margin, ms. */
export const planOf = <P extends RecordingPlan>(
  plans: readonly P[],
  cid: ItemId,
  s: number,
  pad: number,
): P | undefined => plans.find((p) => p.cid === cid && sameAiring(p.ps ?? p.s + pad, s));

/**
 * The programmes of a channel, in shown time, that a rule wants recorded: those of the next 7 days with its title, but
 * for what the user called off. `keyOf` compares titles as the face that made the rule does.
 */
export const airings = (
  { key, off = [] }: RecordingRule,
  list: readonly Programme[],
  keyOf: (title: string) => string,
  now = Date.now(),
): Programme[] =>
  // Without a key the rule would want everything whose title has no letters of ours.
  list.filter(
    (p) =>
      key &&
      p.e > now &&
      p.s <= now + WEEK &&
      keyOf(p.t) === key &&
      !off.some(([start]) => sameAiring(start, p.s)),
  );

/** The rules after the user called off what one of them had planned: it doesn't plan that airing again. */
export const callOff = (
  rules: readonly RecordingRule[],
  { rule, ps, e }: RecordingPlan,
  now = Date.now(),
): RecordingRule[] =>
  rules.map((r) =>
    r.id === rule && ps ? { ...r, off: [...(r.off ?? []).filter(([, end]) => end > now), [ps, e]] } : r,
  );

// When the guide's offset changes

/** Whether `list`, in shown time, has a programme of this title at `s`. */
export const isShown = (list: readonly Programme[], title: string, s: number): boolean =>
  list.some((p) => p.t === title && sameAiring(p.s, s));

/**
 * A plan moved along with its programme, `by` ms, unless that has begun there. The provider's own programmes stay where
 * they are, and so does what is repeated while the guide still has it at its hour.
 */
export function moveAlong<P extends RecordingPlan>(
  plan: P,
  list: readonly Programme[],
  by: number,
  now = Date.now(),
): P {
  const { s, e, ps, title, rep } = plan;
  if (!by || !ps || ps + by <= now || !isShown(list, title, ps + by)) return plan;
  return rep && isShown(list, title, ps) ? plan : { ...plan, s: s + by, e: e + by, ps: ps + by };
}

/**
 * The rules, with what was called off where its programme stands now. `by`: how far a start moves, ms. `listOf`: a
 * channel's programmes in shown time; those of an unknown channel all move.
 */
export const moveOff = (
  rules: readonly RecordingRule[],
  by: (s: number) => number,
  listOf: (cid: ItemId) => readonly Programme[] | undefined,
  keyOf: (title: string) => string,
): RecordingRule[] =>
  rules.map((r) => {
    if (!r.off) return r;
    const list = listOf(r.cid);
    const isThere = (s: number) => !list || list.some((p) => sameAiring(p.s, s) && keyOf(p.t) === r.key);
    const off = r.off.map(([s, e]): [number, number] => {
      const move = by(s);
      return isThere(s + move) ? [s + move, e + move] : [s, e];
    });
    return { ...r, off };
  });
