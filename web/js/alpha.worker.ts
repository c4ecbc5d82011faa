import "./polyfills";
import { nameOrder } from "./lib/order";

/** Names to put in order, one a line, in as many messages as it takes; then null. */
export type AlphabetMessage = string | null;

/** Taken apart at the end only: the page is at work meanwhile, and stands still while a worker tidies its memory. */
const blocks: string[] = [];

/** Answers the place of each name in the alphabet; names that differ in nothing that counts share theirs. */
self.onmessage = ({ data }: MessageEvent<AlphabetMessage>) => {
  if (data !== null) {
    blocks.push(data);
    return;
  }
  const names = blocks.flatMap((block) => block.split("\n"));
  const { compare } = nameOrder();
  const sorted = [...names.keys()].sort((a, b) => compare(names[a]!, names[b]!));
  const places = new Uint32Array(names.length);
  sorted.forEach((i, at) => {
    const before = sorted[at - 1];
    places[i] = before !== undefined && !compare(names[before]!, names[i]!) ? places[before]! : at;
  });
  self.postMessage(places, { transfer: [places.buffer] });
};
