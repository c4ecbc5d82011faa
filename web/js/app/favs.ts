import { dateFavs } from "../../common/marks/favourites";
import { tell } from "../changes";
import { LATER, titleOfList } from "../lib/later";
import { gestureAt, S, save } from "../store";
import type { FavList, ItemId } from "../types/catalog";
import type { MenuPlace } from "../types/ctx";
import { ask, pop, toast } from "../ui";
import { type GroupId, st } from "./state";

const NAME_MAX = 40;

/** The name of a list as typed, as it is kept. */
const listName = (text: string): string => text.trim().slice(0, NAME_MAX);

const idsOf = (list: string): ItemId[] | undefined =>
  list ? S.lists.find((l) => l.id === list)?.ids : S.fav;

let all: { from: unknown[]; ids: Set<ItemId> } = { from: [], ids: new Set() };

/** Every favourite, in whatever list. The same set until one of the lists changes. */
export function favAll(): Set<ItemId> {
  const from: unknown[] = [S.fav, S.fav.length];
  for (const { ids } of S.lists) from.push(ids, ids.length);
  if (from.length !== all.from.length || from.some((part, i) => part !== all.from[i]))
    all = { from, ids: new Set([...S.fav, ...S.lists.flatMap((l) => l.ids)]) };
  return all.ids;
}

/** The ids in a view of the favourites: "F:" the main ones, "F:" and an id those of a list, else all. */
export const favSetFor = (view: GroupId): ReadonlySet<ItemId> =>
  view.startsWith("F:") ? new Set(idsOf(view.slice(2))) : favAll();

/** The personal list that is open among the favourites. */
export const openList = (): FavList | undefined =>
  st.tab === "fav" ? S.lists.find((l) => st.grp === `F:${l.id}`) : undefined;

/** Puts a list in another order: the open one, or the main favourites where there is none. */
export function setOrder(ids: ItemId[], list: FavList | null | undefined = openList()): void {
  if (list) Object.assign(list, { ids, moved: 1 });
  else Object.assign(S, { fav: ids, favOrd: gestureAt(S.favOrd) });
}

/** The empty text is the main favourites. */
export const inList = (id: ItemId, list: string): boolean => !!idsOf(list)?.includes(id);

/** Adds an item to a list or takes it out; `afterFav` tells of it. */
export function setInList(id: ItemId, list: string, on: boolean): void {
  const change = (ids: ItemId[]) => {
    if (!on) return ids.filter((x) => x !== id);
    if (ids.includes(id)) return ids;
    // The newest first where the home shows the first ones.
    return list === LATER ? [id, ...ids] : [...ids, id];
  };
  if (list) {
    const personal = S.lists.find((l) => l.id === list);
    if (personal) personal.ids = change(personal.ids);
    return;
  }
  S.fav = change(S.fav);
  const at = dateFavs(S.favAt, S.favDel)(id);
  S.favAt ??= {};
  S.favDel ??= {};
  if (on) {
    S.favAt[id] = at;
    delete S.favDel[id];
  } else S.favDel[id] = at;
}

/** After a change of an item's lists: saves it, and says so. */
export function afterFav(id: ItemId, message?: string): void {
  save();
  tell("fav");
  toast(message ?? (favAll().has(id) ? "Ajouté aux favoris" : "Retiré des favoris"), "ok");
}

/** Takes items out of the open list, or out of all where all favourites are shown. The answer puts them back in place. */
export function takeOut(ids: readonly ItemId[]): () => void {
  const who = S.prof;
  const open = st.grp.startsWith("F:") ? [st.grp.slice(2)] : ["", ...S.lists.map((l) => l.id)];
  const were = open.map((list) => ({ list, before: idsOf(list) ?? [] }));
  for (const { list, before } of were)
    for (const id of ids) if (before.includes(id)) setInList(id, list, false);
  changed();
  return () => {
    if (who !== S.prof) return;
    for (const { list, before } of were) {
      const gone = ids.filter((id) => before.includes(id) && !inList(id, list));
      const personal = S.lists.find((l) => l.id === list);
      if (!gone.length || (list && !personal)) continue;
      for (const id of gone) setInList(id, list, true);
      const now = new Set(idsOf(list));
      const order = [...new Set([...before.filter((id) => now.has(id)), ...now])];
      // Nobody chose another order: one that was chosen on another device still holds.
      if (personal) setOrder(order, personal);
      else S.fav = order;
    }
    changed();
  };
}

function toggle(id: ItemId, list: string): void {
  setInList(id, list, !inList(id, list));
  afterFav(id);
}

/** The star of an item: with personal lists, it asks which. */
export function toggleFav(id: ItemId, anchor?: Element | null): void {
  if (S.lists.length) favMenu(id, anchor ? { anchor } : undefined);
  else toggle(id, "");
}

/** The menu of the lists that an item can be in. */
export function favMenu(id: ItemId, place?: MenuPlace): void {
  const entry = (list: string, label: string) => ({
    label,
    icon: list ? "list" : "star",
    on: inList(id, list),
    fn: () => toggle(id, list),
  });
  pop(
    [
      { hdr: "Listes de favoris" },
      entry("", "Favoris"),
      ...S.lists.map((l) => entry(l.id, titleOfList(l))),
      { sep: true },
      {
        label: "Nouvelle liste…",
        icon: "plus",
        async fn() {
          const list = await newList();
          if (list) toggle(id, list.id);
        },
      },
    ],
    place,
  );
}

export async function newList(): Promise<FavList | null> {
  const answer = await ask({
    title: "Nouvelle liste de favoris",
    value: "",
    ok: "Créer",
    ph: "Ex. : Sport, Enfants, Soirée…",
  });
  const name = listName(answer ?? "");
  if (!name) return null;
  const list: FavList = { id: `l${Date.now().toString(36)}`, name, ids: [] };
  S.lists = [...S.lists, list];
  changed();
  return list;
}

export async function renameList(id: string): Promise<void> {
  const find = () => S.lists.find((l) => l.id === id);
  const before = find();
  if (!before) return;
  const answer = await ask({ title: "Renommer la liste", value: before.name, ok: "Renommer" });
  const name = listName(answer ?? "");
  // Other devices may have changed the lists meanwhile.
  const list = find();
  if (!name || !list) return;
  list.name = name;
  changed();
}

export function deleteList(id: string): void {
  S.lists = S.lists.filter((l) => l.id !== id);
  if (st.grp === `F:${id}`) st.grp = "*";
  changed();
}

function changed(): void {
  save();
  tell("fav");
}
