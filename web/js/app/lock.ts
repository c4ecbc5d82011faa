import { isNameHidden } from "../../common/people/named";
import { hear } from "../changes";
import { dropGuide } from "../epgui";
import { recordingIn } from "../lib/streams";
import { searchAgain } from "../palette";
import { kids, lockActive, mayDo, mayFiles, relock, setupPin, unlock as unlockNow } from "../profiles";
import { boot, S, setOpt, whenFull } from "../store";
import type { CatalogItem } from "../types/catalog";
import { lockShown, toast } from "../ui";
import { $, $$ } from "../util";
import { hiddenByLock, lockedGroup } from "./catalog";
import { later } from "./ctx";
import { goGroup, goTab } from "./place";
import { st, subject } from "./state";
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

/** Whether the one who watches may see this, now. Asks for the code where that helps. */
export async function mayWatch(item: CatalogItem, isOver?: () => boolean): Promise<boolean> {
  if (lockShown()) return false;
  const c = subject(item);
  const file = recordingIn(location.origin, item.url);
  // Whose a name is, only the whole list tells.
  if (boot.partial && lockActive() && (file || !st.byId.has(c.id))) {
    await whenFull();
    if (isOver?.()) return false;
  }
  // A sheet or the player may hold it from before a refresh.
  const now = st.byId.get(c.id);
  // All that is known of a recording, or of what another device sent, is its name.
  const shut = (now ? hiddenByLock(now) : isNameHidden(c.name)) || (!!file && isNameHidden(file));
  // What is watched goes on, also from its recording.
  const plays = player.item?.id === c.id || (!!globalThis.__andPlaying && st.cur?.id === c.id);
  if (!plays && file !== undefined && !(await mayFiles())) return false;
  if (shut && !plays && !(await unlock())) return false;
  return (await later.kidsGate(c, isOver)) && !lockShown();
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
    for (const filter of $$<HTMLInputElement>("#gq, #gQ")) {
      filter.value = "";
      filter.dispatchEvent(new Event("input"));
    }
    goTab(st.tab);
  } else if (lockActive()) {
    for (const tab in st.tgrp) if (lockedGroup(st.tgrp[tab]!)) delete st.tgrp[tab];
    if (st.prevCh && hiddenByLock(st.prevCh)) st.prevCh = null;
    if (st.tab !== "fav" && lockedGroup(st.grp)) goGroup("*");
    const sheet = st.byId.get($("#det")?.dataset["id"] ?? "");
    if (sheet && hiddenByLock(sheet)) document.body.classList.remove("det");
    dropGuide();
    searchAgain();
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
