import { readJson } from "../../js/lib/json";
import { receiver } from "../../js/lib/parcels";
import { type XtAnswers, xtCount, xtItems } from "../../js/lib/xtream";
import type { CatalogItem } from "../../js/types/catalog";
import type { ListName, ListsMessage } from "./xtream.worker";

type ItemsMessage = Extract<ListsMessage, { account: unknown }>;

export interface Lists {
  /** Reads an answer of the provider. Tells how many entries it has, -1 when it is no list; rejects when it is unreadable. */
  take(name: ListName, body: Blob): Promise<number>;
  /** What was taken so far, as items of this account. */
  items(account: ItemsMessage["account"], ext?: ItemsMessage["ext"]): Promise<CatalogItem[]>;
  close(): void;
}

/** Without a worker the page stands still meanwhile, and the result is the same. */
function here(): Lists {
  const answers: XtAnswers = {};
  return {
    async take(name, body) {
      const answer = (answers[name] = readJson(await body.text()));
      return xtCount(answer);
    },
    items: async (account, ext = "m3u8") => xtItems(account, answers, { liveExt: ext }),
    close() {},
  };
}

/** The lists of one account, held by a worker until `close`. */
export function openLists(): Lists {
  if (!globalThis.Worker) return here();
  const worker = new Worker(new URL("./xtream.worker.ts", import.meta.url), { type: "module" });
  const broken = new Promise<never>((_, fail) => {
    worker.onerror = (e) => fail(new Error(e.message || "lecture impossible"));
  });
  broken.catch(() => {});

  /** `read` gives the result once it has seen the last part of the answer. */
  function ask<A extends object, T>(message: ListsMessage, read: (answer: A) => T | undefined): Promise<T> {
    const { port1, port2 } = new MessageChannel();
    const answer = new Promise<T>((done, fail) => {
      port1.onmessage = ({ data }: MessageEvent<A | { error: string }>) => {
        if ("error" in data) return fail(new Error(data.error));
        const result = read(data);
        if (result !== undefined) done(result);
      };
    });
    worker.postMessage(message, [port2]);
    return Promise.race([answer, broken]).finally(() => port1.close());
  }

  return {
    take: (name, body) => ask({ name, body }, ({ n }: { n: number }) => n),
    items: (account, ext = "m3u8") => ask({ account, ext }, receiver<CatalogItem>()),
    close: () => worker.terminate(),
  };
}
