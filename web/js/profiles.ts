import { shownName } from "./lib/profile";
import "./profiles.css";
import { tell } from "./changes";
import { cloud } from "./devices";
import * as Avatar from "./profiles/avatar";
import { lockActive } from "./profiles/sight";
import { curProfile, S } from "./store";
import { $, draw, ic, update } from "./util";

/* Who watches on a PC or phone: profiles, their avatars, and the parental code. */

export { avatarMenu, avTxt } from "./profiles/avatar";
export {
  adultLeft,
  askPin,
  asks,
  changePin,
  filesShut,
  forgotten,
  mayDo,
  mayFiles,
  mayJoin,
  mayOpen,
  mayReturn,
  relock,
  removePin,
  setupPin,
  unlock,
  unlocked,
} from "./profiles/pin";
export { kids, lockActive } from "./profiles/sight";
export { addProfile, beginWith, init, moveProfile, open, pick, renameMe, switchTo } from "./profiles/who";

/** Draws the two buttons of the top bar: who watches, and whether protected things show. */
export function refreshBadge(): void {
  const p = curProfile();
  const who = $("#bProf")!;
  who.title = who.ariaLabel = `Profil : ${shownName(p)}`;
  update(who, Avatar.avatar(p));
  cloud.refreshUI();

  const locked = lockActive();
  const lock = $("#bLock")!;
  lock.hidden = !S.pin && !p.kids;
  lock.classList.toggle("on", !locked && !!S.pin);
  lock.title = lock.ariaLabel = locked
    ? "Contenu protégé verrouillé – cliquer pour déverrouiller"
    : "Déverrouillé – cliquer pour reverrouiller";
  draw(lock, ic(locked ? "lock" : "unlock"));
}

export function start(): void {
  // The account's photo may have changed since.
  setTimeout(async () => {
    if (!S.profiles.some((p) => p.av === Avatar.PHOTO)) return;
    await cloud.fetchPhoto().catch(() => {});
    tell("profile");
  }, 8000);
}
