/* What needs an adult. Whatever leads to a picture has a gate of its own on each face, which asks here for the code. */

import { S } from "../../js/store";
import { isSignedIn } from "./account";

/** The same on both faces, or first as a PC says it and then as a television does. */
type Words = string | readonly [pc: string, tv: string];

interface Row {
  /** What the question for the code says. */
  says: Words | ((name: string, age: number) => Words);
  /** Only a child's profile and the children's mode are asked. */
  child?: true;
  /** Whoever gave the code isn't asked again for the next minutes, for this and all others that last. */
  lasts?: true;
}

const CURRENT: Words = ["Code actuel", "Code PIN actuel"];
/** Who makes a new code later would believe his categories locked. */
const withoutCode = (): Words =>
  S.lock.length
    ? `Code PIN actuel. Les catégories verrouillées à la main seront déverrouillées pour de bon${isSignedIn() ? ", sur tous vos appareils" : ""}.`
    : CURRENT;

/** Where no code is set, nothing asks. */
const ROWS = {
  // Who watches
  enter: { says: "Code PIN" },
  leaveChild: {
    says: ["Code PIN requis pour quitter le profil enfant", "Code PIN pour quitter le profil enfant"],
  },
  lockedProfile: { says: (name) => `Code PIN du profil « ${name} »` },
  // Another child's profile would be another day of television.
  newProfile: { says: "Entrez votre code PIN", child: true },
  profiles: { says: ["Entrez votre code PIN", "Code PIN pour gérer les profils"] },
  leaveKidsMode: { says: "Code PIN pour quitter le Mode Enfants" },

  // What is protected, and the limits of children
  unlock: { says: ["Code PIN requis pour ce contenu", "Code PIN pour déverrouiller"] },
  older: {
    says: (name, age) => [
      `« ${name} » est déconseillé aux moins de ${age} ans. Code PIN pour le regarder :`,
      `« ${name} » : déconseillé aux moins de ${age} ans. Code PIN :`,
    ],
  },
  stayUp: { says: ["Code PIN", "Heure du coucher : code PIN pour continuer ce soir"] },
  moreMinutes: { says: "Code PIN" },

  // The settings
  settings: { says: "Code PIN pour ouvrir les réglages", child: true, lasts: true },
  parental: { says: ["Code PIN requis pour les réglages parentaux", "Code PIN"], lasts: true },
  changeCode: { says: CURRENT },
  removeCode: { says: withoutCode },
  unlockAll: { says: "Code PIN requis pour retirer les verrous" },
  // They bring the limits of children, also new ones.
  syncSettings: { says: "Code PIN pour la synchronisation des réglages", child: true, lasts: true },
  // Its address may hold a password.
  proxy: { says: "Code PIN pour l'adresse du proxy", child: true, lasts: true },
  reset: { says: "Code PIN requis pour réinitialiser les réglages" },

  // Subscriptions, and what their lists hold
  sources: { says: "Code PIN pour gérer les sources", child: true, lasts: true },
  // Also what is being recorded, which ends so.
  remove: {
    says: (recording) => (recording ? "Code PIN pour arrêter l'enregistrement" : "Code PIN pour supprimer"),
    child: true,
    lasts: true,
  },
  bringBack: { says: "Code PIN pour restaurer ce qui a été supprimé", child: true, lasts: true },

  // Asked of whoever doesn't know the code of what the host keeps.
  files: { says: "Code PIN pour les enregistrements et les sauvegardes" },

  // What comes back may hold another code, or none.
  restore: {
    says: ["Code PIN requis pour importer une sauvegarde", "Code PIN pour restaurer une sauvegarde"],
  },
  versions: { says: "Code PIN pour revenir à une version précédente" },
  takeAll: { says: "Code PIN pour tout récupérer depuis le compte" },
  leaveAccount: { says: "Code PIN pour se déconnecter du compte" },
  // The addresses of films that go there hold the password of the subscription.
  shareFolder: { says: "Code PIN pour choisir le dossier de synchronisation" },
  otherAccount: { says: (name) => `Code PIN pour utiliser le compte ${name}` },
} as const satisfies Record<string, Row>;

export type Act = keyof typeof ROWS;
export const ACTS: Readonly<Record<Act, Row>> = ROWS;
