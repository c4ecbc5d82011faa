/*
 * Runs two dialogs that change the home only through stored options. The first loops: each pick
 * toggles a row, flips the evening option or restores the defaults, then the list is built again.
 * The second turns kids mode off, after a confirmation and a permission check.
 */
import { choice } from "../../common/home/rows";
import { hiddenSet, ROWS, type RowId, resetRows, toggleRow } from "../../js/lib/homeplan";
import { setOpts } from "../../js/store";
import { C } from "../ctx";
import { opt, setOpt } from "../data";
import { mayDo } from "../profiles";
import { type ChoiceItem, choose, confirm, toast } from "../ui";

type Pick = RowId | "evening" | "default" | "";

/** Lets the user choose the rows of his home, as many as he likes. */
export async function customize(): Promise<void> {
  let at: Pick | undefined;
  for (;;) {
    // Read again on each turn, since the pick before may have changed what the labels and icons
    // say.
    const hidden = hiddenSet(choice());
    const eve = opt("homeEve");
    const items: ChoiceItem<Pick>[] = [
      ...ROWS.map(({ id, t }) => ({
        l: t,
        d: hidden.has(id) ? "Masquée" : "Affichée",
        icon: hidden.has(id) ? "eyeoff" : "eye",
        v: id,
      })),
      {
        l: "Accueil du soir",
        d: eve
          ? "Activé : à partir de 19 h, « Ce soir à la TV » et « Ma soirée » passent en tête"
          : "Désactivé",
        icon: "moon",
        v: "evening",
      },
      { l: "Accueil par défaut", icon: "refresh", v: "default" },
      { l: "Terminé", icon: "check", v: "" },
    ];
    // The list reopens on the last pick: the third row gives 2. On the first turn nothing matches,
    // and -1 becomes 0.
    const last = items.findIndex(({ v }) => v === at);
    at = await choose("Personnaliser l'accueil", items, undefined, { at: Math.max(0, last) });
    if (!at) return;
    if (at === "evening") void setOpt("homeEve", !eve);
    else void setOpts(at === "default" ? resetRows() : toggleRow(choice(), at));
    C.syncSoon?.(2500);
  }
}

/** Everything can be seen again, when an adult says so. */
export async function leaveKids(): Promise<void> {
  const sure = await confirm(
    "Quitter le Mode Enfants ?",
    "Tout le contenu redevient visible.",
    "Quitter",
    "Rester",
  );
  // Permission is asked for only once the user has confirmed.
  if (!sure || !(await mayDo("leaveKidsMode"))) return;
  void setOpt("kidsMode", false);
  toast("Mode Enfants désactivé", "ok");
}
