import { opt } from "../store";
import type { TabId } from "../types/ctx";
import { $, draw, html, ic } from "../util";
import { ctx, provide } from "./ctx";
import { type GroupId, st } from "./state";

declare module "./ctx" {
  interface Core {
    renderTabs(): void;
    /** Puts what was drawn into the user's language. */
    translate?(root: Element): void;
  }
}

/** The tabs in display order, with the noun of what each lists, for one and for several. */
export const TABS: { id: TabId; label: string; icon: string; noun: [string, string] }[] = [
  { id: "home", label: "Accueil", icon: "home", noun: ["chaîne", "chaînes"] },
  { id: "live", label: "Chaînes", icon: "tv", noun: ["chaîne", "chaînes"] },
  { id: "radio", label: "Radio", icon: "radio", noun: ["radio", "radios"] },
  { id: "film", label: "Films", icon: "film", noun: ["film", "films"] },
  { id: "serie", label: "Séries", icon: "series", noun: ["série", "séries"] },
  { id: "fav", label: "Favoris", icon: "star", noun: ["favori", "favoris"] },
];

/** Whether a tab is offered. The home tab needs its screen, the radio tab a radio. */
export function tabOn(tab: TabId): boolean {
  if (tab === "home") return opt("homeTab") && !!ctx.renderHome;
  if (tab === "radio") return opt("radioTab") && ctx.ensureIdx().radioN > 0;
  return true;
}

export const tabsList = (): TabId[] => TABS.map((t) => t.id).filter(tabOn);

/** Draws the tab bar, when it shows something else than before. */
function renderTabs(): void {
  const bar = $("#tabs")!;
  const shown = TABS.filter((t) => tabOn(t.id));
  const key = `${shown.map((t) => t.id)}|${st.tab}`;
  if (bar.dataset["k"] === key) return;
  bar.dataset["k"] = key;
  draw(
    bar,
    html`${shown.map(
      ({ id, label, icon }) =>
        html`<button type="button" role="tab" data-t="${id}" class="${id === st.tab && "on"}" aria-selected="${String(
          id === st.tab,
        )}" title="${label}">${ic(icon)}<span>${label}</span></button>`,
    )}`,
  );
  ctx.translate?.(bar);
}

/** Draws the tab or category just chosen, where the user left it. */
export function showView(): void {
  // A list that starts at the top is drawn sooner.
  $("#chs")!.scrollTop = 0;
  ctx.render();
  ctx.scrollBack();
}

/** Opens a category of a tab; a locked one asks for the PIN first. */
async function openGroup(tab: TabId, group: GroupId): Promise<void> {
  if (tab !== "fav" && ctx.lockActive?.() && ctx.lockedGroup(group) && !(await ctx.unlock?.())) return;
  st.tgrp[tab] = group;
  const here = tab === st.tab;
  // A tab opens the category last seen in it.
  if (!here) ctx.setTab(tab);
  if (here || st.grp !== group) {
    st.grp = group;
    showView();
  }
  if (document.body.classList.contains("gsheet")) ctx.catSheet(false);
}

provide({ tabOn, tabsList, renderTabs, openGroup });
