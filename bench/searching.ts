import "../test/markup";
import { provide } from "../web/js/app/ctx";
import { list } from "../web/js/app/list";
import { tabs } from "../web/js/app/lists";
import { setCatalogue, st } from "../web/js/app/state";
import { TABS } from "../web/js/app/tabs";
import { S } from "../web/js/store";
import { reindex, search, warmSearch } from "../web/tv/data";
import { sampleCatalogue, timed } from "./sample";

/** Typed letter by letter: many hits, few hits, a mistyped word. */
const TYPED = ["montagne", "étoile voyage 41", "planette"];
const keystrokes = TYPED.flatMap((text) => [...text].map((_, i) => text.slice(0, i + 1)));

/** Milliseconds of each letter over 100,000 titles, in the PC's list and in the television's search. */
export async function searchTimes(): Promise<{ pc: number[]; tv: number[] }> {
  S.srcs = ["a", "b"].map((id) => ({ id, kind: "xt", name: id, at: 0 }));
  provide({ kids: () => false, lockActive: () => false, origHits: () => new Set() });
  TABS.push(...tabs);
  st.tab = "film";
  setCatalogue(sampleCatalogue(0, 100_000, 0));
  list();
  const pc = keystrokes.map((text) => {
    st.q = text;
    return timed(list);
  });
  reindex();
  await warmSearch(async () => {});
  return { pc, tv: keystrokes.map((text) => timed(() => search(text))) };
}
