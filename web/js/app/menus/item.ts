/*
 * Builds the menu of a channel, film or series from a single table and carries out renaming,
 * hiding and removal. `itemMenu` gathers the facts once in an `About`, and the rows use it to
 * decide whether they show, what they say and what they do. Hiding and removal first widen the
 * item to the versions it stands for, through `entryOf`. New names live in `S.ren` under the
 * item's id, and a change there is followed by `commit` and a delayed sync.
 */
import { eo, nextOf, nowOf } from "../../../common/guide/programmes";
import { isShared } from "../../../common/people/account";
import { openGuide, replay } from "../../epgui";
import { guideTime } from "../../lib/epg";
import { canStartOver, type Move, minutesLeft, moveFav } from "../../lib/itemrules";
import { twins } from "../../lib/synckeys";
import { asIs } from "../../lib/translate";
import { mayDo } from "../../profiles";
import { opt, S } from "../../store";
import type { CatalogItem } from "../../types/catalog";
import type { MenuItem, MenuPlace } from "../../types/ctx";
import type { Programme } from "../../types/guide";
import { ask, pop, toast } from "../../ui";
import { timeFr } from "../../util";
import { hiddenByLock, hiddenGroups, itemKey, lesser, versions, visibles } from "../catalog";
import { later } from "../ctx";
import { nextUp } from "../epg";
import { favAll, favMenu, openList, setOrder, toggleFav } from "../favs";
import { linkGuide } from "../guide/link";
import { type MenuRow, menuItems } from "../menu";
import { openItem } from "../open";
import { extOpen } from "../outside";
import { play } from "../play";
import { commit, isLive, name, st } from "../state";
import { delChs, mayDelete, setHiddenItems } from "../trash";

/* Everything that can be done with an item, the same wherever it is shown. */

interface About {
  c: CatalogItem;
  live: boolean;
  /** What is on, and what comes next. */
  now: Programme | null;
  /**
   * For anything that isn't live both programmes are `null`, so the two headers stay away.
   */
  next: Programme | null;
  place: MenuPlace;
}

const isFav = ({ c }: About): boolean => favAll().has(c.id);
/**
 * Recording needs the host's `rec`, so without it neither of the recording lines shows.
 */
const records = ({ live }: About): boolean => live && !!globalThis.rec;

/**
 * The same calculation serves twice: its result decides whether the line shows, and at the click
 * it is made again to give the order to store. Where it gives nothing, the move isn't offered.
 */
function move(to: Move, label: string, icon: IconName): MenuRow<About> {
  const moved = (c: CatalogItem) =>
    moveFav(
      openList()?.ids ?? S.fav,
      st.curList.map((x) => x.id),
      c.id,
      to,
    );
  return {
    // Moving has a place only in the favourites, and only under this one sort; under any other the
    // line stays away.
    when: ({ c }) => st.tab === "fav" && S.sort === "o" && moved(c),
    label,
    icon,
    run({ c }) {
      const ids = moved(c);
      if (ids) setOrder(ids);
      commit();
      later.Sync.soon(2500);
    },
  };
}

