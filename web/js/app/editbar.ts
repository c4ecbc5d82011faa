/*
 * Draws the action bar of the edit mode and carries out its buttons on the categories in `st.selG`
 * and the items in `st.selC`. A click is matched by its `data-a` to an entry of `ACTIONS`. Those
 * that change something copy the ticks first, ask for whatever permission is needed, and only then
 * write, clear the ticks and report. A refusal at any question leaves both the ticks and the data
 * as they were.
 */
import { tell } from "../changes";
import { mayDo } from "../profiles";
import { S } from "../store";
import { toast } from "../ui";
import { $, count, draw, html, ic, type Markup, s } from "../util";
import { lockedGroup } from "./catalog";
import { hgK } from "./categories";
import { groupFilter, listedGroups } from "./column";
import { later } from "./ctx";
import { takeOut } from "./favs";
import { list } from "./list";
import { toggleEdit } from "./nav";
import { openMgr } from "./restore";
import { commit, st } from "./state";
import { listing } from "./tabs";
import { delChs, delGroups, mayDelete, meant } from "./trash";

/* The bar of the edit mode: what can be done with the ticked categories and items. */

const button = (act: string, icon: string, label: string, cls = ""): Markup =>
  html`<button type="button" class="${cls}" data-a="${act}">${ic(icon, 16)}<span>${label}</span></button>`;

function selection(): Markup {
  const g = st.selG.size;
  const c = st.selC.size;
  if (!g && !c) return html`<span class="hint">Cochez des catégories ou des éléments</span>`;
  // A count of zero drops out of the text: 2 categories and no item give "2 catégories", without a
  // stray "+".
  const chosen = [g && `${count(g)} catégorie${s(g)}`, c && `${count(c)} élément${s(c)}`]
    .filter(Boolean)
    .join(" + ");
  return html`<b>${chosen}</b>${
    g > 0 && [
      button("hide", "eyeoff", "Masquer"),
      button("show", "eye", "Afficher"),
      button("lock", "lock", "Verrouiller"),
    ]
  }${
    st.tab === "fav"
      ? button("out", "star", "Retirer des favoris")
      : button("del", "trash", "Supprimer", "dg2")
  }${button("none", "x", "Désélectionner")}`;
}

/** Ticks what the column lists, and says so when that isn't everything. */
function allGroups(): Markup | false {
  // Stays 0 without a filter, which gives the label for all categories. With a filter that matches
  // nothing there is no button at all.
  const n = groupFilter() ? listedGroups().length : 0;
  const label =
    n > 1 ? `Les ${count(n)} catégories affichées` : n ? "La catégorie affichée" : "Toutes les catégories";
  return (n > 0 || !groupFilter()) && html`<button type="button" data-a="groups">${label}</button>`;
}

/** Draws the action bar of the edit mode. */
export function renderBar(): void {
  const el = $("#ab")!;
  el.hidden = !st.edit || !listing();
  if (el.hidden) return;
  const n = st.tr.length;
  const hidden = S.hg.length;
  // Only one count fits beside the restore button: deleted entries go before hidden categories,
  // which show only while the trash is empty.
  const held = n ? `${count(n)} supprimé${s(n)}` : hidden ? `${count(hidden)} masquée${s(hidden)}` : "";
  draw(
    el,
    html`<div class="sel">${selection()}</div>
      <div class="all">
        ${st.tab !== "fav" && allGroups()}
        <button type="button" data-a="items">Tous les éléments</button>
        <button type="button" data-a="back">${ic("refresh", 15)}<span>Restaurer${held && html` <i>(${held})</i>`}</span></button>
        ${button("done", "check", "Terminer", "done")}
      </div>`,
  );
}

function unselect(): void {
  // The sets are emptied in place, so callers must have copied what they still need.
  st.selG.clear();
  st.selC.clear();
  tell("ticks");
}

async function hideTicked(hide: boolean): Promise<void> {
  const names = [...st.selG];
  const ticked = new Set(names.map((group) => hgK(group)));
  if (!(await mayChange(names))) return;
  // Ticked keys are taken out first in both cases, so hiding can't list one twice. With a and b
  // hidden and b and c ticked, hiding gives a, b, c and showing leaves a. `S.hg` is read after the
  // wait, so a change made during the unlock isn't lost.
  const others = S.hg.filter((key) => !ticked.has(key));
  S.hg = hide ? [...others, ...ticked] : others;
  unselect();
  commit();
  later.Sync.soon(2500);
}

/** Locked categories are changed by those only who may open them. */
const mayChange = async (names: readonly string[]): Promise<boolean> =>
  !later.lockActive() || !names.some(lockedGroup) || !!(await later.unlock());

/** What each button of the bar does. */
const ACTIONS: Record<string, () => unknown> = {
  groups() {
    // Adds to the ticks already there, so several filters can be used in turn to build up one
    // selection.
    for (const group of listedGroups()) st.selG.add(group);
    tell("ticks");
  },
  items() {
    for (const c of list()) st.selC.add(c.id);
    tell("ticks");
  },
  none: unselect,
  hide: () => hideTicked(true),
  show: () => hideTicked(false),
  async lock() {
    const names = [...st.selG];
    // A child couldn't take it back, and the locks are everybody's.
    if (later.kids() && !(await mayDo("parental"))) return;
    // Without a PIN the user must set one now; giving up locks nothing.
    if (!S.pin && !(await later.setupPin())) return;
    S.lock = [...new Set([...S.lock, ...names])];
    unselect();
    commit();
    toast("Catégories verrouillées (code PIN requis pour y accéder)", "ok");
  },
  async del() {
    // Copied before the questions, so what is deleted is what was ticked when the button was
    // pressed.
    const names = [...st.selG];
    const ids = [...st.selC];
    const n = names.length + ids.length;
    const question =
      n > 1
        ? `Supprimer les ${n} éléments sélectionnés ? Ils iront dans la corbeille.`
        : "Supprimer l'élément sélectionné ? Il ira dans la corbeille.";
    // Worked out before any question is asked; this result, not the bare names, goes to
    // `delGroups`. The lock check still uses the names.
    const groups = await meant(names);
    if (!(await mayChange(names)) || !(await mayDelete(question))) return;
    const before = st.tr.length;
    await delGroups(groups);
    await delChs(ids);
    unselect();
    // The growth of the trash is reported rather than `n`, as the two need not be equal.
    const gone = st.tr.length - before;
    toast(`${count(gone)} élément${s(gone)} déplacé${s(gone)} dans la corbeille`, "ok");
  },
  out() {
    const ids = [...st.selC];
    // What `takeOut` returns becomes the action of the toast's undo button.
    const fn = takeOut(ids);
    unselect();
    const text = ids.length > 1 ? `${count(ids.length)} éléments retirés des favoris` : "Retiré des favoris";
    toast(text, "ok", { action: { label: "Annuler", fn } });
  },
  back: openMgr,
  done: toggleEdit,
};

export function init(): void {
  // One listener on the bar itself outlives each redraw of its content. Every `data-a` drawn above
  // needs a key in `ACTIONS`, or the call throws.
  $("#ab")!.addEventListener("click", (e) => {
    const act = (e.target as Element).closest<HTMLElement>("[data-a]")?.dataset["a"];
    if (act) void ACTIONS[act]!();
  });
}
