import { mergeDevs, mergeSeen, recordOf, stampMine } from "../../../js/lib/devices";
import { alike } from "../../../js/lib/objects";
import { cacheApply, cacheLocal, cacheMerge } from "../../../js/lib/sharecache";
import { mergeReps } from "../../../js/lib/syncreps";
import { opt, S, save, setOpt, setOpts } from "../../../js/store";
import type { DeviceKind, RelayedReport, SyncDoc } from "../../../js/types/sync";

/* This device among those of the account, and what they found or have to report for each other. */

/** What others see of this device. */
export interface Device {
  /** What it is called while its user gave it no name: `model` is where playback can go on. */
  device(): { kind: DeviceKind; name: string; model: string };
  /** Is given the reports that all devices have. */
  received?(reps: RelayedReport[]): void;
}

/** What the account's other devices know this one by. */
export function devId(): string {
  const held = opt("devId");
  if (held) return held;
  const chance = Array.from(crypto.getRandomValues(new Uint8Array(4)), (n) => (n % 36).toString(36));
  const id = `d${Date.now().toString(36)}${chance.join("")}`;
  void setOpt("devId", id);
  return id;
}

type Reachable = ReturnType<typeof recordOf>;

/** What others can reach this device by; nothing while its phone page is off. */
export async function reachable({ device }: Device): Promise<Reachable> {
  const { kind, model } = device();
  const info = await globalThis.appx?.remote?.info?.().catch(() => null);
  return recordOf({ id: devId(), name: opt("devName") || model, kind }, info);
}

type Heard = Pick<SyncDoc, "devs" | "seen" | "cache" | "reps">;

/**
 * The account's devices with this one, and whether its document lacks any of that. `reach` is what others reach it by;
 * null while they can't.
 */
export function devicesFor({ device }: Device, doc: Heard, reach: Reachable, now: number) {
  const { kind, name } = device();
  const me = { id: devId(), name: opt("devName") || name, kind };
  const held = opt("devMe");
  // A backup may have brought that of another device.
  const devMe = stampMine(held?.id === me.id ? held : null, reach, now) ?? undefined;
  const devs = mergeDevs(doc.devs, devMe ?? { id: me.id }, now);
  const seen = mergeSeen(doc.seen, me, now);
  const next = { devMe, devs, seen };
  if (!alike(next, { devMe: held, devs: opt("devs"), seen: opt("seen") })) void setOpts(next);
  const known = { devs: mergeDevs(doc.devs, null, now), seen: mergeSeen(doc.seen, null, now) };
  return { devs, seen, isNews: !alike({ devs, seen }, known) };
}

/**
 * What all devices have found out about titles and have to report, and whether the document lacks any of that. This
 * device takes over what the others found.
 */
export function findsFor({ received }: Device, doc: Heard, now: number) {
  const cache = cacheMerge(doc.cache, cacheLocal(S, now), now);
  if (cacheApply(S, cache)) save();
  const reps = mergeReps(doc.reps, opt("repOut"), now);
  received?.(reps);
  const known = { cache: cacheMerge(doc.cache, null, now), reps: mergeReps(doc.reps, [], now) };
  return { cache, ...(reps.length && { reps }), isNews: !alike({ cache, reps }, known) };
}

/** Notes which reports the account has: they need no second telling. */
export function relayed(reps: readonly RelayedReport[] = [], now: number): void {
  const held = new Set(reps.map((r) => r.id));
  const waiting = mergeReps(opt("repOut"), [], now).filter((r) => !held.has(r.id));
  if (waiting.length !== opt("repOut").length) void setOpt("repOut", waiting);
}
