import type { ItemId } from "../types/catalog";
import type { Programme } from "../types/guide";
import type { RecordingPlan, RecordingRule, RecordingSchedule } from "../types/recording";
import type { Follow } from "./epg";
import { sameAiring } from "./occur";
import { HOUR, WEEK } from "./units";

/** How the names of the recorder's files end. */
export const MEDIA = /\.(?:ts|mp4|m4v|mkv|webm|avi|mov|mpe?g|flv|wmv|aac|mp3)$/i;

/** Whether any of these has still to begin within 12 hours: who leaves in the evening counts on it. */
export const isAwaited = (plans: readonly RecordingSchedule[], now = Date.now()): boolean =>
  plans.some((p) => !p.on && p.e > now && p.s < now + 12 * HOUR);

/** For whoever watched until a recording took the connection. `byHand`: nobody planned it. Without a name: he may not know it. */
export function stoppedFor(name: string, byHand = false): string {
  if (byHand)
    return name
      ? `Enregistrement de « ${name} » en cours : la lecture a été arrêtée (une seule connexion)`
      : "Un enregistrement est en cours : la lecture a été arrêtée (une seule connexion)";
  return name
    ? `Enregistrement programmé de « ${name} » lancé : la lecture a été arrêtée (une seule connexion)`
    : "Un enregistrement programmé a commencé : la lecture a été arrêtée (une seule connexion)";
}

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

/**
 * The rules with this one. Where there is one for the title on that channel it stays, but for the broadcast at `s`: it
 * was chosen there, so it is wanted again. Of two who want it neither is its author: a child doesn't call off what his
 * father wants too.
 */
export function addTo(rules: readonly RecordingRule[], rule: RecordingRule, s: number): RecordingRule[] {
  const known = rules.find((r) => r.cid === rule.cid && r.key === rule.key);
  if (!known) return [...rules, rule];
  const off = known.off?.filter(([start]) => !sameAiring(start, s));
  const by = known.by === rule.by ? known.by : undefined;
  return rules.map((r) => (r === known ? { ...r, by, ...(off && { off }) } : r));
}

/** Whether a plan goes with the rule that made it. Without the rule's author, somebody else wants that one too. */
export const goesWith = (plan: RecordingPlan, { id, by }: Pick<RecordingRule, "id" | "by">): boolean =>
  plan.rule === id && (!!plan.by || !by);

// When the guide corrects itself

/** An airing that moves by more than this is another one. */
const NEAR = 2 * HOUR;
/** Between two programmes a guide may leave out some minutes. */
const GAP = 15 * 60_000;

/**
 * Where the plans of a rule and what was called off belong now: those whose airing is gone from a guide that covers its
 * time go to the nearest one of the title that nothing stands for yet, and those whose airing ends at another time stay
 * with it. `list` is in shown time.
 */
export function followAirings<P extends RecordingSchedule>(
  rule: RecordingRule,
  plans: readonly P[],
  list: readonly Programme[],
  keyOf: (title: string) => string,
  pad: number,
  now = Date.now(),
): { moved: Map<P, Programme>; rule: RecordingRule } {
  const moved = new Map<P, Programme>();
  const off = [...(rule.off ?? [])];
  const isFree = ({ s }: Programme) =>
    !planOf(plans, rule.cid, s, pad) &&
    ![...moved.values()].some((p) => p.s === s) &&
    !off.some(([start]) => sameAiring(start, s));
  const follow = (s: number): Programme | undefined => {
    if (!list.some((p) => p.s <= s + GAP && p.e > s)) return undefined;
    const far = (p: Programme) => Math.abs(p.s - s);
    const near = list.filter((p) => far(p) <= NEAR && keyOf(p.t) === rule.key);
    if (near.some((p) => sameAiring(p.s, s))) return undefined;
    return near.filter(isFree).sort((a, b) => far(a) - far(b))[0];
  };

  const lasts = ({ on, ps, e, after = pad }: P): Programme | undefined =>
    on
      ? undefined
      : list.find((p) => sameAiring(p.s, ps!) && keyOf(p.t) === rule.key && !sameAiring(p.e, e - after));

  for (const plan of plans) {
    if (plan.rule !== rule.id || !plan.ps || plan.e <= now) continue;
    const to = follow(plan.ps) ?? lasts(plan);
    if (to) moved.set(plan, to);
  }
  let same = true;
  for (const [i, [s, e]] of off.entries()) {
    const to = e > now && follow(s);
    if (!to) continue;
    off[i] = [to.s, to.e];
    same = false;
  }
  return { moved, rule: same ? rule : { ...rule, off } };
}

// When the guide's offset changes

/** Whether `list`, in shown time, has a programme of this title at `s`. */
export const isShown = (list: readonly Programme[], title: string, s: number): boolean =>
  list.some((p) => p.t === title && sameAiring(p.s, s));

/**
 * A plan moved along with its programme, unless that has begun there. `by`: how far a moment moves, ms; start and end may
 * lie on both sides of a clock change. The provider's own programmes stay where they are, and so does what is repeated
 * while the guide still has it at its hour.
 */
export function moveAlong<P extends RecordingPlan>(
  plan: P,
  list: readonly Programme[],
  by: (t: number) => number,
  now = Date.now(),
): P {
  const { s, e, ps, after = 0, title, rep } = plan;
  if (!ps) return plan;
  const [first, last] = [by(ps), by(e - after)];
  if (!(first || last) || ps + first <= now || !isShown(list, title, ps + first)) return plan;
  return rep && isShown(list, title, ps) ? plan : { ...plan, s: s + first, e: e + last, ps: ps + first };
}

/**
 * The rules, with what was called off where its programme stands now. `listOf`: a channel's programmes in shown time; those
 * of an unknown channel all move.
 */
export const moveOff = (
  rules: readonly RecordingRule[],
  follow: Follow,
  listOf: (cid: ItemId) => readonly Programme[] | undefined,
  keyOf: (title: string) => string,
): RecordingRule[] =>
  rules.map((r) => {
    if (!r.off) return r;
    const list = listOf(r.cid);
    const isThere = (s: number) => !list || list.some((p) => sameAiring(p.s, s) && keyOf(p.t) === r.key);
    const off = r.off.map((one) => {
      const [s, e] = one;
      return follow<[number, number]>(one, r.cid, s, (by) =>
        isThere(s + by(s)) ? [s + by(s), e + by(e)] : one,
      );
    });
    return { ...r, off };
  });
