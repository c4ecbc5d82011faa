import "./old";

/** Names to put in order, one a line, in as many messages as it takes; then the collator's options. */
export type AlphabetMessage = string | Intl.ResolvedCollatorOptions;

/** Taken apart at the end only: the page is at work meanwhile, and stands still while a worker tidies its memory. */
const blocks: string[] = [];

/** Answers the place of each name in the alphabet; names that differ in nothing that counts share theirs. */
self.onmessage = ({ data }: MessageEvent<AlphabetMessage>) => {
  if (typeof data === "string") {
    blocks.push(data);
    return;
  }
  const names = blocks.flatMap((block) => block.split("\n"));
  const { compare } = new Intl.Collator(data.locale, data as Intl.CollatorOptions);
  const sorted = [...names.keys()].sort((a, b) => compare(names[a]!, names[b]!));
  const places = new Uint32Array(names.length);
  sorted.forEach((i, at) => {
    const before = sorted[at - 1];
    places[i] = before !== undefined && !compare(names[before]!, names[i]!) ? places[before]! : at;
  });
  self.postMessage(places, { transfer: [places.buffer] });
};
