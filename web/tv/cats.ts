/*
 * Lets the user hide, show, rename and move categories, and hide single items or bring them back.
 * Menus and tick lists gather the choice, the setters of the data module store it, and a toast
 * tells the outcome. The tick lists work on a set in memory and store their result after they
 * close. Where the short list of a start isn't enough, the full catalogue is loaded first, and
 * only then are the categories or items read.
 */
import { isShared } from "../common/people/account";
import { tell } from "../js/changes";
import { fitting } from "../js/lib/lookup";
import { spelt } from "../js/lib/names";
import { finish } from "../js/lib/steps";
import { twins } from "../js/lib/synckeys";
import { traceOf } from "../js/lib/trace";
import { gestureAt } from "../js/store";
import type { CatalogItem, ItemType } from "../js/types/catalog";
import { count, s } from "../js/util";
import { C } from "./ctx";
import {
  type Category,
  D,
  groupLabel,
  groupNamed,
  hiddenGroups,
  hiddenItems,
  itemKey,
  moveGroup,
  nameOf,
  opt,
  S,
  saveNow,
  setHidden,
  setHiddenItems,
  setOpt,
} from "./data";
import { tickList } from "./pick";
import { type ChoiceItem, choose, input, toast } from "./ui";

/* What the user no longer wants to see, on all his devices, and how he finds it again. */

export const TYPES: Record<ItemType, string> = { live: "Direct", film: "Films", serie: "Séries" };
const KINDS: Record<ItemType, string> = { live: "Chaîne", film: "Film", serie: "Série" };

/** Hidden categories that the sources have. The names of others are kept: they may come back. */
export function hiddenCount(type: ItemType): number {
  // Counts from the categories present, not from the stored names: with three names stored and one
  // of them still in the sources, the result is 1.
  const hidden = new Set(hiddenGroups(type));
  return D.groupsAll[type].filter(({ name }) => hidden.has(name)).length;
}

// One category

async function rename(name: string, label: string): Promise<void> {
  // Category names come from the sources, so one like « constructor » must not find what every
  // object inherits. It is a function because the entry is read again after the field closes, when
  // it may have changed.
  const given = () => (Object.hasOwn(opt("gGrenK"), name) ? opt("gGrenK")[name] : undefined);
  // An entry whose name is empty counts as none, so the field then starts with the label.
  const own = given()?.[0] || label;
  const typed = (await input({ label: `Nouveau nom de « ${label} »`, value: own }))?.trim();
  // Undefined means that the field was cancelled. An unchanged name is not stored either, so it
  // gets no new time stamp.
  if (typed === undefined || typed === own) return;
  // Stores a copy of the record with this one entry replaced. An emptied field is kept as an empty
  // name with its stamp, not removed, and groupLabel then gives the original name. A name of 70
  // characters is cut to 60.
  void setOpt("gGrenK", { ...opt("gGrenK"), [name]: [typed.slice(0, 60), gestureAt(given()?.[1])] });
  saveNow();
  tell("catalogue");
  C.syncSoon?.(1500);
  toast(
    typed
      ? `Catégorie renommée « ${typed} »${isShared() ? " (sur tous vos appareils)" : ""}`
      : "Nom d'origine rétabli",
    "ok",
  );
}

/** Shows every hidden category again: of one type, or of all. */
export function showAll(types: readonly ItemType[]): void {
  // Passes the whole stored list, including names that the sources no longer have and that
  // hiddenCount leaves out. A type with nothing hidden is not written.
  for (const type of types) if (hiddenGroups(type).length) void setHidden(type, hiddenGroups(type), false);
  toast("Toutes les catégories sont de nouveau affichées", "ok");
}