const ROWS: readonly MenuRow<About>[] = [
  {
    // `when` is tested before the text is asked for, which is why the header may write `now!`.
    when: (a) => a.now,
    hdr: ({ now }) => `En cours : ${now!.t} · encore ${minutesLeft(now!)} min`,
  },
  {
    when: (a) => a.next,
    // « Ensuite » needs something that is on now. Without it the same programme is announced as «
    // À suivre ».
    hdr: ({ now, next }) => `${now ? "Ensuite" : "À suivre"} ${timeFr(next!.s)} · ${asIs(next!.t)}`,
  },
  {
    label: ({ live }) => (live ? "Lire" : "Ouvrir la fiche"),
    icon: "play",
    run: ({ c }) => openItem(c),
  },
  {
    label: (a) => (isFav(a) ? "Retirer des favoris" : "Ajouter aux favoris"),
    icon: "star",
    run: ({ c }) => toggleFav(c.id),
  },
  move("up", "Monter", "sort"),
  move("first", "En premier", "sort"),
  move("down", "Descendre", "down"),
  move("last", "En dernier", "down"),
  {
    // Offered only while there is a list to choose and the item isn't yet among the favourites.
    when: (a) => S.lists.length > 0 && !isFav(a),
    label: "Ajouter à une liste…",
    icon: "list",
    run: ({ c, place }) => favMenu(c.id, place),
  },

  // A channel
  {
    when: (a) => records(a),
    label: ({ c }) => (later.isRec(c) ? "Arrêter l'enregistrement" : "Enregistrer"),
    icon: ({ c }) => (later.isRec(c) ? "stop" : "rec"),
    run: ({ c }) => later.toggleRec(c),
  },
  {
    when: (a) => records(a),
    label: "Programmer un enregistrement…",
    icon: "clock",
    run: ({ c }) => later.openPlan(c),
  },
  {
    // The count leaves out what the lock hides: of three versions with one locked, the line says
    // 2, and with only one left there is no line.
    when: ({ live, c }) => live && openVersions(c).length > 1,
    label: ({ c }) => `Choisir la version (${openVersions(c).length})`,
    icon: "layers",
    run: versionMenu,
  },
  {
    when: ({ live, c, now }) => live && canStartOver(c, now),
    label: ({ now }) => `Regarder depuis le début · ${asIs(now!.t)}`,
    icon: "rewind",
    run: ({ c, now }) => replay(c, guideTime(now!.s, eo()), guideTime(now!.e, eo()), now!.t),
  },
  { when: (a) => a.live, label: "Guide des programmes", icon: "cal", run: ({ c }) => openGuide(c) },
  {
    when: (a) => a.live,
    label: "Associer au guide…",
    icon: "link",
    run: ({ c, place }) => linkGuide(c, place),
  },
  {
    when: (a) => a.live,
    label: "Mettre en multi-vue",
    icon: "layout",
    run: ({ c }) => later.addToMultiview(c),
  },

  // A film or series
  {
    // The address is tested here, so `run` may take it as present.
    when: ({ c }) => c.type === "film" && c.url && later.canDl(),
    label: "Télécharger (hors connexion)",
    icon: "download",
    run: ({ c }) => later.download(c.id, c.url!, name(c)),
  },
  {
    when: (a) => !a.live,
    label: ({ c }) => (later.isLater(c) ? "Retirer de « À voir plus tard »" : "À voir plus tard"),
    icon: "clock",
    run: ({ c }) => later.laterToggle(c),
  },
  {
    when: (a) => !a.live,
    label: ({ c }) => (later.isQueued(c) ? "Retirer de la soirée" : "Ajouter à la soirée"),
    icon: "list",
    run: ({ c }) => later.toggleQueue(c),
  },

  // Its address
  {
    when: ({ c }) => c.url && globalThis.ext && !later.kids(),
    label: "Ouvrir dans VLC",
    icon: "ext",
    run: ({ c }) => extOpen(c.url!),
  },
  {
    when: ({ c }) => c.url && !later.kids(),
    label: "Copier le lien du flux",
    icon: "copy",
    // Browsers leave `navigator.clipboard` undefined outside a secure context; then nothing is
    // called. The message appears only once the text has been written.
    run: ({ c }) =>
      navigator.clipboard?.writeText(c.url!).then(
        () => toast("Lien copié", "ok"),
        () => {},
      ),
  },

  { sep: true },
  { label: "Renommer…", icon: "edit", run: ({ c }) => rename(c) },
  {
    // `hasOwn` looks only at names that were really stored, not at what every object inherits.
    when: ({ c }) => Object.hasOwn(S.ren, c.id),
    label: "Rétablir le nom d'origine",
    icon: "refresh",
    run({ c }) {
      delete S.ren[c.id];
      commit();
      later.Sync.soon(2500);
    },
  },
  { label: "Masquer", icon: "eyeoff", run: ({ c }) => hide(c) },
  { label: "Supprimer", icon: "trash", cls: "dg2", run: ({ c }) => remove(c) },
];

