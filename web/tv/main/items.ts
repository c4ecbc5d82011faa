import { tell } from "../../js/changes";
import { titleFinder } from "../../js/lib/epg";
import { type Move, moveFav } from "../../js/lib/itemrules";
import { toggleLater } from "../../js/lib/later";
import { asIs } from "../../js/lib/translate";
import { gestureAt } from "../../js/store";
import type { CatalogItem } from "../../js/types/catalog";
import { C } from "../ctx";
import {
  D,
  epgCandidates,
  epgMapOf,
  favs,
  groupNamed,
  liveUrls,
  nameOf,
  nowOf,
  opt,
  S,
  save,
  saveNow,
  setEpgMap,
  setOpt,
  toggleFav,
} from "../data";
import { kids } from "../profiles";
import { type ChoiceItem, choose, input, toast } from "../ui";

/* What menus and sheets do with an item. Each says what it changed, and tells the user. */

export function favourite({ id }: CatalogItem): void {
  toast(toggleFav(id) ? "Ajouté aux favoris" : "Retiré des favoris", "ok");
}

export function later({ id }: CatalogItem): void {
  const added = toggleLater(S, id);
  save();
  tell("lists");
  toast(added ? "Ajouté à « À voir plus tard »" : "Retiré de « À voir plus tard »", "ok");
}

/** Moves a channel among the favourites, as often as the user likes. */
export async function favMove(c: CatalogItem): Promise<void> {
  let again: string | undefined;
  for (;;) {
    const shown = favs("live").map((f) => f.id);
    const i = shown.indexOf(c.id);
    if (i < 0) return;
    const moves: ChoiceItem<Move | "">[] = [];
    if (i > 0) moves.push({ l: "Monter", v: "up" }, { l: "En premier", v: "first" });
    if (i < shown.length - 1) moves.push({ l: "Descendre", v: "down" }, { l: "En dernier", v: "last" });
    // A second OK goes on in the same direction, and at its end it ends.
    const same = moves.findIndex((m) => m.l === again);
    const at = !again ? 0 : same < 0 ? moves.length : same;
    const to = await choose(
      `${asIs(nameOf(c))} · position ${i + 1} sur ${shown.length}`,
      [...moves, { l: "Terminé", icon: "check", v: "" as const }],
      undefined,
      { at },
    );
    if (!to) return;
    again = moves.find((m) => m.v === to)?.l;
    S.fav = moveFav(S.fav, shown, c.id, to) ?? S.fav;
    void setOpt("gFavOrd", gestureAt(opt("gFavOrd")));
    tell("fav");
    C.syncSoon?.(2500);
  }
}

/** Gives an item a name of the user's own. An empty one brings the provider's back. */
export async function renameItem(c: CatalogItem): Promise<void> {
  const own = Object.hasOwn(S.ren, c.id) ? S.ren[c.id] : undefined;
  const before = own || nameOf(c);
  const text = await input({ label: "Nouveau nom (vide : nom d'origine)", value: before });
  // Kept, the same name would outlast those that the provider gives later.
  if (text === null || text.trim() === before.trim()) return;
  const name = text.trim().slice(0, 80);
  const { [c.id]: _, ...others } = S.ren;
  const custom = name !== "" && name !== c.name;
  S.ren = custom ? { ...others, [c.id]: name } : others;
  saveNow();
  tell("catalogue");
  C.syncSoon?.(2500);
  toast(custom ? `Renommé : ${name}` : "Nom d'origine rétabli", "ok");
}

/** Whether a programme is announced to who follows `name`. A name too short to be looked for still ends itself. */
const announces = (name: string, title: string): boolean => name === title || !!titleFinder(name)?.(title);

export const followed = (title: string): boolean => opt("progFav").some((name) => announces(name, title));

/** Follows a programme by its title, or no longer anything that has it announced. */
export function follow(title: string): void {
  const on = followed(title);
  const others = opt("progFav").filter((name) => !announces(name, title));
  void setOpt("progFav", on ? others : [title, ...others].slice(0, 30));
  C.syncSoon?.(1500);
  const said = on
    ? `Vous ne suivez plus « ${title} »`
    : `Vous serez prévenu à chaque diffusion de « ${title} »`;
  toast(said, "ok", 4000);
}

/** Plays the version of a channel that the user chooses. */
export async function versions(c: CatalogItem): Promise<void> {
  const chosen = await choose(
    `Version de « ${nameOf(c)} »`,
    [c, ...(c._dups ?? [])].map((v) => ({
      l: v.name,
      own: true,
      d: groupNamed(v),
      icon: v === c ? "check" : "play",
      v,
    })),
  );
  if (chosen) C.playLive(chosen, [chosen]);
}

/** Ties a channel to a channel of the guide by hand. */
export async function associate(c: CatalogItem): Promise<void> {
  if (!Object.keys(D.E).length) return toast("Chargez d'abord le guide (Réglages › Guide TV)", "warn");
  const text = (await input({ label: "Nom de la chaîne dans le guide", value: nameOf(c) }))?.trim();
  if (!text) return;
  const found = epgCandidates(text);
  const linked = epgMapOf(c);
  if (!found.length) {
    toast(`Aucune chaîne du guide ne correspond à « ${text} »`, "warn");
    if (!linked) return;
    // First the tie as it is: a key that is pressed twice takes nothing back.
    found.push({ key: linked, label: nameOf(c), now: nowOf(c)?.t ?? "" });
  }
  const items: ChoiceItem<string>[] = found.map(({ key, label, now }) => ({
    l: label,
    own: true,
    d: now,
    icon: key === linked ? "check" : "cal",
    v: key,
  }));
  if (linked) items.push({ l: "Retirer l'association", icon: "x", v: "" });
  const key = await choose(`Guide pour « ${nameOf(c)} »`, items);
  if (key === undefined) return;
  void setEpgMap(c, key);
  toast(key ? "Programme associé" : "Association retirée", "ok");
}

/**
 * The address that another player can open. A portal's reference means nothing to it, and it would know nothing of a
 * child's limits.
 */
export function outside(c: CatalogItem): string {
  const [url] = liveUrls(c);
  return globalThis.ext && !kids() && c.type !== "serie" && !url.startsWith("stalker:") ? url : "";
}

export async function openOutside(c: CatalogItem): Promise<void> {
  try {
    if (!(await globalThis.ext?.(outside(c))))
      return toast("Aucun autre lecteur installé (VLC, MX Player…)", "warn");
    // Two players would need two connections.
    C.previewStop(true);
  } catch {
    toast("Ce flux ne peut pas s'ouvrir dans un autre lecteur", "warn");
  }
}