/** What can be done with a category. The entries that a screen adds itself, whose ids begin with "@", have fewer. */
export async function catMenu(type: ItemType, category?: { id: string; name: string }): Promise<void> {
  // Without a category the id is "@", so the menu has only the entries about categories in
  // general.
  const { id = "@", name: label = "Catégories" } = category ?? {};
  // Returns the action instead of doing it, so that nothing moves before the entry is chosen.
  const move = (to: Parameters<typeof moveGroup>[2]) => async () => {
    // The short list of a start has few categories: they would all go before the others.
    if (D.quick) await D.loadFull?.();
    // A false result means that nothing moved, and the direction asked for tells which end was
    // reached.
    if (moveGroup(type, id, to))
      toast(`« ${label} » déplacée${isShared() ? " (ordre commun à vos appareils)" : ""}`, "ok");
    else if (to === -1 || to === "first") toast(`« ${label} » est déjà en premier`, "info");
    else toast(`« ${label} » est déjà en dernier`, "info");
  };
  const hide = () => {
    void setHidden(type, [id], true);
    toast(`« ${label} » masquée · OK maintenu › Gérer les catégories pour la réafficher`, "ok", 5000);
  };
  const own: ChoiceItem<() => unknown>[] = [
    {
      l: "Masquer cette catégorie",
      d: "Elle disparaît de toute l'application (réversible)",
      icon: "eyeoff",
      v: hide,
    },
    {
      l: "Renommer…",
      d: isShared() ? "Sur tous vos appareils (nom vide : nom d'origine)" : "Nom vide : nom d'origine",
      icon: "edit",
      v: () => rename(id, label),
    },
    { l: "Monter", icon: "up", v: move(-1) },
    { l: "Descendre", icon: "down", v: move(1) },
    { l: "Mettre en premier", icon: "sort", v: move("first") },
    { l: "Mettre en dernier", icon: "sort", v: move("last") },
  ];
  const hidden = hiddenCount(type);
  const act = await choose(
    label,
    [
      ...(id.startsWith("@") ? [] : own),
      {
        l: "Gérer les catégories…",
        d: "Masquer ou réafficher plusieurs catégories d'un coup",
        icon: "layers",
        v: () => manageCats(type),
      },
      ...(hidden
        ? [{ l: `Réafficher les catégories masquées (${hidden})`, icon: "eye", v: () => showAll([type]) }]
        : []),
    ],
    undefined,
    id.startsWith("@") ? {} : { own: true },
  );
  // The values of the entries are functions: the chosen one runs after the menu has closed, and
  // leaving the menu without a choice runs nothing. Awaiting it makes the promise of the menu
  // cover a rename or a whole list as well.
  await act?.();
}

// Many categories

/** Has the user hide and show categories of one type, many at once if he likes. */
export async function manageCats(type: ItemType): Promise<void> {
  if (D.quick) await D.loadFull?.();
  const all = D.groupsAll[type];
  // Holds names, some perhaps without a category, whereas the set below holds the category objects
  // themselves. The rows must therefore stay the same objects as in this list until the end, or
  // their ticks would be lost.
  const before = new Set(hiddenGroups(type));
  const shown = new Set(all.filter((g) => !before.has(g.name)));
  let q = "";
  const found = (): readonly Category[] => {
    const text = spelt(q);
    // Joins the user's name and the original one, so a renamed category is found by either. Both
    // sides go through spelt: « cinema fr » finds « FR | Cinéma ».
    const title = ({ name }: Category) => ({ n: `${spelt(groupLabel(name))}\n${spelt(name)}` });
    return text ? finish(fitting(all, text, title)) : all;
  };
  const status = (rows: number): string => {
    // Counted over all categories, whatever the filter: with 6 categories, 3 of them ticked and 2
    // rows in sight, it reads 3 shown, 3 hidden, 2 found.
    const hidden = all.length - shown.size;
    const filter = q && ` · filtre « ${q} » : ${rows} catégorie${s(rows)}`;
    return `${shown.size} affichée${s(shown.size)} · ${hidden} masquée${s(hidden)}${filter}`;
  };

  // Kept outside the list because the status line is defined before the list object exists; the
  // filter button updates it.
  let rows = all.length;
  await tickList(
    shown,
    {
      title: `Catégories – ${TYPES[type]}`,
      icon: "layers",
      text: "OK sur une catégorie : l'afficher ou la masquer. Pour en traiter plusieurs d'un coup : « Filtrer » (ex. NETHERLANDS), puis « Tout masquer ».",
      items: all,
      label: (g) => groupLabel(g.name),
      own: true,
      sub: (g) => `${count(g.items.length)} élément${s(g.items.length)}`,
      on: "Affichée",
      off: "Masquée",
      status: () => status(rows),
    },
    (list, end) => {
      /** Does the same to every category that the filter lets through. */
      const each = (act: (g: Category) => unknown) => () => {
        // list.shown holds the rows that the filter leaves, while shown holds the categories that
        // are ticked. Those outside the filter keep their state.
        for (const g of list.shown) act(g);
        list.redraw();
      };
      return [
        {
          l: () => (q ? `Filtre : ${q}` : "Filtrer"),
          icon: "search",
          async ok() {
            const typed = await input({
              label: "Filtrer les catégories (vide = toutes)",
              type: "search",
              value: q,
            });
            // A cancelled field keeps the present filter; an empty answer removes it.
            if (typed === null) return;
            q = typed.trim();
            list.shown = found();
            rows = list.shown.length;
            list.redraw(true);
            list.enter();
          },
        },
        { l: () => "Tout afficher", icon: "eye", ok: each((g) => shown.add(g)) },
        { l: () => "Tout masquer", icon: "eyeoff", ok: each((g) => shown.delete(g)) },
        { l: () => "Inverser", icon: "refresh", ok: each((g) => shown.delete(g) || shown.add(g)) },
        { l: () => "Terminé", icon: "check", pri: true, ok: () => end() },
      ];
    },
  );

  // Gives what changed in one direction: false for categories that were visible and are now
  // unticked, true for hidden ones that are now ticked. One hidden before and still unticked is in
  // neither list, and names without a category stay stored as they were.
  const names = (now: boolean) =>
    all.filter((g) => shown.has(g) === now && before.has(g.name) === now).map((g) => g.name);
  const [hide, show] = [names(false), names(true)];
  // Both changes start before the count below, which must already include them. A direction
  // without changes leaves a 0, which Promise.all accepts.
  const lists = [hide.length && setHidden(type, hide, true), show.length && setHidden(type, show, false)];
  const n = hiddenCount(type);
  if (hide.length + show.length) toast(`${TYPES[type]} : ${n} catégorie${s(n)} masquée${s(n)}`, "ok");
  await Promise.all(lists);
}

