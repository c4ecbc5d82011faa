import "../../js/polyfills";
import { readJson } from "../../js/lib/json";
import { sendList } from "../../js/lib/parcels";
import { type XtAnswers, xtCount, xtItems } from "../../js/lib/xtream";
import type { Source } from "../../js/types/catalog";

/*
 * The lists of an Xtream account, tens of megabytes of JSON: read as they come in, then made into catalogue items,
 * away from the page. Each message brings the port for its answer.
 */

export type ListName = keyof XtAnswers;

export type ListsMessage =
  /** What the provider sent. Its number of entries comes back, -1 when it is no list. */
  | { name: ListName; body: Blob }
  /** Asks for the items of all lists so far, their channels in the container `ext`. They come back in parcels. */
  | { account: Pick<Source, "id" | "h" | "u" | "p">; ext: "ts" | "m3u8" };

const answers: XtAnswers = {};

self.onmessage = async ({ data, ports: [port] }: MessageEvent<ListsMessage>) => {
  const post = (message: unknown) => port!.postMessage(message);
  try {
    if ("account" in data) return sendList(xtItems(data.account, answers, { liveExt: data.ext }), post);
    const answer = readJson(await data.body.text());
    answers[data.name] = answer;
    post({ n: xtCount(answer) });
  } catch (e) {
    post({ error: String(e) });
  }
};
