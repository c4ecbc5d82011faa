import { tell } from "../changes";
import { alike } from "../lib/bag";
import { mergeDevs, mergeSeen, recordOf, stampMine } from "../lib/devices";
import { mergeReps, repsFor } from "../lib/syncreps";
import { opt, S, save, setOpt, setOpts } from "../store";
import type { DeviceKind, RelayedReport, SyncDoc } from "../types/sync";
import { toast } from "../ui";

/* This device among those of the account. */

const FRESH = 600_000;

/** What the account's other devices know this one by. */
export function devId(): string {
  const held = opt("devId");
  if (held) return held;
  const chance = Array.from(crypto.getRandomValues(new Uint8Array(4)), (n) => (n % 36).toString(36));
  const id = `d${Date.now().toString(36)}${chance.join("")}`;
  void setOpt("devId", id);
  return id;
}

const onWindows = navigator.userAgent.includes("Windows");

function me(): { id: string; name: string; kind: DeviceKind } {
  const env = globalThis.android?.env();
  const name = opt("devName") || (env ? env.model || "Téléphone" : onWindows ? "PC Windows" : "PC");
  return { id: devId(), name, kind: env ? (env.tv ? "tv" : "phone") : "pc" };
}

/** The devices of the account's document with this one. `news`: others should hear of it. */
export async function devices(
  doc: Partial<SyncDoc>,
  now: number,
): Promise<Pick<SyncDoc, "devs" | "seen"> & { news: boolean }> {
  const info = await globalThis.appx?.remote?.info?.().catch(() => null);
  const mine = stampMine(opt("devMe"), recordOf(me(), info), now);
  const devs = mergeDevs(doc.devs, mine ?? { id: devId() }, now);
  const seen = mergeSeen(doc.seen, me(), now);
  const next = { devMe: mine ?? undefined, devs, seen };
  if (!alike(next, { devMe: opt("devMe"), devs: opt("devs"), seen: opt("seen") })) void setOpts(next);
  const news = !alike([devs, seen], [mergeDevs(doc.devs, null, now), mergeSeen(doc.seen, null, now)]);
  return { devs, seen, news };
}

/** The reports that are still to be relayed. Those of other devices are shown here. */
export function reports(doc: Partial<SyncDoc>, now: number): RelayedReport[] {
  const all = mergeReps(doc.reps, [], now);
  const inbox = repsFor(all, devId(), opt("repHide"));
  const ids = (list?: readonly RelayedReport[]) => (list ?? []).map((r) => r.id).join();
  if (ids(inbox) === ids(S.repIn)) return all;
  S.repIn = inbox;
  save();
  tell("reports");
  const [newest] = inbox;
  if (newest && now - newest.at < FRESH)
    toast(`Nouveau rapport reçu de ${newest.devName || "la TV"} : Réglages › Diagnostic`, "ok");
  return all;
}
