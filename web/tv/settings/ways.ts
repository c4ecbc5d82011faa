/*
 * Lists the ways to add a subscription, with a short wording for rows and a second one for the
 * large tiles of the welcome screen. ways() leaves out the phone where phoneReady() says no. The
 * welcome screen finds the chosen way by its position in that list, so the order must be the same
 * when it is drawn and when it is used.
 */
import type { SourceKind } from "../../js/types/catalog";
import { phoneReady } from "./sources";

export interface Way {
  /**
   * "phone" is no kind of source but another place to type one in, so it is added to SourceKind
   * here.
   */
  kind: SourceKind | "phone";
  icon: string;
  l: string;
  d: string;
  /** The same on the welcome screen, where there is room. */
  name: string;
  text: string;
}

/** The ways to add a subscription. */
const WAYS: readonly Way[] = [
  {
    kind: "xt",
    icon: "user",
    l: "Ajouter un compte Xtream",
    d: "Serveur, identifiant, mot de passe",
    name: "Compte Xtream",
    text: "Serveur, identifiant et mot de passe",
  },
  {
    kind: "m3u",
    icon: "list",
    l: "Ajouter une liste M3U",
    d: "Lien vers la liste",
    name: "Liste M3U",
    text: "Un lien vers votre liste de chaînes",
  },
  {
    kind: "stk",
    icon: "tv",
    l: "Ajouter un portail MAG (Stalker)",
    d: "Adresse du portail et adresse MAC",
    name: "Portail MAG",
    text: "Adresse du portail et adresse MAC",
  },
  {
    kind: "phone",
    icon: "phone",
    l: "Ajouter depuis mon téléphone",
    d: "QR code : saisie sur le téléphone, plus rapide",
    name: "Depuis mon téléphone",
    text: "Scannez un QR code et tapez tout sur le téléphone",
  },
];

/** Those that this device can have. */
export const ways = (): readonly Way[] => WAYS.filter(({ kind }) => kind !== "phone" || phoneReady());