// Single items

let counted = { isOf: traceOf(D.full, S.tvHidK), n: 0 };

/** Hidden items that the enabled sources have. */
export function hiddenItemCount(): number {
  const of = [D.full, S.tvHidK];
  // The count is kept until the catalogue or the list of hidden keys changes, so asking again
  // doesn't go through the items each time.
  if (!counted.isOf(...of)) counted = { isOf: traceOf(...of), n: hiddenItems().length };
  return counted.n;
}

/** With the versions that it stands for: else the next one would take its place. */
export function hideItem(c: CatalogItem): Promise<void> {
  // One among the favourites may stand for nothing else.
  const others = D.front.has(c.id)
    ? []
    : [...(opt("merge") === "hide" ? (c._dups ?? []) : []), ...(c._alts ?? [])];
  // Counts further copies without the item itself, hence the + 1 in the message: 1 more means 2
  // copies.
  const more = twins([c, ...others], D.full, itemKey);
  // Not awaited here, so the message appears at once; the promise goes to the caller, who can wait
  // for it.
  const lists = setHiddenItems([c, ...others], true);
  toast(
    more
      ? `« ${nameOf(c)} » existe en ${more + 1} exemplaires : tous sont masqués · Réglages › Contenu › Éléments masqués pour les réafficher`
      : `« ${nameOf(c)} » masqué${c.type === "film" ? "" : "e"}${isShared() ? " sur tous vos appareils" : ""} · Réglages › Contenu › Éléments masqués pour ${c.type === "film" ? "le" : "la"} réafficher`,
    "ok",
    6000,
  );
  return lists;
}

/** Lists what was hidden one by one, to be shown again. */
export async function manageHiddenItems(): Promise<void> {
  if (D.quick) await D.loadFull?.();
  const items = hiddenItems();
  const n = items.length;
  if (!n) return toast("Aucun élément masqué", "info");
  const ticked = new Set<CatalogItem>();
  const chosen = await tickList<CatalogItem, CatalogItem[]>(
    ticked,
    {
      title: "Éléments masqués",
      icon: "eyeoff",
      text: "Chaînes, films et séries masqués (sur cet appareil ou sur un autre de votre compte). OK : cocher ceux à réafficher.",
      items,
      label: nameOf,
      own: true,
      // An item without a type is a live channel.
      sub: (c) => `${KINDS[c.type ?? "live"]} · ${groupNamed(c)}`,
      on: "À réafficher",
      off: "Masqué",
      status: () => `${n} élément${s(n)} masqué${s(n)} · ${ticked.size} sélectionné${s(ticked.size)}`,
    },
    (list, end) => [
      {
        l: () => (ticked.size === n ? "Tout désélectionner" : "Tout sélectionner"),
        icon: "check",
        ok() {
          // The same test chooses the label, so the button does what it says: with 2 of 3 ticked
          // it ticks the third, and pressed again it clears all.
          if (ticked.size === n) ticked.clear();
          else for (const c of items) ticked.add(c);
          list.redraw();
        },
      },
      {
        l: () => (ticked.size ? `Réafficher (${ticked.size})` : "Réafficher"),
        icon: "eye",
        pri: true,
        ok() {
          // Ends with a copy of the ticks as an array. With nothing ticked the list stays open and
          // the focus returns to the rows.
          if (ticked.size) return end([...ticked]);
          toast("Cochez d'abord les éléments à réafficher", "warn");
          list.enter();
        },
      },
      { l: () => "Fermer", icon: "x", ok: () => end() },
    ],
  );
  // Closing gives no list, so ticks that were not confirmed change nothing.
  if (!chosen) return;
  const lists = setHiddenItems(chosen, false);
  const [one] = chosen;
  toast(
    chosen.length > 1
      ? `${chosen.length} éléments réaffichés`
      : `« ${nameOf(one)} » réaffiché${one?.type === "film" ? "" : "e"}`,
    "ok",
  );
  await lists;
}
