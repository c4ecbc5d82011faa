import { blobText } from "../../js/lib/decode";
import { parseM3U } from "../../js/lib/m3u";
import { type Parcel, receiver } from "../../js/lib/parcels";
import type { CatalogItem } from "../../js/types/catalog";

/** The items of a playlist, read away from the page. Without a worker it takes longer, and the result is the same. */
export async function parseInWorker(text: string | Blob): Promise<CatalogItem[]> {
  let worker: Worker | undefined;
  try {
    worker = new Worker(new URL("../../js/m3u.worker.ts", import.meta.url), { type: "module" });
    return await read(worker, text);
  } catch {
    return parseM3U(typeof text === "string" ? text : await blobText(text, { lines: true }));
  } finally {
    worker?.terminate();
  }
}

function read(worker: Worker, text: string | Blob): Promise<CatalogItem[]> {
  const take = receiver<CatalogItem>();
  return new Promise((done, fail) => {
    worker.onerror = fail;
    worker.onmessage = ({ data }: MessageEvent<Parcel<CatalogItem> | { error: string }>) => {
      if ("error" in data) return fail(new Error(data.error));
      const list = take(data);
      if (list) done(list);
    };
    worker.postMessage({ text });
  });
}
