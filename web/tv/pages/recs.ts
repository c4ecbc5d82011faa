/*
 * Lists the recordings and sums up counts and free space in the line of the page. Entering asks
 * for new data without waiting for it, so the page first shows what is already there. Each refresh
 * replaces `list`, which the rows read through a callback, and finds the selection again by id.
 */
import "../../css/tv/recs.css";
import { decimal } from "../../js/lib/locale";
import { boot, opt } from "../../js/store";
import { html, ic, make } from "../../js/util";
import { REC, type RecRow, recRefresh, recRow, recRows } from "../rec";
import { VList } from "../ui";
import { Page } from "./base";

/** Room that an hour of high definition takes. */
const HOUR_OF_HD = 2.5e9;

/** What is recorded, will be and was. */
export class Recs extends Page {
  private list: RecRow[] = [];
  private readonly rows: VList<RecRow>;

  constructor() {
    super("rec", "Enregistrements");
    this.entry = "l";
    const el = document.createElement("div");
    el.className = "rec-list";
    this.el.append(
      el,
      make(
        html`<p class="hint">${ic("info", 26)}OK : options · Pendant une chaîne : bouton « Enregistrer » du bandeau ou touche REC / rouge · Guide : Menu sur une émission</p>`,
      ),
    );
    this.rows = this.zone(
      "l",
      new VList<RecRow>(el, {
        rowH: 104,
        items: () => this.list,
        render: (_, row) => recRow(row),
        ok: (_, row) => void row.ok(),
        // A row without a menu of its own does the same on a long press as on OK.
        menu: (_, row) => void (row.menu ?? row.ok)(),
      }),
    );
    this.links["l"] = { left: "rail" };
  }

  override enter(): void {
    void recRefresh(true);
    super.enter();
  }

  override refresh(): void {
    const { rows } = this;
    const id = this.list[rows.i]?.id;
    this.list = recRows();
    const same = this.list.findIndex((row) => row.id === id);
    // When the selected row has gone, its index is kept within the new list: 5 becomes 3 if four
    // rows are left.
    rows.i = same < 0 ? Math.min(rows.i, this.list.length - 1) : same;
    rows.redraw();
    // What the lock hides of them is known with the whole list.
    const waits = boot.partial && [REC.lib, REC.sched, opt("recRules")].some((all) => all.length > 0);
    // A single row still counts as empty here.
    this.emptyShow(
      this.list.length < 2 && !waits,
      "rec",
      "Aucun enregistrement pour l'instant",
      html`Pendant une chaîne : bouton « Enregistrer » du bandeau ou touche REC (rouge) de la télécommande.<br>Dans le guide TV : touche Menu sur une émission à venir pour la programmer.`,
    );
    const { on, free } = REC;
    // As many as are listed: the others are behind the lock.
    const plans = this.list.filter((row) => row.id.startsWith("sch:")).length;
    const room = `${decimal(free / 1e9)} Go (≈ ${Math.round(free / HOUR_OF_HD)} h de HD)`;
    // Counts of zero are falsy and drop out along with their separator; a negative `free` leaves
    // out the space, while 0 is shown.
    this.sub(
      [
        on.size && `${on.size} en cours`,
        plans && `${plans} programmé${plans > 1 ? "s" : ""}`,
        free >= 0 && `espace libre : ${room}`,
      ]
        .filter(Boolean)
        .join(" · "),
    );
  }
}