/** Those that the closed lock hides aren't offered. */
const openVersions = (c: CatalogItem): CatalogItem[] => versions(c).filter((v) => !hiddenByLock(v));

function versionMenu({ c, place }: About): void {
  pop(
    openVersions(c).map((v) => ({
      label: asIs(name(v)) + (v.id === c.id ? "  ✓" : ""),
      icon: "play",
      fn: () => void play(v),
    })),
    place,
  );
}

export async function rename(c: CatalogItem): Promise<void> {
  const before = name(c);
  const answer = (await ask({ title: "Renommer", value: before, ok: "Renommer" }))?.trim();
  // Kept, the same name would outlast those that the provider gives later.
  if (!answer || answer === before.trim()) return;
  // Stored trimmed. A cancelled question, an empty answer or an unchanged name has returned by
  // now.
  S.ren[c.id] = answer;
  commit();
  later.Sync.soon(2500);
}

/**
 * An item with the versions that it stands for: else the next one would take its place. In the edit mode each has its
 * own row.
 */
function entryOf(c: CatalogItem): CatalogItem[] {
  // One among the favourites may stand for nothing else.
  if (st.edit || (isLive(c) && opt("merge") !== "hide") || lesser()(c)) return [c];
  // Versions in a hidden category stay out of it, unless the item itself is in a hidden category:
  // then they count as well.
  const hidden = hiddenGroups(c.type || "live");
  const isVisible = visibles(true);
  const others = versions(c).filter(
    (v) => v !== c && isVisible(v) && (!hidden.has(v.group) || hidden.has(c.group)),
  );
  // The item itself comes first and only once, since the filter leaves it out of the others.
  return [c, ...others];
}

export async function remove(c: CatalogItem): Promise<void> {
  // Worked out before the question, so that the number announced is the number deleted: with two
  // other versions it says 3.
  const all = entryOf(c);
  const question =
    all.length > 1 ? `Supprimer « ${name(c)} » (${all.length} versions) ?` : `Supprimer « ${name(c)} » ?`;
  if (await mayDelete(question)) await delChs(all.map((v) => v.id));
}

function hide(c: CatalogItem): void {
  const all = entryOf(c);
  // Counted before anything is hidden. The result leaves out the item itself, hence the `+ 1` in
  // the message: 2 gives « 3 exemplaires ».
  const more = twins(all, S.ch, itemKey);
  setHiddenItems(all, true);
  if (!more)
    return toast(
      `« ${name(c)} » masqué${c.type === "film" ? "" : "e"}${isShared() ? " sur tous vos appareils" : ""} · Éditer › Restaurer pour ${c.type === "film" ? "le" : "la"} réafficher`,
      "ok",
    );
  const fn = async () => {
    if (!(await mayDo("remove"))) return;
    // Undoes the hiding of the whole entry before deleting the single item. If the permission is
    // refused, this isn't reached and all stay hidden.
    setHiddenItems(all, false);
    await delChs([c.id]);
  };
  toast(`« ${name(c)} » existe en ${more + 1} exemplaires : tous sont masqués`, "warn", {
    ms: 15_000,
    action: { label: "Supprimer seulement celui-ci", fn },
  });
}

/** Opens the menu of an item. `first` comes from the place where it is shown. */
export function itemMenu(c: CatalogItem, place: MenuPlace, first: MenuItem[] = []): void {
  const live = isLive(c);
  const now = live ? nowOf(c) : null;
  // `nextOf` is asked only when something is on now; in a gap of the guide `nextUp` takes over.
  const next = live ? (now ? nextOf(c) : nextUp(c)) : null;
  const rows = menuItems(ROWS, { c, live, now, next, place });
  // The caller's lines come first, and the separator is added only if there are some.
  pop(first.length ? [...first, { sep: true }, ...rows] : rows, place);
}
