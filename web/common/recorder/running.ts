import { tell } from "../../js/changes";
import { sourceId } from "../../js/lib/sources";
import { opt, S, setOpt } from "../../js/store";
import type { CatalogItem, ItemId } from "../../js/types/catalog";
import type { HostOps } from "../../js/types/host";
import type { RecordingStart, RunningRecording } from "../../js/types/recording";
import { catalogue } from "../catalogue";
import { author } from "../people/viewer";

/* What the host records now, as this page knows it. */

/** Recordings and downloads under way, by channel or download, as the host listed them last. */
export const running = new Map<ItemId, RunningRecording>();
export const isRecording = (id: ItemId): boolean => running.has(id);
/** Whether the one who watches has begun this himself, or planned it: then he needs no adult to end it. */
export function isOwn(id: ItemId): boolean {
  // A television keeps a plan whose recording was stopped: somebody may have begun another one since.
  const by = running.get(id)?.by ?? S.sch.find((p) => p.on && p.cid === id)?.by;
  return by === author();
}

/** The subscription of a channel. */
export const keyOf = (id: ItemId): string => sourceId(catalogue.get(id) ?? {});
/**
 * The connections that they have, to the subscription `key` or to any. Those that wait for one have none. Nobody knows
 * whose a download is, so it counts for each.
 */
export function recConns(key?: string): number {
  const isApart = (r: RunningRecording) => !!key && !r.dl && keyOf(r.id) !== key;
  return running.size - [...running.values()].filter((r) => r.waits || isApart(r)).length;
}
/** What is being recorded from the subscription of this channel. */
export const recordedWith = (c: Pick<CatalogItem, "s">): RunningRecording[] =>
  [...running.values()].filter((r) => !r.dl && keyOf(r.id) === sourceId(c));

let marked = "";
/** Grows with each change of what is known. */
let known = 0;

/** Screens follow. The channels' red dots change only with the set of those that are recorded. */
function told(): void {
  known++;
  const ids = [...running.keys()].sort().join("\n");
  if (ids !== marked) tell("recording");
  marked = ids;
  tell("recorder");
}

/** Something has begun here. Who began it is still known after a restart. */
export function note(r: RunningRecording): void {
  running.set(r.id, r);
  const files = [...running.values()].flatMap(({ file, by }) => (file && by ? [[file, by]] : []));
  void setOpt("recBy", Object.fromEntries(files));
  told();
}

export function forget(id: ItemId): void {
  running.delete(id);
  told();
}

/** Asks the host what runs, and answers what it has begun by itself since. Without an answer all that ran still does. */
export async function lookAgain(): Promise<ItemId[]> {
  const [asked, before] = [known, new Map(running)];
  const list = await globalThis.rec?.list?.();
  if (!list) return [];
  // Something began or ended meanwhile, which the answer may not know.
  if (asked !== known) return lookAgain();
  running.clear();
  for (const r of list) {
    const { dl = r.dl, by = opt("recBy")[r.file] } = before.get(r.id) ?? {};
    running.set(r.id, { ...r, dl, by });
  }
  told();
  return list.map((r) => r.id).filter((id) => !before.has(id) && !starting.has(id));
}

// Starting

export type Started = ReturnType<HostOps["rec:start"]>;

/** Channels whose recording the host is about to begin. */
const starting = new Set<ItemId>();
/** What this page had recorded: other pages may have a host's files protected. */
export const begunHere = new Set<ItemId>();
/** It is recorded, or about to be: the host refuses a second recording. */
export const isBusy = (id: ItemId): boolean => isRecording(id) || starting.has(id);

/**
 * Has the host record. `order` may take its time, and fail with the reason. What is `planned` isn't the viewer's: its
 * plan says whose it is.
 */
export async function begin(
  id: ItemId,
  order: () => Promise<RecordingStart>,
  planned = false,
): Promise<Started> {
  starting.add(id);
  const by = planned ? undefined : author();
  const answer = await order()
    .then((o): Promise<Started> => globalThis.rec!.start!(o))
    .catch((e: Error): Started => ({ ok: false, error: e.message }));
  starting.delete(id);
  if (!answer.ok) return answer;
  begunHere.add(id);
  note({ id, file: answer.file ?? "", start: Date.now(), bytes: 0, by });
  return answer;
}
