import { drawNow, tell } from "../../changes";
import { opt, S, save, setOpt } from "../../store";
import { toast } from "../../ui";
import { later } from "../ctx";
import { type MenuRow, openMenu } from "../menu";
import { SORTL, st } from "../state";
import { gridMode } from "../tabs";

/* The order of items and categories, and the size of posters. */

const isFav = (): boolean => st.tab === "fav";
const ownOrder = (): boolean => S.ord.length > 0;

/** Orders are part of what a list is remembered by: nothing else has to be worked out again. */
function changeOrder(change: () => void): void {
  change();
  save();
  tell("view");
  // A long list takes its time: it begins at once.
  drawNow();
  later.Sync.soon(2500);
}

const items = (sort: typeof S.sort, icon: IconName): MenuRow => ({
  label: () => (isFav() && sort === "o" ? "Votre ordre (clic droit › Monter / Descendre)" : SORTL[sort]),
  icon,
  on: () => S.sort === sort,
  run: () => changeOrder(() => (S.sort = sort)),
});

const categories = (sort: typeof S.gsort, label: () => string, icon: IconName): MenuRow => ({
  when: () => !isFav(),
  label,
  icon,
  on: () => (S.gsort === "a") === (sort === "a"),
  run: () => changeOrder(() => (S.gsort = sort)),
});

/** `from`: the width that posters of this size have at least. */
const posters = (label: () => string, width: number, from: number, to: number): MenuRow => ({
  when: gridMode,
  label,
  icon: "film",
  on: () => opt("poster") >= from && opt("poster") < to,
  run: () => setOpt("poster", width),
});

const ROWS: readonly MenuRow[] = [
  {
    hdr: () =>
      isFav() ? "Trier les favoris" : gridMode() ? "Trier les films et séries" : "Trier les chaînes",
  },
  items("o", "list"),
  items("n", "clock"),
  items("a", "sort"),
  items("z", "sort"),
  { when: () => !isFav(), sep: true },
  { when: () => !isFav(), hdr: "Ordre des catégories" },
  categories("o", () => (ownOrder() ? "Votre ordre (Éditer)" : "Ordre du fournisseur"), "list"),
  categories("a", () => "A → Z", "sort"),
  {
    when: () => !isFav() && ownOrder(),
    label: "Rétablir l'ordre du fournisseur",
    icon: "refresh",
    run() {
      changeOrder(() => {
        S.ord = [];
        S.gsort = "o";
      });
      toast("Catégories remises dans l'ordre du fournisseur", "ok");
    },
  },
  { when: gridMode, sep: true },
  { when: gridMode, hdr: "Taille des affiches" },
  posters(() => "Grandes", 180, 170, Number.POSITIVE_INFINITY),
  posters(() => "Normales", 150, 130, 170),
  posters(
    () => (document.body.classList.contains("narrow") ? "Petites (3 par ligne)" : "Petites"),
    110,
    0,
    130,
  ),
];

export const sortMenu = (anchor: Element): void => openMenu(ROWS, undefined, { anchor });
