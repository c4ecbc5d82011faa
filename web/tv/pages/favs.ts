/*
 * Shows favourites as one row per kind, then the family's row and one for each list of the user.
 * `refresh` gathers them all anew, and `OnAir` calls it as time passes.
 */
import { titleOfList } from "../../js/lib/later";
import type { CatalogItem } from "../../js/types/catalog";
import { html } from "../../js/util";
import { favs } from "../data";
import { famItems, listItems, lists } from "../lists";
import { type RowSpec, Rows } from "../ui";
import { OnAir } from "./base";
import { itemRow } from "./shared";

/** Favourites, the family's list and the user's own lists. */
export class Favs extends OnAir {
  private readonly rows: Rows<RowSpec<CatalogItem>>;

  constructor() {
    super("fav", "Favoris");
    this.entry = "rows";
    const el = document.createElement("div");
    this.el.append(el);
    this.rows = this.zone("rows", new Rows(el));
    this.links["rows"] = { left: "rail" };
  }

  override refresh(): void {
    // The "L" before a list's id keeps it apart from the fixed ids, which all start in lower case.
    this.rows.set([
      itemRow("l", "Chaînes", favs("live")),
      itemRow("f", "Films", favs("film")),
      itemRow("s", "Séries", favs("serie")),
      itemRow("fam", "Famille (tous les profils)", famItems()),
      ...lists().map((list) => itemRow(`L${list.id}`, titleOfList(list), listItems(list))),
    ]);
    // Asked after `set`, so that it judges the new rows and also hides an earlier notice.
    this.emptyShow(
      !this.rows.can(),
      "star",
      "Aucun favori pour l'instant",
      html`Sur une chaîne, un film ou une série : <b>maintenez OK</b> (ou touche Menu), puis « Ajouter aux favoris ».`,
    );
  }
}
