import { drawNow, tell } from "../changes";
import { catchUp } from "../i18n";
import { S } from "../store";
import type { TabId } from "../types/ctx";
import { $ } from "../util";
import { groups } from "./categories";
import { recentList } from "./list";
import { wholeList } from "./rows";
import { isFixed, st } from "./state";

/* Where the user is: a tab, one of its categories, a search, and how far down the list. */

const tops = new Map<string, number>();
const here = (): string => [st.tab, st.grp, st.q].join("|");
const chs = (): HTMLElement => $("#chs")!;

/** Puts the list back where it was for this tab, category and search. */
export function scrollBack(): void {
  const top = tops.get(here()) ?? 0;
  const go = () => chs().scrollTo({ top, behavior: "instant" });
  if (top) wholeList();
  go();
  // The rows down there may only be drawn now.
  if (top) requestAnimationFrame(go);
}

/** Draws the tab or category just chosen, where the user left it. */
function show(): void {
  // A list that starts at the top is drawn sooner.
  chs().scrollTop = 0;
  tell("view");
  drawNow();
  catchUp();
  scrollBack();
}

/** A category or list of the current tab that was seen before may be gone since. */
const stands = (group: string): boolean =>
  group === "@recent"
    ? recentList().length > 0
    : group === "F:" ||
      S.lists.some((l) => group === `F:${l.id}`) ||
      groups().some(([name]) => name === group);

/** Goes to a tab, and there to the category last seen in it. */
export function goTab(tab: TabId, keepSearch = false): void {
  st.tab = tab;
  const last = st.tgrp[tab] ?? "*";
  st.grp = stands(last) ? last : "*";
  if (!keepSearch) {
    st.q = "";
    $<HTMLInputElement>("#q")!.value = "";
  }
  document.body.classList.remove("det");
  show();
}

/** Goes to a category of the current tab. */
export function goGroup(group: string): void {
  st.grp = group;
  show();
}

/** Leaves a category in which nothing is left. */
export function leaveEmpty(): void {
  if (!isFixed(st.grp) && !stands(st.grp)) goGroup("*");
}

export function init(): void {
  const note = () => tops.set(here(), chs().scrollTop);
  // Before rows come and go: afterwards the answer would cost a layout.
  chs().addEventListener("scroll", note, { capture: true, passive: true });
}
