import { drawNow, tell } from "../changes";
import { fromHere } from "../page/focus";
import { S, save, setOpt } from "../store";
import type { TabId } from "../types/ctx";
import { $$ } from "../util";
import { lockedGroup } from "./catalog";
import { catSheet } from "./categorysheet";
import { later } from "./ctx";
import { goGroup, goTab } from "./place";
import { stopPlayer } from "./play";
import { type GroupId, st } from "./state";
import { hasPlayer, tabOn } from "./tabs";
import { curUrl } from "./video";

/* The ways of the user through the page. */

let animation: ReturnType<typeof setTimeout> | undefined;

function animate(): void {
  const views = $$("#chs, .screen");
  for (const el of views) el.classList.remove("tabin");
  clearTimeout(animation);
  // Two frames start it anew without a forced layout.
  requestAnimationFrame(() =>
    requestAnimationFrame(() => {
      for (const el of views) el.classList.add("tabin");
    }),
  );
  animation = setTimeout(() => {
    for (const el of views) el.classList.remove("tabin");
  }, 700);
}

/** Opens a tab. `silent`: nothing is remembered, stopped or animated. */
export function setTab(tab: TabId, silent = false, keepSearch = false): void {
  if (tab === st.tab || !tabOn(tab)) return;
  if (!silent) {
    void setOpt("lastTab", tab);
    if (!hasPlayer(tab) && curUrl() && !document.pictureInPictureElement) stopPlayer();
  }
  goTab(tab, keepSearch);
  if (!silent) animate();
}

/** Opens a category of a tab; a locked one asks for the PIN first. */
export async function openGroup(tab: TabId, group: GroupId): Promise<void> {
  if (tab !== "fav" && later.lockActive() && lockedGroup(group) && !(await later.unlock())) return;
  st.tgrp[tab] = group;
  const here = tab === st.tab;
  // A tab opens the category last seen in it.
  if (!here) setTab(tab);
  if (here || st.grp !== group) goGroup(group);
  if (document.body.classList.contains("gsheet")) catSheet(false);
}

/** Gives the focus back to who began the edit mode. */
let afterEdit = () => {};

/** The edit mode begins or ends, with nothing ticked. */
export function toggleEdit(): void {
  st.edit = !st.edit;
  if (st.edit) afterEdit = fromHere();
  st.selG.clear();
  st.selC.clear();
  tell("view");
  // The host sees on the page whether its Back key has done something.
  drawNow();
  if (!st.edit) afterEdit();
}

/** How wide the column of categories was when it was hidden. */
let width = 250;

/** Shows or hides the categories: as a column, or over the page of a phone. */
export function toggleGroups(): void {
  if (document.body.classList.contains("narrow")) return catSheet();
  if (S.w1 > 20) width = S.w1;
  S.w1 = S.w1 > 20 ? 0 : width;
  save();
  tell("look");
}
