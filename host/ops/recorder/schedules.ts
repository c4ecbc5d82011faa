import type { Clock } from "../../../web/js/lib/clock";
import { comingOcc, sameAiring } from "../../../web/js/lib/occur";
import type { HostOps } from "../../../web/js/types/host";
import type { RecordingPlan, RecordingSchedule } from "../../../web/js/types/recording";
import type { Warn } from "./job";
import type { Memory } from "./memory";

export interface SchedulesOptions {
  memory: Memory;
  clock: Clock;
  isRecording(cid: string): boolean;
  /** Records until the schedule's end. */
  start(plan: RecordingSchedule): void;
  /** Its time has come, but the recording before it on the channel still runs. */
  waits(plan: RecordingSchedule): void;
  changed(): void;
  warn: Warn;
}

const startOf = (p: RecordingPlan): number => p.ps ?? p.s;

/** Whether `p` records all that `other` wants of the same broadcast, and as often. */
const covers = (p: RecordingPlan, other: RecordingPlan): boolean =>
  p.cid === other.cid &&
  sameAiring(startOf(p), startOf(other)) &&
  (p.e >= other.e || sameAiring(p.e, other.e)) &&
  (!other.rep || p.rep === other.rep);

/** The schedules that a television leaves to the host, which keeps and starts them with the page closed too. */
export function makeSchedules({ memory, clock, isRecording, start, waits, changed, warn }: SchedulesOptions) {
  /** Those whose time has come while the program ran. */
  const met = new WeakSet<RecordingSchedule>();
  let made = 0;
  const newId = () => `p${Date.now().toString(36)}${(made++).toString(36)}`;

  /** Of two plans for one broadcast, the one that wants more stays. */
  function add(plan: RecordingPlan): string {
    // What the user has stopped he may want again, but no rule does.
    const holds = (p: RecordingSchedule) => !p.on || !!plan.rule || isRecording(p.cid);
    const known = memory.plans.find((p) => covers(p, plan) && holds(p));
    if (known) {
      // It stands for both wishes now: a child doesn't call his father's off.
      if (known.by && known.by !== plan.by) {
        delete known.by;
        save();
      }
      return known.id;
    }
    const id = newId();
    const gone = memory.plans.filter((p) => !p.on && covers(plan, p));
    const others = memory.plans.filter((p) => !gone.includes(p));
    // It stands for what others had planned too: a child doesn't call that off.
    const by = gone.every((p) => p.by === plan.by) ? plan.by : undefined;
    memory.plans = [...others, { ...plan, by, id, on: 0 as const }].sort((a, b) => a.s - b.s);
    return id;
  }

  /** A repeated recording hands its repetition on to the next one. */
  function repeat({ id: _, on: __, ...plan }: RecordingSchedule, now: number): void {
    if (!plan.rep) return;
    add({ ...plan, ...comingOcc(plan, plan.rep, now) });
  }

  function save(): void {
    memory.save();
    changed();
  }

  function tick(): void {
    const now = clock.look();
    const over = memory.plans.filter((p) => clock.over(p.e));
    const on = memory.plans.filter((p) => clock.due(p.s) && !clock.due(p.e));
    const wanted = on.filter((p) => !p.on && !clock.past(p.e));
    const due = wanted.filter((p) => !isRecording(p.cid));
    for (const plan of wanted) if (!due.includes(plan)) waits(plan);
    for (const plan of on) met.add(plan);
    if (over.length) memory.plans = memory.plans.filter((p) => !over.includes(p));
    for (const plan of over) {
      if (!plan.on && !met.has(plan))
        warn(
          `« ${plan.title || plan.name} » n'a pas été enregistré : Vyn TV était fermé ou en veille.`,
          true,
        );
      repeat(plan, now);
    }
    // Two programmes in a row on one channel: the second waits for the first.
    const channels = new Set<string>();
    for (const plan of due) {
      if (channels.has(plan.cid)) continue;
      channels.add(plan.cid);
      repeat(plan, now);
      plan.on = 1;
      delete plan.rep;
      start(plan);
    }
    if (over.length || due.length) save();
  }

  return {
    tick,
    list: (): RecordingSchedule[] => memory.plans,
    /** `undo` takes back what that changed. There is nothing to undo when the broadcast was planned already. */
    add(plan: RecordingPlan): ReturnType<HostOps["rec:schedAdd"]> & { undo?(): void } {
      if (!(plan.e > plan.s && plan.e > clock.look()))
        return { ok: false, error: "cette heure est déjà passée" };
      const before = memory.plans;
      const id = add(plan);
      if (before === memory.plans) return { ok: true, id };
      const gone = before.filter((p) => !memory.plans.includes(p));
      save();
      tick();
      const undo = () => {
        const others = memory.plans.filter((p) => p.id !== id);
        memory.plans = [...others, ...gone].sort((a, b) => a.s - b.s);
        save();
      };
      return { ok: true, id, undo };
    },
    remove(id: string): { ok: boolean } {
      const left = memory.plans.filter((p) => p.id !== id);
      const ok = left.length < memory.plans.length;
      memory.plans = left;
      if (ok) save();
      return { ok };
    },
  };
}
