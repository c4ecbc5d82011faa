import type { CatalogItem } from "../../js/types/catalog";
import { C } from "../ctx";
import { favs, nameOf, S, save, saveNow } from "../data";
import { type ChoiceItem, choose, input, toast } from "../ui";

/** Moves a channel among the favourites, as often as the user likes. */
export async function favMove(c: CatalogItem): Promise<void> {
  let again: string | undefined;
  for (;;) {
    const list = favs("live");
    const i = list.findIndex((f) => f.id === c.id);
    if (i < 0) return;
    const last = list.length - 1;
    const moves: ChoiceItem<number>[] = [];
    if (i > 0) moves.push({ l: "Monter", v: i - 1 }, { l: "En premier", v: 0 });
    if (i < last) moves.push({ l: "Descendre", v: i + 1 }, { l: "En dernier", v: last });
    // A second OK goes on in the same direction, and at its end it ends.
    const same = moves.findIndex((m) => m.l === again);
    const at = !again ? 0 : same < 0 ? moves.length : same;
    const to = await choose(
      `${nameOf(c)} · position ${i + 1} sur ${list.length}`,
      [...moves, { l: "Terminé", icon: "check", v: -1 }],
      undefined,
      { at },
    );
    if (to === undefined || to < 0) return C.changed();
    again = moves.find((m) => m.v === to)?.l;
    const target = list[to]!.id;
    // What isn't a visible channel keeps its place.
    const ids = S.fav.filter((id) => id !== c.id);
    ids.splice(ids.indexOf(target) + (to > i ? 1 : 0), 0, c.id);
    S.fav = ids;
    save();
    C.syncSoon?.(2500);
  }
}

/** Gives an item a name of the user's own. An empty one brings the provider's back. */
export async function renameItem(c: CatalogItem): Promise<void> {
  const own = Object.hasOwn(S.ren, c.id) ? S.ren[c.id] : undefined;
  const text = await input({ label: "Nouveau nom (vide : nom d'origine)", value: own || nameOf(c) });
  if (text === null) return;
  const name = text.trim().slice(0, 80);
  const { [c.id]: _, ...others } = S.ren;
  const custom = name !== "" && name !== c.name;
  S.ren = custom ? { ...others, [c.id]: name } : others;
  saveNow();
  C.changed(true);
  C.syncSoon?.(2500);
  toast(custom ? `Renommé : ${name}` : "Nom d'origine rétabli", "ok");
}
