import parser from "iptv-playlist-parser";
import { playlist } from "../test/provider";
import { parseM3U } from "../web/js/lib/m3u";
import { type Bench, median, time } from "./table";

const ENTRIES = 370_000;

/** The playlist reader beside the one that people take from npm, on the same text. */
const bench: Bench = async (add) => {
  const text = [...playlist(ENTRIES)].join("");
  const mb = (text.length / 1e6).toFixed(0);
  const ours: number[] = [];
  const theirs: number[] = [];
  let n = 0;
  for (let i = 0; i < 7; i++) {
    globalThis.gc?.();
    ours.push(await time(() => (n = parseM3U(text).length)));
    globalThis.gc?.();
    theirs.push(await time(() => parser.parse(text)));
  }
  add({ what: `Lire une liste de ${n} entrées (${mb} Mo)`, value: median(ours), unit: "ms" });
  add({ what: "… iptv-playlist-parser, même texte", value: median(theirs), unit: "ms" });
  // A machine may be half as fast some seconds later: only what was read one after the other is compared.
  const faster = median(ours.map((ms, i) => theirs[i]! / ms));
  add({ what: "… fois plus vite", value: faster, unit: "×", limit: 5 });
};

export default bench;
