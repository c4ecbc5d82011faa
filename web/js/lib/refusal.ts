const REFUSED = "accès refusé (identifiants, abonnement expiré ou trop de connexions simultanées)";
const CROWDED = "trop de connexions simultanées chez le fournisseur";
const CAUSES = new Map([
  [401, REFUSED],
  [403, REFUSED],
  [404, "chaîne ou contenu introuvable chez le fournisseur"],
  [429, CROWDED],
  [458, CROWDED],
  [884, CROWDED],
]);

/** What a provider's HTTP status means to the user; empty for none. */
export function httpMsg(code?: number): string {
  if (!code) return "";
  return (
    CAUSES.get(code) ??
    (code >= 500 ? "le serveur du fournisseur est indisponible" : `erreur du serveur (${code})`)
  );
}
