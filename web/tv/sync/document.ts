import { mended, trueNow } from "../../common/account/truetime";
import { same } from "../../js/lib/bag";
import { mergeDevs, mergeSeen, recordOf, stampMine } from "../../js/lib/devices";
import { cacheApply, cacheLocal, cacheMerge } from "../../js/lib/sharecache";
import { lacks } from "../../js/lib/syncdoc";
import { mergeReps } from "../../js/lib/syncreps";
import { lacksShared } from "../../js/lib/syncshared";
import { setOpts } from "../../js/store";
import type { SharedData, SyncDoc } from "../../js/types/sync";
import { opt, S, save, setOpt } from "../data";
import { parkedRecords, records } from "./own";
import { written } from "./records";
import { viewFor } from "./view";

/* What the television writes into the account's document, and whether that is worth writing. */

/** What this device is known by. */
export function devId(): string {
  const random = () => Math.random().toString(36).slice(2, 6).padEnd(4, "0");
  if (!opt("devId")) void setOpt("devId", `d${Date.now().toString(36)}${random()}`);
  return opt("devId");
}

export type Reachable = ReturnType<typeof recordOf>;

/** What the account's other devices can reach this one by; nothing while its phone page is off. */
export async function reachable(): Promise<Reachable> {
  const name = opt("devName") || globalThis.android?.env().model || "TV";
  const info = await globalThis.appx?.remote?.info?.().catch(() => null);
  return recordOf({ id: devId(), name, kind: "tv" }, info && { on: info.on, urls: info.urls });
}

/**
 * The account's document with what the profiles `left` know: they were followed here since it had them, and have told
 * the others nothing yet.
 */
export function* withLeft(file: SyncDoc | null, left: readonly string[]): Generator<void, SyncDoc | null> {
  let doc = file;
  for (const id of left) {
    const st = parkedRecords(id);
    if (st) doc = written(st, doc, viewFor(st.ks), trueNow());
    yield;
  }
  return doc;
}

/** The document that says what the account (`file`, and `held` for what it holds besides) and this television know. */
export function draft(
  held: Partial<SyncDoc>,
  file: SyncDoc | null,
  shared: SharedData,
  device: Reachable,
): SyncDoc {
  const now = trueNow();
  const read = mended(held);
  const me = { id: devId(), name: opt("devName") || "TV", kind: "tv" } as const;
  const devMe = stampMine(opt("devMe")?.id === me.id ? opt("devMe") : null, device, now);
  const devs = mergeDevs(read.devs, devMe ?? { id: me.id }, now);
  const seen = mergeSeen(read.seen, me, now);
  const heard = { devMe: devMe ?? undefined, devs, seen };
  if (!same(heard, { devMe: opt("devMe"), devs: opt("devs"), seen: opt("seen") })) void setOpts(heard);
  const cache = cacheMerge(read.cache, cacheLocal(S, now), now);
  if (cacheApply(S, cache)) save();

  const st = records();
  const doc = written(st, file, viewFor(st.ks), now);
  const reps = mergeReps(read.reps, opt("repOut"), now);
  return { ...doc, shared, devs, seen, cache, ...(reps.length && { reps }) };
}

/** Whether a map has an entry that the account's lacks, or has otherwise. */
const adds = (mine: object | undefined, theirs: object | undefined): boolean =>
  Object.entries(mine ?? {}).some(([k, v]) => !same(v, (theirs as Record<string, unknown> | undefined)?.[k]));

/** Whether the account lacks something of a document. */
export function isNews(doc: SyncDoc, read: Partial<SyncDoc>, file: SyncDoc | null): boolean {
  const me = devId();
  const ids = (reps: SyncDoc["reps"]) => Object.fromEntries((reps ?? []).map((r) => [r.id, 1]));
  return (
    !file ||
    mended(read) !== read ||
    lacks(file, doc) ||
    lacksShared(read.shared, doc.shared!, doc.at) ||
    !same(doc.devs![me], read.devs?.[me]) ||
    !same(doc.seen![me], read.seen?.[me]) ||
    adds(doc.cache!.tr, read.cache?.tr) ||
    adds(doc.cache!.ot, read.cache?.ot) ||
    adds(ids(doc.reps), ids(read.reps))
  );
}
