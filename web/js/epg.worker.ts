import "./polyfills";
import { parseGuide } from "../common/guide/parse";
import { inParts, storedGuide } from "./lib/epg";
import { idbGet, KEY } from "./store";
import type { GuideMaps, GuideParseResult, GuideWorkerAnswer, GuideWorkerMessage } from "./types/guide";

/** Result of a lazy parse, until the page has time for it. */
let held: GuideParseResult | undefined;
let parted = false;
/** Programmes that the page sends to be stored. */
let sent: GuideMaps["E"] = Object.create(null);

const answer = (message: GuideWorkerAnswer): void => self.postMessage(message);

function give(guide: GuideMaps | GuideParseResult): void {
  if (parted) for (const part of inParts(guide.E)) answer({ part });
  answer(parted ? { ...guide, E: {} } : guide);
}

/** Writes the guide in the page's place; the page has made sure that it may. Answers whether it is on the disk. */
function write(record: object): Promise<boolean> {
  return new Promise((done) => {
    const open = indexedDB.open(KEY);
    open.onerror = () => done(false);
    open.onsuccess = () => {
      const tx = open.result.transaction("k", "readwrite");
      tx.oncomplete = () => done(true);
      tx.onabort = () => done(false);
      tx.objectStore("k").put(record, "epg");
      open.result.close();
    };
  });
}

async function carryOut(data: GuideWorkerMessage): Promise<void> {
  if ("part" in data) {
    Object.assign(sent, data.part);
  } else if ("store" in data) {
    answer({ stored: await write({ v: 2, E: sent, ...data.store }) });
    sent = Object.create(null);
  } else if ("read" in data) {
    parted = true;
    give(storedGuide(await idbGet("epg")));
  } else if ("give" in data) {
    if (!held) throw new Error("guide perdu");
    give(held);
    held = undefined;
  } else {
    parted = !!data.parts;
    const result = await parseGuide(data);
    if (data.lazy) {
      held = result;
      answer({ ready: true, kept: result.kept, total: result.total });
    } else give(result);
  }
}

self.onmessage = ({ data }: MessageEvent<GuideWorkerMessage>) => {
  carryOut(data).catch((e) => answer({ error: e instanceof Error ? e.message : String(e) }));
};
