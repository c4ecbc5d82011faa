/*
 * Shows the categories of a phone as a sheet by a class on the body, and builds its title bar at
 * the first call.
 */
import { $, html, ic, insert } from "../util";

/** Opens or closes the categories of a phone; without an argument, the other way round. */
export function catSheet(on = !document.body.classList.contains("gsheet")): void {
  const groups = $("#groups")!;
  if (!$("#gsh")) {
    insert(
      groups,
      "afterbegin",
      html`<div id="gsh"><b>Catégories</b><button type="button" id="gshX" title="Fermer" aria-label="Fermer">${ic("x", 18)}</button></div>`,
    );
    $("#gshX")!.addEventListener("click", () => catSheet(false));
  }
  // Asked before the class changes, since a column that gets hidden may lose the focus.
  const inside = groups.contains(document.activeElement);
  document.body.classList.toggle("gsheet", on);
  if (on) {
    const open = $(".g.on", groups);
    open?.scrollIntoView({ block: "center" });
    open?.focus({ preventScroll: true });
  } else if (inside) ($("#lCat") ?? $("#bGrp"))?.focus({ preventScroll: true });
}
