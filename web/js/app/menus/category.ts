/*
 * Opens the menu of a category or of a list of favourites and carries out what is chosen in it.
 * `groupMenu` picks one of two tables by the tab that is shown, and the id of the row is what the
 * table's functions receive. The lines that change a category go through `free`, which may wait
 * for the PIN and hands on the listing as it was at the click. Hiding and renaming end with
 * `commit`, which comes after the change to the state.
 */
import { isShared } from "../../../common/people/account";
import { tell } from "../../changes";
import { S } from "../../store";
import type { MenuPlace } from "../../types/ctx";
import type { TabList } from "../../types/feature";
import { ask, toast } from "../../ui";
import { lockedGroup } from "../catalog";
import { catLabel, hgK } from "../categories";
import { later } from "../ctx";
import { deleteList, renameList } from "../favs";
import { type MenuRow, openMenu } from "../menu";
import { openGroup } from "../nav";
import { renameGroup } from "../renames";
import { commit, type GroupId, isFixed, st } from "../state";
import { listing } from "../tabs";
import { confirmDel, delGroups, mayDelete, meant } from "../trash";

/* What can be done with a category, and with a list of favourites. */

const isTicked = (group: string): boolean => st.selG.has(group);
const isHidden = (group: string): boolean => S.hg.includes(hgK(group));

/** What is locked stays as it is until the PIN is given. By then another tab may be shown. */
const free = (act: (group: string, here?: TabList) => unknown) => async (group: string) => {
  const here = listing();
  // The PIN is asked for only when the lock is active and covers this category. If it is refused,
  // `act` isn't called.
  if (!(later.lockActive() && lockedGroup(group)) || (await later.unlock())) act(group, here);
};

const OPEN: MenuRow<GroupId> = { label: "Ouvrir", icon: "play", run: (id) => openGroup(st.tab, id) };

const CATEGORY: readonly MenuRow<string>[] = [
  OPEN,
  {
    when: () => st.edit,
    label: (g) => (isTicked(g) ? "Décocher" : "Cocher"),
    icon: "check",
    run: free(toggleG),
  },
  {
    label: (g) => (isHidden(g) ? "Afficher" : "Masquer"),
    icon: (g) => (isHidden(g) ? "eye" : "eyeoff"),
    run: free(toggleHidden),
  },
  { sep: true },
  { label: "Renommer…", icon: "edit", run: free(askName) },
  { label: "Supprimer", icon: "trash", cls: "dg2", run: free(deleteGroup) },
];

/**
 * The id of a list carries a prefix of two characters, which `slice(2)` drops: "F:ab" gives "ab".
 */
const LIST: readonly MenuRow<GroupId>[] = [
  OPEN,
  { label: "Renommer…", icon: "edit", run: (id) => renameList(id.slice(2)) },
  { label: "Supprimer la liste", icon: "trash", cls: "dg2", run: (id) => askDelete(id.slice(2)) },
];

/** Ticks a category in the edit mode, or takes the tick away. */
export function toggleG(group: string): void {
  // `delete` tells whether the tick was there, so one call both tests and removes.
  if (!st.selG.delete(group)) st.selG.add(group);
  tell("ticks");
}

function toggleHidden(group: string, here?: TabList): void {
  // The type comes from the listing at the click, so a wait for the PIN can't turn the key into
  // that of another tab.
  const key = hgK(group, here?.type);
  const hide = !S.hg.includes(key);
  // Either way a new array is assigned: with "a" and "b" hidden, toggling "a" leaves only "b".
  S.hg = hide ? [...S.hg, key] : S.hg.filter((k) => k !== key);
  commit();
  later.Sync.soon(2500);
  if (hide && !st.edit)
    toast(
      `« ${catLabel(group)} » masquée${isShared() ? " sur tous vos appareils" : ""} · Éditer › Restaurer pour la réafficher`,
      "ok",
    );
}

async function askName(group: string): Promise<void> {
  const answer = await ask({
    title: "Renommer la catégorie",
    msg: "Nom vide : nom d'origine",
    value: group,
    ok: "Renommer",
  });
  const name = answer?.trim();
  // Only a cancelled question gives `undefined`. An empty name must go on to `renameGroup`, so a
  // plain `!name` would not do.
  if (name === undefined || name === group) return;
  renameGroup(group, name);
  commit();
}

async function deleteGroup(group: string, here?: TabList): Promise<void> {
  const question = `Supprimer la catégorie « ${catLabel(group)} » ? Elle sera placée dans la corbeille.`;
  // Settled before the question, from the listing at the click, and not from what is shown once
  // the answer comes.
  const category = await meant([group], here);
  if (!(await mayDelete(question))) return;
  await delGroups(category);
  toast("Catégorie déplacée dans la corbeille", "ok");
}

async function askDelete(id: string): Promise<void> {
  const list = S.lists.find((l) => l.id === id);
  const question = `Supprimer la liste « ${list?.name} » ? (les éléments ne sont pas supprimés)`;
  // An id that matches no list ends here without a question.
  if (list && (await confirmDel(question))) deleteList(id);
}

/** Opens the menu of a row of the column. What isn't a category or a list has none. */
export function groupMenu(id: GroupId, place: MenuPlace): void {
  if (st.tab === "fav") {
    // At least one character must follow the prefix.
    if (/^F:./.test(id)) openMenu(LIST, id, place);
  } else if (!isFixed(id)) openMenu(CATEGORY, id, place);
}
