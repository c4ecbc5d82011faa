/** What to do about a failure, by the first words of its message that are known. */
const ADVICE: [RegExp, string][] = [
  [
    /connexion|déjà utilisé|limite|max/i,
    "L'abonnement est peut-être déjà utilisé sur un autre appareil : arrêtez-le là-bas, puis Réessayer.",
  ],
  [
    /\b40[13]\b|refus|expir|identifiant|mot de passe/i,
    "L'abonnement refuse l'accès : vérifiez sa date de fin et les identifiants dans Réglages › Sources et données.",
  ],
  [
    /\b404\b|introuvable|n['’]existe/i,
    "Ce lien n'existe plus chez le fournisseur : actualisez la source (Réglages › Sources et données).",
  ],
  [
    /\b50\d\b|indisponible|serveur/i,
    "Le serveur du fournisseur ne répond pas pour cette chaîne : essayez une autre version (HD / FHD) ou plus tard.",
  ],
  [
    /format|codec|décod|support/i,
    "Format non pris en charge ici : « Ouvrir dans VLC », ou changez le lecteur dans Réglages › Lecture.",
  ],
];

/** One line of advice for the user whose playback ended with this message. */
export function playAdvice(message: string, { live = false, online = true } = {}): string {
  if (!online) return "Internet est coupé : la lecture reprendra seule au retour de la connexion.";
  const known = ADVICE.find(([words]) => words.test(message));
  if (known) return known[1];
  return live
    ? "Souvent passager côté fournisseur : Réessayer, ou une autre version de la chaîne."
    : "Réessayez ; si cela persiste, actualisez la source.";
}
