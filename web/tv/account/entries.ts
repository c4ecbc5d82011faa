/*
 * Builds the account menu and runs what is chosen in it. Each entry carries in `v` a key of
 * `ACTS`, and `accountDo` looks that key up and waits for its action. The descriptions are worked
 * out from the current profile and from `SY` whenever the list is built, so an open menu needs to
 * be built again to show a change.
 */
import { tell } from "../../js/changes";
import { shownName } from "../../js/lib/profile";
import type { Profile } from "../../js/types/state";
import { timeFr } from "../../js/util";
import { C } from "../ctx";
import {
  avatarName,
  cur,
  gPhoto,
  kids,
  manageProfiles,
  pickAvatar,
  pickProfile,
  pinSet,
  profiles,
  relock,
  unlock,
  unlocked,
} from "../profiles";
import { SY, syncNow } from "../sync";
import type { ChoiceItem } from "../ui";
import { boxes, versions } from "./copies";
import { history } from "./history";
import { signOut } from "./join";

/* What the owner of the account finds under "Compte". */

/** Its runs tell by themselves how they went. */
function synchronise(): void {
  // Told right after the start and again once the run settles, even if it fails, so that listeners
  // can draw both states from `SY`.
  void syncNow(true).finally(() => tell("account"));
  tell("account");
}

/**
 * `satisfies` checks that the values are functions but keeps the exact keys, from which `Act` is
 * made. An entry with an unknown `v` therefore doesn't compile.
 */
const ACTS = {
  avatar: () => pickAvatar(),
  // Goes straight to the question of `../profiles`; the function of the same name in `./join` sets
  // `gProfAsked` before it calls this one.
  prof: () => pickProfile(),
  manage: () => manageProfiles(),
  month: () => C.monthShow(),
  hist: history,
  sync: synchronise,
  box: boxes,
  snap: versions,
  relock,
  unlock,
  out: signOut,
} satisfies Record<string, () => unknown>;

export type Act = keyof typeof ACTS;

/** Does what an entry says. */
export const accountDo = async (act: Act): Promise<void> => void (await ACTS[act]());

/**
 * Only the first letter changes, so that "Photo du compte Google" keeps its capital G after the
 * colon.
 */
const lower = (text: string): string => text.charAt(0).toLowerCase() + text.slice(1);
/** Who is alone shows the photo of the account until he chooses. */
function looks(p: Profile): string {
  // The account's photo counts only without a chosen avatar and with fewer than two profiles.
  // Otherwise the avatar's name is shown, or "Votre image" when it has none.
  const photo = !p.av && profiles().length < 2 && gPhoto();
  return `Actuellement : ${lower(photo ? "Photo du compte Google" : avatarName(p) || "Votre image")}`;
}

function lastRun(): string {
  // The order decides what wins: a run under way hides the last error, and an error hides the time
  // of the last run.
  if (SY.busy) return "En cours…";
  if (SY.err) return `Dernière erreur : ${SY.err}`;
  const last = SY.last ? `Dernière synchro : ${timeFr(SY.last)} · ` : "";
  return `${last}automatique au démarrage, au retour et après chaque lecture`;
}

/** Protected content, for those who may decide about it. */
function lock(): ChoiceItem<Act>[] {
  // An empty list adds nothing when spread into the menu: without a PIN there is nothing to
  // unlock, and a child's profile isn't offered it.
  if (!pinSet() || kids()) return [];
  return [
    unlocked()
      ? { l: "Reverrouiller", d: "Cacher de nouveau le contenu protégé", icon: "lock", v: "relock" }
      : {
          l: "Déverrouiller (code PIN)",
          d: "Afficher le contenu protégé pendant quelques minutes",
          icon: "lock",
          v: "unlock",
        },
  ];
}

/** The entries of who is signed in. */
export function accountItems(): ChoiceItem<Act>[] {
  const p = cur();
  // Kept apart because a child's profile gets the menu without it.
  const manage: ChoiceItem<Act> = {
    l: "Gérer les profils…",
    d: "Renommer, avatar, profil enfant, verrouillage",
    icon: "users",
    v: "manage",
  };
  return [
    { l: "Changer ma photo / mon avatar", d: looks(p), icon: "camera", v: "avatar" },
    { l: `Profil : ${shownName(p)}`, d: "Changer de profil, en créer un", icon: "user", v: "prof" },
    ...(kids() ? [] : [manage]),
    {
      l: "Mon mois",
      d: "Heures regardées, jours, chaînes, films et séries de ce mois",
      icon: "chart",
      v: "month",
    },
    {
      l: "Mon historique",
      d: "Ce que vous avez regardé ces derniers jours · retirer un titre",
      icon: "clock",
      v: "hist",
    },
    { l: "Synchroniser maintenant", d: lastRun(), icon: "refresh", v: "sync" },
    {
      l: "Restaurer une box depuis Drive…",
      d: "Une sauvegarde complète de la box est faite chaque semaine sur votre Google Drive",
      icon: "download",
      v: "box",
    },
    {
      l: "Versions précédentes…",
      d: "Revenir à l'état du compte d'un des 7 derniers jours",
      icon: "clock",
      v: "snap",
    },
    ...lock(),
    { l: "Se déconnecter", d: "Les données restent sur cette TV", icon: "x", v: "out" },
  ];
}
