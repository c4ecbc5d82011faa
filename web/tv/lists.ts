/*
 * Keeps the personal lists in `S.lists` and the list "Famille" in an option, and offers one menu
 * to put an item into them or take it out. Each choice carries a function that changes the state
 * and returns the sentence to show. When it returns undefined, or nothing was chosen, `listMenu`
 * neither saves nor tells other code.
 */
import { tell } from "../js/changes";
import { LATER, titleOfList } from "../js/lib/later";
import type { CatalogItem, FavList, ItemId } from "../js/types/catalog";
import { opt, S, save, setOpt } from "./data";
import { shownItems } from "./data/personal";
import { type ChoiceItem, choose, input, toast } from "./ui";

// Runs once on import, so that the code below can rely on an array even if the state held none.
if (!Array.isArray(S.lists)) S.lists = [];

/** The personal lists. */
export const lists = (): FavList[] => S.lists;
/**
 * Ids without an item to show are left out, so this can be shorter than `list.ids`.
 */
export const listItems = (list: FavList): CatalogItem[] => shownItems(list.ids);

/** The list "Famille". */
export const famIds = (): readonly ItemId[] => opt("famIds");
export const famItems = (): CatalogItem[] => shownItems(famIds());

const toggled = (ids: readonly ItemId[], id: ItemId): ItemId[] =>
  ids.includes(id) ? ids.filter((other) => other !== id) : [...ids, id];

const offer = (inside: boolean, name: string): string =>
  inside ? `Retirer de « ${name} »` : `Ajouter à « ${name} »`;

function family(id: ItemId): string {
  const inside = famIds().includes(id);
  const others = famIds().filter((other) => other !== id);
  // The newest comes first and 200 is the limit: with 200 others, the new id takes the first place
  // and the last one drops out.
  void setOpt("famIds", inside ? others : [id, ...others].slice(0, 200));
  return inside ? "Retiré de « Famille »" : "Ajouté à « Famille » (visible par tous les profils)";
}

async function create(id: ItemId): Promise<string | undefined> {
  const name = (await input({ label: "Nom de la nouvelle liste" }))?.trim();
  // A cancelled question and a name of nothing but spaces both end here, with nothing changed.
  if (!name) return undefined;
  S.lists = [...S.lists, { id: `l${Date.now().toString(36)}`, name: name.slice(0, 40), ids: [id] }];
  return `Liste « ${name} » créée`;
}

function toggle(listId: string, id: ItemId): string | undefined {
  // Other devices may have changed the lists while the menu was open.
  const list = S.lists.find((l) => l.id === listId);
  if (!list) return undefined;
  const inside = list.ids.includes(id);
  // `LATER` takes new items at the front, other lists at the end: adding c to [a, b] gives [c, a,
  // b] there and [a, b, c] elsewhere.
  list.ids = !inside && listId === LATER ? [id, ...list.ids] : toggled(list.ids, id);
  const name = titleOfList(list);
  return inside ? `Retiré de « ${name} »` : `Ajouté à « ${name} »`;
}

/** Puts an item into the user's lists, or takes it out of them. */
export async function listMenu({ id }: CatalogItem): Promise<void> {
  const entries: ChoiceItem<() => string | undefined | Promise<string | undefined>>[] = [
    ...S.lists.map((list) => {
      const { length } = listItems(list);
      return {
        l: offer(list.ids.includes(id), titleOfList(list)),
        d: `${length} élément${length > 1 ? "s" : ""}`,
        // Passes the id and not `list`, which may no longer be part of `S.lists` when the choice
        // is made.
        v: () => toggle(list.id, id),
      };
    }),
    {
      l: offer(famIds().includes(id), "Famille"),
      d: "Liste commune à tous les profils",
      v: () => family(id),
    },
    { l: "Nouvelle liste…", d: "La créer et y ajouter cet élément", v: () => create(id) },
  ];
  // The inner await gives the chosen function, if any; the outer one waits for its sentence, as
  // `create` asks for a name first.
  const said = await (await choose("Mes listes", entries))?.();
  if (!said) return;
  save();
  tell("fav");
  toast(said, "ok");
}
