import "./old";

/** Names to put in order, one a line, and the collator's options. */
export interface AlphabetRequest {
  names: string;
  order: Intl.ResolvedCollatorOptions;
}

/** Answers the place of each name in the alphabet; names that differ in nothing that counts share theirs. */
self.onmessage = ({ data }: MessageEvent<AlphabetRequest>) => {
  const { compare } = new Intl.Collator(data.order.locale, data.order as Intl.CollatorOptions);
  const names = data.names.split("\n");
  const sorted = [...names.keys()].sort((a, b) => compare(names[a]!, names[b]!));
  const places = new Uint32Array(names.length);
  sorted.forEach((i, at) => {
    const before = sorted[at - 1];
    places[i] = before !== undefined && !compare(names[before]!, names[i]!) ? places[before]! : at;
  });
  self.postMessage(places, { transfer: [places.buffer] });
};
