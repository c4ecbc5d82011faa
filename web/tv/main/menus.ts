/*
 * Builds the menu of a channel and that of a film or series from two tables of entries. An entry's
 * texts, icon and condition are fixed values or functions of the item and its current programme,
 * so the tables hold no state and are read afresh each time a menu opens. `open` keeps the entries
 * that apply, shows them, runs the chosen one and then lets the caller draw the item again if it
 * was marked. `installMenus` puts both menus on `C`, where the entries also find the features they
 * call.
 */
import { isShared } from "../../common/people/account";
import { canStartOver } from "../../js/lib/itemrules";
import { inLater } from "../../js/lib/later";
import { asIs } from "../../js/lib/translate";
import type { CatalogItem } from "../../js/types/catalog";
import type { Programme } from "../../js/types/guide";
import { hm, menuHead } from "../cards";
import { C } from "../ctx";
import { epgMapOf, favs, isFav, nameOf, nowOf, S, titleOf } from "../data";
import { listMenu } from "../lists";
import { PAGES_SEARCH_PROG } from "../pages/programme";
import { type ChooseOptions, choose } from "../ui";
import * as act from "./items";

declare module "../ctx" {
  interface TvCtx {
    /** What can be done with a channel, or with a film or series. `after` runs when the item looks different now. */
    liveMenu(c: CatalogItem, after?: () => void): Promise<void>;
    vodMenu(c: CatalogItem, after?: () => void): Promise<void>;

    /* Entries of features. What they change, they tell. */
    catMenu(type: string, category: { id: string; name: string; items: CatalogItem[] }): void;
    hideItem(c: CatalogItem): unknown;
    /** Programmes of one channel. */
    guide(c: CatalogItem): void;
    /** Tells the user when a followed programme starts. */
    sportTick(): void;
    inQueue(id: string): boolean;
    queueToggle(c: CatalogItem): void;
    /* Absent without a recorder. */
    recToggle?(c: CatalogItem, askLength: boolean): Promise<unknown>;
    recPlan?(c: CatalogItem): void;
    /* Absent where the host can't show several channels. */
    inMulti?(id: string): boolean;
    multiCount?(): number;
    multiToggle?(c: CatalogItem): unknown;
    multiOpen?(): void;
    multiClear?(): void;
  }
}

/** What an entry may go by: the item, and the programme that a channel shows. */
interface About {
  c: CatalogItem;
  /**
   * Null for a film or series. Entries that write `p!` rely on their own `when` having refused a
   * missing programme.
   */
  p: Programme | null;
}
type Text = string | ((of: About) => string);

interface Entry {
  label: Text;
  /** A line under the label. */
  more?: Text;
  icon: IconName | ((of: About) => IconName);
  /** Without it, the entry is always offered. */
  when?(of: About): unknown;
  /**
   * A returned promise is awaited before the item is drawn again, so an entry with `marks` should
   * return its work, not drop it.
   */
  run(of: About): unknown;
  /** The item looks different afterwards, and whoever shows it draws it again. */
  marks?: true;
}

const FAVOURITE: Entry = {
  label: ({ c }) => (isFav(c.id) ? "Retirer des favoris" : "Ajouter aux favoris"),
  icon: "star",
  run: ({ c }) => act.favourite(c),
  marks: true,
};
const LISTS: Entry = {
  label: "Mes listes…",
  more: "Ajouter à une liste ou en créer une",
  icon: "list",
  run: ({ c }) => listMenu(c),
  marks: true,
};
const OUTSIDE: Entry = {
  when: ({ c }) => act.outside(c),
  label: "Ouvrir dans un autre lecteur",
  icon: "ext",
  // `void` drops the result of the opening itself, so whatever `C.gate` does with its callback, it
  // gets nothing to wait for.
  run: ({ c }) => C.gate(() => void act.openOutside(c), c),
};
const RENAME: Entry = {
  label: "Renommer…",
  // A name of the user's own comes first, since the original one is then shown nowhere else in the
  // entry. `Object.hasOwn` keeps ids that match inherited property names from counting as renamed.
  more: ({ c }) =>
    Object.hasOwn(S.ren, c.id) ? `Nom d'origine : ${c.name}` : isShared() ? "Sur tous vos appareils" : "",
  icon: "edit",
  run: ({ c }) => act.renameItem(c),
  marks: true,
};
/**
 * Keyed by item type, with the demonstrative that agrees with each noun. An item without a type
 * counts as a channel.
 */
const HIDDEN = { live: "cette chaîne", film: "ce film", serie: "cette série" };
const HIDE: Entry = {
  label: ({ c }) => `Masquer ${HIDDEN[c.type ?? "live"]}`,
  more: () => (isShared() ? "Sur tous vos appareils · réversible" : "Réversible"),
  icon: "eyeoff",
  run: ({ c }) => C.hideItem(c),
  marks: true,
};

const recording = (c: CatalogItem): boolean => !!globalThis.__andRecOn?.(c.id);
/**
 * Without the host's multi-view the count is 0, so both entries that use this stay away. One
 * chosen channel isn't enough either; two are.
 */
const several = (): boolean => (C.multiCount?.() ?? 0) > 1;

