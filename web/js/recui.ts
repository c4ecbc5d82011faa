import { shownWarnings } from "../common/recorder/names";
import { follow, RECS_N } from "./recui/now";
import { keepPlans } from "./recui/plan";
import { recorder, type Shell, use } from "./recui/shell";
import { opt } from "./store";
import type { CatalogItem } from "./types/catalog";
import { toast } from "./ui";
import { $, html, loadOnce, s, update } from "./util";

/* Recordings: now, at a time, by programme and by rule. Their dialog is loaded when it is first opened. */

export { askFolder, chooseFolder } from "./recui/folder";
export {
  isRec,
  lastRecErr,
  noteRec,
  pollRec,
  RECS,
  RECS_N,
  startRec,
  stopRec,
  toggleRec,
} from "./recui/now";
export { addRule, applyRules } from "./recui/plan";
export { canDl } from "./recui/shell";

let view: typeof import("./recui/view") | undefined;

const load = loadOnce(async () => (view = await import("./recui/view")));

/** Opens the dialog, with a recording to plan in its form. Times are shown times. */
export async function openPlan(
  c?: CatalogItem | null,
  s?: number,
  e?: number,
  title?: string,
): Promise<void> {
  if (!recorder()) return toast("Disponible dans l'application Windows", "warn");
  (await load()).open(c ?? undefined, { s, e, title });
}

export const recsShown = (): boolean => !!view?.isOpen();

export const renderRecs = (): void => view?.render();

/** Draws the button of the bar: how many recordings run, and whether something went wrong that wasn't read yet. */
export function renderButton(): void {
  const button = $("#bRec");
  if (!button) return;
  const n = RECS_N();
  button.classList.toggle("busy", n > 0);
  button.classList.toggle("news", shownWarnings(opt("recWarn")).length > 0);
  const label = n ? `${n} enregistrement${s(n)} en cours` : "Enregistrements";
  // Said every few seconds: a text that is written anew has the whole bar measured.
  update($("#bRecL")!, html`${label}`);
  button.title = label;
  button.ariaLabel = button.title;
}

export function init(ctx: Shell): void {
  use(ctx);
  if (!recorder()) return $("#bRec")?.remove();
  $("#bRec")?.addEventListener("click", () => void openPlan());
  void follow().then(keepPlans);
}
