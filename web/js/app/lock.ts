import { hear } from "../changes";
import { calledAfter } from "../lib/kids";
import { kids, lockActive, mayDo, relock, setupPin, unlock as unlockNow } from "../profiles";
import { opt, S, setOpt } from "../store";
import type { CatalogItem } from "../types/catalog";
import { lockShown, toast } from "../ui";
import { $ } from "../util";
import { childSees, hiddenByLock, lockedGroup } from "./catalog";
import { later } from "./ctx";
import { goGroup, goTab } from "./place";
import { name, st, subject } from "./state";
import { player } from "./video";

/* What is protected, and what may be watched. */

export { kids, lockActive, relock };

/** True when protected things show, now or already. */
export const unlock = async (): Promise<boolean> => !lockActive() || unlockNow();

/** The lock button of the bar. Without a code nothing is protected yet. */
export function toggleLock(): void {
  if (lockActive()) return void unlock();
  if (!S.pin) return void setupPin();
  relock();
  toast("Contenu protégé verrouillé", "ok");
}

/** Everything shows again, for good. */
export async function leaveKidsMode(): Promise<void> {
  if (!(await mayDo("leaveKidsMode"))) return;
  void setOpt("kidsMode", false);
  toast("Mode Enfants désactivé", "ok");
}

// What may be watched

/** The same for what the catalogue doesn't hold, such as a recording: all that is known of it is its name. */
function shutByName(c: CatalogItem): boolean {
  const isCalled = calledAfter(c.name);
  const isLocked = () => S.ch.some((x) => hiddenByLock(x) && (isCalled(name(x)) || isCalled(x.name)));
  if (!kids()) return lockActive() && isLocked();
  // A child has no code to give: what he may see under this name elsewhere, he may see here. Not under one of his own.
  const isOpen = () => S.ch.some((x) => !hiddenByLock(x) && isCalled(x.name));
  const fits = childSees()(c);
  return opt("kidsMode") ? !fits && !isOpen() : !fits || (isLocked() && !isOpen());
}

/** Whether the one who watches may see this, now. Asks for the code where that helps. */
export async function mayWatch(item: CatalogItem, isOver?: () => boolean): Promise<boolean> {
  if (lockShown()) return false;
  const c = subject(item);
  // A sheet or the player may hold it from before a refresh.
  const now = st.byId.get(c.id);
  const shut = now ? hiddenByLock(now) : shutByName(c);
  // What is watched goes on, also from its recording.
  const plays = player.item?.id === c.id || (!!globalThis.__andPlaying && st.cur?.id === c.id);
  if (shut && !plays && !(await unlock())) return false;
  return (await later.kidsGate(c, isOver)) !== false && !lockShown();
}

// Who watches

let who = S.prof;

/** Nobody finds himself among what another one had open. */
function onProfile(): void {
  if (who !== S.prof) {
    who = S.prof;
    st.prevCh = null;
    st.tgrp = {};
    st.edit = false;
    goTab(st.tab);
  } else if (lockActive()) {
    for (const tab in st.tgrp) if (lockedGroup(st.tgrp[tab]!)) delete st.tgrp[tab];
    if (st.prevCh && hiddenByLock(st.prevCh)) st.prevCh = null;
    if (st.tab !== "fav" && lockedGroup(st.grp)) goGroup("*");
    const sheet = st.byId.get($("#det")?.dataset["id"] ?? "");
    if (sheet && hiddenByLock(sheet)) document.body.classList.remove("det");
  }
}

export function init(): void {
  hear("profile", onProfile);
  hear("option", (k) => k === "kidsMode" && onProfile());
  // The browser's menu of a picture opens it elsewhere, without any limit, and its address holds the password.
  addEventListener(
    "contextmenu",
    (e) => kids() && e.target instanceof HTMLVideoElement && e.preventDefault(),
  );
}
