import { isBag } from "../../js/lib/objects";
import { unpackState } from "../../js/lib/packkeys";
import { type ReadDoc, readDoc } from "../../js/lib/syncdoc";
import type { ProfileData, SyncDoc } from "../../js/types/sync";

/** Shorter documents are read sooner than a worker starts. */
const SHORT = 30_000;

/** What the worker sends: first all but the profiles' records, then these one by one, then nothing. */
export type Parcel = { doc: Partial<SyncDoc>; accepted: boolean } | { id: string; d: ProfileData } | null;

/** A document, parsed and unpacked away from the page. */
export async function readAway(text: string): Promise<ReadDoc> {
  if (text.length < SHORT) return readDoc(text);
  let worker: Worker | undefined;
  try {
    worker = new Worker(new URL("./syncdoc.worker.ts", import.meta.url), { type: "module" });
    return await from(worker, text);
  } catch {
    return readDoc(text);
  } finally {
    worker?.terminate();
  }
}

function from(worker: Worker, text: string): Promise<ReadDoc> {
  let out: ReadDoc = { doc: {}, accepted: null };
  return new Promise((done, fail) => {
    worker.onerror = fail;
    worker.onmessage = ({ data }: MessageEvent<Parcel>) => {
      if (!data) return done(out);
      if ("doc" in data) {
        const { doc, accepted } = data;
        out = { doc, accepted: accepted ? (doc as SyncDoc) : null };
      } else {
        // On their way the maps got a prototype.
        for (const map of Object.values(unpackState(data.d)))
          if (isBag(map)) Object.setPrototypeOf(map, null);
        out.accepted!.data[data.id] = data.d;
      }
    };
    worker.postMessage(text);
  });
}