/** The menu of a channel. */
const CHANNEL: readonly Entry[] = [
  { label: "Regarder", icon: "play", run: ({ c }) => C.playLive(c, [c]) },
  {
    when: ({ p }) => p?.t,
    label: ({ p }) => `${act.followed(p!.t) ? "Ne plus suivre" : "Suivre"} « ${p!.t} »`,
    more: "Prévenu à chaque diffusion, sur toutes vos chaînes",
    icon: "bell",
    run: ({ p }) => act.follow(p!.t),
  },
  {
    // Takes a null programme too; the label and `run` below use `p!` only once this has passed.
    when: ({ c, p }) => canStartOver(c, p),
    label: "Regarder depuis le début",
    more: ({ p }) => `${asIs(p!.t)} · commencé à ${hm(p!.s)}`,
    icon: "rewind",
    run: ({ c, p }) => C.playReplay(c, p!),
  },
  {
    when: ({ c }) => c._dups?.length,
    // The item itself is one of the versions: with two in `_dups`, the label says 3.
    label: ({ c }) => `Choisir la version (${c._dups!.length + 1})`,
    more: "HD, FHD, 4K ou autre abonnement",
    icon: "layers",
    run: ({ c }) => act.versions(c),
  },
  FAVOURITE,
  {
    // With a single favourite channel there is no order to change.
    when: ({ c }) => isFav(c.id) && favs("live").length > 1,
    label: "Déplacer dans mes favoris…",
    more: "Changer l'ordre des chaînes favorites",
    icon: "sort",
    run: ({ c }) => act.favMove(c),
    marks: true,
  },
  LISTS,
  {
    label: ({ c }) => (c.arch ? "Programme TV et replay" : "Programme TV de la chaîne"),
    more: ({ c }) => (c.arch ? "Revoir les émissions des derniers jours" : ""),
    icon: "cal",
    run: ({ c }) => C.guide(c),
  },
  {
    label: "Associer au guide…",
    more: ({ c }) =>
      epgMapOf(c) ? "Association choisie à la main" : "Si le programme affiché est absent ou faux",
    icon: "link",
    run: ({ c }) => act.associate(c),
  },
  {
    // Gives back the method itself, not a call of it: the entry is offered if a recorder has been
    // installed.
    when: () => C.recToggle,
    label: ({ c }) => (recording(c) ? "Arrêter l'enregistrement" : "Enregistrer maintenant"),
    icon: ({ c }) => (recording(c) ? "stop" : "rec"),
    run: ({ c }) => C.recToggle?.(c, true),
  },
  {
    when: () => C.recPlan,
    label: "Programmer un enregistrement",
    more: "Jour, heure et durée",
    icon: "clock",
    run: ({ c }) => C.recPlan?.(c),
  },
  OUTSIDE,
  {
    when: () => C.multiToggle,
    label: ({ c }) => (C.inMulti?.(c.id) ? "Retirer du multi-écran" : "Ajouter au multi-écran"),
    more: "2 à 4 chaînes en même temps",
    icon: "layout",
    run: ({ c }) => C.multiToggle?.(c),
  },
  {
    when: several,
    // Read when the menu opens, after `several` has passed, so the number is at least 2.
    label: () => `Ouvrir le multi-écran (${C.multiCount?.()})`,
    icon: "grid",
    run: () => C.multiOpen?.(),
  },
  { when: several, label: "Vider le multi-écran", icon: "x", run: () => C.multiClear?.() },
  RENAME,
  HIDE,
];

/** The menu of a film or series. */
const TITLE: readonly Entry[] = [
  { label: "Voir la fiche", icon: "info", run: ({ c }) => C.details(c) },
  FAVOURITE,
  LISTS,
  {
    label: ({ c }) => (inLater(S, c.id) ? "Retirer de « À voir plus tard »" : "À voir plus tard"),
    more: () => (isShared() ? "Liste synchronisée sur tous vos appareils" : ""),
    icon: "clock",
    run: ({ c }) => act.later(c),
    marks: true,
  },
  {
    label: ({ c }) => (C.inQueue(c.id) ? "Retirer de « Ma soirée »" : "Ajouter à « Ma soirée »"),
    more: "Films à enchaîner ce soir",
    icon: "list",
    run: ({ c }) => C.queueToggle(c),
    marks: true,
  },
  OUTSIDE,
  RENAME,
  HIDE,
];

/**
 * Shows the entries that apply to `of` and carries out the choice. `after` runs only for an entry
 * with `marks`, and not when `run` fails, as the error leaves this function first.
 */
async function open(
  menu: readonly Entry[],
  of: About,
  title: string,
  after?: () => void,
  o?: ChooseOptions,
): Promise<void> {
  const read = (text?: Text) => (typeof text === "function" ? text(of) : text);
  // Filtering comes before any text is read: a label such as that of « Suivre » would throw on a
  // null programme.
  const entries = menu.filter((e) => !e.when || e.when(of));
  const chosen = await choose(
    title,
    entries.map((e) => ({ l: read(e.label)!, d: read(e.more), icon: read(e.icon), v: e })),
    undefined,
    o,
  );
  // Nothing is chosen when the menu is left, hence `?.`. Waiting here lets `after` draw the item
  // as it has become.
  await chosen?.run(of);
  if (chosen?.marks) after?.();
}

export function installMenus(): void {
  C.programmeMenu = PAGES_SEARCH_PROG;
  // The programme is taken once, at opening. If another starts while the menu is open, the entries
  // still act on the one they name.
  C.liveMenu = (c, after) => open(CHANNEL, { c, p: nowOf(c) }, nameOf(c), after, { own: true });
  C.vodMenu = (c, after) => open(TITLE, { c, p: null }, titleOf(c), after, menuHead(c));
}
