import { guideFollower, guideOffset } from "../../js/lib/epg";
import { s } from "../../js/lib/locale";
import { addTo, airings, followAirings, moveAlong, moveOff, planOf } from "../../js/lib/recrules";
import { MINUTE } from "../../js/lib/units";
import { S } from "../../js/store";
import type { CatalogItem, ItemId } from "../../js/types/catalog";
import type { Programme } from "../../js/types/guide";
import type { RecordingPlan, RecordingRule, RecordingSchedule } from "../../js/types/recording";
import { catalogue } from "../catalogue";
import { author } from "../people/viewer";
import { isBusy, isRecording, keyOf } from "./running";

/* What is planned, and what rules want from the guide: each face keeps its plans and rules in its own way. */

export type Wish = Omit<RecordingPlan, "cid" | "url" | "name">;

/** What to ask before more is planned than the subscription has connections. Margins give way by themselves. */
export function conflict(plans: readonly RecordingPlan[], c: CatalogItem, wish: Wish, most: number): string {
  const [from, to] = [wish.ps ?? wish.s, wish.e - (wish.after ?? 0)];
  const meets = (p: RecordingPlan) => (p.ps ?? p.s) < to && p.e - (p.after ?? 0) > from;
  const count = 1 + plans.filter((p) => p.cid !== c.id && keyOf(p.cid) === keyOf(c.id) && meets(p)).length;
  if (!most || count <= most) return "";
  return `${count} enregistrements se chevauchent alors que votre abonnement autorise ${most} connexion${s(most)} simultanée${s(most)} : l'un d'eux échouera probablement. Programmer quand même ?`;
}

export interface Way {
  /** How titles are compared. Rules rest on disks with what it answers. */
  keyOf(title: string): string;
  /** Margin before and after a programme, ms. */
  pad(): number;
  /** A channel's programmes in shown time: all, or those that rules look through. */
  programmes(c: CatalogItem, all: boolean): readonly Programme[];
  /** Where a channel is recorded from. */
  address(c: CatalogItem): string;
  /** Has the rules looked at once more. */
  again(): unknown;
}

export function planner({ keyOf, pad, programmes, address, again }: Way) {
  /** The guide's offset that the plans go by. */
  let offset = guideOffset(S.o);
  const following = guideFollower();
  /** Runs since the offset changed. */
  let trying: ReturnType<typeof setTimeout> | undefined;
  /** The user may be trying offsets: what is on by this one isn't recorded at once. */
  const isTried = (p: Programme): boolean => !!trying && p.s <= Date.now();

  const listOf = (cid: ItemId): readonly Programme[] | undefined => {
    const c = catalogue.get(cid);
    return c && programmes(c, true);
  };
  const planFor = (c: CatalogItem, wish: Wish): RecordingPlan => ({
    ...{ cid: c.id, url: address(c), name: catalogue.name(c), by: author() },
    ...wish,
  });
  /** A programme with its margins. */
  const airing = (p: Programme) => ({ title: p.t, s: p.s - pad(), e: p.e + pad(), ps: p.s, after: pad() });

  /**
   * Compares plans and rules with the guide as it is now. `plans`: what each has become, itself where nothing changed, and
   * nothing when it is over. `wanted`: those to add.
   */
  function compare<P extends RecordingSchedule>(old: readonly P[], before: readonly RecordingRule[]) {
    const now = guideOffset(S.o);
    const follow = following(offset, now);
    let rules = before;
    if (offset !== now) {
      offset = now;
      rules = moveOff(rules, follow, listOf, keyOf);
      clearTimeout(trying);
      trying = setTimeout(() => {
        trying = undefined;
        again();
      }, MINUTE);
    }
    const along = (plan: P): P | undefined =>
      follow<P | undefined>(plan, plan.cid, plan.ps!, (by) => {
        const list = listOf(plan.cid);
        // Its channel comes with the whole catalogue.
        if (!list) return plan;
        // What the other offset has behind it, the rule plans again once it is to come.
        return plan.rule && plan.e + by(plan.e) <= Date.now() ? undefined : moveAlong(plan, list, by);
      });
    const plans = new Map(old.map((plan) => [plan, plan.on || !plan.ps ? plan : along(plan)]));
    const wanted: RecordingPlan[] = [];
    rules = rules.map((known) => {
      const c = catalogue.get(known.cid);
      if (!c) return known;
      const list = programmes(c, false);
      const present = [...plans.values()].filter((plan) => !!plan);
      const { moved, rule } = followAirings(known, present, list, keyOf, pad());
      for (const [was, plan] of plans) {
        const p = plan && moved.get(plan);
        // What is being recorded goes on as it began, and stands for its airing.
        if (p && plan.on) plans.set(was, { ...plan, ps: p.s });
        else if (p && !isTried(p)) plans.set(was, { ...plan, ...airing(p) });
      }
      // What a rule has planned for one is also for whoever has wanted the same since.
      for (const [was, plan] of plans)
        if (plan?.by && plan.rule === rule.id && !rule.by) plans.set(was, { ...plan, by: undefined });
      const all: RecordingPlan[] = [...plans.values(), ...wanted].filter((plan) => !!plan);
      for (const p of airings(rule, list, keyOf)) {
        if (planOf(all, c.id, p.s, pad()) || isTried(p) || (p.s <= Date.now() && isRecording(c.id))) continue;
        const plan = planFor(c, { ...airing(p), rule: rule.id, by: rule.by });
        all.push(plan);
        wanted.push(plan);
      }
      return rule;
    });
    return { plans, wanted, rules: rules.some((r, i) => r !== before[i]) ? [...rules] : undefined };
  }

  /** The rules with one for every broadcast of a programme, that at `start` too. Nothing when its title has no key. */
  function withRule(rules: readonly RecordingRule[], c: CatalogItem, title: string, start: number) {
    const [id, key, by] = [`u${Date.now().toString(36)}`, keyOf(title), author()];
    return key ? addTo(rules, { id, cid: c.id, key, title, name: catalogue.name(c), by }, start) : undefined;
  }

  /**
   * How many recordings of a programme are planned on a channel, or run. What was stopped keeps its plan until its end:
   * that had begun in the plans `before`, unlike what begins at this moment.
   */
  function countOf(
    plans: readonly RecordingSchedule[],
    before: readonly RecordingSchedule[],
    { id }: CatalogItem,
    title: string,
  ): number {
    const stopped = isBusy(id) ? [] : before.filter((p) => p.on).map((p) => p.id);
    const isOf = (p: RecordingSchedule) => p.cid === id && keyOf(p.title) === keyOf(title);
    return plans.filter((p) => isOf(p) && !stopped.includes(p.id)).length;
  }

  return { compare, planFor, airing, withRule, countOf };
}
