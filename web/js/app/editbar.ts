import { tell } from "../changes";
import { boot, S, whenFull } from "../store";
import { toast } from "../ui";
import { $, count, draw, html, ic, type Markup, s } from "../util";
import { lockedGroup } from "./catalog";
import { groups, hgK } from "./categories";
import { later } from "./ctx";
import { list } from "./list";
import { openMgr } from "./restore";
import { commit, st } from "./state";
import { listing } from "./tabs";
import { delChs, delGroups, mayDelete } from "./trash";

/* The bar of the edit mode: what can be done with the ticked categories and items. */

const button = (act: string, icon: string, label: string, cls = ""): Markup =>
  html`<button type="button" class="${cls}" data-a="${act}">${ic(icon, 16)}<span>${label}</span></button>`;

function selection(): Markup {
  const g = st.selG.size;
  const c = st.selC.size;
  if (!g && !c) return html`<span class="hint">Cochez des catégories ou des éléments</span>`;
  const chosen = [g && `${count(g)} catégorie${s(g)}`, c && `${count(c)} élément${s(c)}`]
    .filter(Boolean)
    .join(" + ");
  const locks = later.unlock && (S.pin || later.setupPin);
  return html`<b>${chosen}</b>${
    g > 0 && [
      button("hide", "eyeoff", "Masquer"),
      button("show", "eye", "Afficher"),
      locks && button("lock", "lock", "Verrouiller"),
    ]
  }${button("del", "trash", "Supprimer", "dg2")}${button("none", "x", "Désélectionner")}`;
}

/** Draws the action bar of the edit mode. */
export function renderBar(): void {
  const el = $("#ab")!;
  el.hidden = !st.edit || !listing();
  if (el.hidden) return;
  const n = st.tr.length;
  const held = n ? `${count(n)} supprimé${s(n)}` : `${count(S.hg.length)} masquée${s(S.hg.length)}`;
  draw(
    el,
    html`<div class="sel">${selection()}</div>
      <div class="all">
        ${st.tab !== "fav" && html`<button type="button" data-a="groups">Toutes les catégories</button>`}
        <button type="button" data-a="items">Tous les éléments</button>
        <button type="button" data-a="back">${ic("refresh", 15)}<span>Restaurer <i>(${held})</i></span></button>
      </div>`,
  );
}

function unselect(): void {
  st.selG.clear();
  st.selC.clear();
  tell("ticks");
}

function hideTicked(hide: boolean): void {
  const keys = new Set(S.hg);
  for (const group of st.selG) {
    if (hide) keys.add(hgK(group));
    else keys.delete(hgK(group));
  }
  S.hg = [...keys];
  unselect();
  commit();
  later.Sync?.soon(2500);
}

/** Locked categories are changed by those only who may open them. */
const mayChange = async (): Promise<boolean> =>
  !later.lockActive?.() || ![...st.selG].some(lockedGroup) || !!(await later.unlock?.());

/** What each button of the bar does. */
const ACTIONS: Record<string, () => unknown> = {
  groups() {
    for (const [group] of groups()) st.selG.add(group);
    tell("ticks");
  },
  items() {
    for (const c of list()) st.selC.add(c.id);
    tell("ticks");
  },
  none: unselect,
  hide: async () => (await mayChange()) && hideTicked(true),
  show: async () => (await mayChange()) && hideTicked(false),
  async lock() {
    if (!S.pin && !(await later.setupPin?.())) return;
    S.lock = [...new Set([...S.lock, ...st.selG])];
    unselect();
    commit();
    toast("Catégories verrouillées (code PIN requis pour y accéder)", "ok");
  },
  async del() {
    const names = [...st.selG];
    const ids = [...st.selC];
    const question = `Supprimer ${names.length + ids.length} sélection(s) ? Elles iront dans la corbeille.`;
    if (!(await mayChange()) || !(await mayDelete(question))) return;
    if (boot.partial) await whenFull();
    const before = st.tr.length;
    await delGroups(names);
    await delChs(ids);
    unselect();
    toast(`${count(st.tr.length - before)} élément(s) déplacé(s) dans la corbeille`, "ok");
  },
  back: openMgr,
};

export function init(): void {
  $("#ab")!.addEventListener("click", (e) => {
    const act = (e.target as Element).closest<HTMLElement>("[data-a]")?.dataset["a"];
    if (act) void ACTIONS[act]!();
  });
}
