import { ctx } from "../web/js/app/ctx";
import "../web/js/app/catalog";
import "../web/js/app/favs";
import "../web/js/app/groups";
import "../web/js/app/list";
import { chChanged, st, touch } from "../web/js/app/state";
import { S } from "../web/js/store";
import { reindex, search, warmSearch } from "../web/tv/data";
import { sampleCatalogue, timed } from "./sample";

/** Typed letter by letter: many hits, few hits, a mistyped word. */
const TYPED = ["montagne", "étoile voyage 41", "planette"];
const keystrokes = TYPED.flatMap((text) => [...text].map((_, i) => text.slice(0, i + 1)));

/** Milliseconds of each letter over 100,000 titles, in the PC's list and in the television's search. */
export async function searchTimes(): Promise<{ pc: number[]; tv: number[] }> {
  S.srcs = ["a", "b"].map((id) => ({ id, kind: "xt", name: id, at: 0 }));
  S.ch = sampleCatalogue(0, 100_000, 0);
  st.tab = "film";
  touch();
  chChanged();
  ctx.list();
  const pc = keystrokes.map((text) => {
    st.q = text;
    return timed(ctx.list);
  });
  reindex();
  await warmSearch(async () => {});
  return { pc, tv: keystrokes.map((text) => timed(() => search(text))) };
}
