import { adviceOn, type Cause } from "./refusals";

/** What the first known words of a player's message tell. */
const WORDS: [RegExp, Cause][] = [
  [/la suite/i, "rest"],
  [/autre appareil/i, "elsewhere"],
  [/fenêtre détachée/i, "detached"],
  [/injoignable/i, "unreached"],
  [/\b40[13]\b|refus|expir|identifiant|mot de passe/i, "denied"],
  [/connexion|déjà utilisé|limite|maxim/i, "crowded"],
  [/\b404\b|introuvable|n['’]existe/i, "missing"],
  [/format|codec|décod|support/i, "format"],
  [/\b50\d\b|indisponible|serveur/i, "down"],
];

/** One line of advice for the user whose playback ended with this message. */
export function playAdvice(message: string, { live = false, online = true } = {}): string {
  if (!online) return "Internet est coupé : la lecture reprendra seule au retour de la connexion.";
  const why = WORDS.find(([words]) => words.test(message))?.[1];
  // Who reads that the player goes on trying has nothing to do but wait.
  if ((why === "unreached" || why === "down") && /tentative automatique/.test(message))
    return "Le serveur du fournisseur ne répond pas : la lecture reprendra seule dès qu'il répondra.";
  if (why) return adviceOn(why);
  return live
    ? "Souvent passager côté fournisseur : Réessayer, ou une autre version de la chaîne."
    : "Réessayez ; si cela persiste, actualisez la source.";
}
