import type { FavList, ItemId } from "../types/catalog";
import { asIs } from "./translate";

/** "Watch later" is the personal list with this id, whatever name the user gave it. */
export const LATER = "later";
const LATER_NAME = "À voir plus tard";

/** What a list is called on the screen: by the user, or by us. */
export const titleOfList = ({ id, name }: FavList): string =>
  id === LATER && name === LATER_NAME ? name : asIs(name);

interface Lists {
  lists: FavList[];
}

const find = (S: Lists): FavList | undefined => S.lists.find((list) => list.id === LATER);

export const inLater = (S: Lists, id: ItemId): boolean => !!find(S)?.ids.includes(id);

/** Newest first. */
export const laterIds = (S: Lists): ItemId[] => [...(find(S)?.ids ?? [])];

/** True when the title was added. The caller saves. */
export function toggleLater(S: Lists, id: ItemId): boolean {
  let list = find(S);
  if (!list) {
    list = { id: LATER, name: LATER_NAME, ids: [] };
    S.lists = [list, ...S.lists];
  }
  const added = !list.ids.includes(id);
  list.ids = added ? [id, ...list.ids] : list.ids.filter((other) => other !== id);
  return added;
}
