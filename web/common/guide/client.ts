import { inParts } from "../../js/lib/epg";
import { tidySoon } from "../../js/lib/tidy";
import { nextTurn } from "../../js/pacing";
import { idbSetMany } from "../../js/store";
import type {
  GuideMaps,
  GuideParseRequest,
  GuideParseResult,
  GuideWorkerAnswer,
  GuideWorkerMessage,
} from "../../js/types/guide";

/*
 * The page's side of the guide worker. A guide is the largest thing that a page ever holds: everything heavy about
 * it happens over there, and it comes and goes in parts that leave the page time for its user.
 */

/** Gives the page time for its user. */
type Pause = () => Promise<unknown>;

/** Runs a task that stops by itself now and then, with a pause each time. */
export async function inSteps<T>(task: Generator<void, T, void>, pause: Pause): Promise<T> {
  let step = task.next();
  while (!step.done) {
    await pause();
    step = task.next();
  }
  return step.value;
}

type Post = (message: GuideWorkerMessage, transfer?: Transferable[]) => void;
type Last = Exclude<GuideWorkerAnswer, { part: unknown } | { ready: unknown } | { error: string }>;

/** A worker for one task: it ends with its last answer, or when `stop` fires. It fails where there are no workers. */
async function ask<T extends Last>(begin: (post: Post) => unknown, stop?: AbortSignal, calm?: Pause) {
  const worker = new Worker(new URL("../../js/epg.worker.ts", import.meta.url), { type: "module" });
  const post: Post = (message, transfer = []) => worker.postMessage(message, transfer);
  const E: GuideMaps["E"] = Object.create(null);
  return new Promise<T>((done, fail) => {
    const interrupt = () => fail(new Error("analyse interrompue"));
    if (stop?.aborted) interrupt();
    stop?.addEventListener("abort", interrupt);
    worker.onerror = (e) => fail(new Error(e.message || "analyse impossible"));
    worker.onmessage = async ({ data }: MessageEvent<GuideWorkerAnswer>) => {
      if ("error" in data) fail(new Error(data.error));
      else if ("part" in data) {
        Object.assign(E, data.part);
        tidySoon();
      } else if ("ready" in data) {
        await calm?.();
        post({ give: true });
      } else {
        const last = "E" in data ? { ...data, E } : data;
        // To take it over was one turn's work, and what follows is another's.
        await nextTurn();
        done(last as T);
      }
    };
    (async () => begin(post))().catch(fail);
  }).finally(() => worker.terminate());
}

/**
 * Reads a guide. A buffer is moved, not copied: it is empty afterwards. With `calm` the result is held back until
 * that has settled. It fails with the reason when the document can't be read.
 */
export function readGuide(
  request: GuideParseRequest,
  stop?: AbortSignal,
  calm?: Pause,
): Promise<GuideParseResult> {
  const { buf } = request;
  const moved = buf instanceof ArrayBuffer ? [buf] : [];
  return ask((post) => post({ ...request, parts: true, lazy: !!calm }, moved), stop, calm);
}

/** The guide that the device keeps, empty when it has none. */
export const loadStored = (): Promise<GuideMaps> => ask((post) => post({ read: true }));

/** Has the device keep the guide. It fails when the device doesn't. */
export async function storeGuide({ E, N, I }: GuideMaps, pause: Pause, stop?: AbortSignal): Promise<void> {
  const { stored } = await ask<{ stored: boolean }>(async (post) => {
    for (const part of inParts(E)) {
      post({ part });
      await pause();
      if (stop?.aborted) return;
    }
    // Writing nothing tells whether this page may still write.
    if (!(await idbSetMany({}))) throw new Error("stockage fermé");
    post({ store: { N, I } });
  }, stop);
  if (!stored) throw new Error("stockage plein");
}
